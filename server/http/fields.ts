/*
 * Each reader looks up one member by name and either returns it with a checked type or throws the
 * malformed() error, so callers need no type checks of their own.
 */
import type { JsonRecord } from './Call.ts';
import { malformed } from './HttpError.ts';

// Members of request bodies, refused when their type is wrong.

export function readText(body: JsonRecord, name: string): string {
  const value = body[name];
  if (typeof value !== 'string') throw malformed();
  return value;
}

export function readOptionalText(body: JsonRecord, name: string): string | undefined {
  // Missing and null both count as not given; a number or a record still reaches readText and is
  // refused there.
  return body[name] === undefined || body[name] === null ? undefined : readText(body, name);
}

/** A whole number, 0 or more. */
export function readWhole(body: JsonRecord, name: string): number {
  const value = body[name];
  // Nothing is converted: "3", 1.5, NaN and 2 ** 53 are all turned away.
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
  // An empty list passes, since every() is true when there is nothing to test.
  if (!Array.isArray(value) || !value.every((entry) => typeof entry === 'string')) throw malformed();
  return value;
}
