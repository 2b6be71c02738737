import { isPlainObject } from '../../shared/isPlainObject.ts';
import { UnreadableAnswerError } from './managedRequestErrors.ts';

// What the app relies on of an answer, member by member. All other members pass as they were sent.

/** Gives the value as far as it fits; undefined for one that doesn't. */
export type Reader<Value> = (value: unknown) => Value | undefined;
type MemberReaders<Value> = { [Name in keyof Value]?: Reader<unknown> };

export const text: Reader<string> = (value) => (typeof value === 'string' ? value : undefined);
export const name: Reader<string> = (value) => text(value) || undefined;
export const anything: Reader<unknown> = (value) => value ?? {};
export const number: Reader<number> = (value) => (Number.isFinite(value) ? (value as number) : undefined);
export const flag: Reader<boolean> = (value) => (typeof value === 'boolean' ? value : undefined);

/** For what is shown or compared, whatever it is: the page fails to draw an object. */
export const plain: Reader<unknown> = (value) => (typeof value === 'object' ? undefined : value);

/** A record of such members, under any names. */
export const plainMembers: Reader<object> = (value) => {
  if (!isPlainObject(value)) return undefined;
  return Object.fromEntries(
    Object.entries(value).filter(([, member]) => member === null || plain(member) !== undefined),
  );
};

export type Words<Text extends string> = Text extends `${infer First} ${infer Rest}` ? First | Words<Rest> : Text;

/** The same reader for several members. */
export const each = <Names extends string>(
  reader: Reader<unknown>,
  names: Names,
): Record<Words<Names>, Reader<unknown>> =>
  Object.fromEntries(names.split(' ').map((member) => [member, reader])) as Record<Words<Names>, Reader<unknown>>;

/** For what the app keeps in another form than the backend. */
export const mapped =
  <Sent, Value>(reader: Reader<Sent>, map: (sent: Sent) => Value): Reader<Value> =>
  (value) => {
    const sent = reader(value);
    return sent === undefined ? undefined : map(sent);
  };

/** For what can be completed when it doesn't fit. */
export const or =
  <Value>(reader: Reader<Value>, fallback: Value): Reader<Value> =>
  (value) =>
    reader(value) ?? fallback;

export function oneOf<Value>(values: readonly Value[]): Reader<Value> {
  return (value) => values.find((known) => known === value);
}

/** An entry that doesn't fit is left out, the good ones beside it come. */
export function listOf<Entry>(readEntry: Reader<Entry>): Reader<Entry[]> {
  return (value) => {
    if (!Array.isArray(value)) return undefined;
    return value.map((entry) => readEntry(entry)).filter((entry) => entry !== undefined);
  };
}

/** Without one of the required members it doesn't fit; an optional one that doesn't is left out. */
export function record<Value>(required: MemberReaders<Value>, optional: MemberReaders<Value> = {}): Reader<Value> {
  return (value) => {
    if (!isPlainObject(value)) return undefined;
    const read = { ...value };
    for (const [member, reader] of Object.entries<Reader<unknown> | undefined>(required)) {
      read[member] = reader?.(value[member]);
      if (read[member] === undefined) return undefined;
    }
    for (const [member, reader] of Object.entries<Reader<unknown> | undefined>(optional)) {
      if (value[member] === undefined || value[member] === null) continue;
      read[member] = reader?.(value[member]);
    }
    return read as Value;
  };
}

/** For a record in which null says no more than a missing member. */
export const withoutNulls =
  <Value>(reader: Reader<Value>): Reader<Value> =>
  (value) => {
    if (!isPlainObject(value)) return undefined;
    return reader(Object.fromEntries(Object.entries(value).filter(([, member]) => member !== null)));
  };

/** For a record that may lack any of its members, but not all of them. */
export function partOf<Value>(members: MemberReaders<Value>): Reader<Value> {
  const read = record<Value>({}, members);
  const names = Object.keys(members) as (keyof Value)[];
  return (value) => {
    const part = read(value);
    return part && names.some((member) => part[member] !== undefined) ? part : undefined;
  };
}

/** What was no JSON at all reads as an empty record, but as this one. */
export const foreignPage: object = Object.freeze({});

/** Nothing believes an answer that has not passed here. */
export function readAnswer<Value>(answer: unknown, reader: Reader<Value>, message = '操作失败，请稍后重试。'): Value {
  const read = answer === foreignPage ? undefined : reader(answer);
  if (read === undefined) throw new UnreadableAnswerError(message);
  return read;
}
