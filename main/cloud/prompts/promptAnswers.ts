/*
 * Checks an answer member by member and builds a new result from what passed. Every mismatch ends
 * in the same integrity error, thrown by check, whose assertion also narrows the types for the
 * lines after it. The single and the batch form share the points and the time, and differ in their
 * prompts.
 */
import type { PromptBatchGenerationResult, PromptGenerationResult } from '../../../shared/records/prompt.ts';
import { PromptResponseIntegrityError } from '../backendErrors.ts';

// What a prompt answer must look like before it is kept or shown.

const longestPrompt = 2200;
const maximumPrompts = 128;

type Members = Record<string, unknown>;

/**
 * The order of the keys does not matter, but an additional one fails just as a missing one does.
 * Arrays and null fail too.
 */
export function hasExactKeys(value: unknown, keys: readonly string[]): value is Members {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false;
  const own = Object.keys(value);
  return own.length === keys.length && keys.every((key) => own.includes(key));
}

/**
 * Whatever Date.parse can read in up to 64 characters passes, and it stays text.
 */
export function isValidIsoTimestamp(value: unknown): value is string {
  return typeof value === 'string' && value.length <= 64 && !Number.isNaN(Date.parse(value));
}

const isNonNegativeInteger = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0;
/**
 * Blank text fails, while the length counts the spaces around the prompt as well.
 */
const isPrompt = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= longestPrompt;
const isNodeId = (value: unknown): value is string =>
  typeof value === 'string' && value.length >= 1 && value.length <= 128;

function check(isValid: boolean): asserts isValid {
  if (!isValid) throw new PromptResponseIntegrityError();
}

function readCommonFields({ success, costPoints, remainingPoints, createdAt }: Members) {
  check(
    success === true &&
      isNonNegativeInteger(costPoints) &&
      isNonNegativeInteger(remainingPoints) &&
      isValidIsoTimestamp(createdAt),
  );
  return { costPoints, remainingPoints, createdAt };
}

export function validatePromptGenerateResponse(value: unknown): PromptGenerationResult {
  check(hasExactKeys(value, ['success', 'prompt', 'costPoints', 'remainingPoints', 'createdAt']));
  const common = readCommonFields(value);
  const { prompt } = value;
  check(isPrompt(prompt));
  // These are the same five members as checked above, so a stored result passes again when it is
  // read back.
  return { success: true, prompt, ...common };
}

/** With the nodes that were asked for, the answer must name exactly these, in this order. */
export function validatePromptBatchGenerateResponse(
  value: unknown,
  expectedNodeIds?: readonly string[],
): PromptBatchGenerationResult {
  check(hasExactKeys(value, ['success', 'prompts', 'costPoints', 'remainingPoints', 'createdAt']));
  const common = readCommonFields(value);
  const items: unknown = value.prompts;
  // An empty batch fails, as does one of more than 128 prompts.
  check(Array.isArray(items) && items.length >= 1 && items.length <= maximumPrompts);
  const prompts = items.map((item: unknown) => {
    check(hasExactKeys(item, ['nodeId', 'prompt']));
    const { nodeId, prompt } = item;
    check(isNodeId(nodeId) && isPrompt(prompt));
    return { nodeId, prompt };
  });
  const nodeIds = prompts.map(({ nodeId }) => nodeId);
  // Duplicates shrink the set: ids a, a give 1 against 2 and fail.
  check(new Set(nodeIds).size === nodeIds.length);
  // Compared as JSON, so the order counts: a, b asked and b, a answered fails.
  check(!expectedNodeIds || JSON.stringify(expectedNodeIds) === JSON.stringify(nodeIds));
  return { success: true, prompts, ...common };
}
