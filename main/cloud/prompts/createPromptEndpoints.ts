/*
 * Turns a prompt request into a delivery: an answer together with a receipt that the caller later
 * hands back. ask fixes the account, packs the form and derives the registry id; fulfil lets equal
 * requests join one run of deliver, which claims a key, sends, checks the answer and stores it in
 * the registry. settle then removes the stored answer, so it can only follow a delivery. Both
 * halves share the registry and, in memory, the running flights and the count of hand-outs. A
 * failure after the claim leaves the entry in place unless mayRelease lets the key go.
 */
import { randomUUID } from 'node:crypto';
import { ObstacleError } from '../../../shared/obstacles.ts';
import { isValidPromptIdempotencyKey } from '../../../shared/promptIdempotencyKey.ts';
import type {
  PromptBatchGenerationRequest,
  PromptBatchGenerationResult,
  PromptBatchTarget,
  PromptDelivery,
  PromptDeliveryReceipt,
  PromptGenerationRequest,
  PromptGenerationResult,
  PromptServiceConfig,
  PromptServiceModel,
} from '../../../shared/records/prompt.ts';
import { each, flag, listOf, name, plain, record } from '../../../shared/node/recordReaders.ts';
import { isForeignRefusal } from '../backendAnswers.ts';
import { readAnswer } from '../readAnswer.ts';
import { PromptResponseIntegrityError } from '../backendErrors.ts';
import { isOrderRefusal } from '../managedRequestErrors.ts';
import type { BackendSession, CapturedSession } from '../session/BackendSession.ts';
import { claimPromptIdempotencyKey } from './claimPromptIdempotencyKey.ts';
import {
  createCancelError,
  fetchPromptWithRetry as sendWithRetry,
  readPromptIdempotencyStatus,
  shouldReleasePromptIdempotencyKey,
} from './fetchPromptWithRetry.ts';
import type { FileCheck } from '../../files/ownFiles.ts';
import { createPromptContent, packPromptRequest } from './packPromptRequest.ts';
import { hasExactKeys, validatePromptBatchGenerateResponse, validatePromptGenerateResponse } from './promptAnswers.ts';
import { type CompletedPrompt, isRegistryId, isUuid, type PromptRegistry } from './PromptRegistry.ts';
import { createClientPromptRequestSignature, createPromptRegistryId } from './promptRequestSignature.ts';
import type { PromptRetryOptions } from '../retryOptions.ts';
import { SharedTasks } from './SharedTasks.ts';

type PromptResult = PromptGenerationResult | PromptBatchGenerationResult;

/**
 * When several callers join one run, the order of the first is carried out; the orders of the
 * others, with their proposed keys, go unused.
 */
interface PromptOrder {
  kind: 'single' | 'batch';
  body: FormData;
  /** Only for a request that has no key yet. */
  proposedKey: string;
  /**
   * Names the request in the registry and among the flights alike.
   */
  registryId: string;
  /**
   * The account the request was begun for; no delivery is made out once the session has moved on
   * from it.
   */
  captured: CapturedSession;
  /**
   * Runs on a fresh answer and again on a stored one.
   */
  validate: (answer: unknown) => PromptResult;
}

/**
 * A class of its own, so that repeatAfterRenewal can tell this case from other errors and run its
 * step again.
 */
class AccountSwitchedError extends ObstacleError {
  constructor() {
    super('session', '账号已切换；原账号的提示词结果仍已安全保留，请切回原账号后重试同一操作。');
  }
}

/**
 * For records that contradict each other. The request stops, since going on under a new key could
 * charge a second time.
 */
function promptRegistryIntegrityError(): Error {
  return new Error('本地提示词请求去重状态损坏；为避免重复扣费，已停止本次请求。请保留数据目录并检查文件完整性。');
}

