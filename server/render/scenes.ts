/** The sets on which products are placed; each but `white` has a picture of its own in `stills/sets/`. */
export type SceneName = 'white' | 'studio' | 'podium' | 'wood' | 'garden' | 'night' | 'festive' | 'beach' | 'company';

export interface Scene {
  /** The hue of a set that takes on the colour of the product, in degrees; missing where the set keeps its own. */
  hue?: number;
  /** How much a polished floor mirrors, 0 to 1. */
  reflection: number;
  /** How dark the product's shadow falls, against the one in its photo. */
  shadow: number;
  /** How bright the light on the product is. */
  light: number;
  /** Coloured light that falls on its left and on its right side, as colour and strength. */
  tints?: [left: string, leftStrength: number, right: string, rightStrength: number];
}

export const scenes: Record<SceneName, Scene> = {
  white: { reflection: 0.07, shadow: 0.6, light: 1.06 },
  studio: { hue: 80, reflection: 0.05, shadow: 1, light: 1.02 },
  podium: { hue: 75, reflection: 0, shadow: 1.8, light: 1.03 },
  wood: { reflection: 0.05, shadow: 1.9, light: 1.02, tints: ['#ffc98a', 0.16, '#8a5a34', 0.12] },
  garden: { reflection: 0, shadow: 1.4, light: 1.02, tints: ['#fff0b8', 0.12, '#4c6b2c', 0.14] },
  night: { reflection: 0.3, shadow: 1.5, light: 0.82, tints: ['#7d8cff', 0.5, '#ff6fb5', 0.5] },
  festive: { reflection: 0.05, shadow: 1.4, light: 1.04, tints: ['#ffd9b0', 0.1, '#b3261f', 0.2] },
  beach: { reflection: 0, shadow: 1.6, light: 1.04, tints: ['#fff3d0', 0.12, '#8fb7c4', 0.12] },
  company: { reflection: 0.05, shadow: 1.9, light: 1.02, tints: ['#ffe2b8', 0.14, '#7d6a55', 0.1] },
};

const words: [SceneName, RegExp][] = [
  ['white', /白底|纯白|白色背景|白背景/g],
  ['night', /夜|霓虹|科技|暗调|炫酷|赛博|黑色背景/g],
  ['festive', /促销|节日|活动|新年|春节|圣诞|双十一|大促|礼盒|喜庆|红色背景/g],
  ['beach', /海[边滩面岛]|大海|沙滩/g],
  ['garden', /户外|自然环境|草地|花园|森林|露营|植物|绿植|绿叶|阳台|野餐/g],
  ['wood', /木|桌|窗|家居|厨房|客厅|卧室|书房|咖啡|餐|生活/g],
  ['podium', /展台|石台|大理石|圆台|高级|莫兰迪|马卡龙|棕榈|几何|墙面/g],
  ['studio', /影棚|纯色|极简|简约|无缝/g],
];

/** The sets that suit a template; the pictures of a series vary among them. */
const scenesOfTemplate: Record<string, SceneName[]> = {
  scene: ['wood', 'garden', 'podium'],
  'selling-points': ['podium', 'studio', 'wood'],
  'size-params': ['studio', 'podium', 'white'],
  'function-analysis': ['studio', 'podium', 'white'],
  'multi-angle': ['studio', 'wood', 'podium'],
  'person-usage': ['company'],
  'promotion-poster': ['festive', 'podium', 'wood'],
  'detail-page-long': ['podium', 'studio', 'garden'],
};
const anyScene: SceneName[] = ['podium', 'wood', 'studio', 'garden'];

/** The scene that a text names most often. */
export function findScene(text: string): SceneName | undefined {
  const named = words
    .map(([name, pattern]) => ({ name, count: text.match(pattern)?.length ?? 0 }))
    .reduce((best, next) => (next.count > best.count ? next : best));
  return named.count > 0 ? named.name : undefined;
}

/** The scene that the user names, else one that suits the template: the next for each picture. */
export function chooseScene(wishes: string, presetId: string | undefined, variant: number): SceneName {
  if (presetId === 'white-main') return 'white';
  const fitting = scenesOfTemplate[presetId ?? ''] ?? anyScene;
  return findScene(wishes) ?? fitting[variant % fitting.length]!;
}
