import type { SceneName } from '../render/scenes.ts';
import type { Colour } from './readColour.ts';

/** A part of a wish, in the user's own words, and what it is about. */
export type Phrase = { text: string } &
  /** Its name, a part or a property of it; some tell where it is at home. */
  (
    | { about: 'product'; isName?: boolean; home?: SceneName }
    | { about: 'guest' | 'action' | 'removal' | 'view' | 'technique' | 'look' | 'remark' | 'wordless' }
    /** Without a scene it is one of which there is no set. */
    | { about: 'place'; scene?: SceneName }
    | { about: 'ground'; colour: Colour }
    | { about: 'light'; light: Light }
    | { about: 'frame'; frame: Frame }
    /** The product is to take on a colour, or only a part of it. */
    | { about: 'paint'; colour: Colour; part?: string }
    /** To be printed; the user may leave it open what. */
    | { about: 'words'; words?: string; where?: Corner | 'button' }
  );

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
