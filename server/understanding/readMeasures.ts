export interface Measure {
  /** With the part that is measured, unless that is the whole product: 高, 灯罩直径. */
  name: string;
  /** With its unit, if the user gives one. */
  value: string;
}

const length = '(?:厘米|公分|毫米|英寸|cm|mm|米|m)(?![a-z])';
const weight = '(?:毫升|千克|公斤|ml|kg|升|克|斤|L|g)(?![a-z])';
const number = String.raw`(\d+(?:\.\d+)?) ?`;
const part = '(?:[衣袖裤裙肩坐跟]|灯[罩座]|杯[口底]|瓶[口底]|[表肩]带|电?线|绳|鞋跟|桌面|开口)?';
const are = '[度大约为是有:： ]*';
const byName = new RegExp(
  `(${part}(?:[高长宽深厚]|[直口底内外]径)|[胸腰臀]围)${are}${number}(?:(${length})|(?=[长宽高厚深\\s，。；]|、(?!\\d)|$))|((?:净?容|净?重|净含)量|[净毛]?重)${are}${number}(${weight})`,
  'giu',
);
const times = `(?:${length})? ?[×xX*] ?`;
const asProduct = new RegExp(`${number}${times}${number}(?:${times}${number})?(${length})`, 'i');

/** The measures that the user tells: each by its name, or length × width × height. */
export function readMeasures(wishes: string): Measure[] {
  const text = wishes.replace(/(\d)(公分|厘米|米|斤)半/g, '$1.5$2').replace(/(\d)米(\d)(?![\d.厘公cm])/g, '$1.$2米');
  const [, long, wide, high, shared] = asProduct.exec(text) ?? [];
  // of 20×7×7, the first may as well be the height
  const sides = wide === high ? { 尺寸: [long, wide, high].join('×') } : { 长: long, 宽: wide, 高: high };
  const sized = Object.entries(sides).flatMap(([name, size]) =>
    shared && size ? { name, value: `${size} ${shared}` } : [],
  );
  const told = Array.from(text.matchAll(byName));
  const common = told.find(([, , , unit]) => unit)?.[3]; // 长30宽12高22cm
  const named = told.map(([, side, size, unit = common, amount, much, own]) => {
    if (amount) return { name: amount, value: `${much} ${own}` };
    return { name: side!, value: unit ? `${size} ${unit}` : size! };
  });
  // told twice, they are those of several sizes
  const measures = [...sized, ...named];
  return measures.filter((one) => sized.includes(one) || measures.filter(({ name }) => name === one.name).length === 1);
}
