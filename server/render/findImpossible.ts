import type { Phrase } from '../understanding/Phrase.ts';
import { canShow, findSurroundings } from './scenes.ts';

/** What a comparison would have to show beside the product of the photo. */
const otherProduct = /普通|传统|竞品|别家|别人|其他|市面|旧款/;

/** What is wished and can't be drawn, in the user's own words. People are only shown indoors. */
export function findImpossible(wishes: Phrase[], presetId?: string): string | undefined {
  const { place, ground } = findSurroundings(wishes);
  if (place?.scene && ground && !canShow(place.scene, ground.colour)) return joinTexts([place, ground]);
  return wishes.find(
    (phrase) =>
      (presetId === 'comparison' && otherProduct.test(phrase.text)) ||
      ['guest', 'action', 'removal', 'view', 'technique'].includes(phrase.about) ||
      (phrase.about === 'place' && !phrase.scene) ||
      (phrase.about === 'place' && presetId === 'person-usage' && ['garden', 'beach'].includes(phrase.scene!)),
  )?.text;
}

const joinTexts = (phrases: Phrase[]): string => [...new Set(phrases.map(({ text }) => text))].join('，');
