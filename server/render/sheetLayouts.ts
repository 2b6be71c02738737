import { inTurn } from './inTurn.ts';
import type { SceneName } from './scenes.ts';

/** Left, top, width and height as shares of the sheet. */
export type Area = [left: number, top: number, width: number, height: number];

/** A window of the sheet. Of several sets, the pictures of a series use each in turn. */
export type Panel = { area: Area; rounded?: boolean } & (
  | { show: 'product'; scene: 'chosen' | SceneName | SceneName[]; cover?: number; breadth?: number; across?: number }
  /** About how high on the product the part lies, from its top, and how large it is, as shares of the product. */
  | { show: 'closeUp'; height: number; size: number }
);

/** Where the title begins, or its middle when centred, and what else is said below it. */
export interface Heading {
  /** Several are used in turn by the pictures of a series. */
  title: string | string[];
  subtitle?: string;
  x: number;
  y: number;
  centred?: boolean;
  /** Ends at `x` instead of beginning there. */
  endsThere?: boolean;
  /** It stands where the user wants it. */
  isMovable?: boolean;
  /** How much of the sheet all of it may take. */
  width: number;
  height: number;
}

export interface Label {
  text: string | string[];
  x: number;
  y: number;
  isButton?: boolean;
}

export interface SheetLayout {
  panels: Panel[];
  heading: Heading;
  labels?: Label[];
  /** Meant for tall pages, beside whose height its writing is small. */
  isLong?: boolean;
  /** The close-ups change places from picture to picture. */
  isLoose?: boolean;
  /** The user's measures stand beside the product of the first panel. */
  isMeasured?: boolean;
  /** Lines lead from the close-ups to what they show on the product of the first panel. */
  hasLeaders?: boolean;
  /** What the user says besides the title stands here, point by point. */
  list?: Area;
}

export interface SheetTemplate {
  /** The most close-ups that it has room for. */
  closeUps: number;
  /** A product with little to show gets a simpler sheet, and one of which much is said a list. */
  arrange: (closeUps: number, points: number) => SheetLayout;
}

const gap = 0.03;
/** How high on a product so many close-ups lie. */
const heights = [[], [0.3], [0.15, 0.8], [0.14, 0.5, 0.86], [0.3, 0.58, 0.12, 0.88]];

/** Close-ups one below the other, in the middle of an area. */
function stack(count: number, [left, top, width, height]: Area, size: number, tallest = 0.24): Panel[] {
  const each = Math.min(tallest, (height - (count - 1) * gap) / count);
  const first = top + (height - count * each - (count - 1) * gap) / 2;
  return heights[count]!.map((onProduct, index) => ({
    area: [left, first + index * (each + gap), width, each],
    rounded: true,
    show: 'closeUp',
    height: onProduct,
    size,
  }));
}

/** Close-ups side by side, all over an area. */
const row = (count: number, [left, top, width, height]: Area, size: number): Panel[] =>
  heights[count]!.map((onProduct, index) => {
    const each = (width - (count - 1) * gap) / count;
    return {
      area: [left + index * (each + gap), top, each, height],
      rounded: true,
      show: 'closeUp',
      height: onProduct,
      size,
    };
  });

const whole: Area = [0, 0, 1, 1];
const atLeft = { x: 0.06, y: 0.1, width: 0.88, height: 0.15 };
const inMiddle = { ...atLeft, x: 0.5, centred: true };