/** Prompts written by the backend: each request is paid once, and its answer is kept until it has arrived. */
export function createPromptEndpoints(
  session: BackendSession,
  registry: PromptRegistry,
  timing: Required<PromptRetryOptions>,
  requireOwnFiles: FileCheck,
) {
  // Keyed by registry id, so equal requests of one user meet here. A caller who leaves gets the
  // cancel error while the run goes on for the others.
  const flights = new SharedTasks<PromptDelivery<PromptResult>>(createCancelError);
  /** How often a delivery was handed out and not acknowledged yet. */
  const handOuts = new Map<string, number>();

  async function getPromptServiceConfig(): Promise<PromptServiceConfig> {
    const common = 'providerId costPoints pricingVersion';
    const models = listOf(
      record<PromptServiceModel>(
        { modelId: name },
        each(plain, `displayName textOnlyCostPoints imageInputCostPoints ${common}`),
      ),
    );
    const config = record<PromptServiceConfig>(
      {},
      { available: flag, ...each(plain, `defaultProviderId defaultModelId modelId ${common}`), models },
    );
    return readAnswer(await session.request('/api/prompt/config'), config);
  }

  // Of several callers that shared one paid answer, the first to settle reports the price and the
  // others report 0. With a price of 5 and two callers that makes 5 and 0, which adds up to the
  // single charge.
  async function generatePrompt(request: PromptGenerationRequest): Promise<PromptGenerationResult> {
    const { payload, receipt } = await generatePromptForDelivery(request);
    const isFirst = await settle(receipt);
    return isFirst ? payload : { ...payload, costPoints: 0 };
  }

  // Acknowledges before it returns, so the same batch asked again afterwards is a new order.
  async function generatePromptBatch(request: PromptBatchGenerationRequest): Promise<PromptBatchGenerationResult> {
    const { payload, receipt } = await generatePromptBatchForDelivery(request);
    await acknowledgePromptDelivery(receipt);
    return payload;
  }

  // The receipt goes out unsettled: until it is acknowledged, the same request is answered from
  // the registry without being sent again.
  function generatePromptForDelivery(request: PromptGenerationRequest, signal?: AbortSignal): Promise<PromptDelivery> {
    return ask('single', request, undefined, validatePromptGenerateResponse, signal);
  }

  async function generatePromptBatchForDelivery(
    request: PromptBatchGenerationRequest,
  ): Promise<PromptDelivery<PromptBatchGenerationResult>> {
    const { targets } = request;
    // Taken in the order of the targets, which the answer has to keep.
    const nodeIds = targets.map(({ nodeId }) => nodeId);
    // The media type stands after the spread, so it is 'image' whatever the request carries.
    return ask('batch', { ...request, mediaType: 'image' }, targets, (answer) =>
      validatePromptBatchGenerateResponse(answer, nodeIds),
    );
  }

  function ask<Result extends PromptResult>(
    kind: PromptOrder['kind'],
    request: PromptGenerationRequest,
    targets: PromptBatchTarget[] | undefined,
    validate: (answer: unknown) => Result,
    signal?: AbortSignal,
  ): Promise<PromptDelivery<Result>> {
    // The whole preparation lies inside the step, so a repeat takes the renewed token and builds a
    // fresh form.
    return repeatAfterRenewal(async () => {
      const captured = await capturePromptSession();
      const content = createPromptContent(request, request.mediaType ?? 'image');
      const { body, images } = await packPromptRequest(requireOwnFiles, request, { ...content, targets });
      // The proposed key is no part of the signature. The same request under another key therefore
      // finds the entry of the first, and is sent under the key stored there.
      const signature = createClientPromptRequestSignature(kind, content, targets ?? [], images);
      const proposedKey = requirePromptIdempotencyKey(request.idempotencyKey);
      const registryId = createPromptRegistryId(captured.userId, signature);
      const delivery = await fulfil({ kind, body, proposedKey, registryId, captured, validate }, signal);
      return delivery as PromptDelivery<Result>;
    });
  }

  /** The answer has arrived: the same request is from now on a new one. */
  async function acknowledgePromptDelivery(receipt: PromptDeliveryReceipt): Promise<void> {
    await settle(receipt);
  }

  /** True for the first of the callers that shared the request and its price. */
  async function settle(receipt: PromptDeliveryReceipt): Promise<boolean> {
    // The receipt comes back from the caller, so its shape is checked before it is used for a
    // lookup.
    if (!isPromptDeliveryReceipt(receipt)) throw promptRegistryIntegrityError();
    return repeatAfterRenewal(async () => {
      const captured = await capturePromptSession();
      if (captured.userId !== receipt.userId) throw new AccountSwitchedError();
      const { registryId, deliveryId } = receipt;
      return registry.change((entries) => {
        // Compared once more inside the change, directly before the entry is touched, as the
        // session may have moved on since it was captured.
        assertPromptSessionUnchanged(captured);
        const entry = entries.get(registryId);
        // The delivery id must match too: the same request may meanwhile have been settled, asked
        // anew and answered by a later delivery under the same registry id.
        const isKept = entry?.state === 'completed' && entry.deliveryId === deliveryId;
        const open = handOuts.get(deliveryId) ?? 0;
        // Two callers share a delivery, so its count is 2. The first finds the entry kept, lowers
        // the count to 1 and removes the entry; the second finds no entry but a count of 1, and
        // passes with false. A third finds neither and fails. After a restart the counts are gone,
        // and the stored entry alone is enough.
        if (!isKept && open === 0) throw promptRegistryIntegrityError();
        if (open > 1) handOuts.set(deliveryId, open - 1);
        else handOuts.delete(deliveryId);
        if (isKept) entries.delete(registryId);
        return { result: isKept, hasChanged: isKept };
      });
    });
  }

  // Sends under a key of the caller's choosing and goes past the registry: nothing is claimed,
  // stored or released here.
  function fetchPromptWithRetry(
    endpoint: string,
    body: FormData,
    key: string,
    captured: CapturedSession,
    signal?: AbortSignal,
  ): Promise<Response> {
    return sendWithRetry(session, { endpoint, body, key, captured, signal }, timing);
  }

  // Token and user are taken from one session result, so that they belong together for the rest of
  // the request.
  async function capturePromptSession(): Promise<CapturedSession> {
    const { token, session: profile } = await session.takeFreshSession();
    if (!token || !profile?.userId) throw new ObstacleError('session', '请先登录账号。');
    return { token, userId: profile.userId };
  }

  function assertPromptSessionUnchanged(captured: CapturedSession): void {
    if (!session.isCurrent(captured)) throw new AccountSwitchedError();
  }

  /** A renewed token looks like a change of account; for the same user the step simply runs again, free of charge. */
  async function repeatAfterRenewal<Result>(step: () => Promise<Result>): Promise<Result> {
    // Read before the step, since a change of account during it must not count as a renewal.
    const userId = session.getSession()?.userId;
    try {
      // The await keeps a rejection inside this try; a bare return would let it pass the catch by.
      return await step();
    } catch (error) {
      const isSameUser = userId !== undefined && session.getSession()?.userId === userId;
      // One repeat at most: an error from the second run goes to the caller. Without a known user
      // at the start there is no repeat.
      if (error instanceof AccountSwitchedError && isSameUser) return step();
      throw error;
    }
  }

  /** Identical requests share their way to the backend. */
  async function fulfil(order: PromptOrder, signal?: AbortSignal): Promise<PromptDelivery<PromptResult>> {
    // The signal belongs to this caller alone, while deliver gets the one that ends the shared
    // run.
    const delivery = await flights.join(order.registryId, (end) => deliver(order, end), signal);
    const { deliveryId } = delivery.receipt;
    // Counted per caller, after the join: one who left was rejected above and owes no
    // acknowledgement.
    handOuts.set(deliveryId, (handOuts.get(deliveryId) ?? 0) + 1);
    return delivery;
  }

  async function deliver(order: PromptOrder, signal: AbortSignal): Promise<PromptDelivery<PromptResult>> {
    const { kind, body, captured, registryId, validate } = order;
    // An entry whose flight is still under way is not dropped to make room, because its answer has
    // yet to be stored under it.
    const { entry, isNew } = await registry.change((entries) =>
      claimPromptIdempotencyKey(entries, registryId, order.proposedKey, (id) => flights.isUnderWay(id)),
    );
    if (entry.state === 'completed') {
      // The kind is hashed into the registry id, so a stored answer of the other kind means a
      // damaged record.
      if (entry.kind !== kind) throw promptRegistryIntegrityError();
      return createPromptDelivery(order, entry.deliveryId, validate(entry.response));
    }
    // An entry that was already pending stems from an earlier attempt, which the backend may have
    // taken on.
    let isOutcomeOpen = !isNew;
    const onOutcomeOpen = (): void => {
      isOutcomeOpen = true;
    };
    const endpoint = kind === 'batch' ? '/api/prompt/generate-batch' : '/api/prompt/generate';
    // Sent under the key of the entry and not the proposed one, so that the backend can recognise
    // a repeat.
    const attempt = { endpoint, body, key: entry.key, captured, signal, onOutcomeOpen };
    const answer = await sendWithRetry(session, attempt, timing);
    if (!answer.ok) {
      // mayRelease reads from copies of the answer, which leaves the body unread for responseError
      // below.
      const isOver = await mayRelease(answer, isOutcomeOpen);
      if (isOver) await releasePromptIdempotencyKey(registryId, entry.key);
      // Bound to isOver, because the message promises that nothing was charged.
      if (isOver && kind === 'batch' && answer.status === 404) {
        throw new Error('云端尚未部署整套提示词能力，请更新服务端后重试。此次操作未扣除积分。');
      }
      const failure = await session.responseError(answer);
      // It may have been made, and paid.
      if (!isOver) failure.message = failure.message.replace(/。?$/, '。原请求标识已安全保留，请稍后重试同一操作。');
      throw failure;
    }
    // A malformed answer throws here, before anything is stored. The entry stays pending, and the
    // next try goes out under the same key.
    const result = validate(await readBufferedJsonResponse(answer));
    const deliveryId = randomUUID();
    const completed = { ...entry, state: 'completed', kind, deliveryId, response: result } as CompletedPrompt;
    // Stored before the delivery is made out, which fails if the session has changed. The repeat
    // then finds the completed entry and returns it without sending again.
    await persistCompletedPromptDelivery(registryId, completed);
    return createPromptDelivery(order, deliveryId, result);
  }

  function persistCompletedPromptDelivery(registryId: string, completed: CompletedPrompt): Promise<void> {
    return registry.change((entries) => {
      // The entry may have been released or replaced while the answer was on its way; an answer
      // must not land under a foreign key.
      if (entries.get(registryId)?.key !== completed.key) throw promptRegistryIntegrityError();
      entries.set(registryId, completed);
      return { result: undefined, hasChanged: true };
    });
  }

  function createPromptDelivery(
    { captured, registryId }: PromptOrder,
    deliveryId: string,
    payload: PromptResult,
  ): PromptDelivery<PromptResult> {
    assertPromptSessionUnchanged(captured);
    return { payload, receipt: { registryId, deliveryId, userId: captured.userId } };
  }

  function releasePromptIdempotencyKey(registryId: string, key: string): Promise<void> {
    return registry.change((entries) => {
      // Deletes only while the entry still holds this key, so a newer claim on the same id
      // survives. Otherwise the registry is reported as unchanged.
      const hasChanged = entries.get(registryId)?.key === key && entries.delete(registryId);
      return { result: undefined, hasChanged };
    });
  }

  return {
    getPromptServiceConfig,
    generatePrompt,
    generatePromptBatch,
    generatePromptForDelivery,
    generatePromptBatchForDelivery,
    acknowledgePromptDelivery,
    fetchPromptWithRetry,
  };
}

