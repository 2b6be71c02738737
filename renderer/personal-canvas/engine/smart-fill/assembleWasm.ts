const header = [0x00, 0x61, 0x73, 0x6d, 1, 0, 0, 0];
const types = { i32: 0x7f, f64: 0x7c, v128: 0x7b };
type Type = keyof typeof types;

const instructions: Record<string, readonly number[]> = {
  loop: [0x03, 0x40],
  end: [0x0b],
  br_if: [0x0d, 0],
  'i32.store': [0x36, 2, 0],
  'i32.const': [0x41],
  'i32.add': [0x6a],
  'i32.sub': [0x6b],
  'i32.mul': [0x6c],
  'f64.le': [0x65],
  'f64.add': [0xa0],
  'f64.convert_i32_s': [0xb7],
  'v128.load': [0xfd, 0x00, 0],
  'v128.and': [0xfd, 0x4e],
  'i8x16.sub': [0xfd, 0x71],
  'i8x16.min_u': [0xfd, 0x77],
  'i8x16.max_u': [0xfd, 0x79],
  'i16x8.extend_low_i8x16_u': [0xfd, 0x89, 1],
  'i16x8.extend_high_i8x16_u': [0xfd, 0x8a, 1],
  'i16x8.mul': [0xfd, 0x95, 1],
  'i32x4.extract_lane': [0xfd, 0x1b],
  'i32x4.shl': [0xfd, 0xab, 1],
  'i32x4.shr_s': [0xfd, 0xac, 1],
  'i32x4.add': [0xfd, 0xae, 1],
  'i32x4.sub': [0xfd, 0xb1, 1],
  'i32x4.dot_i16x8_s': [0xfd, 0xba, 1],
};

/**
 * A WebAssembly module with one function, which answers an f64, on a memory that it is given; both have empty names.
 * In the text `$name` reads a variable and `=name` sets it; all other words are those of the standard.
 */
export function assembleWasm(
  parameters: Record<string, Type>,
  locals: Record<Type, readonly string[]>,
  text: string,
): Uint8Array<ArrayBuffer> {
  const names = [...Object.keys(parameters), ...Object.values(locals).flat()];
  const encode = (word: string): readonly number[] => {
    if (word.startsWith('$')) return [0x20, names.indexOf(word.slice(1))];
    if (word.startsWith('=')) return [0x21, names.indexOf(word.slice(1))];
    return instructions[word] ?? encodeNumber(Number(word));
  };
  const localTypes = Object.entries(locals).map(([type, { length }]) => [length, types[type as Type]]);
  const code = text.trim().split(/\s+/).flatMap(encode);
  const body = [localTypes.length, ...localTypes.flat(), ...code, ...instructions['end']!];
  const parameterTypes = Object.values(parameters).map((type) => types[type]);
  return Uint8Array.of(
    ...header,
    ...encodeSection(1, [0x60, parameterTypes.length, ...parameterTypes, 1, types.f64]),
    ...encodeSection(2, [0, 0, 2, 0, 1]), // the memory
    ...encodeSection(3, [0]),
    ...encodeSection(7, [0, 0, 0]), // the function
    ...encodeSection(10, [...encodeNumber(body.length), ...body]),
  );
}

/** With the single entry that each section has here. */
const encodeSection = (id: number, entry: readonly number[]): number[] => [
  id,
  ...encodeNumber(entry.length + 1),
  1,
  ...entry,
];

/** In the variable length that the format has for numbers; none is negative. */
const encodeNumber = (value: number): number[] =>
  value < 64 ? [value] : [(value & 127) | 128, ...encodeNumber(value >> 7)];
