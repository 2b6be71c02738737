/**
 * Adds Chinese wishes to an English phrase, so that the readers of Chinese can find them. The keys
 * of the three tables are regular expressions, matched as whole words in any case.
 */
const colours = {
  white: '白',
  black: '黑',
  'gr[ea]y': '灰',
  pink: '粉',
  red: '红',
  beige: '米',
  green: '绿',
  blue: '蓝',
};
const places = {
  'wood(?:en)?|desk|table|kitchen|(?:living |bed)room|caf[eé]': '木桌',
  'beach|sea(?:side)?': '海边',
  'garden|outdoors|grass|forest|park|nature': '花园',
  'marble|stone|podium': '石台',
};
const moods = {
  'christmas|new year|festive': '节日',
  'warm light|sunlight|sunset|dusk': '暖光',
  'bright(?:er)?': '亮一点',
};

/** With what the models understand of plain English, as the same wish in Chinese. */
export function translateEnglish(phrase: string): string {
  // The tables don't see negation: "no beach" would otherwise ask for 海边.
  if (/\p{Script=Han}/u.test(phrase) || /\b(?:no|not|don't|without|remove|keep)\b/i.test(phrase)) return phrase;
  const find = (names: Record<string, string>): string[] =>
    Object.entries(names).flatMap(([name, wish]) => (new RegExp(`\\b(?:${name})\\b`, 'i').test(phrase) ? wish : []));
  const isBackdrop = /\b(?:background|backdrop|bg|scene)\b/i.test(phrase);
  // "on a wooden table" gains one 放在木桌, since each entry counts once. "white mug" gains nothing,
  // as colours need a word for the background.
  return [
    phrase,
    ...(isBackdrop || /\b(?:on|in|at|by)\b/i.test(phrase) ? find(places).map((place) => `放在${place}`) : []),
    ...(isBackdrop ? find(colours).map((colour) => `${colour}色背景`) : []),
    ...find(moods),
  ].join('，');
}
