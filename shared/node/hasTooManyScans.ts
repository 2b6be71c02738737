/** Ordinary photos have at most 9. */
const mostScans = 100;

/**
 * Whether a JPEG goes over its pixels more often than any program writes it. Thousands of scans without content fit into a
 * small file, and keep a decoder busy for hours.
 */
export function hasTooManyScans(bytes: Uint8Array): boolean {
  if (bytes[0] !== 0xff || bytes[1] !== 0xd8) return false;
  let scans = 0;
  for (let at = bytes.indexOf(0xff, 2); at >= 0; at = bytes.indexOf(0xff, at)) {
    const marker = bytes[at + 1];
    if (marker === 0xd9) return false; // what follows the picture is no part of it
    if (marker === 0xda) scans += 1;
    if (scans > mostScans) return true;
    if (marker === 0xff) at += 1;
    else at += 2 + (hasLength(marker) ? (bytes[at + 2]! << 8) | bytes[at + 3]! : 0);
  }
  return false;
}

/** Among the pixels, zeros and restarts follow the byte that begins a marker. */
const hasLength = (marker = 0): boolean => marker > 0x01 && !(marker >= 0xd0 && marker <= 0xd8);
