/** The tools of the retouch editor, with the names that head their options. */
export const editorToolLabels = {
  move: '移动查看',
  repair: '修复笔刷',
  'smart-eraser': '智能橡皮',
  clone: '仿制图章',
  blur: '局部模糊',
  sharpen: '局部锐化',
  text: '添加文字',
  image: '添加图片',
  crop: '裁剪',
  'selection-brush': '选区画笔',
  'rectangle-select': '矩形选择',
  'ellipse-select': '椭圆选择',
  'lasso-select': '套索选择',
  'magic-wand': '魔棒选择',
  annotation: '框选注释',
  adjust: '图片调整',
  perspective: '四角透视',
} as const;

export type EditorToolId = keyof typeof editorToolLabels;
export type EditorSectionId = 'tools' | 'selection' | 'adjustments';

/** The engine knows them, but the editor does not offer them. */
const withheldTools: readonly EditorToolId[] = ['repair', 'blur', 'sharpen', 'magic-wand'];
const selectionTools: readonly EditorToolId[] = [
  'selection-brush',
  'rectangle-select',
  'ellipse-select',
  'lasso-select',
  'magic-wand',
];
const brushTools: readonly EditorToolId[] = ['repair', 'smart-eraser', 'clone', 'blur', 'sharpen'];

const isSelectionTool = (tool: EditorToolId): boolean => selectionTools.includes(tool);
export const isBrushTool = (tool: EditorToolId): boolean => brushTools.includes(tool);

/** A press on the button of the active tool puts the tool down again. */
export const resolveToolToggle = (active: EditorToolId, requested: EditorToolId): EditorToolId =>
  requested === active || withheldTools.includes(requested) ? 'move' : requested;

/** The part of the sidebar that shows a tool's options. */
export function findToolSection(tool: EditorToolId): EditorSectionId | null {
  if (tool === 'move' || tool === 'annotation') return null;
  if (tool === 'adjust') return 'adjustments';
  return isSelectionTool(tool) ? 'selection' : 'tools';
}