/** How the templates with several views are laid out. The user's own words take the place of the heading. */
export const sheetTemplates: Record<string, SheetTemplate> = {
  'selling-points': {
    closeUps: 3,
    arrange: (count) => ({
      panels: [
        count > 0
          ? { area: whole, show: 'product', scene: 'chosen', cover: 0.56, breadth: 0.56, across: 0.35 }
          : { area: whole, show: 'product', scene: 'chosen', cover: 0.6, breadth: 0.76, across: 0.5 },
        ...stack(count, [0.69, 0.27, 0.26, 0.66], 0.5, 0.21),
      ],
      heading: {
        ...atLeft,
        title: ['用心做好每一处', '好用，看得见', '把细节做到位'],
        subtitle: '看得见的材质，摸得到的细节',
      },
    }),
  },
  detail: {
    closeUps: 4,
    arrange: (count) => ({
      isLoose: true,
      panels:
        count === 0
          ? [{ area: whole, show: 'product', scene: 'chosen', cover: 0.72, breadth: 0.42, across: 0.28 }]
          : count === 1
            ? [
                { area: [0, 0, 0.52, 1], show: 'product', scene: 'chosen', cover: 0.68, breadth: 0.76, across: 0.5 },
                ...stack(count, [0.55, 0.3, 0.42, 0.65], 0.45, 0.65),
              ]
            : [
                { area: [0, 0, 0.52, 1], show: 'closeUp', height: 0.3, size: 0.8 },
                ...(count < 4
                  ? stack(count - 1, [0.55, 0.3, 0.42, 0.65], 0.5, 0.65)
                  : [...stack(1, [0.55, 0.3, 0.42, 0.36], 0.5, 0.36), ...row(2, [0.55, 0.69, 0.42, 0.26], 0.36)]),
              ],
      heading: {
        title: ['细节见真章', '近看更动人', '质感在细节里'],
        subtitle: '材质、接缝与边缘',
        x: 0.55,
        y: 0.13,
        width: 0.4,
        height: 0.15,
      },
    }),
  },
  'size-params': {
    closeUps: 2,
    arrange: (count) => ({
      panels: [
        { area: whole, show: 'product', scene: 'chosen', cover: 0.5, breadth: 0.5, across: count > 0 ? 0.38 : 0.5 },
        ...stack(count, [0.71, 0.27, 0.24, 0.5], 0.4, 0.2),
      ],
      heading: { ...atLeft, title: '尺寸一目了然' },
      labels: [{ text: '图示仅供参考，请以实物为准', x: 0.5, y: 0.965 }],
      isMeasured: true,
    }),
  },
  'function-analysis': {
    closeUps: 3,
    arrange: (count, points) =>
      points > 0
        ? {
            panels: [{ area: whole, show: 'product', scene: 'chosen', cover: 0.56, breadth: 0.5, across: 0.31 }],
            heading: { ...atLeft, title: '功能一览' },
            list: [0.6, 0.3, 0.35, 0.5],
          }
        : {
            panels: [
              {
                area: whole,
                show: 'product',
                scene: 'chosen',
                cover: 0.58,
                breadth: 0.52,
                across: count > 0 ? 0.34 : 0.5,
              },
              ...stack(count, [0.68, 0.24, 0.27, 0.68], 0.44, 0.21),
            ],
            heading: { ...atLeft, title: ['看得见的用心', '近看每一处', '一处一处看清楚'] },
            hasLeaders: true,
          },
  },
  'multi-angle': {
    closeUps: 3,
    arrange: (count) => ({
      isLoose: true,
      panels: [
        { area: count > 0 ? [0, 0, 0.6, 1] : whole, show: 'product', scene: 'chosen', cover: 0.6 },
        ...stack(count, [0.63, 0.04, 0.34, 0.92], 0.55, 0.4),
      ],
      heading: { ...atLeft, x: 0.05, width: 0.5, title: ['从整体到细节', '远看近看都好', '每一处都耐看'] },
    }),
  },
  'person-usage': {
    closeUps: 1,
    arrange: (count) => ({
      panels: [
        { area: whole, show: 'product', scene: 'company', cover: 0.44, breadth: 0.6, across: 0.38 },
        ...stack(count, [0.69, 0.74, 0.25, 0.2], 0.4),
      ],
      heading: { ...atLeft, title: ['每天都想用它', '刚刚好的日常', '有它在身边'] },
    }),
  },
  comparison: {
    closeUps: 3,
    arrange: (count) => {
      const height = count > 0 ? 0.55 : 0.79;
      return {
        isLoose: true,
        panels: [
          {
            area: [0, 0.17, 0.495, height],
            show: 'product',
            scene: ['wood', 'studio', 'podium'],
            cover: 0.66,
            across: 0.5,
          },
          {
            area: [0.505, 0.17, 0.495, height],
            show: 'product',
            scene: ['garden', 'festive', 'garden'],
            cover: 0.66,
            across: 0.5,
          },
          ...row(count, [0.04, 0.755, 0.92, 0.18], 0.4),
        ],
        heading: { ...inMiddle, height: 0.08, title: ['居家户外都合适', '自用送礼都体面', '室内室外都好看'] },
        labels: [
          { text: ['居家', '自用', '室内'], x: 0.25, y: 0.21 },
          { text: ['户外', '送礼', '室外'], x: 0.75, y: 0.21 },
        ],
      };
    },
  },
  'promotion-poster': {
    closeUps: 0,
    arrange: () => ({
      panels: [{ area: whole, show: 'product', scene: 'chosen', cover: 0.5, across: 0.5 }],
      heading: { ...inMiddle, y: 0.12, title: ['好物上新', '新品到店', '今日推荐'], subtitle: '把喜欢的日常带回家' },
      labels: [{ text: '立即选购', x: 0.5, y: 0.93, isButton: true }],
    }),
  },
  'detail-page-long': {
    closeUps: 2,
    arrange: (count) => ({
      isLong: true,
      isLoose: true,
      panels: [
        { area: [0, 0, 1, 0.37], show: 'product', scene: 'chosen', cover: 0.64 },
        ...row(count, [0.05, 0.5, 0.9, 0.17], count > 1 ? 0.6 : 0.8),
        {
          area: count > 0 ? [0, 0.7, 1, 0.3] : [0, 0.5, 1, 0.5],
          show: 'product',
          scene: ['wood', 'garden'],
          cover: 0.66,
        },
      ],
      heading: {
        ...inMiddle,
        y: 0.415,
        height: 0.08,
        title: ['日常里的好品质', '认真做好一件事', '陪你每一天'],
        subtitle: '从材质到细节，都经得起细看',
      },
    }),
  },
};

