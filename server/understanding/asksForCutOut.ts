/** A wish says as much without them: 能不能把背景全部做成透明的 is 背景透明. */
const smallWords =
  /能不能|可不可以|全部|(?<!不)掉|[要求想也就都全请請帮幫我给給把弄搞做变變转轉设設处處理置成為为得会使用需颜色的了吧呀谢：: ]/g;
/** Nothing follows that could be meant in its place: 背景是透明冰块, 透明底拖鞋 */
const alone = '(?=(?:可以)?(?:$|\\P{Script=Han})|[图圖化不那即行好方产商素上格输])';
/** To the end of the clause, unless it is about what stands there: 背景里的电线去掉，透明 */
const rest = '[^，,。！里上]*';
/** By itself it means the background only after words that take that away, and others that say what stays or goes, too. */
const then = `[，,。！](?:${rest}[留只去不]${rest}[，,。！])?[换改]?透明${alone}`;
const away = '[不无没别去删移抹擦抠扣拿剪裁剔清消](?:[除有留空]|干净)?';
const clearGround = new RegExp(
  [
    `透明(?:背景(?![板布])|通道|格式|底${alone}|[图圖](?![案标书])|png)`, // not 透明底座
    `(?:背景|其他|抠图?|扣图|(?<=^|[，,。！白黑灰])底)(?:去|抠|扣|干净|[換换改是])*透明${alone}`, // 背景换成透明的
    `(?:背景|底).*[，,。！][换改]透明${alone}`, // 背景太乱了，换成透明的
    `(?:(?:背景|白底)(?:${rest}|.*[，,。！])${away}|底[去删不]除?)${then}`, // 背景不要了，透明就行
    `(?:${away}(?:这个|任何|一下)?(?:背景|白底)|[去删不]底)图?${then}`, // 去掉背景，透明
    `(?:抠(?!不)|扣图|扣出来)${rest}${then}`, // 抠出来，透明; not 四面卡扣，透明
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
