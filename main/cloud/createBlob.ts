/** For request bodies. */
export function createBlob(bytes: Uint8Array, type: string): Blob {
  // oxlint-disable-next-line typescript/no-unnecessary-type-assertion -- the compiler refuses memory that may be shared
  return new Blob([bytes as Uint8Array<ArrayBuffer>], { type });
}
