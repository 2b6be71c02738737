import { appAvatarImageUrl } from '../../assets/pictures.ts';
import styles from '../ResultSummary.module.css';

/** Stands before the videos and says how many there are. */
export function VideoResultSummary({ count }: { count: number }) {
  return (
    <div className={styles.summary}>
      <img src={appAvatarImageUrl} alt="" />
      <strong>{count} 个商品视频已生成</strong>
      <p>点击视频可完整预览，也可以加入图库或直接导出。</p>
    </div>
  );
}
