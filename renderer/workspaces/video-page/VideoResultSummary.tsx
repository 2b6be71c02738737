/*
 * Fills the shared result summary with the video texts and the given count.
 */
import { ResultSummary } from '../results/ResultSummary.tsx';

export function VideoResultSummary({ count }: { count: number }) {
  return (
    <ResultSummary
      title={`${count} 个商品视频已生成`}
      text="点击视频可完整预览，也可以加入图库或直接导出。"
      features={['完整预览', '会话汇总', '一键导出']}
    />
  );
}
