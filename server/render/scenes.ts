import type { Colour } from '../understanding/readColour.ts';
import type { Wishes } from '../understanding/Wishes.ts';
import { inTurn } from './inTurn.ts';

/** The sets on which products are placed; each but `white` has a picture of its own in `stills/sets/`. */
export type SceneName = 'white' | 'studio' | 'podium' | 'wood' | 'garden' | 'night' | 'festive' | 'beach' | 'company';

export interface Scene {
  /** The main hue of a set, in degrees. */
  hue: number;
  /** It takes on any colour, by itself that of the product. */
  isColourful?: boolean;
  /** The outline of what else takes on a colour that the user wants, in thousandths of its picture. */
  wall?: string;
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
  white: { hue: 0, reflection: 0.07, shadow: 0.6, light: 1.06 },
  studio: { hue: 80, isColourful: true, reflection: 0.05, shadow: 1, light: 1.02 },
  podium: { hue: 75, isColourful: true, reflection: 0, shadow: 1.8, light: 1.03 },
  wood: {
    hue: 30,
    wall: 'M0 0H1000V620H0z M812 600H932V645q0 20-20 20H832q-20 0-20-20z M66 600h132q0 42-33 42t-33-20q0 20-33 20t-33-42z',
    reflection: 0.05,
    shadow: 1.9,
    light: 1.02,
    tints: ['#ffc98a', 0.16, '#8a5a34', 0.12],
  },
  garden: { hue: 90, reflection: 0, shadow: 1.4, light: 1.02, tints: ['#fff0b8', 0.12, '#4c6b2c', 0.14] },
  night: { hue: 250, reflection: 0.3, shadow: 1.5, light: 0.82, tints: ['#7d8cff', 0.5, '#ff6fb5', 0.5] },
  festive: { hue: 5, reflection: 0.05, shadow: 1.4, light: 1.04, tints: ['#ffd9b0', 0.1, '#b3261f', 0.2] },
  beach: { hue: 200, reflection: 0, shadow: 1.6, light: 1.04, tints: ['#fff3d0', 0.12, '#8fb7c4', 0.12] },
  company: { hue: 35, reflection: 0.05, shadow: 1.9, light: 1.02, tints: ['#ffe2b8', 0.14, '#7d6a55', 0.1] },
};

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

const colourful: SceneName[] = ['podium', 'studio'];

/** The set that the user names, else one that suits the template: the next for each picture. */
export function chooseScene(
  { place, ground, tint, light, home }: Wishes,
  presetId: string | undefined,
  variant: number,
) {
  if (presetId === 'white-main') return 'white';
  const isMood = place === 'night' || place === 'festive';
  if (place && !(isMood && ground && !canShow(place, ground))) return place;
  if (ground?.saturation === 0 && ground.lightness >= 0.9) return 'white';
  // cool light makes no wooden table cool
  if (ground || tint || light?.tone === 'cool') return inTurn(colourful, variant);
  const isFree = !presetId || ['scene', 'custom', 'promotion-poster'].includes(presetId);
  return (isFree && home) || inTurn(scenesOfTemplate[presetId ?? ''] ?? anyScene, variant);
}

/** Whether a set can have a background of the colour. */
export function canShow(name: SceneName, { hue, saturation, lightness }: Colour): boolean {
  const scene = scenes[name];
  if (name === 'night') return lightness <= 0.3; // neon stands before black only
  const distance = Math.abs(((hue - scene.hue + 540) % 360) - 180);
  return name === 'white' || !!(scene.isColourful ?? scene.wall) || (saturation > 0 && distance < 50);
}
