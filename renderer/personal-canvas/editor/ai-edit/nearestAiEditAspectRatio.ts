/** The ratios that the image model offers; between two that are equally near the first one wins. */
export const aiEditAspectRatios = ['1:1', '4:5', '5:4', '2:3', '3:2', '3:4', '4:3', '9:16', '16:9', '21:9'] as const;

type AiEditAspectRatio = (typeof aiEditAspectRatios)[number];

/** Null when the picture is further from every ratio than the tolerance, a share of its own ratio. */
export function nearestAiEditAspectRatio(width: number, height: number, tolerance = 0.06): AiEditAspectRatio | null {
  if (!Number.isFinite(width) || !Number.isFinite(height) || width <= 0 || height <= 0) return null;
  const actual = width / height;
  let nearest: AiEditAspectRatio | null = null;
  let smallestError = Infinity;
  for (const ratio of aiEditAspectRatios) {
    const [ratioWidth, ratioHeight] = ratio.split(':').map(Number) as [number, number];
    const error = Math.abs(ratioWidth / ratioHeight - actual) / actual;
    if (error >= smallestError) continue;
    nearest = ratio;
    smallestError = error;
  }
  return smallestError <= tolerance ? nearest : null;
}
