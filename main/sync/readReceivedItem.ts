import { listFilePaths, replaceFilePaths } from '../../shared/filePathsInJson.ts';
import { isLocalOnlyPath } from '../../shared/localOnlyPaths.ts';
import type { GenerationJob } from '../../shared/records/generation.ts';
import type { CloudLibraryItem } from '../cloud/cloudLibraryRecords.ts';
import { isPendingStatus } from '../generation/isPendingStatus.ts';
import { isOfComputer } from '../library/workflowActivity.ts';
import { localIdForCloudItem } from './cloudPayloads.ts';
import { CLOUD_ASSET_PREFIX, toLocalOnlyPlaceholder } from './filePlaceholders.ts';
import { listDocuments, numberFiles } from './historyFiles.ts';
import { payloadShapes } from './receivedShapes.ts';

const ownRole = 'content-';
/** No record of the app comes near it. */
const mostLevels = 100;

/**
 * An item of the cloud library as everybody here sees it. Whoever knows the account's password can have written it, so it
 * names only files that came with it, and decides nothing on this computer. What can't be read at all holds nothing.
 */
export function readReceivedItem(item: CloudLibraryItem): CloudLibraryItem {
  const assets = item.assets.filter(({ role, sha256 }) => role === ownRole + sha256);
  return { ...item, assets, payload: attempt(() => readPayload(item)) ?? {} };
}

/** No text is so odd that it could keep the items beside it from coming. */
function attempt(read: () => object | undefined): object | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

function readPayload(item: CloudLibraryItem): object | undefined {
  if (isDeeperThan(mostLevels, item.payload)) return undefined;
  const payload = payloadShapes[item.kind](readMember(item.payload, ''));
  if (item.kind === 'history_job' && payload) return endJob(payload as { job: GenerationJob });
  return item.kind === 'canvas_project' && !isFolderName(localIdForCloudItem(item)) ? undefined : payload;
}

/**
 * The id of a canvas is the name of the folder with its files. Some systems don't tell capitals apart: there, the id of
 * another canvas in capitals would be the other one's folder, which goes with the canvas.
 */
function isFolderName(id: string): boolean {
  const isInCapitals = /^[\dA-F-]{36}$/i.test(id) && /[A-F]/.test(id);
  return /^[\w-]{1,128}$/.test(id) && !isInCapitals;
}

/** Work under way elsewhere comes when it is done. Here it would be taken up, and might be paid, once more. */
function endJob({ job, ...rest }: { job: GenerationJob }): object | undefined {
  if (!isPendingStatus(job.status)) return { job, ...rest };
  return job.results.length > 0 ? { job: { ...job, status: 'partial' }, ...rest } : undefined;
}

function readMember(value: unknown, name: string): unknown {
  if (typeof value === 'string') return readText(value, name);
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map((element) => readMember(element, name));
  const members = Object.entries(value).filter(([member]) => !isOfComputer(member));
  return readDocuments(Object.fromEntries(members.map(([member, content]) => [member, readMember(content, member)])));
}

/** Documents in a history name their files by the list beside them. Without a list that fits they name none here. */
function readDocuments(record: Record<string, unknown>): object {
  const documents = listDocuments(record).map(([member, text]) => [member, writePlainly(text)] as const);
  if (documents.length === 0) return record;
  const named = listFilePaths(...documents.map(([, text]) => text));
  const { assetPaths } = record;
  const isListed = Array.isArray(assetPaths) && assetPaths.length === named.length;
  if (isListed) return numberFiles({ ...record, ...Object.fromEntries(documents) });
  const places = new Map(named.map((path) => [path, readText(path, 'Path')]));
  const texts = documents.map(([member, text]) => [member, replaceFilePaths(text, places)]);
  return { ...record, ...Object.fromEntries(texts) };
}

/** JSON can say the same in many ways. Paths are only found, by everybody, in the one in which the app writes it. */
const writePlainly = (text: string): string =>
  /\\u00[2-7]|Path"\s|Path":\s/.test(text) ? JSON.stringify(JSON.parse(text)) : text;

/** Where a file is named, there is one that came along, or the name of one that stayed elsewhere. */
function readText(text: string, name: string): string {
  const isAsset = text.startsWith(CLOUD_ASSET_PREFIX);
  if (!/Paths?$/.test(name)) return isAsset ? toLocalOnlyPlaceholder(text) : text;
  const isKnown = isAsset ? text.startsWith(CLOUD_ASSET_PREFIX + ownRole) : isLocalOnlyPath(text);
  return isKnown ? text : toLocalOnlyPlaceholder(text);
}

function isDeeperThan(levels: number, value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some((member) => isDeeperThan(levels - 1, member));
}
