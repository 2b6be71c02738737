export interface Measure {
  name: string;
  /** With its unit. */
  value: string;
}

const unit = '(厘米|毫米|英寸|毫升|千克|公斤|cm|mm|ml|kg|米|升|克|m|L|g)';
const byName = new RegExp(
  `(高|长|宽|深|厚|直径|口径|底径|容量|重量|净重|重)[度约为是:： ]*(\\d+(?:\\.\\d+)?) ?${unit}`,
  'gi',
);
const asProduct = new RegExp(String.raw`(\d+(?:\.\d+)?)[×xX*](\d+(?:\.\d+)?)[×xX*](\d+(?:\.\d+)?) ?${unit}`, 'i');

/** The measures that the user tells: each by its name, or length × width × height. */
export function readMeasures(wishes: string): Measure[] {
  const [, length, width, height, shared] = asProduct.exec(wishes) ?? [];
  if (shared)
    return Object.entries({ 长: length, 宽: width, 高: height }).map(([name, number]) => ({
      name,
      value: `${number} ${shared}`,
    }));
  return Array.from(wishes.matchAll(byName), ([, name = '', number, own]) => ({ name, value: `${number} ${own}` }));
}
