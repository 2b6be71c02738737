import { videoPromptPresets } from '../../shared/videoPromptPresets.ts';
import { describeVideoGoal } from './promptPhrases.ts';
import { Refusal } from './Refusal.ts';

/** What the camera sees of the first frame: 1 is all of it, and `x` and `y` tell where the rest is cut off. */
export interface View {
  zoom: number;
  x: number;
  y: number;
}

/** `time` runs from 0, where the whole frame is seen, to 1. */
type Movement = (time: number) => View;

const drift: Movement = (time) => ({ zoom: 1 + 0.12 * time, x: 0.5 + 0.1 * time, y: 0.5 });
const approach: Movement = (time) => ({ zoom: 1 + 0.4 * time, x: 0.5, y: 0.5 - 0.05 * time });
const pan: Movement = (time) => ({ zoom: 1 + 0.2 * time, x: 0.5 + 0.4 * Math.sin(time * Math.PI * 1.5), y: 0.5 });
const leanIn = (depth: number): Movement => {
  return (time) => ({ zoom: 1 + depth * Math.sin(time * Math.PI), x: 0.5, y: 0.5 - 0.2 * Math.sin(time * Math.PI) });
};

type TemplateId = (typeof videoPromptPresets)[number]['id'];

/** Missing are those in which hands and products move: one picture doesn't show how. */
const ofTemplate: Partial<Record<TemplateId, Movement>> = {
  custom: drift,
  'stable-showcase': drift,
  'camera-push': approach,
  'camera-orbit': pan,
  turntable: pan,
  'detail-motion': approach,
  'scene-atmosphere': (time) => ({ zoom: 1 + 0.14 * time, x: 0.5 - 0.5 * time, y: 0.5 }),
  'brand-commercial': leanIn(0.22),
  'ecommerce-spot': leanIn(0.5),
};

const ofWords: [RegExp, Movement][] = [
  [/推进|推近|特写|细节|微距/, approach],
  [/环绕|旋转|横移|平移/, pan],
  [/拉远|后退/, leanIn(0.25)],
];

const toSentences = (text: string): string[] => text.split(/(?<=[。；\n])/);
/** By template: its own sentences, and the one that the prompt writer has for it. */
const templates = videoPromptPresets.map(({ id, name, prompt }) => ({
  id,
  name,
  sentences: [describeVideoGoal(name), ...toSentences(prompt)],
}));
const templateSentences = new Set(templates.flatMap(({ sentences }) => sentences));

/** The movement that the user's own words name, else the one of the template around them. */
export function chooseMovement(prompt: string): Movement {
  const template = templates.find(({ sentences }) =>
    sentences.slice(0, 2).some((text) => text && prompt.includes(text)),
  );
  const movement = ofTemplate[template?.id ?? 'custom'];
  if (!movement) {
    throw new Refusal(`当前模型只能移动镜头，还拍不出“${template?.name}”里的动作，本次不会扣费。请选择其他视频模板。`);
  }
  const own = toSentences(prompt).filter((sentence) => !templateSentences.has(sentence));
  return ofWords.find(([words]) => words.test(own.join('')))?.[1] ?? movement;
}
