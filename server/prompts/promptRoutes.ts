/*
 * Offers the prompt settings and two POST requests that have prompts written, one prompt or one
 * for each target in a batch. Both share a helper that first looks for an answer stored under the
 * user's key. Without one it reads the form, turns it into an order with a price and a function
 * that writes, and hands this to the desk, which runs and charges it. An error on that way leaves
 * with a header that tells the outcome of the key.
 */
import { promptConfig, promptModels } from '../catalogue/promptModels.ts';
import type { Call } from '../http/Call.ts';
import {
  type JsonRecord,
  readChoice,
  readFormRequest,
  readOptionalText,
  readRecords,
  readText,
} from '../http/jsonRecords.ts';
import { HttpError, malformed } from '../http/HttpError.ts';
import { Reply } from '../http/Reply.ts';
import type { Routes } from '../http/routes.ts';
import { readPicture } from '../http/readPicture.ts';
import type { PromptTarget } from '../render/contract.ts';
import { Refusal } from '../render/Refusal.ts';
import type { Services } from '../createServices.ts';
import type { PromptOrder } from './PromptDesk.ts';

const mostTargets = 128;

export const promptRoutes = ({ promptDesk, renderers }: Services): Routes => {
  const answer = async (call: Call, createOrder: (form: FormData) => Promise<PromptOrder>): Promise<Reply> => {
    const { userId, idempotencyKey } = call;
    const known = promptDesk.findAnswer(userId, idempotencyKey);
    // The stored answer is finished JSON text. It goes out before the form is read, so a repeated
    // request needs no second check of its fields or pictures.
    if (known) return Reply.jsonText(known);
    try {
      const order = await createOrder(await call.readForm());
      return Reply.jsonText(await promptDesk.fulfil(userId, idempotencyKey, order));
    } catch (error) {
      throw withOutcome(error);
    }
  };

  return {
    'GET /api/prompt/config': () => promptConfig,
    'POST /api/prompt/generate': (call) =>
      answer(call, async (form) => {
        const request = readFormRequest(form);
        const mediaType = readChoice(request, 'mediaType', ['image', 'video', 'text']);
        const { points, purpose, brief } = await readBrief(request, form);
        // Handed over uncalled: the desk runs it after it has checked the key and the balance, so
        // nothing is written for somebody with too few points.
        const write = async () => ({ prompt: await renderers.writePrompt({ ...brief, mediaType }) });
        return { points, purpose, write };
      }),
    'POST /api/prompt/generate-batch': (call) =>
      answer(call, async (form) => {
        const request = readFormRequest(form);
        const targets = readTargets(request);
        const { points, purpose, brief } = await readBrief(request, form);
        const write = async () => ({ prompts: await renderers.writeBatchPrompts({ ...brief, targets }) });
        // Each target costs as much as a single prompt: at 3 points, five targets cost 15, though
        // one call writes them all.
        return { points: points * targets.length, purpose, write };
      }),
  };
};

/** The user's wishes and what a prompt for them costs. */
async function readBrief(request: JsonRecord, form: FormData) {
  const [standard] = promptModels;
  // Each id falls back by itself. A request that names just one of them is paired with the
  // standard model's other id, and gets the 422 below if no model has that pair.
  const providerId = readOptionalText(request, 'providerId') ?? standard.providerId;
  const modelId = readOptionalText(request, 'modelId') ?? standard.modelId;
  const model = promptModels.find((one) => one.providerId === providerId && one.modelId === modelId);
  if (!model) throw new HttpError(422, '所选提示词模型暂未开放，请重新选择。');
  const [productImage, referenceImage] = await Promise.all(
    ['productImage', 'referenceImage'].map((name) => readImage(form, name)),
  );
  // One picture is enough for the image price, and a second adds nothing to it.
  return {
    points: productImage || referenceImage ? model.imageInputCostPoints : model.textOnlyCostPoints,
    purpose: { providerId, modelId, note: '提示词生成' },
    brief: {
      productName: readText(request, 'productName'),
      style: readText(request, 'style'),
      scene: readText(request, 'scene'),
      extraRequirements: readText(request, 'extraRequirements'),
      productImage,
      referenceImage,
    },
  };
}

async function readImage(form: FormData, name: string): Promise<Buffer | undefined> {
  const file = form.get(name);
  // A missing field means no picture, but text in its place is an error.
  if (file === null) return undefined;
  if (!(file instanceof File)) throw malformed();
  return readPicture(file);
}

const readTargets = (request: JsonRecord): PromptTarget[] =>
  readRecords(request, 'targets', mostTargets).map((target) => ({
    nodeId: readText(target, 'nodeId'),
    title: readOptionalText(target, 'title'),
    currentPrompt: readOptionalText(target, 'currentPrompt'),
    requirements: readOptionalText(target, 'requirements'),
  }));

/** Tells the app whether it may forget the key: it keeps one whose outcome is open. */
function withOutcome(error: unknown): HttpError {
  if (error instanceof Refusal)
    return new HttpError(400, error.message, { headers: { 'idempotency-status': 'terminal-failure' } });
  if (!(error instanceof HttpError)) {
    const headers = { 'idempotency-status': 'terminal-failure' };
    return new HttpError(500, '提示词生成失败，本次不会扣费，请重试。', { headers, cause: error });
  }
  // An error with headers of its own, such as the 409 for a key under way, keeps them:
  // "not-created" would contradict its "in-progress".
  if (error.details.headers) return error;
  return new HttpError(error.status, error.message, { headers: { 'idempotency-status': 'not-created' } });
}
