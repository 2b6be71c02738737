import { verify } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fetchPatiently } from '../cloud/fetchPatiently.ts';
import { readResponseBytesWithLimit } from '../cloud/readResponseBytesWithLimit.ts';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';

/** Where releases are published, and the key that proves them to be the vendor's. */
export interface ReleaseFeed {
  url: string;
  publicKey: string;
}

export interface ReleaseFile {
  /** In the folder of the installed app. */
  path: string;
  size: number;
  sha256: string;
}

export interface Release {
  version: string;
  files: ReleaseFile[];
}

/** What the app was packaged with; undefined when that was nothing. */
export async function findReleaseFeed(): Promise<ReleaseFeed | undefined> {
  try {
    return JSON.parse(await readFile(join(import.meta.dirname, '../resources/updates.json'), 'utf8')) as ReleaseFeed;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

/** The newest release. One that the vendor has not signed counts for nothing, wherever it comes from. */
export async function readNewestRelease({ url, publicKey }: ReleaseFeed): Promise<Release> {
  const [release, signature] = await Promise.all(
    ['release.json', 'release.json.sig'].map(async (name) => {
      return Buffer.from(await readResponseBytesWithLimit(await fetchFromFeed(url, name)));
    }),
  );
  if (!verify(null, release!, publicKey, signature!)) throw new Error('The release is not signed by the vendor.');
  return JSON.parse(release!.toString()) as Release;
}

export async function fetchFromFeed(url: string, name: string): Promise<Response> {
  const response = await fetchPatiently(`${url}/${name}`);
  if (!response.ok) throw new Error(`The release feed answered ${response.status} for ${name}.`);
  return response;
}
