/** Repeatable random numbers from 0 up to, but not including, 1. */
export function createRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
}

/** A soft picture with some noise on it. */
export function createPicture(width: number, height: number, random: () => number, alpha = 255) {
  const data = new Uint8ClampedArray(width * height * 4);
  const waves = Array.from({ length: 3 }, () => ({ x: random() / 15, y: random() / 15, start: random() * 6 }));
  for (let offset = 0; offset < data.length; offset += 4) {
    const x = (offset / 4) % width;
    const y = Math.floor(offset / 4 / width);
    waves.forEach((wave, channel) => {
      data[offset + channel] = 128 + 100 * Math.sin(wave.start + x * wave.x + y * wave.y) + 10 * random();
    });
    data[offset + 3] = alpha;
  }
  return { width, height, data };
}
