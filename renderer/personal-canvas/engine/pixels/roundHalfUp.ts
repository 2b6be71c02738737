/** For the loops over pixels, where `Math.round` takes several times as long on noisy values. */
export const roundHalfUp = (value: number): number => Math.floor(value + 0.5);
