/** Systems take names of 255 bytes, Windows of 255 UTF-16 units. */
const maximumNameLength = 255;

/** Builds a file name around its longest part, which is shortened until the system takes the whole. */
export function fitFileName(longPart: string, build: (part: string) => string): string {
  // Names come from other computers too: one of megabytes would take hours.
  const characters = Array.from(longPart.slice(0, 2 * maximumNameLength)).slice(0, maximumNameLength);
  while (characters.length > 1 && measureFileName(build(characters.join(''))) > maximumNameLength) characters.pop();
  return build(characters.join(''));
}

function measureFileName(name: string): number {
  return process.platform === 'win32' ? name.length : Buffer.byteLength(name);
}
