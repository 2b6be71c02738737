import { createPromptIdempotencyKey } from '../../../shared/promptIdempotencyKey.ts';
import type { ImportedImage } from '../../../shared/records/images.ts';
import type { PromptGenerationRequest, PromptGenerationResult } from '../../../shared/records/prompt.ts';
import type { PromptModel } from '../../page/promptModels.ts';
import type { PromptHistoryRecord } from './promptHistory.ts';
import { imagePromptRuleText, videoPromptRuleText } from './promptRuleTexts.ts';
import { findPromptTarget, matchPromptTarget, type PromptAssistantMode } from './promptTargets.ts';

/** What the user asks the assistant for. */
export interface PromptDraft {
  mode: PromptAssistantMode;
  targetId: string;
  productName: string;
  text: string;
  /** In the order in which they were chosen. */
  preferences: readonly string[];
  productImage: ImportedImage | null;
  referenceImage: ImportedImage | null;
}

export const startPromptDraft = (mode: PromptAssistantMode, fieldTitle: string): PromptDraft => ({
  mode,
  targetId: matchPromptTarget(mode, fieldTitle).id,
  productName: '',
  text: '',
  preferences: [],
  productImage: null,
  referenceImage: null,
});

/** The product stays the same. */
export const changePromptMode = (draft: PromptDraft, mode: PromptAssistantMode): PromptDraft => ({
  ...draft,
  mode,
  targetId: 'custom',
  text: '',
  preferences: [],
});

export const countPromptImages = ({ productImage, referenceImage }: PromptDraft): number =>
  [productImage, referenceImage].filter(Boolean).length;

/** A question needs words or a picture; a prompt can be written from its target alone. */
export const isPromptDraftComplete = (draft: PromptDraft): boolean =>
  draft.mode !== 'text' || draft.text.trim() !== '' || countPromptImages(draft) > 0;

/** What the model is told besides the product's name and pictures. A free question goes out as it was typed. */
function composeRequirements({ mode, targetId, text, preferences }: PromptDraft): string {
  if (mode === 'text') return text.trim();
  const { title, instruction } = findPromptTarget(mode, targetId);
  return [
    `生成目标：${title}。${instruction}`,
    text.trim(),
    preferences.length > 0 ? `补充偏好：${preferences.join('、')}` : '',
    mode === 'video' ? videoPromptRuleText : imagePromptRuleText,
  ]
    .filter(Boolean)
    .join('；');
}

export type PromptRequest = ReturnType<typeof createPromptRequest>;

/** Each is an order of its own. */
export function createPromptRequest(draft: PromptDraft, { providerId, modelId }: PromptModel) {
  const { mode, productName, productImage, referenceImage } = draft;
  return {
    mediaType: mode,
    providerId,
    modelId,
    productName: (mode !== 'text' && productName.trim()) || undefined,
    extraRequirements: composeRequirements(draft),
    productImagePath: productImage?.sourceImagePath,
    referenceImagePath: referenceImage?.sourceImagePath,
    idempotencyKey: createPromptIdempotencyKey('single'),
  } satisfies PromptGenerationRequest;
}

/** What the history keeps of an answer. */
export function describePromptAnswer(
  draft: PromptDraft,
  model: PromptModel,
  request: PromptRequest,
  { prompt, costPoints, createdAt }: PromptGenerationResult,
): Omit<PromptHistoryRecord, 'id'> {
  const { productName = '', idempotencyKey: _key, ...sent } = request;
  return {
    ...sent,
    productName,
    style: '',
    scene: '',
    hasProductImage: draft.productImage !== null,
    hasReferenceImage: draft.referenceImage !== null,
    generationTarget: findPromptTarget(draft.mode, draft.targetId).title,
    selectedRequirements: [...draft.preferences],
    manualRequirements: draft.text.trim(),
    modelDisplayName: model.displayName,
    prompt,
    costPoints,
    createdAt,
  };
}
