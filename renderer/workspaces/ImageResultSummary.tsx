/*
 * Picks headline and hint by count alone: 3 pictures with 1 failure still read as 3 generated, and
 * the failures are mentioned only when count is not above zero.
 */
import { appAvatarImageUrl } from '../assets/pictures.ts';
import styles from './ResultSummary.module.css';

interface ImageResultSummaryProps {
  count: number;
  failureCount?: number;
}

/** Stands before the pictures and says what became of them. */
export function ImageResultSummary({ count, failureCount = 0 }: ImageResultSummaryProps) {
  return (
    <div className={styles.summary}>
      <img src={appAvatarImageUrl} alt="" />
      <strong>{count > 0 ? `${count} 张商拍图已生成` : `${failureCount} 项生成未完成`}</strong>
      <p>
        {count > 0
          ? '点击图片可完整预览，也可以加入图库或直接导出。'
          : '失败项已保留在当前结果区，可查看原因或重新生成。'}
      </p>
    </div>
  );
}
