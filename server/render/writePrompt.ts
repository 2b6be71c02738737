/*
 * Composes Chinese prompts for pictures and films from the words of a request and from what its
 * pictures show. Both entry points look at the product and the reference at the same time, split
 * the wishes into goal, own words and preferences, and put these into a fixed order of sentences.
 * Missing parts simply drop out of it. A request for text that does not ask for a prompt gets an
 * answer instead. Every result is cut to a length limit before it is returned.
 */
import sharp from 'sharp';
import { answerQuestion, asksForPrompt } from './answerQuestion.ts';
import type { BatchPrompt, BatchPromptRequest, PromptRequest } from './contract.ts';
import { cutOutProduct } from './cutOutProduct.ts';
import { cutText } from './cutText.ts';
import { measureColouring } from './measureColouring.ts';
import {
  describeGoal,
  describeVideoGoal,
  filmRules,
  filmStart,
  imageGoalNames,
  nameShot,
  promptRules,
} from './promptPhrases.ts';
import { readRaster } from './Raster.ts';

/** The client accepts no longer answers, in UTF-16 units. */
const longestAnswer = 2200;
const longestVideoPrompt = 900;

/** What the writer sees in a picture. */
interface Look {
  colour: string;
  /**
   * Empty when the product could not be cut out or is neither clearly tall nor clearly wide.
   */
  shape: string;
  /**
   * True when the product could be cut out of its backdrop.
   */
  isPlain: boolean;
}

/** The texts that the prompt page composes into one. */
interface Wishes {
  goal: string;
  own: string;
  preferences: string;
}

export async function writePrompt(request: PromptRequest): Promise<string> {
  const [product, reference] = await Promise.all([look(request.productImage), look(request.referenceImage)]);
  const { mediaType, extraRequirements } = request;
  if (mediaType === 'text' && !asksForPrompt(extraRequirements)) {
    const seen =
      product &&
      `图片中的主体以${product.colour}为主，${product.isPlain ? '背景干净，主体边缘清楚' : '背景信息较多，主体与环境没有完全分开'}。`;
    return cutText(answerQuestion(extraRequirements, seen), longestAnswer);
  }
  const wishes = readParts(request);
  if (mediaType === 'video') return cutText(describeFilm(request.productName, product, wishes), longestVideoPrompt);
  return cutText(describeShot(request.productName, product, reference, wishes), longestAnswer);
}

/**
 * The pictures are looked at once for all targets. A goal named in a target's title goes before
 * the shared one, and the target's requirements and up to 300 units of its current prompt are
 * added to the shared wishes.
 */
export async function writeBatchPrompts({ targets, ...request }: BatchPromptRequest): Promise<BatchPrompt[]> {
  const [product, reference] = await Promise.all([look(request.productImage), look(request.referenceImage)]);
  const shared = readParts(request);
  return targets.map(({ nodeId, title = '', currentPrompt = '', requirements = '' }) => {
    const goal = imageGoalNames.find((name) => title.includes(name)) ?? shared.goal;
    const own = [shared.own, requirements.trim(), currentPrompt.trim().slice(0, 300)].filter(Boolean).join('，');
    const prompt = describeShot(request.productName, product, reference, { ...shared, goal, own });
    return { nodeId, prompt: cutText(prompt, longestAnswer) };
  });
}

function readParts({ extraRequirements, style, scene }: Omit<PromptRequest, 'mediaType'>): Wishes {
  // Everything from the rules' label onwards is dropped, as the prompts add rules of their own.
  // From "生成目标：主图。高清；补充偏好：暖光；木桌；成片规则：…" come the goal 主图, the preference 暖光 and the own wish 木桌.
  const [wished = ''] = extraRequirements.split(/；?(?:成片规则|视频规则)：/);
  const parts = wished.split('；').map((part) => part.trim());
  const read = (label: string) => parts.find((part) => part.startsWith(label))?.slice(label.length) ?? '';
  const own = parts.filter((part) => part && !/^(?:生成目标|补充偏好)：/.test(part));
  return {
    goal: read('生成目标：').split('。')[0] ?? '',
    own: cutText([...own, scene, style].filter(Boolean).join('，'), 500).replace(/[，。；\s]+$/, ''),
    preferences: read('补充偏好：'),
  };
}

/**
 * Lower bounds in degrees, ascending from 0, so that the last one not above a hue names it: 200 is
 * 蓝色. Red stands at both ends because hues run in a circle.
 */
const hueNames: [from: number, name: string][] = [
  [0, '红色'],
  [15, '橙棕色'],
  [40, '暖黄色'],
  [65, '草绿色'],
  [100, '绿色'],
  [165, '青色'],
  [195, '蓝色'],
  [250, '紫色'],
  [300, '粉色'],
  [345, '红色'],
];

async function look(bytes: Buffer | undefined): Promise<Look | undefined> {
  if (!bytes) return undefined;
  const cutOut = await cutOutProduct(bytes, 480);
  // Without a cut-out the whole photo is measured, small and on white, so its backdrop counts
  // towards the colour.
  const seen =
    cutOut?.product ??
    (await readRaster(sharp(bytes).rotate().resize(64, 64, { fit: 'inside' }).flatten({ background: '#fff' })));
  const { hue, brightness } = await measureColouring(seen);
  const grey = brightness > 0.72 ? '浅色' : brightness < 0.3 ? '深色' : '中性灰色';
  const { width, height } = seen;
  // The shape is judged on the cut-out only, since otherwise it would be the photo's format. One
  // of 300 × 480 is 竖长, as 480 exceeds 300 × 1.4 = 420.
  return {
    colour: hue === undefined ? grey : hueNames.findLast(([from]) => hue >= from)![1],
    shape: !cutOut ? '' : height > width * 1.4 ? '竖长' : width > height * 1.4 ? '横向' : '',
    isPlain: cutOut !== undefined,
  };
}

/**
 * For example 蓝色竖长的杯子, or 蓝色竖长商品 without a name. Without a picture the name stands alone.
 */
const nameProduct = (name: string, product?: Look): string =>
  product ? `${product.colour}${product.shape}${name ? `的${name}` : '商品'}` : name || '商品';

function describeShot(
  name: string,
  product: Look | undefined,
  reference: Look | undefined,
  { goal, own, preferences }: Wishes,
): string {
  return [
    nameShot(name, product && product.colour + product.shape) + describeGoal(goal),
    own && `重点表现：${own}。`,
    reference && `整体色调参考${reference.colour}氛围，只借用光线与构图。`,
    promptRules[0],
    preferences && `同时做到：${preferences}。`,
    promptRules[1],
  ]
    .filter(Boolean)
    .join('');
}

/**
 * The own wishes are cut to 300 first, because the rules stand last and would be the first to go
 * when the whole text is cut.
 */
function describeFilm(name: string, product: Look | undefined, { goal, own, preferences }: Wishes): string {
  return [
    `${filmStart}${nameProduct(name, product)}保持外形、比例、颜色与标识不变。`,
    describeVideoGoal(goal),
    own && `${cutText(own, 300)}。`,
    preferences && `注意：${preferences}。`,
    ...filmRules,
  ]
    .filter(Boolean)
    .join('');
}
