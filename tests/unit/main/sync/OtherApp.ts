/*
 * Plays a second client of the cloud library, with its works, pins and canvases held in memory and
 * the pictures it downloads written to a folder. A sync turns the records into candidates with
 * hashed payloads, reads the change feed page by page, then pushes what the feed did not settle
 * and trashes what was removed here. The links remember the revision and hash last agreed with the
 * cloud, which tells whether this side, the other or both have changed. Changes to the public maps
 * reach the cloud when sync runs.
 */
import { createHash, randomUUID } from 'node:crypto';
import { readFile, stat, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import type { CloudLibraryAsset, CloudLibraryItem } from '../../../../main/cloud/cloudLibraryRecords.ts';
import type { CanvasProject, CanvasProjectVersion } from '../../../../shared/records/canvas.ts';
import type { GenerationJob } from '../../../../shared/records/generation.ts';
import type { CloudSyncKind, GalleryItem } from '../../../../shared/records/library.ts';
import type { CanvasQueueItem, CanvasRunStep, CanvasWorkflowRun } from '../../../../shared/records/workflow.ts';

interface Canvas {
  project: CanvasProject;
  queue: CanvasQueueItem[];
  runs: CanvasWorkflowRun[];
  steps: CanvasRunStep[];
  versions?: CanvasProjectVersion[];
  aiTasks?: unknown[];
}

/**
 * One local record in the form in which it travels, with file paths already replaced by
 * references. The hash covers the payload alone, so isDeleted has to be compared separately.
 */
interface Candidate {
  kind: CloudSyncKind;
  localId: string;
  title: string;
  mediaType: string;
  isDeleted: boolean;
  payload: object;
  hash: string;
  /** Paths by roles. */
  files: Map<string, string>;
}

/**
 * What the cloud and this app last agreed on for a record. A candidate with another hash has
 * changed here, an item with a higher revision has changed there.
 */
interface Link {
  kind: CloudSyncKind;
  localId: string;
  cloudItemId: string;
  revision: number;
  hash: string;
  assets: CloudLibraryAsset[];
  isDeleted: boolean;
}

const sha256 = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex');

/**
 * Sorts member names so that equal records give equal text whatever order they were built in: { b:
 * 1, a: [2] } becomes {"a":[2],"b":1}. Arrays keep their order, which therefore counts in the
 * hash.
 */
function writeSorted(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(writeSorted).join()}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value);
  const members = Object.entries(value).toSorted(([a], [b]) => a.localeCompare(b));
  return `{${members.map(([name, member]) => `${JSON.stringify(name)}:${writeSorted(member)}`).join()}}`;
}

const hashPayload = (payload: unknown): string => sha256(writeSorted(payload));

/** Every text that names a file, replaced. */
async function replacePaths(
  value: unknown,
  replace: (path: string) => Promise<string>,
  key = '',
  isMember = false,
): Promise<unknown> {
  // A direct member counts when its name ends in Path, an array element when the array's name ends
  // in Paths. So the texts in imagePath: 'x' and outputPaths: ['x'] are replaced, while a title is
  // left alone.
  if (typeof value === 'string') return key.endsWith(isMember ? 'Path' : 'Paths') ? replace(value) : value;
  if (Array.isArray(value)) return Promise.all(value.map((element) => replacePaths(element, replace, key)));
  if (typeof value !== 'object' || value === null) return value;
  const members = Object.entries(value).map(
    async ([name, member]) => [name, await replacePaths(member, replace, name, true)] as const,
  );
  return Object.fromEntries(await Promise.all(members));
}

function pick<Fields extends object>(record: Fields, names: string): Fields {
  return Object.fromEntries(Object.entries(record).filter(([name]) => names.split(' ').includes(name))) as Fields;
}

const projectFields =
  'id userId canvasKind title width height background nodes workflowNodes workflowEdges workflowQueue workflowSchemaVersion graphRevision repairSource personalCanvasHistory workflowSettings legacyWorkflowActivity viewport gridEnabled snapEnabled selectedNodeIds thumbnailPath createdAt updatedAt';
const queueFields =
  'id projectId userId sourcePath originalPath displayName contentHash status sortOrder attempt activeRunId error createdAt updatedAt';
const runFields =
  'id projectId queueItemId userId graphRevision status workflowSnapshot error createdAt startedAt finishedAt updatedAt';
const stepFields =
  'id runId nodeId nodeTitle status attempt idempotencyKey remoteJobId outputPaths selectedOutputIndex selectedOutputIndices dismissedOutputIndices estimatedPoints chargedPoints stale manualOverrides prompt error createdAt startedAt finishedAt updatedAt';
const pinFields = 'id userId imagePath mediaType title providerId modelId jobId presetId sortOrder createdAt';

