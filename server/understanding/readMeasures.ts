import { splitWords } from './splitWords.ts';
import { wholes } from './vocabulary.ts';

export interface Measure {
  /** With the part that is measured, unless that is the whole product: 高, 灯罩直径. */
  name: string;
  /** With its unit. */
  value: string;
}

const unit = '(厘米|公分|毫米|英寸|毫升|千克|公斤|cm|mm|ml|kg|米|升|克|m|L|g)';
const number = String.raw`(\d+(?:\.\d+)?) ?`;
const byName = new RegExp(
  String.raw`(\p{Script=Han}{0,6}?)(高|长|宽|深|厚|直径|口径|底径|净含量|容量|重量|净重|重)[度大约为是有:： ]*${number}${unit}?`,
  'giu',
);
const times = `${unit}? ?[×xX*] ?`;
const asProduct = new RegExp(`${number}${times}${number}${times}${number}${unit}`, 'i');

/** The measures that the user tells: each by its name, or length × width × height. */
export function readMeasures(wishes: string): Measure[] {
  const [, length, , width, , height, shared] = asProduct.exec(wishes) ?? [];
  if (shared)
    return Object.entries({ 长: length, 宽: width, 高: height }).map(([name, size]) => ({
      name,
      value: `${size} ${shared}`,
    }));
  let after: { at: number; unit: string } | undefined;
  const measures = Array.from(wishes.matchAll(byName))
    .toReversed()
    .flatMap(({ 0: said, 1: before = '', 2: name = '', 3: size, 4: own, index }) => {
      // 长30宽12高22cm
      const told = own ?? (after?.at === index + said.length ? after.unit : undefined);
      after = told ? { at: index, unit: told } : undefined;
      return told ? { name: namePart(before) + name, value: `${size} ${told}` } : [];
    });
  return measures.toReversed();
}

/** 灯罩 of 灯罩直径, but nothing of 台灯高, which is the product. */
function namePart(before: string): string {
  const last = splitWords(before).findLast(({ kind }) => kind !== 'of');
  return !last || last.kind === 'ware' || wholes.test(last.text) || /尺寸|规格|[总全]/.test(last.text) ? '' : last.text;
}
