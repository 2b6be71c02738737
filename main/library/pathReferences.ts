import { resolve } from 'node:path';
import { moveOutputIndices } from './moveOutputIndices.ts';

type JsonObject = Record<string, unknown>;

/** Stands for a value that goes away with its file; no stored value equals it. */
export const REMOVED_PATH_REFERENCE = Symbol('removed path reference');

/** Every file that a stored value names: the texts under keys that end in "Path" or "Paths". */
export function collectPathFields(value: unknown, paths = new Set<string>(), key = ''): Set<string> {
  if (typeof value === 'string') {
    if (/Paths?$/.test(key)) paths.add(value);
  } else if (Array.isArray(value)) {
    for (const element of value) collectPathFields(element, paths, key);
  } else if (isObject(value)) {
    for (const [name, field] of Object.entries(value)) collectPathFields(field, paths, name);
  }
  return paths;
}

/** As `scrubPathReferenceValue` for a stored JSON text; one that cannot be parsed stays. */
export function scrubJsonPathReferences<Text extends string | null>(json: Text, target: string): Text | string {
  if (json === null) return json;
  let value: unknown;
  try {
    value = JSON.parse(json);
  } catch {
    return json;
  }
  const scrubbed = scrubPathReferenceValue(value, target);
  return JSON.stringify(scrubbed === REMOVED_PATH_REFERENCE ? null : scrubbed);
}

/** The value without everything that names the file; an object whose own picture it is goes as a whole. */
export function scrubPathReferenceValue(value: unknown, target: string): unknown {
  if (typeof value === 'string') return sameResolvedPath(value, target) ? REMOVED_PATH_REFERENCE : value;
  if (Array.isArray(value)) {
    return value.map((element) => scrubPathReferenceValue(element, target)).filter(isKept);
  }
  if (!isObject(value)) return value;
  if (sameResolvedPath(value.imagePath, target) || sameResolvedPath(value.sourcePath, target)) {
    return REMOVED_PATH_REFERENCE;
  }
  const outputs = value.outputPaths ?? value.resultPaths;
  const removed = Array.isArray(outputs) ? outputs.flatMap((path, i) => (sameResolvedPath(path, target) ? i : [])) : [];
  const fields = Object.entries(removed.length > 0 ? moveOutputIndices(value, removed) : value)
    .map(([key, field]) => [key, scrubPathReferenceValue(field, target)] as const)
    .filter(([, field]) => isKept(field));
  return Object.fromEntries(fields);
}

/** True when the text names the target, an absolute path. Addresses never do. */
export function sameResolvedPath(text: unknown, target: string): boolean {
  if (typeof text !== 'string' || !text.trim()) return false;
  if (text === target) return true;
  return !/^[a-z][a-z\d+.-]*:\/\//i.test(text) && resolve(text) === target;
}

function isObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null;
}

function isKept(value: unknown): boolean {
  return value !== REMOVED_PATH_REFERENCE;
}
