import type { SceneName } from '../render/scenes.ts';
import type { Colour } from './readColour.ts';
import type { Measure } from './readMeasures.ts';

/** What somebody has certainly asked for. All else that was written leaves the picture as it would be. */
export interface Wishes {
  /** All of it in the user's own words, for the name of the product. */
  text: string;
  /** The words that ask for what can't be drawn. */
  impossible?: string;
  /** The words that name a place of which there is no set. */
  elsewhere?: string;
  place?: SceneName;
  /** Where things that are mentioned belong. */
  home?: SceneName;
  ground?: Colour;
  /** Of a picture in which the background takes on any colour. */
  tint?: Colour;
  light?: Light;
  frame?: Frame;
  /** The product is to take on a colour, or only a part of it. */
  paint?: { colour: Colour; part?: string };
  /** To be printed on whatever picture, in their order. */
  words: string[];
  /** Prices and properties, for pictures that say something. */
  facts: string[];
  measures: Measure[];
  button?: string;
  /** Where the first of the words are wished to stand. */
  corner?: Corner;
  /** The user wants something to be written, but leaves it open what. */
  isTitled: boolean;
  isWordless: boolean;
  keepsBackground: boolean;
}

/** How the product lies in the picture. */
export interface Frame {
  size?: 'large' | 'small';
  side?: 'left' | 'middle' | 'right';
}

export type Corner = `${'top' | 'bottom'}-${'left' | 'middle' | 'right'}`;

export interface Light {
  tone?: 'warm' | 'cool';
  /** Where it comes from. */
  side?: 'left' | 'right' | 'top';
  strength?: 'bright' | 'dim';
}
