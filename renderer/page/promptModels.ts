/*
 * Works out which prompt models the page can offer and which one applies. The service's config is
 * checked entry by entry, or turned into a list of one when it names a single model, and the
 * user's choice is then looked up in that list. A stored choice is checked only for its form when
 * read; whether it is still offered is settled by `resolvePromptModel`.
 */
import type { PromptServiceConfig, PromptServiceModel } from '../../shared/records/prompt.ts';
import { keep, readRecord } from './pageStorage.ts';

type PromptProvider = 'aliyun' | 'volcano';

/** A text model of the prompt service that the page can offer. */
export interface PromptModel extends PromptServiceModel {
  providerId: PromptProvider;
  supportsImages: boolean;
}

export interface PromptModelSelection {
  providerId: PromptProvider;
  modelId: string;
}

const storageKey = 'lensmora.prompt-model-selection.v1';

export const isPromptProvider = (value: unknown): value is PromptProvider => value === 'aliyun' || value === 'volcano';
/**
 * Takes 3 to 128 characters, the first a letter or digit. Null and undefined fail as empty text,
 * while a number is tested by its digits, so passing does not prove that the value is a string.
 */
export const isValidModelId = (value: unknown): boolean =>
  /^[a-zA-Z0-9][a-zA-Z0-9._:-]{2,127}$/.test(String((value as string | null | undefined) ?? ''));
export const isPositiveInteger = (value: unknown): value is number => Number.isInteger(value) && (value as number) > 0;

export function isValidPromptModel(entry: unknown): entry is PromptModel {
  if (typeof entry !== 'object' || entry === null || Array.isArray(entry)) return false;
  const model = entry as Partial<PromptModel>;
  // An optional price may be missing, but a present one that is zero, negative or fractional
  // rejects the whole entry.
  const isOptionalPrice = (price: unknown): boolean => price === undefined || isPositiveInteger(price);
  return (
    isPromptProvider(model.providerId) &&
    isValidModelId(model.modelId) &&
    typeof model.displayName === 'string' &&
    model.displayName.trim() !== '' &&
    model.displayName.length <= 80 &&
    isPositiveInteger(model.costPoints) &&
    isOptionalPrice(model.textOnlyCostPoints) &&
    isOptionalPrice(model.imageInputCostPoints) &&
    typeof model.supportsImages === 'boolean'
  );
}

export function promptModelLabel(providerId: string, modelId: string): string {
  if (providerId === 'volcano') return '豆包提示词模型';
  return modelId.startsWith('qwen') ? '千问提示词模型' : modelId;
}

/** The models that the service offers; older servers name a single one. */
export function listPromptModels(config: PromptServiceConfig | null | undefined): PromptModel[] {
  if (config?.available !== true) return [];
  const models = Array.isArray(config.models) ? config.models.filter(isValidPromptModel) : [];
  // Bad entries drop out one by one; the single-model form below is tried only when none is left.
  if (models.length > 0) return models;
  const { providerId, modelId, costPoints, pricingVersion } = config;
  if (!isPromptProvider(providerId) || !modelId || !isValidModelId(modelId) || !isPositiveInteger(costPoints))
    return [];
  const displayName = promptModelLabel(providerId, modelId);
  return [{ providerId, modelId, displayName, costPoints, pricingVersion, supportsImages: true }];
}

/** The user's choice when it is offered, else the service's default, else the first model. */
export function resolvePromptModel(
  config: PromptServiceConfig | null | undefined,
  selection?: { providerId: string; modelId: string } | null,
): PromptModel | null {
  const models = listPromptModels(config);
  // Both ids must match. Without a selection both are undefined, which fits no listed model.
  const find = (providerId?: string, modelId?: string): PromptModel | undefined =>
    models.find((model) => model.providerId === providerId && model.modelId === modelId);
  // The default is completed id by id: a config with `defaultModelId` but no `defaultProviderId`
  // pairs it with `providerId`. An empty list ends in null.
  return (
    find(selection?.providerId, selection?.modelId) ??
    find(config?.defaultProviderId ?? config?.providerId, config?.defaultModelId ?? config?.modelId) ??
    models[0] ??
    null
  );
}

export function readPromptModelSelection(): PromptModelSelection | null {
  // The empty object lets a missing record fall through to the check, which then answers null.
  const { providerId, modelId } = readRecord(storageKey) ?? {};
  return isPromptProvider(providerId) && isValidModelId(modelId) ? { providerId, modelId: String(modelId) } : null;
}

export function storePromptModelSelection(model: PromptModelSelection): void {
  // Without a browser window nothing is kept.
  if (typeof window === 'undefined') return;
  keep(storageKey, JSON.stringify(model));
}
