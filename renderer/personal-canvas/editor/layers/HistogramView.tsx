/*
 * Draws a histogram as four SVG paths on top of each other, or a waiting text while there is none.
 */
import type { ImageHistogram } from '../../engine/pixels/computeHistogram.ts';
import { histogramPath, histogramSize } from './histogramPath.ts';
import styles from './HistogramView.module.css';

/**
 * Each name is both a key of the histogram and a class in the stylesheet. The order matters: later
 * paths are painted over earlier ones, so luminance lies at the bottom.
 */
const series = ['luminance', 'red', 'green', 'blue'] as const;

export function HistogramView({ histogram }: { histogram: ImageHistogram | null }) {
  if (!histogram) return <p className={styles.waiting}>正在读取色调分布…</p>;
  const { width, height } = histogramSize;
  return (
    <figure className={styles.figure} title={`已分析 ${histogram.samples.toLocaleString()} 个像素`}>
      <svg role="img" aria-label="RGB 直方图" viewBox={`0 0 ${width} ${height}`} preserveAspectRatio="none">
        {series.map((name) => (
          <path key={name} className={styles[name]} d={histogramPath(histogram[name], histogram.maximum)} />
        ))}
      </svg>
      <figcaption className="quiet">
        <span>暗部</span>
        <span>中间调</span>
        <span>高光</span>
      </figcaption>
    </figure>
  );
}
