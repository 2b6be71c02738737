import { videoPromptPresets } from '../../shared/videoPromptPresets.ts';
import { readWishes } from '../understanding/readWishes.ts';
import type { Wishes } from '../understanding/Wishes.ts';
import { cutText } from './cutText.ts';
import { describeVideoGoal, filmRules, filmStart, toSentences } from './promptPhrases.ts';
import { Refusal } from './Refusal.ts';

/** What the camera sees of the first frame: with a zoom of 1 all of it. */
export interface View {
  zoom: number;
  /** Where it looks, from 0 to 1: 0.5 is the product's middle. */
  x: number;
  y: number;
  /** How much level lines rise to the right, as for somebody who walks around the product. */
  rise?: number;
  /** How far a soft light has crossed the picture: at 0 and 1 it is outside. */
  light?: number;
  /** It comes only as near as the product stays whole. */
  isWhole?: boolean;
}

/** `time` runs from 0, where the whole frame is seen, to 1. */
type Movement = (time: number) => View;

const drift: Movement = (time) => ({ zoom: 1 + 0.12 * time, x: 0.5 + 0.1 * time, y: 0.5 });
const approach: Movement = (time) => ({ zoom: 1 + 0.4 * time, x: 0.5, y: 0.5 - 0.05 * time });
const walkAround: Movement = (time) => ({
  zoom: 1 + 0.2 * time,
  x: 0.5 + 0.3 * Math.sin(time * Math.PI * 1.5),
  y: 0.5 - 0.1 * time,
  rise: 0.05 * time,
});
/** The product can't turn; the light goes around it instead. */
const turn: Movement = (time) => ({
  zoom: 1 + 0.14 * time,
  x: 0.5,
  y: 0.5,
  rise: 0.035 * Math.sin(time * Math.PI) ** 2,
  light: (time * 2) % 1,
});
const closeUp: Movement = (time) => ({
  zoom: 1 + 1.1 * Math.min(1, time * 1.6) ** 2,
  x: 0.5 + 0.3 * Math.max(0, time - 0.5),
  y: 0.5,
});
const leanIn = (depth: number): Movement => {
  return (time) => ({ zoom: 1 + depth * Math.sin(time * Math.PI), x: 0.5, y: 0.5, isWhole: true });
};

type TemplateId = (typeof videoPromptPresets)[number]['id'];

/** Missing are those in which hands and products move: one picture doesn't show how. */
const ofTemplate: Partial<Record<TemplateId, Movement>> = {
  custom: drift,
  'stable-showcase': (time) => ({ zoom: 1 + 0.07 * time, x: 0.5, y: 0.5, light: time }),
  'camera-push': approach,
  'camera-orbit': walkAround,
  turntable: turn,
  'detail-motion': closeUp,
  'scene-atmosphere': (time) => ({ zoom: 1 + 0.14 * time, x: 0.5 - 0.5 * time, y: 0.5, light: 0.7 * time }),
  'brand-commercial': (time) => ({ zoom: 1 + 0.22 * time, x: 0.5, y: 0.9 - 0.4 * time, light: 0.75 * time }),
  'ecommerce-spot': leanIn(0.5),
};

const ofWords = (
  [
    ['特写|细节|微距', closeUp],
    ['推(?!荐)|拉近|靠近|放大|push in|zoom in', approach],
    ['环绕|围绕|绕着|横移|平移|从左|从右|向左|向右|orbit', walkAround],
    ['转(?![场换折])|rotat|spin', turn],
    ['拉远|后退|缩小', leanIn(0.25)],
    ['固定镜头|(?:镜头|机位)(?:固定|不动|静止)|固定机位|一闪一闪|高光|流光', ofTemplate['stable-showcase']!],
  ] as const
).map(([names, move]) => ({ names: new RegExp(`(?<![不别勿][^，。；\\s]{0,4})(?:${names})`, 'i'), move }));

/** Something would have to happen before the camera: 打开盖子, 让它飞起来 */
const action = /^[^不别勿镜光影]*(?:打开|[穿戴]上|[飞升跳跑走冲倒飘掉落甩扔掀拧弹拿端举摆][起出过下进上开到入满动])/;

/** By template: its own sentences, and the one that the prompt writer has for it. */
const templates = videoPromptPresets.map(({ id, name, prompt }) => ({
  id,
  name,
  sentences: [describeVideoGoal(name), ...toSentences(prompt)],
}));
const templateSentences = new Set([...templates.flatMap(({ sentences }) => sentences), ...filmRules]);

/** What the user wishes of a film, without the text of a template or of the prompt writer around it. */
export const readFilmWishes = (prompt: string): Wishes =>
  readWishes(
    toSentences(prompt)
      .filter((sentence) => !templateSentences.has(sentence) && !sentence.startsWith(filmStart))
      .join(''),
  );

/** The movement that the user's own words name, else the one of the template around them. */
export function chooseMovement(prompt: string): Movement {
  const template = templates.find(({ sentences }) =>
    sentences.slice(0, 2).some((text) => text && prompt.includes(text)),
  );
  const movement = ofTemplate[template?.id ?? 'custom'];
  if (!movement) {
    throw new Refusal(`当前模型只能移动镜头，还拍不出“${template?.name}”里的动作，本次不会扣费。请选择其他视频模板。`);
  }
  const { text, impossible, elsewhere, paint, words, place, ground } = readFilmWishes(prompt);
  const [named] = ofWords
    .map(({ names, move }) => ({ at: text.search(names), move }))
    .filter(({ at }) => at >= 0)
    .toSorted((one, other) => one.at - other.at);
  // a film shows its first frame and nothing else
  const isOther =
    paint || words.length > 0 || ((place || ground || elsewhere) && /[换改变][成为]|换个|替换/.test(text));
  const happening = impossible ?? text.split(/[，。；！\s]+/).find((phrase) => action.test(phrase));
  const asked = happening ?? (isOther ? words.join('，') || text.trim() : undefined);
  if (!asked) return named?.move ?? movement;
  const others = '可以改为推近、环绕、旋转或特写，本次不会扣费。';
  throw new Refusal(`当前模型只能移动镜头和改变光线，拍不出“${cutText(asked, 40)}”。${others}`);
}
