import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';

export const builtMark = 'dist/.built';
const folders = ['platform', 'main', 'bridge', 'shared', 'renderer', 'server', 'scripts', 'packaging'];
const sources = [...folders, 'package.json', 'package-lock.json', 'vite.config.ts'];

/** @param {string} path @param {number} time @returns {boolean} */
function changedSince(path, time) {
  const entry = statSync(path);
  if (entry.mtimeMs > time) return true;
  return entry.isDirectory() && readdirSync(path).some((name) => changedSince(join(path, name), time));
}

/** True when nothing that goes into dist/ has changed since it was built. */
export function isBuildCurrent() {
  const built = statSync(builtMark, { throwIfNoEntry: false });
  return built !== undefined && !sources.some((path) => changedSince(path, built.mtimeMs));
}