const byAge = (a: { createdAt: string }, b: { createdAt: string }): number => (a.createdAt < b.createdAt ? -1 : 1);

/**
 * Another app on the user's account, written by somebody who knows only the records that travel. It keeps exactly their
 * agreed members, and has none of this app's rules for what two computers have changed at once.
 */
export class OtherApp {
  readonly works = new Map<string, { job: GenerationJob; isDeleted: boolean }>();
  readonly pins = new Map<string, GalleryItem>();
  readonly canvases = new Map<string, Canvas>();
  /**
   * Outlives the canvas itself, so that #apply can refuse a canvas that the feed still delivers as
   * live.
   */
  readonly #deletedCanvases = new Set<string>();
  readonly #links = new Map<string, Link>();
  readonly #fetched = new Map<string, string>();
  readonly #folder: string;
  readonly #cloud: BackendClient;
  readonly #userId: string;
  #cursor: string | undefined;

  constructor(folder: string, cloud: BackendClient, userId: string) {
    this.#folder = folder;
    this.#cloud = cloud;
    this.#userId = userId;
  }

  deleteCanvas(id: string): void {
    this.canvases.delete(id);
    this.#deletedCanvases.add(id);
  }

  /** The places behind it move up. */
  removePin(id: string): void {
    this.pins.delete(id);
    const inOrder = [...this.pins.values()].toSorted((a, b) => a.sortOrder - b.sortOrder);
    // Numbers from 0, so places 0, 2 and 3 become 0, 1 and 2. A pin whose place changes gets a new
    // hash and is pushed by a later sync.
    for (const [sortOrder, pin] of inOrder.entries()) this.pins.set(pin.id, { ...pin, sortOrder });
  }

