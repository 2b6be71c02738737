/*
 * Collects the texts that the app offers its users and runs them through the server code that has
 * to obey them. Examples are cut out of the renderer's source text, while tutorial quotes, default
 * prompts, preferences and presets are imported. Texts about camera movement go to chooseMovement,
 * and the rest are read as briefs that must print nothing. Some orders are also rendered. A text
 * that the server refuses throws and so fails its test.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { infiniteNodePalette } from '../../../../renderer/infinite-canvas/nodes/infiniteNodePalette.ts';
import { tutorialTopics } from '../../../../renderer/settings/tutorial/tutorialTopics.ts';
import { createPromptRequest, startPromptDraft } from '../../../../renderer/workspaces/prompt-assistant/promptDraft.ts';
import { listPromptPreferences } from '../../../../renderer/workspaces/prompt-assistant/promptPreferences.ts';
import {
  imagePromptTargets,
  videoPromptTargets,
} from '../../../../renderer/workspaces/prompt-assistant/promptTargets.ts';
import { chooseMovement } from '../../../../server/render/chooseMovement.ts';
import { readBrief } from '../../../../server/render/readBrief.ts';
import { refuseImpossible } from '../../../../server/render/refuseImpossible.ts';
import { renderImage } from '../../../../server/render/renderImage.ts';
import { writePrompt } from '../../../../server/render/writePrompt.ts';
import { buildProductShotPrompt } from '../../../../shared/buildProductShotPrompt.ts';
import {
  createInfiniteCanvasTemplate,
  infiniteCanvasTemplates,
} from '../../../../shared/infiniteCanvas/createInfiniteCanvasTemplate.ts';
import { productShotPresets } from '../../../../shared/productShotPresets.ts';
import { videoPromptPresets } from '../../../../shared/videoPromptPresets.ts';
import { drawPackshot, smallPicture } from './packshot.ts';

// What the app itself writes into its fields or proposes there has to be carried out, and none of it is a headline.

const renderer = join(import.meta.dirname, '../../../../renderer');
/**
 * The sources are read as text and not imported, so an example is found wherever it stands in a
 * .ts or .tsx file, even inside markup.
 */
const sources = readdirSync(renderer, { recursive: true, encoding: 'utf8' })
  .filter((file) => /\.tsx?$/.test(file))
  .map((file) => ({ file, text: readFileSync(join(renderer, file), 'utf8') }));
/**
 * Matches a quoted string that starts with 例如： or has it right after a ，, and keeps what follows
 * up to the next quote mark. From '描述，例如：放在木桌上' it takes 放在木桌上.
 */