/** Without a clear word of the backend, a refusal now says nothing about an attempt that it may have taken on before. */
async function mayRelease(answer: Response, isOutcomeOpen: boolean): Promise<boolean> {
  // Such a refusal keeps the key, whatever its status.
  if (isForeignRefusal(answer, await answer.clone().text())) return false;
  const isClear = isOrderRefusal(answer.status) || (await readPromptIdempotencyStatus(answer)) !== undefined;
  // Take a plain 400 that isOrderRefusal does not count as clear: it frees the key on a first
  // attempt, but not once an earlier attempt may have got through.
  return (isClear || !isOutcomeOpen) && shouldReleasePromptIdempotencyKey(answer);
}

/**
 * The trimmed form is what is stored and sent as the header.
 */
export function requirePromptIdempotencyKey(value: unknown): string {
  if (!isValidPromptIdempotencyKey(value)) throw new Error('提示词生成请求缺少有效的去重标识，请重新发起操作。');
  return String(value).trim();
}

/**
 * A body that cannot be read as JSON becomes an integrity error. In deliver that leaves the entry
 * pending, so the key is kept.
 */
export async function readBufferedJsonResponse(answer: Response): Promise<unknown> {
  return answer.json().catch(() => {
    throw new PromptResponseIntegrityError();
  });
}

/**
 * An additional member is refused as well as a missing one, and the user id must have 1 to 128
 * characters.
 */
export function isPromptDeliveryReceipt(value: unknown): value is PromptDeliveryReceipt {
  if (!hasExactKeys(value, ['registryId', 'deliveryId', 'userId'])) return false;
  const { registryId, deliveryId, userId } = value;
  const isUserId = typeof userId === 'string' && userId.length >= 1 && userId.length <= 128;
  return isRegistryId(registryId) && isUuid(deliveryId) && isUserId;
}
