import { isPlainObject } from '../../shared/isPlainObject.ts';
import { malformed } from './HttpError.ts';

// Bodies of requests and their members, refused when they are not of the type that they must have.

export type JsonRecord = Record<string, unknown>;

export function requireRecord(value: unknown): JsonRecord {
  if (!isPlainObject(value)) throw malformed();
  return value;
}

export function parseRecord(text: string): JsonRecord {
  if (countRecords(text) > mostRecords) throw malformed();
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw malformed();
  }
  if (isDeeper(value, mostLevels)) throw malformed();
  return requireRecord(value);
}

/** More than the largest canvas has. Nobody else is served while they are read, however small they are. */
const mostRecords = 3_000_000;

function countRecords(text: string): number {
  let count = 0;
  for (let at = 0; at < text.length; at += 1) if (text[at] === '{' || text[at] === '[') count += 1;
  return count;
}

/** Far below the depth at which writing it down again would fail. */
const mostLevels = 500;

function isDeeper(value: unknown, levels: number): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some((one) => isDeeper(one, levels - 1));
}

/** The JSON record that a form carries beside its files. */
export function readFormRequest(form: FormData): JsonRecord {
  const request = form.get('request');
  if (typeof request !== 'string') throw malformed();
  return parseRecord(request);
}

export function readText(body: JsonRecord, name: string): string {
  const value = body[name];
  if (typeof value !== 'string') throw malformed();
  return value;
}

export function readOptionalText(body: JsonRecord, name: string): string | undefined {
  return body[name] === undefined || body[name] === null ? undefined : readText(body, name);
}

/** A whole number, 0 or more. */
export function readWhole(body: JsonRecord, name: string): number {
  const value = body[name];
  if (!Number.isSafeInteger(value) || (value as number) < 0) throw malformed();
  return value as number;
}

export function readChoice<Choice extends string>(body: JsonRecord, name: string, choices: readonly Choice[]): Choice {
  const choice = choices.find((one) => one === body[name]);
  if (choice === undefined) throw malformed();
  return choice;
}

export function readTexts(body: JsonRecord, name: string): string[] {
  const value = body[name];
  if (!Array.isArray(value) || !value.every((entry) => typeof entry === 'string')) throw malformed();
  return value;
}

/** A list with 1 to `limit` records. */
export function readRecords(body: JsonRecord, name: string, limit: number): JsonRecord[] {
  const value = body[name];
  if (!Array.isArray(value) || value.length === 0 || value.length > limit) throw malformed();
  return value.map(requireRecord);
}
