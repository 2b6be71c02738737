/** What the models understand of plain English, as the same wish in Chinese. */
const table: [RegExp, string][] = [
  ...Object.entries({
    white: '白',
    black: '黑',
    'gr[ea]y': '灰',
    pink: '粉',
    red: '红',
    orange: '橙',
    yellow: '黄',
    green: '绿',
    blue: '蓝',
    purple: '紫',
    beige: '米',
  }).map(([name, colour]): [RegExp, string] => [
    new RegExp(
      `\\b${name}\\b.{0,9}\\b(?:background|backdrop|bg)\\b|\\b(?:background|backdrop|bg)\\b.*\\b${name}\\b`,
      'i',
    ),
    `${colour}色背景`,
  ]),
  ...Object.entries({
    'wood(?:en)?|desk|table|kitchen|(?:living |bed)room|caf[eé]': '木桌',
    'beach|sea(?:side)?': '海边',
    'garden|outdoors|grass|forest|park|nature': '花园',
    'marble|stone|podium': '石台',
  }).map(([names, place]): [RegExp, string] => [
    new RegExp(
      `\\b(?:on|in|at|by)\\b.*\\b(?:${names})\\b|\\b(?:${names}) (?:background|scene)\\b|\\bbackground\\b.*\\b(?:${names})\\b`,
      'i',
    ),
    `放在${place}`,
  ]),
  [/\b(?:christmas|new year|festive)\b/i, '节日'],
  [/\b(?:warm light|sunlight|sunset|dusk)\b/i, '暖光'],
  [/\bbright(?:er)?\b/i, '亮一点'],
];

export function translateEnglish(phrase: string): string {
  if (/\p{Script=Han}/u.test(phrase) || /\b(?:no|not|don't|without|remove|keep)\b/i.test(phrase)) return phrase;
  return table.flatMap(([words, wish]) => (words.test(phrase) ? wish : [])).join('，') || phrase;
}
