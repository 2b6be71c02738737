import type { SceneName } from './scenes.ts';

/** Left, top, width and height as shares of the sheet. */
export type Area = [left: number, top: number, width: number, height: number];

/** A window of the sheet. Of several sets, the pictures of a series use each in turn. */
export type Panel = { area: Area; rounded?: boolean } & (
  | { show: 'product'; scene: 'chosen' | SceneName | SceneName[]; cover?: number; breadth?: number; across?: number }
  /** About how high on the product the part lies, from its top, and how large it is, as shares of the product. */
  | { show: 'closeUp'; height: number; size: number }
);

export interface Caption {
  /** Several are used in turn by the pictures of a series. */
  text: string | string[];
  /** Where its first line begins, or its middle when centred. */
  x: number;
  y: number;
  style: 'title' | 'subtitle' | 'label' | 'note' | 'button';
  centred?: boolean;
  /** Ends at `x` instead of beginning there. */
  endsThere?: boolean;
}

export interface SheetLayout {
  panels: Panel[];
  captions: Caption[];
  /** Meant for tall pages, beside whose height its writing is small. */
  isLong?: boolean;
  /** The close-ups have no words of their own, and change places from picture to picture. */
  isLoose?: boolean;
  /** The user's measures stand beside the product of the first panel. */
  isMeasured?: boolean;
  /** Each close-up tells below which part of the product it shows. */
  isLabelled?: boolean;
  /** Lines lead from the close-ups to what they show on the product of the first panel. */
  hasLeaders?: boolean;
}

/** How the templates with several views are laid out. A headline in the user's quotation marks replaces the title. */
export const sheetLayouts: Record<string, SheetLayout> = {
  'selling-points': {
    panels: [
      { area: [0, 0, 1, 1], show: 'product', scene: 'chosen', cover: 0.54, breadth: 0.56, across: 0.35 },
      { area: [0.7, 0.26, 0.24, 0.17], rounded: true, show: 'closeUp', height: 0.14, size: 0.36 },
      { area: [0.7, 0.5, 0.24, 0.17], rounded: true, show: 'closeUp', height: 0.5, size: 0.36 },
      { area: [0.7, 0.74, 0.24, 0.17], rounded: true, show: 'closeUp', height: 0.84, size: 0.36 },
    ],
    captions: [
      { text: ['用心做好每一处', '好用，看得见', '把细节做到位'], x: 0.06, y: 0.1, style: 'title' },
      { text: '看得见的材质，摸得到的细节', x: 0.06, y: 0.155, style: 'subtitle' },
    ],
    isLabelled: true,
  },
  detail: {
    isLoose: true,
    panels: [
      { area: [0, 0, 0.52, 1], show: 'closeUp', height: 0.3, size: 0.62 },
      { area: [0.55, 0.3, 0.42, 0.36], rounded: true, show: 'closeUp', height: 0.58, size: 0.4 },
      { area: [0.55, 0.7, 0.2, 0.25], rounded: true, show: 'closeUp', height: 0.12, size: 0.28 },
      { area: [0.77, 0.7, 0.2, 0.25], rounded: true, show: 'closeUp', height: 0.88, size: 0.28 },
    ],
    captions: [
      { text: ['细节见真章', '近看更动人', '质感在细节里'], x: 0.55, y: 0.15, style: 'title' },
      { text: '材质、接缝与边缘', x: 0.55, y: 0.23, style: 'subtitle' },
    ],
  },
  'size-params': {
    panels: [
      { area: [0, 0, 1, 1], show: 'product', scene: 'chosen', cover: 0.5, breadth: 0.5, across: 0.38 },
      { area: [0.72, 0.24, 0.22, 0.2], rounded: true, show: 'closeUp', height: 0.16, size: 0.4 },
      { area: [0.72, 0.5, 0.22, 0.2], rounded: true, show: 'closeUp', height: 0.82, size: 0.4 },
    ],
    captions: [
      { text: '尺寸一目了然', x: 0.06, y: 0.1, style: 'title' },
      { text: '图示仅供参考，请以实物为准', x: 0.5, y: 0.965, style: 'note', centred: true },
    ],
    isMeasured: true,
    isLabelled: true,
  },
  'function-analysis': {
    panels: [
      { area: [0, 0, 1, 1], show: 'product', scene: 'chosen', cover: 0.56, breadth: 0.36, across: 0.5 },
      { area: [0.05, 0.24, 0.22, 0.18], rounded: true, show: 'closeUp', height: 0.12, size: 0.36 },
      { area: [0.73, 0.42, 0.22, 0.18], rounded: true, show: 'closeUp', height: 0.48, size: 0.36 },
      { area: [0.05, 0.64, 0.22, 0.18], rounded: true, show: 'closeUp', height: 0.86, size: 0.36 },
    ],
    captions: [{ text: ['每一处都有用', '好用在哪里', '为使用而设计'], x: 0.5, y: 0.1, style: 'title', centred: true }],
    isLabelled: true,
    hasLeaders: true,
  },
  'multi-angle': {
    isLoose: true,
    panels: [
      { area: [0, 0, 0.6, 1], show: 'product', scene: 'chosen', cover: 0.6 },
      { area: [0.63, 0.04, 0.34, 0.4], rounded: true, show: 'closeUp', height: 0.45, size: 0.85 },
      { area: [0.63, 0.47, 0.34, 0.24], rounded: true, show: 'closeUp', height: 0.14, size: 0.5 },
      { area: [0.63, 0.74, 0.34, 0.22], rounded: true, show: 'closeUp', height: 0.85, size: 0.45 },
    ],
    captions: [{ text: ['从整体到细节', '远看近看都好', '每一处都耐看'], x: 0.05, y: 0.1, style: 'title' }],
  },
  'person-usage': {
    panels: [
      { area: [0, 0, 1, 1], show: 'product', scene: 'company', cover: 0.44, breadth: 0.6, across: 0.38 },
      { area: [0.69, 0.74, 0.25, 0.2], rounded: true, show: 'closeUp', height: 0.3, size: 0.4 },
    ],
    captions: [{ text: ['每天都想用它', '刚刚好的日常', '有它在身边'], x: 0.06, y: 0.1, style: 'title' }],
  },
  comparison: {
    isLoose: true,
    panels: [
      { area: [0, 0.17, 0.495, 0.55], show: 'product', scene: ['wood', 'studio', 'podium'], cover: 0.66, across: 0.5 },
      {
        area: [0.505, 0.17, 0.495, 0.55],
        show: 'product',
        scene: ['garden', 'festive', 'garden'],
        cover: 0.66,
        across: 0.5,
      },
      { area: [0.04, 0.755, 0.29, 0.18], rounded: true, show: 'closeUp', height: 0.14, size: 0.4 },
      { area: [0.355, 0.755, 0.29, 0.18], rounded: true, show: 'closeUp', height: 0.5, size: 0.4 },
      { area: [0.67, 0.755, 0.29, 0.18], rounded: true, show: 'closeUp', height: 0.86, size: 0.4 },
    ],
    captions: [
      { text: ['居家户外都合适', '自用送礼都体面', '室内室外都好看'], x: 0.5, y: 0.1, style: 'title', centred: true },
      { text: ['居家', '自用', '室内'], x: 0.25, y: 0.21, style: 'label', centred: true },
      { text: ['户外', '送礼', '室外'], x: 0.75, y: 0.21, style: 'label', centred: true },
    ],
  },
  'promotion-poster': {
    panels: [{ area: [0, 0, 1, 1], show: 'product', scene: 'chosen', cover: 0.5, across: 0.5 }],
    captions: [
      { text: ['好物上新', '新品到店', '今日推荐'], x: 0.5, y: 0.12, style: 'title', centred: true },
      { text: '把喜欢的日常带回家', x: 0.5, y: 0.175, style: 'subtitle', centred: true },
      { text: '立即选购', x: 0.5, y: 0.93, style: 'button', centred: true },
    ],
  },
  'detail-page-long': {
    isLong: true,
    isLoose: true,
    panels: [
      { area: [0, 0, 1, 0.36], show: 'product', scene: 'chosen', cover: 0.62 },
      { area: [0.05, 0.45, 0.43, 0.14], rounded: true, show: 'closeUp', height: 0.16, size: 0.5 },
      { area: [0.52, 0.45, 0.43, 0.14], rounded: true, show: 'closeUp', height: 0.8, size: 0.5 },
      { area: [0, 0.62, 1, 0.22], show: 'product', scene: ['wood', 'garden'], cover: 0.72 },
      { area: [0.05, 0.86, 0.43, 0.12], rounded: true, show: 'closeUp', height: 0.5, size: 0.7 },
      { area: [0.52, 0.86, 0.43, 0.12], rounded: true, show: 'closeUp', height: 0.35, size: 0.5 },
    ],
    captions: [
      { text: ['日常里的好品质', '认真做好一件事', '陪你每一天'], x: 0.5, y: 0.402, style: 'title', centred: true },
      { text: '从材质到细节，都经得起细看', x: 0.5, y: 0.43, style: 'subtitle', centred: true },
    ],
  },
};

