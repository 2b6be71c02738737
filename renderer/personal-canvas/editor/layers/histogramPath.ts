export const histogramSize = { width: 255, height: 54 };

/** One curve as a closed shape; counts are drawn on a logarithmic scale. */
export function histogramPath(bins: ArrayLike<number>, maximum: number): string {
  const { width, height } = histogramSize;
  const top = Math.log1p(Math.max(1, maximum));
  const points = Array.from(bins, (count, index) => {
    const y = height - (Math.log1p(count) / top) * height;
    return `L${index} ${(Number.isFinite(y) ? y : height).toFixed(2)}`;
  });
  return `M0 ${height} ${points.join(' ')} L${width} ${height} Z`;
}
