import { listFilePaths, replaceFilePaths } from '../../shared/filePathsInJson.ts';
import { isPlainObject } from '../../shared/isPlainObject.ts';
import { LOCAL_ONLY_PREFIX } from '../../shared/localOnlyPaths.ts';
import { isPlaceholder } from './filePlaceholders.ts';

type Fields = Record<string, unknown>;

/** Lists of paths repeat what is named beside them. Nobody reads them. */
const pathLists = /(Paths":)\[(?:"(?:[^"\\]|\\.)*",?)*\]/g;

/** The documents that a step in the history of a retouch project holds as texts, by their members. */
export const listDocuments = (step: Fields): [member: string, text: string][] =>
  Object.entries(step).flatMap(([member, text]) =>
    member.endsWith('Json') && typeof text === 'string' ? [[member, text.replace(pathLists, '$1[]')]] : [],
  );

/**
 * The history as it travels. Its documents name their files by their numbers in the list beside them, which every computer
 * has for itself: folders tell who works there.
 */
export function hideFolders(history: unknown): unknown {
  if (Array.isArray(history)) return history.map(hideFolders);
  if (!isPlainObject(history)) return history;
  return numberFiles(
    Object.fromEntries(Object.entries(history).map(([member, value]) => [member, hideFolders(value)])),
  );
}

export function numberFiles(step: Fields): Fields {
  const documents = listDocuments(step);
  const paths = listFilePaths(...documents.map(([, text]) => text));
  // Other apps keep no list. What came from elsewhere without one has no files here.
  const isListed = step.assetPaths !== undefined || !paths.every(isPlaceholder);
  const numbers = new Map(isListed ? paths.map((path, index) => [path, LOCAL_ONLY_PREFIX + index]) : []);
  const numbered = documents.map(([member, text]) => [member, replaceFilePaths(text, numbers)]);
  return { ...(isListed && { assetPaths: paths }), ...step, ...Object.fromEntries(numbered) };
}
