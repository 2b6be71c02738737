import { createHash } from 'node:crypto';

/** One order for every computer, whatever its language: another one would send all records again. */
const { compare } = new Intl.Collator('en');

/** What a member counts as. Undefined leaves it out. */
type ReadMember = (value: unknown, name: string) => unknown;

/** The same text for the same content, in whatever order its members came. */
export function stableStringify(value: unknown, read: ReadMember = (member) => member): string {
  if (typeof value !== 'object' || value === null) return JSON.stringify(value ?? null);
  if (Array.isArray(value)) return `[${value.map((element) => stableStringify(read(element, ''), read)).join(',')}]`;
  const members = Object.entries(value)
    .map(([name, member]) => [name, read(member, name)] as const)
    .filter(([, member]) => member !== undefined)
    .toSorted(([a], [b]) => compare(a, b))
    .map(([name, member]) => `${JSON.stringify(name)}:${stableStringify(member, read)}`);
  return `{${members.join(',')}}`;
}

export function hashJson(value: unknown, read?: ReadMember): string {
  return createHash('sha256').update(stableStringify(value, read)).digest('hex');
}
