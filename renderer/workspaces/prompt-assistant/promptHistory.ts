/*
 * Keeps the answers of all users in one localStorage array and gives each caller only the part of
 * one user. Every change reads the whole array, rebuilds that user's part, puts the others'
 * records behind it and writes everything back. Adding and removing answer the user's new list, so
 * a caller can show it without loading again. Nothing is sorted: the order comes from putting new
 * records in front.
 */
import { readRecord } from '../../page/pageStorage.ts';
import { createId } from '../../utils/createId.ts';
import type { PromptAssistantMode } from './promptTargets.ts';

export interface PromptHistoryRecord {
  id: string;
  /** Whose answer it is: the accounts of one computer never see each other's. */
  userId?: string | undefined;
  createdAt: string;
  /** "image" in old entries. */
  mediaType?: PromptAssistantMode;
  productName: string;
  style: string;
  scene: string;
  /**
   * The whole text sent to the model, including the target and rules for images and videos; the
   * user's own words are in manualRequirements.
   */
  extraRequirements: string;
  hasProductImage: boolean;
  hasReferenceImage: boolean;
  productImagePath?: string | undefined;
  referenceImagePath?: string | undefined;
  generationTarget?: string;
  selectedRequirements?: string[];
  manualRequirements?: string;
  prompt: string;
  costPoints: number;
  providerId: string;
  modelId: string;
  modelDisplayName?: string;
}

/**
 * Counts per user, not for the whole array: a 31st answer pushes out that user's oldest and nobody
 * else's.
 */
export const promptHistoryLimit = 30;
const storageKey = 'lensmora.prompt-history.v1';

/**
 * Asks only for what a record can't do without: an id, a time and a prompt, which may be empty.
 * Other fields can be missing in old entries whatever the type says.
 */
function isHistoryRecord(value: unknown): value is PromptHistoryRecord {
  if (typeof value !== 'object' || value === null) return false;
  const { id, createdAt, prompt } = value as Partial<PromptHistoryRecord>;
  return Boolean(id && createdAt) && typeof prompt === 'string';
}

/**
 * Anything but an array counts as an empty history. Entries that fail the check are skipped one by
 * one, and the next write drops them from the storage for good.
 */
function readStoredRecords(): PromptHistoryRecord[] {
  const stored: unknown = readRecord(storageKey);
  return Array.isArray(stored) ? stored.filter(isHistoryRecord) : [];
}

/** Replaces the records of one user, and answers them. */
function storeRecords(records: PromptHistoryRecord[], userId: string | undefined): PromptHistoryRecord[] {
  // Read afresh so that other users' records survive the write. Records without a user form a
  // group of their own: JSON leaves an undefined userId out, and it reads back as undefined.
  const others = readStoredRecords().filter((record) => record.userId !== userId);
  localStorage.setItem(storageKey, JSON.stringify([...records, ...others]));
  return records;
}

/** The user's last answers, newest first. */
export function loadPromptHistory(userId?: string): PromptHistoryRecord[] {
  // Filtering has to come before the cut, or another user's records would use up the 30 places.
  return readStoredRecords()
    .filter((record) => record.userId === userId)
    .slice(0, promptHistoryLimit);
}

/** Fails when the storage is full: the caller then has to save the answer another way. */
export function addPromptHistoryRecord(record: Omit<PromptHistoryRecord, 'id'>): PromptHistoryRecord[] {
  // The new id comes after the spread, so it wins over one that slipped in with the record. With
  // 30 records stored this makes 31, and the cut below drops the last.
  const records = [{ ...record, id: createId() }, ...loadPromptHistory(record.userId)];
  return storeRecords(records.slice(0, promptHistoryLimit), record.userId);
}

/**
 * The user has to be the one the record belongs to; otherwise it isn't in the filtered list and
 * stays stored. An unknown id removes nothing.
 */
export function removePromptHistoryRecord(id: string, userId?: string): PromptHistoryRecord[] {
  return storeRecords(
    loadPromptHistory(userId).filter((record) => record.id !== id),
    userId,
  );
}

export function describePromptHistoryRequirements(record: PromptHistoryRecord): string {
  // Falls back to the sent text only where the typed one is missing. An empty typed text stays
  // empty, which keeps the composed rules out of the display. Preferences A and B with the text "
  // C " give "A；B；C"; with nothing at all the result is "无".
  const typedText = (record.manualRequirements ?? record.extraRequirements ?? '').trim();
  return [...(record.selectedRequirements ?? []), typedText].filter(Boolean).join('；') || '无';
}
