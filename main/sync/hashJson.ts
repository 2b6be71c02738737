import { createHash } from 'node:crypto';

/** One order for every computer, whatever its language: another one would send all records again. */
const { compare } = new Intl.Collator('en');

/** What a member counts as. Undefined leaves it out. */
type ReadMember = (value: unknown, name: string) => unknown;

/**
 * The same text for the same content, in whatever order its members came. Long workflows take their time, while the page
 * waits for answers: no lists are made on the way.
 */
export function stableStringify(value: unknown, read: ReadMember = (member) => member): string {
  if (typeof value !== 'object' || value === null) return JSON.stringify(value ?? null);
  let text = '';
  if (Array.isArray(value)) {
    for (const element of value) text += `${text && ','}${stableStringify(read(element, ''), read)}`;
    return `[${text}]`;
  }
  for (const name of Object.keys(value).toSorted(compare)) {
    const member = read((value as Record<string, unknown>)[name], name);
    if (member !== undefined) text += `${text && ','}${JSON.stringify(name)}:${stableStringify(member, read)}`;
  }
  return `{${text}}`;
}

export function hashJson(value: unknown, read?: ReadMember): string {
  return createHash('sha256').update(stableStringify(value, read)).digest('hex');
}
