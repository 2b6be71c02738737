/*
 * Replaces a folder in serialized records and compares the result with records written for the new
 * folder from the start. Paths in nested JSON and in keys must follow, while look-alikes must
 * stay.
 */
import { expect, test } from 'vitest';
import { replaceFolder } from '../../../shared/replaceFolder.ts';

/**
 * The first target contains $&, which String.replace would expand to the matched text.
 */
const cases = [
  ['another drive and user', String.raw`C:\Users\ann\data`, String.raw`D:\$&\data`],
  ['elsewhere', '/home/ann/data', '/media/photos'],
  ['into itself', '/home/ann/data', '/home/ann/data/tovira'],
] as const;

test.each(cases)('files follow their folder in every text that names them: %s', (_case, from, to) => {
  const separator = from.includes('\\') ? '\\' : '/';
  /** A record with one path in every form in which records hold them, and others that only look like it. */
  const write = (folder: string): string => {
    const path = [folder, 'works', 'a.png'].join(separator);
    // Three layers of JSON turn one backslash of the path into eight.
    const history = JSON.stringify({ before: JSON.stringify({ path }) });
    const others = [`${from}-old${separator}a.png`, `/backup${from}${separator}a.png`];
    return JSON.stringify({ paths: [path, ...others], history, [`none\0${path}`]: true });
  };
  expect(JSON.parse(replaceFolder(write(from), from, to))).toEqual(JSON.parse(write(to)));
  // A second run changes nothing, even where the new folder lies inside the old one.
  expect(replaceFolder(write(to), from, to)).toBe(write(to));
  const file = `${separator}a.png`;
  expect([from + file, `/backup${from}${file}`].map((path) => replaceFolder(path, from, to))).toEqual([
    to + file,
    `/backup${from}${file}`,
  ]);
});
