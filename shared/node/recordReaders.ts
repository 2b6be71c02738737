import { isPlainObject } from '../isPlainObject.ts';

// What the app relies on of records from elsewhere, member by member. All other members pass as they were sent.

/** Gives the value as far as it fits; undefined for one that doesn't. */
export type Reader<Value> = (value: unknown) => Value | undefined;
/** Only a choice says which texts or numbers it takes. */
type Loose<Value> = Value extends string
  ? string
  : Value extends number
    ? number
    : Value extends readonly (infer Entry)[]
      ? Loose<Entry>[]
      : Value;
type MemberReader<Value> = Reader<Value> | Reader<Loose<Exclude<Value, undefined>>>;
type MemberReaders<Value> = { [Name in keyof Value]?: MemberReader<Value[Name]> };

export const text: Reader<string> = (value) => (typeof value === 'string' ? value : undefined);
export const name: Reader<string> = (value) => text(value) || undefined;
export const anything: Reader<never> = (value) => (value ?? {}) as never;
/** For what the app keeps, but never looks into. */
export const opaque: Reader<never> = (value) => (isPlainObject(value) ? (value as never) : undefined);
export const number: Reader<number> = (value) => (Number.isFinite(value) ? (value as number) : undefined);
export const flag: Reader<boolean> = (value) => (typeof value === 'boolean' ? value : undefined);

/** For what is shown or compared, whatever it is: the page fails to draw an object. */
export const plain: Reader<never> = (value) => (typeof value === 'object' ? undefined : (value as never));

/** A record of such members, under any names. */
export const plainMembers: Reader<never> = (value) => {
  if (!isPlainObject(value)) return undefined;
  const members = Object.entries(value).filter(([, member]) => member === null || plain(member) !== undefined);
  return Object.fromEntries(members) as never;
};

/** A record of such members, under any names; one that doesn't fit is left out. */
export const membersOf =
  <Value>(reader: Reader<Value>): Reader<Record<string, Value>> =>
  (value) => {
    if (!isPlainObject(value)) return undefined;
    const members = Object.entries(value).map(([member, content]) => [member, reader(content)] as const);
    return Object.fromEntries(members.filter(([, content]) => content !== undefined)) as Record<string, Value>;
  };

type Words<Text extends string> = Text extends `${infer First} ${infer Rest}` ? First | Words<Rest> : Text;

/** The same reader for several members. */
export const each = <Value, Names extends string>(
  reader: Reader<Value>,
  names: Names,
): Record<Words<Names>, Reader<Value>> =>
  Object.fromEntries(names.split(' ').map((member) => [member, reader])) as Record<Words<Names>, Reader<Value>>;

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

/** Without one of the needed members there is no record; any other that doesn't fit is left out. */
export const shape =
  <Value>() =>
  <Names extends string>(
    needed: Words<Names> extends keyof Value ? Names : never,
    members: { [Name in keyof Value]-?: MemberReader<Value[Name]> },
  ): Reader<Value> => {
    const names = new Set<string>(needed.split(' '));
    const [required, optional] = [true, false].map((isNeeded) =>
      Object.fromEntries(Object.entries(members).filter(([member]) => names.has(member) === isNeeded)),
    );
    const read = record<Value>(required as object, optional as object);
    const isKept = ([member, content]: [string, unknown]): boolean => content !== null || !(member in members);
    return (value) => read(isPlainObject(value) ? Object.fromEntries(Object.entries(value).filter(isKept)) : value);
  };

/** Every choice is named, or nothing compiles. */
export const choice =
  <Choice extends string>(choices: Record<Choice, 1>): Reader<Choice> =>
  (value) =>
    typeof value === 'string' && Object.hasOwn(choices, value) ? (value as Choice) : undefined;
