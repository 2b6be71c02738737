/*
 * Writes the Chinese request text: the overall wish, then one numbered line for each region,
 * framed by rules on what must stay unchanged. Each region is placed twice, in words relative to
 * the subject and in percentages of the whole input.
 */
import type { CanvasRect } from '../../engine/document/PersonalCanvasDocument.ts';

const peopleWords = /人物|这个人|此人|衣服|上衣|裤子|鞋|帽子|头发|脸|手臂|身体/;
const identityConstraint =
  '目标身份约束：目标是与注释框中心实际重叠的对象。只修改该对象在注释核心区及自动扩展边缘内的内容，不要修改未与该范围相交的其他人物或对象。';

/** The request as the model gets it; regions count from the corner of the picture that is sent. */
export function buildAiEditPrompt(
  overallRequest: string,
  annotations: readonly { text: string; rect: CanvasRect }[],
  inputWidth: number,
  inputHeight: number,
  subject: CanvasRect,
): string {
  const overall = overallRequest.trim();
  if (annotations.length === 0) return overall;
  // Keeps one decimal: 333 of 1000 gives 33.3%. A total below 1 counts as 1, so nothing is divided
  // by zero.
  const percent = (value: number, total: number): string => `${Math.round((value / Math.max(1, total)) * 1000) / 10}%`;
  const lines = annotations.map(({ text, rect }, index) => {
    const place = [
      `左 ${percent(rect.x, inputWidth)}`,
      `上 ${percent(rect.y, inputHeight)}`,
      `宽 ${percent(rect.width, inputWidth)}`,
      `高 ${percent(rect.height, inputHeight)}`,
    ].join('、');
    const line = `注释 #${index + 1}（目标位置：主体内容${describePlace(rect, subject)}；${place}）：${text}`;
    return peopleWords.test(text) ? `${line}\n${identityConstraint}` : line;
  });
  // An empty overall request is filtered out, so the text doesn't start with blank lines.
  return [
    overall,
    '请严格按照以下画布区域注释逐项修改。编号和位置仅用于定位，不要把框线、编号或注释文字画进结果图。',
    ...lines,
    '除蒙版允许修改的区域外，其余像素、构图、商品身份、文字和颜色必须保持不变。',
  ]
    .filter(Boolean)
    .join('\n\n');
}

function describePlace(rect: CanvasRect, subject: CanvasRect): string {
  // The centre decides: a region at x 100, 200 wide, in a subject 1000 wide from 0 gives 0.2,
  // hence the left side. The middle band reaches further down than across: 0.65 is still the
  // middle vertically, but already the right side horizontally.
  const across = (rect.x + rect.width / 2 - subject.x) / Math.max(1, subject.width);
  const down = (rect.y + rect.height / 2 - subject.y) / Math.max(1, subject.height);
  const column = across <= 0.38 ? '最左侧' : across >= 0.62 ? '最右侧' : '中间';
  const row = down <= 0.38 ? '上半部' : down >= 0.68 ? '下半部' : '中部';
  return `${column}、${row}`;
}

/** Tells the model which picture on the reference board belongs to which region. */
export const describeReferenceBoard = (annotationNumbers: readonly number[]): string =>
  [
    '随请求附带一张参考板。参考板中的每个区块都标注了对应的画布注释编号。只把该区块的服装款式、材质、颜色、纹理或目标物特征应用到对应注释区域，不得把参考图的人物、姿势、背景或其它内容复制到结果中。',
    ...annotationNumbers.map(
      (number, index) => `参考板第 ${index + 1} 格（REF #${number}）只对应画布注释 #${number}。`,
    ),
  ].join('\n\n');
