/** A wish says as much without them: 能不能把背景全部做成透明的 is 背景透明. */
const smallWords =
  /能不能|可不可以|全部|[要求想也就都全请請帮幫我给給把弄搞做变變转轉设設处處理置成為为得会使用需颜色的了吧呀掉谢：: ]/g;
/** Nothing follows that could be meant in its place: 背景是透明冰块, 透明底拖鞋 */
const alone = '(?=$|\\P{Script=Han}|[图圖化不那即行好方产商素上格输])';
const clearGround = new RegExp(
  [
    `透明(?:背景(?![板布])|通道|格式|底${alone}|[图圖](?![案标书])|png)`, // not 透明底座
    `(?:背景|其他|[抠扣]图?|(?<=^|[，,。！白黑灰])底)(?:去|抠|扣|干净|[換换改是])*透明${alone}`, // 背景换成透明的
    `(?:背景|底|抠|扣).*[，,。！][换改]?透明${alone}`, // 背景不要了，换成透明的
    '免抠|transparent(?:background|bg|png)|backgroundtransparent',
  ].join('|'),
  'iu',
);
/** Of what nobody wants, or has already: 别把背景做成透明, 透明背景换成白色, 原来是透明底 */
const declined = new RegExp(
  [
    '半透明|(?<![我说不还])是透明(?:背景|底)',
    '(?:不(?:是|一定|收|可以)?|[别勿无非除]|禁止|拒绝|取消|保[持留]|no|avoid|without)(?:背景)?[换改抠再出]*(?:透明|transparent)',
    '透明(?:背景|底)加|透明[^，,。]*[，,]?(?:[换改填]|算|不(?=[，,好动]|$)|[有过到](?=[，,]|$))',
  ].join('|'),
  'g',
);

/** As a wish of its own, not as what the product or its photo has. */
const insisted =
  /(?<=^|[，,。！？；\s]|[我要换改变转做成为给得是张])透明[的色]?(?:背景|通道|底|[的图吧呀]|png|格式)*(?=$|[，,。！？；\s])/i;

/**
 * Whether the product is to be shown alone, on no ground at all. Where another ground is named, too, a transparent one may
 * only be told of: 透明底的水杯，放在木桌上
 */
export function asksForCutOut(text: string, hasGround = false): boolean {
  const isAsked = clearGround.test(text.replace(smallWords, '').replace(declined, ''));
  return isAsked && (!hasGround || insisted.test(text));
}
