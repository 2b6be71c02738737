/** So often a path can be written as JSON in JSON: a retouch project keeps its history so, and versions keep the project. */
const deepestText = 3;

/**
 * The text with the paths of files below one folder leading into another. It is a path itself, or JSON with paths, which
 * begin a text there or the last part of a key.
 */
export function replaceFolder(text: string, from: string, to: string): string {
  const separator = from.includes('\\') ? '\\' : '/';
  let [former, current] = [from + separator, to + separator];
  const isFormer = (place: number): boolean => text.startsWith(former, place) && !text.startsWith(current, place);
  if (isFormer(0)) return current + text.slice(former.length);
  for (let depth = 0; depth < deepestText; depth += 1) {
    const [writtenFormer, writtenCurrent] = [former, current].map((path) => JSON.stringify(path).slice(1, -1));
    if (depth > 0 && writtenFormer === former) break; // Only backslashes and quotes are written differently.
    [former, current] = [writtenFormer!, writtenCurrent!];
    for (const start of ['"', 'u0000']) {
      // A folder can have moved into itself: what has followed stays.
      text = text.replaceAll(start + former, (found, place: number) =>
        isFormer(place + start.length) ? start + current : found,
      );
    }
  }
  return text;
}