/** For other pictures that the user wants to say something. */
export const titledLayout: SheetLayout = {
  panels: [{ area: [0, 0, 1, 1], show: 'product', scene: 'chosen', cover: 0.54, across: 0.5 }],
  captions: [{ text: '', x: 0.5, y: 0.13, style: 'title', centred: true }],
};

/** What a picture of a series uses of several alternatives. */
export const inTurn = <T>(choices: readonly T[], variant: number): T => choices[variant % choices.length]!;

/** The sheet of a picture of a series: sides are exchanged, and the close-ups too where they may. */
export function varyLayout(layout: SheetLayout, variant: number): SheetLayout {
  const heights = layout.panels.flatMap((panel) => (panel.show === 'closeUp' ? panel.height : []));
  const turn = layout.isLoose ? variant : 0;
  let closeUp = 0;
  const panels = layout.panels.map((panel): Panel =>
    panel.show === 'closeUp' ? { ...panel, height: inTurn(heights, closeUp++ + turn) } : panel,
  );
  return variant % 2 ? mirrorLayout({ ...layout, panels }) : { ...layout, panels };
}

/** The same sheet with its left and right side exchanged. */
function mirrorLayout(layout: SheetLayout): SheetLayout {
  return {
    ...layout,
    panels: layout.panels.map((panel) => {
      const [left, top, width, height] = panel.area;
      const area: Area = [1 - left - width, top, width, height];
      return panel.show === 'product' && panel.across
        ? { ...panel, area, across: 1 - panel.across }
        : { ...panel, area };
    }),
    captions: layout.captions.map((caption) => ({ ...caption, x: 1 - caption.x, endsThere: !caption.centred })),
  };
}
