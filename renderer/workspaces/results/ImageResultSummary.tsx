/*
 * Words the summary for image results: from one picture on, the title counts the pictures and
 * leaves failures unmentioned; with none, it counts the failures instead.
 */
import { imageFeatures } from './ResultEmptyState.tsx';
import { ResultSummary } from './ResultSummary.tsx';

interface ImageResultSummaryProps {
  count: number;
  failureCount?: number;
}

export function ImageResultSummary({ count, failureCount = 0 }: ImageResultSummaryProps) {
  const hasPictures = count > 0;
  return (
    <ResultSummary
      title={hasPictures ? `${count} 张商拍图已生成` : `${failureCount} 项生成未完成`}
      text={
        hasPictures
          ? '点击图片可完整预览，也可以加入图库或直接导出。'
          : '失败项已保留在当前结果区，可查看原因或重新生成。'
      }
      features={imageFeatures}
    />
  );
}
