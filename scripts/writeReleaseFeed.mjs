// Writes what installed apps renew themselves from: every file of a release under its hash, and their signed list.
// node scripts/writeReleaseFeed.mjs <folder of the app> <feed folder> <version> <file of the private key>
import { createHash, createPrivateKey, sign } from 'node:crypto';
import { copyFile, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';

const [app = '', feed = '', version, keyFile = ''] = process.argv.slice(2);
await mkdir(join(feed, 'files'), { recursive: true });

const files = [];
for (const entry of await readdir(app, { recursive: true, withFileTypes: true })) {
  if (!entry.isFile()) continue;
  const file = join(entry.parentPath, entry.name);
  const bytes = await readFile(file);
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  await copyFile(file, join(feed, 'files', sha256));
  files.push({ path: relative(app, file).replaceAll(sep, '/'), size: bytes.length, sha256 });
}
const release = Buffer.from(JSON.stringify({ version, files }));
await writeFile(join(feed, 'release.json'), release);
await writeFile(join(feed, 'release.json.sig'), sign(null, release, createPrivateKey(await readFile(keyFile))));
