// The notices that the packages in the app ask to have with them.
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';

const bundledPackages = 'dist/bundled-packages.json';

/** Learns from each bundle which packages are in it. */
export function createPackageList() {
  /** @type {Set<string>} */
  const folders = new Set();
  return {
    /** @returns {import('rolldown').Plugin} */
    createPlugin: () => ({
      name: 'list-packages',
      generateBundle(_options, bundle) {
        const assets = Object.values(bundle).flatMap((part) => (part.type === 'asset' ? part.originalFileNames : []));
        for (const id of [...this.getModuleIds(), ...assets]) {
          const [folder] = /node_modules[/\\](?:@[^/\\]+[/\\])?[^/\\?]+/.exec(id) ?? [];
          if (folder) folders.add(folder.replaceAll('\\', '/'));
        }
      },
    }),
    save: () => writeFile(bundledPackages, JSON.stringify([...folders].toSorted())),
  };
}

/**
 * Writes one file with the notices of all packages in the bundles, of those in the other folders, and the texts that lie in
 * `packaging/licenses`.
 * @param {string} file @param {string[]} packageFolders
 */
export async function writeLicenses(file, packageFolders) {
  const folders = [...JSON.parse(await readFile(bundledPackages, 'utf8')), ...packageFolders];
  const notices = new Map(await Promise.all(folders.map(readNotice)));
  for (const name of await readdir('packaging/licenses')) {
    notices.set(basename(name, '.txt'), await readFile(join('packaging/licenses', name), 'utf8'));
  }
  const texts = [...notices].map(([name, text]) => `${'='.repeat(80)}\n${name}\n${'='.repeat(80)}\n\n${text.trim()}\n`);
  await writeFile(file, `Tovira contains the following software.\n\n${texts.join('\n')}`);
}

/** @param {string} folder @returns {Promise<[name: string, text: string]>} */
async function readNotice(folder) {
  const { name, version } = JSON.parse(await readFile(join(folder, 'package.json'), 'utf8'));
  const files = await readdir(folder);
  const notices = files.filter((file) => /^(licen[cs]e|notice|copying)/i.test(file));
  const texts = await Promise.all(notices.map((file) => readFile(join(folder, file), 'utf8')));
  // Packages with native libraries tell there under which terms each of these is used.
  const readme = await readFile(join(folder, 'README.md'), 'utf8').catch(() => '');
  const [, terms] = /^## Licensing\r?\n(.+)/ms.exec(readme) ?? [];
  if (terms?.includes('|')) texts.push(terms);
  else if (files.includes('versions.json')) throw new Error(`${name} lacks the terms of its native libraries.`);
  if (texts.length === 0) throw new Error(`${name} has no licence text.`);
  return [`${name} ${version}`, texts.join('\n\n')];
}
