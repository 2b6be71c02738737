/*
 * Holds the font choices for text layers and the look a new text starts from, and copies just the
 * style fields out of a larger object. The keys of the default style double as the list that
 * pickTextStyle filters by, so a field without a default there is not picked.
 */
import type { TextLayerStyle } from './PersonalCanvasDocument.ts';

/**
 * Shared by the first font option and the default style, so that the default is also one of the
 * options.
 */
const modernSans = '"Microsoft YaHei UI", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif';

export const textFontOptions: { label: string; value: string }[] = [
  { label: '现代黑体', value: modernSans },
  { label: '圆润标题', value: '"Arial Rounded MT Bold", "Microsoft YaHei UI", sans-serif' },
  { label: '简洁西文', value: 'Inter, "Segoe UI", Arial, sans-serif' },
  { label: '雅致宋体', value: '"Source Han Serif SC", "Noto Serif CJK SC", SimSun, serif' },
  { label: '书刊宋体', value: 'SimSun, "Songti SC", serif' },
  { label: '手写楷体', value: 'KaiTi, STKaiti, "Microsoft YaHei", cursive' },
  { label: '经典衬线', value: 'Georgia, "Times New Roman", serif' },
  { label: '轻松手写', value: '"Segoe Print", "Comic Sans MS", cursive' },
];

export const defaultTextStyle: Readonly<TextLayerStyle> = {
  text: '输入文字',
  fontFamily: modernSans,
  fontSize: 72,
  fontStyle: 'bold',
  align: 'left',
  fill: '#2d2722',
  stroke: 'rgba(0, 0, 0, 0.18)',
  strokeWidth: 0,
  shadowColor: 'rgba(0, 0, 0, 0.28)',
  shadowBlur: 0,
};

/** The fields of a text's look, of those that are given. */
export const pickTextStyle = <Given extends Partial<TextLayerStyle>>(given: Given) =>
  Object.fromEntries(
    Object.keys(defaultTextStyle)
      .filter((name) => name in given)
      .map((name) => [name, given[name as keyof TextLayerStyle]]),
  ) as Pick<Given, keyof Given & keyof TextLayerStyle>;