/** For other pictures that the user wants to say something. */
export const titledTemplate: SheetTemplate = {
  closeUps: 0,
  arrange: () => ({
    panels: [{ area: whole, show: 'product', scene: 'chosen', cover: 0.54, across: 0.5 }],
    heading: { ...inMiddle, y: 0.13, title: '好物上新', isMovable: true },
  }),
};

/** The sheet of a picture of a series: sides are exchanged, and the close-ups too where they may. */
export function varyLayout(layout: SheetLayout, variant: number): SheetLayout {
  const places = layout.panels.flatMap((panel) => (panel.show === 'closeUp' ? panel.height : []));
  const turn = layout.isLoose ? variant : 0;
  let closeUp = 0;
  const panels = layout.panels.map((panel): Panel =>
    panel.show === 'closeUp' ? { ...panel, height: inTurn(places, closeUp++ + turn) } : panel,
  );
  return variant % 2 ? mirrorLayout({ ...layout, panels }) : { ...layout, panels };
}

const mirrorArea = ([left, top, width, height]: Area): Area => [1 - left - width, top, width, height];

/** The same sheet with its left and right side exchanged. */
function mirrorLayout({ heading, ...layout }: SheetLayout): SheetLayout {
  return {
    ...layout,
    panels: layout.panels.map((panel) => {
      const area = mirrorArea(panel.area);
      return panel.show === 'product' && panel.across
        ? { ...panel, area, across: 1 - panel.across }
        : { ...panel, area };
    }),
    heading: { ...heading, x: 1 - heading.x, endsThere: !heading.centred },
    ...(layout.labels && { labels: layout.labels.map((label) => ({ ...label, x: 1 - label.x })) }),
    ...(layout.list && { list: mirrorArea(layout.list) }),
  };
}