  async sync(): Promise<void> {
    const candidates = new Map((await this.#listCandidates()).map((one) => [`${one.kind}:${one.localId}`, one]));
    const delivered = new Set<string>();
    const handled = new Set<string>();
    for (let hasMore = true; hasMore;) {
      const page = await this.#cloud.listCloudLibraryChanges(this.#cursor, 100);
      for (const item of page.items) {
        const key = `${item.kind}:${this.#localId(item)}`;
        delivered.add(key);
        if (await this.#receive(item, candidates.get(key))) handled.add(key);
      }
      // Kept when a page names no cursor, so the next sync goes on from here instead of starting
      // over.
      this.#cursor = page.nextCursor ?? this.#cursor;
      ({ hasMore } = page);
    }
    for (const [key, candidate] of candidates) {
      if (!handled.has(key)) await this.#push(candidate, this.#links.get(key));
    }
    for (const [key, link] of this.#links) {
      // A link without a candidate means that the record was removed here. #has spares the
      // conflict copies that #push has just added, which came after the candidates were listed.
      if (candidates.has(key) || delivered.has(key) || link.isDeleted || this.#has(link)) continue;
      const { revision } = await this.#cloud.trashCloudLibraryItem(link.cloudItemId);
      this.#links.set(key, { ...link, revision, isDeleted: true });
    }
  }

  /** True when the item needs no push any more. */
  async #receive(item: CloudLibraryItem, candidate: Candidate | undefined): Promise<boolean> {
    const link = this.#links.get(`${item.kind}:${this.#localId(item)}`);
    const isChangedHere = candidate && link && candidate.hash !== link.hash;
    const isChangedThere = link && item.revision > link.revision;
    // Both sides have changed: with the link at revision 3 and the item at 4, the push still
    // expects 3, which lets the cloud notice the conflict. A record that is on both sides without
    // a link is only linked for now.
    if (isChangedHere && isChangedThere) await this.#push(candidate, link);
    else if (candidate && !link && !item.conflictOfId) this.#link(item);
    else if (!isChangedHere) await this.#apply(item);
    // False leaves the push to sync. That is the case for a change made only here, and for a
    // record just linked, whose hash may differ from the item's.
    return Boolean(isChangedHere ? isChangedThere : link || !candidate || item.conflictOfId);
  }

  async #push(candidate: Candidate, link: Link | undefined): Promise<void> {
    const { kind, localId, title, mediaType, payload, files, hash, isDeleted } = candidate;
    // Checked before the hash, since a record that is live again can have the same payload as when
    // it was trashed.
    if (link?.isDeleted && !isDeleted) {
      this.#link(await this.#cloud.restoreCloudLibraryItem(link.cloudItemId), hash);
      return;
    }
    if (link?.hash === hash) {
      if (isDeleted && !link.isDeleted) this.#link(await this.#cloud.trashCloudLibraryItem(link.cloudItemId), hash);
      return;
    }
    const upload = async (known: CloudLibraryAsset[], itemId: string | null): Promise<string[]> => {
      const ids: string[] = [];
      for (const [role, path] of files) {
        // The role contains the digest of the bytes, so a known asset with the same role needs no
        // second upload.
        const asset = known.find((one) => one.role === role);
        const input = { itemId, role, mimeType: 'image/png' };
        ids.push((asset ?? (await this.#cloud.uploadCloudLibraryAsset(path, input))).id);
      }
      return ids;
    };
    const input = { kind, title, mediaType, sourceEntityId: localId, payload };
    const answer = await this.#cloud.putCloudLibraryItem(link?.cloudItemId ?? localId, {
      ...input,
      expectedRevision: link?.revision ?? 0,
      assetIds: await upload(link?.assets ?? [], null),
    });
    if (!answer.conflict) {
      // A work deleted before its first push is put and then trashed at once. The candidate's hash
      // is kept in the link, so an unchanged record is not pushed again.
      this.#link(isDeleted ? await this.#cloud.trashCloudLibraryItem(answer.item.id) : answer.item, hash);
      return;
    }
    // On a conflict the cloud's current state replaces the record here, and this app's version
    // lives on as the copy in answer.item.
    if (answer.current) await this.#apply(answer.current);
    const { id, revision, sourceEntityId, title: copyTitle, assets } = answer.item;
    // The copy gets the files under its own id, except for those it already holds, and is then
    // stored here as a separate record.
    const assetIds = await upload(assets, id);
    const copy = { ...input, title: copyTitle, sourceEntityId, expectedRevision: revision, assetIds };
    await this.#apply((await this.#cloud.putCloudLibraryItem(id, copy)).item);
  }

  async #apply(item: CloudLibraryItem): Promise<void> {
    const id = this.#localId(item);
    const userId = this.#userId;
    if (item.deletedAt) {
      const work = this.works.get(id);
      if (item.kind === 'canvas_project') this.deleteCanvas(id);
      else if (item.kind === 'gallery_item') this.pins.delete(id);
      else if (work) work.isDeleted = true;
    } else if (this.#deletedCanvases.has(id)) {
      // A canvas deleted here is trashed again instead of coming back. The early return keeps the
      // link below from overwriting the trashed state with this older item.
      this.#link(await this.#cloud.trashCloudLibraryItem(item.id));
      return;
    } else {
      const paths = new Map<string, string>();
      for (const asset of item.assets) paths.set(`cloud-asset://${asset.role}`, await this.#fetch(asset));
      // A reference without a matching asset, such as a local-only one, stays as it is.
      const place = (path: string): Promise<string> => Promise.resolve(paths.get(path) ?? path);
      const record = (await replacePaths(item.payload, place)) as Canvas & { job: GenerationJob; item: GalleryItem };
      if (item.kind === 'history_job') this.works.set(id, { job: { ...record.job, id, userId }, isDeleted: false });
      else if (item.kind === 'gallery_item') this.pins.set(id, { ...pick(record.item, pinFields), id, userId });
      else this.#keepCanvas(id, record, item.conflictOfId ? item.title : undefined);
    }
    this.#link(item);
  }

  #keepCanvas(id: string, received: Canvas, copyTitle: string | undefined): void {
    const userId = this.#userId;
    const known = this.canvases.get(id);
    const own = { projectId: id, userId };
    /** What is here and not in the received list stays. */
    const unite = <Item extends { id: string }>(here: Item[] = [], there: Item[] = []): Item[] => [
      ...here.filter((item) => !there.some((other) => other.id === item.id)),
      ...there,
    ];
    // True while a copy's payload still carries another project's id. Such a copy takes the title
    // of its cloud item and starts without queue, runs and steps; once pushed under its own id, it
    // is treated like any other canvas.
    const isCopy = copyTitle !== undefined && received.project.id !== id;
    this.canvases.set(id, {
      project: { ...pick(received.project, projectFields), id, userId, ...(isCopy && { title: copyTitle }) },
      queue: isCopy
        ? []
        : unite(
            known?.queue,
            received.queue.map((item) => ({ ...pick(item, queueFields), ...own })),
          ),
      runs: isCopy
        ? []
        : unite(
            known?.runs,
            received.runs.map((run) => ({ ...pick(run, runFields), ...own })),
          ),
      steps: isCopy
        ? []
        : unite(
            known?.steps,
            received.steps.map((step) => pick(step, stepFields)),
          ),
      ...(received.versions && { versions: received.versions.map((version) => ({ ...version, ...own })) }),
      ...(received.aiTasks && { aiTasks: received.aiTasks }),
    });
  }

  /**
   * Without a given hash the item's own payload is hashed. A candidate's hash can be compared with
   * it because #prepare also writes references in place of local paths.
   */
  #link(item: CloudLibraryItem, hash = hashPayload(item.payload)): void {
    const { kind, revision, assets, id: cloudItemId } = item;
    const localId = this.#localId(item);
    const isDeleted = Boolean(item.deletedAt);
    this.#links.set(`${kind}:${localId}`, { kind, localId, cloudItemId, revision, hash, assets, isDeleted });
  }

  /**
   * A conflict copy goes by its own id, which keeps it from taking the place of the record named
   * in sourceEntityId. An empty source id falls back to the item id as well.
   */
  #localId = ({ id, conflictOfId, sourceEntityId }: CloudLibraryItem): string =>
    conflictOfId ? id : sourceEntityId || id;

  #has({ kind, localId }: Link): boolean {
    const records = { history_job: this.works, gallery_item: this.pins, canvas_project: this.canvases };
    return records[kind].has(localId);
  }