const examples = sources.flatMap(({ file, text }) =>
  Array.from(text.matchAll(/['"](?:[^'"]*，)?例如：([^'"]+)['"]/g), ([, example = '']) => ({ file, example })),
);
/**
 * Splits the remarks in two: texts that name the camera or a rotation are tested as films, the
 * others as pictures.
 */
const isFilm = (text: string): boolean => /镜头|旋转/.test(text);
/**
 * Turning the topics into one JSON string reaches quotes at any depth. The curly quote marks come
 * through JSON unescaped, so the pattern still finds them.
 */
const quotes = Array.from(JSON.stringify(tutorialTopics).matchAll(/“([^”]+)”/g), ([, quote = '']) => quote);
const defaults = infiniteNodePalette.flatMap(({ defaultPrompt }) => defaultPrompt || []);
const remarks = [...examples.map(({ example }) => example), ...quotes, ...defaults, ...listPromptPreferences('image')];

const packshot = await drawPackshot();
/**
 * The order is spread last, so what a test passes replaces the small defaults. The ratio 3:4 is
 * that of the packshot.
 */
const draw = (order: {
  prompt: string;
  presetId?: string;
  aspectRatio?: string;
  purpose?: 'canvas_ai_edit';
  mask?: Buffer;
}) => renderImage({ ...smallPicture, aspectRatio: '3:4', source: packshot, ...order });

/** What is printed of an order as the page sends it. */
function readPrinted(presetId: string, productBrief: string): string[] {
  // The brief takes the same way as a real order: it is wrapped in the preset's prompt first and
  // then read back, so words of the preset that leak into the result show up too.
  const brief = readBrief(buildProductShotPrompt({ presetId, productBrief, outputFormat: 'png' }));
  refuseImpossible(brief.wishes, presetId);
  const { words, facts, measures } = brief.wishes;
  return [...words, ...facts, ...measures.map(({ value }) => value)];
}

// Guards the tests below. If a pattern stopped matching, their loops would run over empty lists
// and pass without checking anything.
test('finds texts of every kind', () => {
  expect(examples.length).toBeGreaterThan(5);
  expect(quotes.filter(isFilm)).not.toEqual([]);
  expect(defaults.length).toBe(2);
});

test.each(productShotPresets)('a remark that the app proposes is no headline: $name', ({ id, prompt }) => {
  for (const remark of remarks.filter((one) => !isFilm(one))) {
    // The remark stands on both sides so that a failure names the text at fault. The lists are
    // equal just when nothing is printed.
    expect([remark, ...readPrinted(id, prompt + remark)]).toEqual([remark]);
  }
});

test.each(infiniteCanvasTemplates)('every node of the workflow $name is drawn', async ({ id }) => {
  for (const { presetId = '', prompt = '', aspectRatio } of createInfiniteCanvasTemplate(id).nodes) {
    // Nodes without a prompt have no order to check.
    if (!prompt) continue;
    expect(readPrinted(presetId, prompt)).toEqual([]);
    const sent = buildProductShotPrompt({ presetId, productBrief: prompt, outputFormat: 'png' });
    // Rendering is slow beside reading, so one template is drawn in full, and the others are
    // checked by their texts.
    if (id === 'marketing-11') await draw({ prompt: sent, presetId, aspectRatio });
  }
});

test.each(imagePromptTargets)('what the prompt writer answers is drawn: $title', async ({ title }) => {
  const preferences = listPromptPreferences('image');
  // The example about 文案空间, room for copy, asks for empty space and must not be taken for copy to
  // print.
  const text = examples.find(({ example }) => example.includes('文案空间'))!.example;
  const draft = { ...startPromptDraft('image', title), productName: '保温杯', text, preferences };
  // The model's ids can stay blank, since nothing but extraRequirements is used of the request.
  const { extraRequirements } = createPromptRequest(draft, { providerId: '', modelId: '' } as never);
  const request = { mediaType: 'image', productName: '保温杯', style: '', scene: '', extraRequirements } as const;
  const written = await writePrompt(request);
  // The written prompt is read under each preset in turn, because the user may pick any of them
  // afterwards.
  expect(productShotPresets.flatMap(({ id }) => readPrinted(id, written))).toEqual([]);
});

/** One picture doesn't show how hands and products move; these are refused by their name. */
const needAction = /人物使用|功能演示|开箱陈列/;

test('films move as the app proposes', async () => {
  const texts = [
    ...remarks,
    ...videoPromptPresets.flatMap(({ name, prompt }) => (needAction.test(name) ? [] : prompt)),
  ];
  // chooseMovement returns a function of time, and at 0 the zoom has to be 1, the unenlarged
  // picture. The text is compared along with it so that a failure names it.
  for (const text of texts.filter(isFilm)) expect([text, chooseMovement(text)(0).zoom]).toEqual([text, 1]);
  for (const { title } of videoPromptTargets.filter((target) => !needAction.test(target.title))) {
    const draft = { ...startPromptDraft('video', title), preferences: listPromptPreferences('video') };
    const { extraRequirements } = createPromptRequest(draft, { providerId: '', modelId: '' } as never);
    const request = { mediaType: 'video', productName: '杯子', style: '', scene: '', extraRequirements } as const;
    expect(chooseMovement(await writePrompt(request))(0).zoom).toBe(1);
  }
});

test('edits do what their fields give as an example', async () => {
  const edits = examples.filter(({ file }) => file.includes('ai-edit'));
  // An exact count, so that a new example in the edit fields can't slip in without a decision on
  // how it is tested below.
  expect(edits.length).toBe(2);
  // A transparent middle of 200 × 300 with an opaque rim of 50 gives 300 × 400, the size of the
  // packshot. The transparent part is what may be edited.
  const mask = await sharp({ create: { width: 200, height: 300, channels: 4, background: '#0000' } })
    .extend({ top: 50, bottom: 50, left: 50, right: 50, background: 'white' })
    .png()
    .toBuffer();
  for (const { file, example } of edits) {
    const isNote = file.includes('Annotation');
    // An annotation belongs to a region and so gets the mask, while the other example edits the
    // whole picture. There is no expectation because a refusal rejects the promise and fails the
    // test.
    await draw({ prompt: `${example}\n\n精修`, purpose: 'canvas_ai_edit', ...(isNote && { mask }) });
  }
});