  async #fetch({ id }: CloudLibraryAsset): Promise<string> {
    const path = this.#fetched.get(id) ?? join(this.#folder, `${id}.png`);
    if (!this.#fetched.has(id)) await writeFile(path, (await this.#cloud.downloadCloudLibraryAsset(id)).bytes);
    this.#fetched.set(id, path);
    return path;
  }

  async #listCandidates(): Promise<Candidate[]> {
    // The lists are put in a fixed order because the hash depends on it and uniting lists can
    // change it: runs go newest first, steps oldest first within their run. The extensions are
    // versions and aiTasks, where present.
    const canvases = [...this.canvases.values()].map(({ project, queue, runs, steps, ...extensions }) => {
      const newestFirst = runs.toSorted(byAge).toReversed();
      const ofRuns = newestFirst.flatMap(({ id }) => steps.filter(({ runId }) => runId === id).toSorted(byAge));
      const inOrder = queue.toSorted((a, b) => a.sortOrder - b.sortOrder || byAge(a, b));
      const payload = { project, queue: inOrder, runs: newestFirst, steps: ofRuns, ...extensions };
      return this.#prepare('canvas_project', project.id, project.title, 'canvas', payload);
    });
    return Promise.all([
      ...[...this.works].map(([id, { job, isDeleted }]) =>
        this.#prepare('history_job', id, '图片作品', 'image', { job }, isDeleted),
      ),
      ...[...this.pins].map(([id, item]) => this.#prepare('gallery_item', id, item.title, item.mediaType, { item })),
      ...canvases,
    ]);
  }

  async #prepare(
    kind: CloudSyncKind,
    localId: string,
    title: string,
    mediaType: string,
    record: object,
    isDeleted = false,
  ): Promise<Candidate> {
    const files = new Map<string, string>();
    // The round trip through JSON drops undefined members, so they hash the same as absent ones.
    const payload = await replacePaths(JSON.parse(JSON.stringify({ schemaVersion: 1, ...record })), async (path) => {
      if (/^(cloud-asset|local-only):/.test(path)) return path;
      if (!(await stat(path).catch(() => undefined))?.isFile()) {
        // For a missing file called "my cup.png" the reference ends in my%20cup.png; the folder
        // does not travel.
        return `local-only://${encodeURIComponent(basename(path))}`;
      }
      // Equal bytes get the same role, so two paths to the same picture share one upload.
      const role = `content-${sha256(await readFile(path))}`;
      files.set(role, path);
      return `cloud-asset://${role}`;
    });
    const hash = hashPayload(payload);
    return { kind, localId, title, mediaType, isDeleted, payload: payload as object, hash, files };
  }

  /**
   * Given fields win over the defaults. The canvas stays local until sync sends it, and the
   * returned id is what edit and deleteCanvas take.
   */
  makeCanvas(project: Partial<CanvasProject>): string {
    const id = randomUUID();
    const now = new Date().toISOString();
    this.canvases.set(id, {
      project: {
        id,
        userId: this.#userId,
        canvasKind: 'infinite',
        title: '',
        width: 1600,
        height: 1000,
        background: '#ffffff',
        nodes: [],
        workflowNodes: [],
        workflowEdges: [],
        workflowQueue: [],
        workflowSchemaVersion: 3,
        graphRevision: 1,
        workflowSettings: { templateId: 'blank', runnerIntent: 'paused', maxParallelNodes: 2, continueOnError: true },
        legacyWorkflowActivity: [],
        gridEnabled: true,
        snapEnabled: true,
        selectedNodeIds: [],
        createdAt: now,
        updatedAt: now,
        ...project,
      },
      queue: [],
      runs: [],
      steps: [],
    });
    return id;
  }

  /**
   * Throws for an id that is not in canvases. The revision goes up by one even if changes brings
   * its own graphRevision, because changes is spread first.
   */
  edit(id: string, changes: Partial<CanvasProject>): void {
    const canvas = this.canvases.get(id)!;
    const { graphRevision } = canvas.project;
    canvas.project = {
      ...canvas.project,
      ...changes,
      graphRevision: graphRevision + 1,
      updatedAt: new Date().toISOString(),
    };
  }
}
