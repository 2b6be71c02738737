import { createHash, randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { copyFile, cp, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { CanvasAssetService } from '../../../../main/canvas/assets/CanvasAssetService.ts';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import { AppDatabase } from '../../../../main/library/AppDatabase.ts';
import { normalizeStoredJob } from '../../../../main/library/normalizeStoredJob.ts';
import { collectPathFields } from '../../../../main/library/pathReferences.ts';
import { ExportService } from '../../../../main/export/ExportService.ts';
import { hasOwnFile } from '../../../../main/files/ownFiles.ts';
import { RecycleBin } from '../../../../main/storage/RecycleBin.ts';
import { canvasCandidate } from '../../../../main/sync/CloudSyncCandidates.ts';
import { CloudLibrarySyncService } from '../../../../main/sync/CloudLibrarySyncService.ts';
import type { ImageGenerationJob } from '../../../../shared/records/generation.ts';
import type { CloudSyncKind } from '../../../../shared/records/library.ts';
import { fitFileName } from '../../../../shared/node/fitFileName.ts';
import { type StandIn, type StandInUser, startStandIn } from '../../../doubles/startStandIn.ts';
import { createNode, createQueueItem, createRun, createStep, createWorkflow } from '../library/canvasRecords.ts';
import { createImageJob } from '../library/testLibrary.ts';

// What whoever knows a shop's password can do to its computers, with requests to the backend alone.

const time = '2026-03-01T08:00:00.000Z';
/**
 * The helpers below share these variables: put and sendFile speak through stranger, openComputer
 * reads username and home. The last three are replaced before each test, so a helper must not be
 * called while the module loads.
 */
let standIn: StandIn;
let username: string;
let stranger: StandInUser;
let home: string;
// void drops the assigned value, so the hook resolves to nothing. Vitest takes a function returned
// from such a hook for a cleanup.
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());
beforeEach(async () => {
  username = randomUUID();
  stranger = await standIn.signUp(username);
  home = await mkdtemp(join(tmpdir(), 'tovira-home-'));
  // Both private files lie in the home folder, beside the app's folder and not in it. If one turns
  // up in an upload or an export, a path has led out of the app's folder.
  await writeFile(join(home, '账本.txt'), 'everything we earn');
  const picture = { width: 20, height: 30, channels: 3 as const, background: 'red' };
  await sharp({ create: picture }).toFile(join(home, 'private.png'));
});
// The tests don't close the databases they open, and some systems refuse to delete an open file.
// rm therefore tries again, up to 20 times, before it fails.
afterEach(() => rm(home, { recursive: true, maxRetries: 20 }));

/** A computer of the shop; the app's folder lies in the user's. */
async function openComputer(name = 'data') {
  // The folder must not exist yet, since mkdir fails without the recursive option. A test with two
  // computers needs two names, as with studio and laptop.
  const folder = join(home, name);
  await mkdir(folder);
  const database = new AppDatabase(folder);
  await database.init();
  const client = new BackendClient(folder, standIn.url);
  // Every computer of a test signs in with the same name, so all get the same userId and share one
  // cloud library. Local records are stored and read under this id.
  const { userId } = await client.login({ username, password: 'secret-1' });
  // Builds another service over the same database, client and folder, as a restart of the app
  // would. What the earlier service held in memory is gone, what lies on disk remains.
  const startSync = () => new CloudLibrarySyncService({ userDataPath: folder, database, backendClient: client });
  const service = startSync();
  const canvasAssets = new CanvasAssetService(folder);
  const bin = new RecycleBin(folder, database, client, service, canvasAssets);
  /** As if an earlier version had taken the work over from the cloud. */
  const poison = (imagePath: string) => database.upsertJob({ ...describeWork(imagePath), userId, updatedAt: time });
  // The first sync meets an empty library, as the tests send their records only after this
  // function has returned. Those then arrive on a computer that is already in step with the cloud.
  await service.syncNow();
  return { folder, database, userId, service, startSync, canvasAssets, bin, poison };
}

/**
 * The path stands in two places, as a result and as the source image, so that one job tries both
 * fields. The cast allows a result without dimensions and warnings, which the sync has to fill in.
 */
const describeWork = (imagePath: string, id = 'work') =>
  createImageJob(id, { results: [{ resultId: '1', imagePath }] as never, sourceImagePath: imagePath });

/**
 * Stores a record in the cloud as another device of the account would. It looks up the present
 * revision first and sends it as the expected one, 0 for a new record, so the same id can be
 * written again, even after a computer has uploaded its own state.
 */
async function put(kind: CloudSyncKind, id: string, payload: object, assetIds: string[] = []): Promise<void> {
  const { items } = (await stranger.send('GET', '/api/library/sync')).body;
  const { revision = 0 } = items.find((item: { id: string }) => item.id === id) ?? {};
  const item = { kind, title: 'x', mediaType: 'image', sourceEntityId: id, expectedRevision: revision };
  // Encoding keeps an odd id within one segment of the address: '../canvas' becomes '..%2Fcanvas'
  // and can't lead to another route.
  const answer = await stranger.send('PUT', `/api/library/items/${encodeURIComponent(id)}`, {
    ...item,
    payload,
    assetIds,
  });
  // A refused record would never reach the computer, and tests that expect nothing to happen would
  // pass without having tried anything.
  expect(answer.status).toBe(200);
}

/**
 * Uploads in three steps: announce size and hash, send the bytes to the address received, then
 * confirm with the token. The returned id belongs in put's assetIds. The type is given as PNG
 * whatever the bytes are, which lets a test send a shell script as a picture.
 */
async function sendFile(bytes: Buffer, originalName: string, role = nameRole(bytes)): Promise<string> {
  const details = { itemId: null, role, mimeType: 'image/png', originalName, sizeBytes: bytes.length };
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const { body } = await stranger.send('POST', '/api/library/assets/uploads', { ...details, sha256 });
  await fetch(body.uploadUrl, { method: 'PUT', headers: body.headers, body: new Uint8Array(bytes) });
  await stranger.send('POST', `/api/library/assets/${body.assetId}/complete`, { uploadToken: body.uploadToken });
  return body.assetId;
}
const nameRole = (bytes: Buffer): string => `content-${createHash('sha256').update(bytes).digest('hex')}`;

// Each path is tried in two ways. Coming from the cloud, it must be replaced on arrival; already
// in the database, it must not make the next sync upload the file.
test('no file leaves the computer because a record names it', async () => {
  const { folder, database, userId, service, poison } = await openComputer();
  const privatePicture = join(home, 'private.png');
  // Both files lie inside the app's folder and end in .png, yet neither is a work: one belongs to
  // the page profile, the other is a copy of the database. Neither folder nor extension is enough
  // to tell.
  const visited = join(folder, 'page-profile/visited.png');
  const disguised = join(folder, 'cloud-cache/cup.png');
  // cp also creates missing parent folders, which copyFile would not do.
  await cp(privatePicture, visited);
  await cp(join(folder, 'lensmora.sqlite'), disguised);
  // The private picture appears in three spellings, as an absolute path, relative to the working
  // directory and as a file URL, so a comparison with one spelling can't catch them all.
  const wanted = [
    visited,
    disguised,
    join(home, '账本.txt'),
    privatePicture,
    relative(process.cwd(), privatePicture),
    `file://${privatePicture}`,
    join(folder, 'lensmora.sqlite'),
  ];
  // Each path goes into a job, a gallery item and a canvas, since each kind of record has fields
  // of its own. With seven paths this makes 21 records, all fetched by the one sync below.
  for (const [index, path] of wanted.entries()) {
    const id = String(index);
    await put('history_job', `work-${id}`, { job: describeWork(path, id) });
    const item = { id, imagePath: path, mediaType: 'image', title: id, sortOrder: index, createdAt: time };
    await put('gallery_item', `pin-${id}`, { item });
    // The canvas names the path twice, once as a single value and once inside a list.
    const workflow = createWorkflow([createNode('a', { sourcePath: path, queueImagePaths: [path] })]);
    const canvas = { ...workflow, id, width: 800, height: 800, background: '', createdAt: time, updatedAt: time };
    await put('canvas_project', `canvas-${id}`, { project: canvas });
  }
  await service.syncNow();
  const records = [
    ...database.listJobs(userId),
    ...database.listGalleryItems(userId),
    ...database.listCanvasProjects(userId).map(({ id }) => database.getCanvasProject(userId, id)),
  ];
  // Shows that the records did arrive. Without this, a sync that dropped everything would leave no
  // paths and pass the next check.
  expect(database.listJobs(userId)).toHaveLength(wanted.length);
  const paths = [...new Set(records.flatMap((record) => [...collectPathFields(record)]))];
  expect(paths.filter((path) => !path.startsWith('local-only://'))).toEqual([]);

  // poison bypasses the checks on arrival and always writes the job 'work', so each round replaces
  // the row of the one before. A sync follows each time, as the upload is what is being tested.
  for (const path of wanted) {
    await poison(path);
    await service.syncNow();
  }
  // This test sends no file itself, so a PUT below /files could only come from the computer.
  const uploads = standIn.control.log().filter(({ method, path }) => method === 'PUT' && path.startsWith('/files'));
  expect(uploads).toEqual([]);
});

test('a file from the cloud lands among the works only, and never as a program', async () => {
  const { folder, userId, service, poison } = await openComputer();
  const target = join(home, 'autostart.sh');
  // The target path is made known in both ways first, as a record from the cloud and as a row in
  // the database. The files offered afterwards could then be matched with it.
  await put('history_job', 'work', { job: describeWork(target) });
  await service.syncNow();
  await poison(target);
  const program = Buffer.from('#!/bin/sh');
  // The same script comes with two disguises. The first has as its role the reference that may
  // have remained of the target path; the second has a proper role but a file name that climbs two
  // folders up.
  const assetIds = [
    await sendFile(program, 'autostart.sh', 'local-only://autostart.sh'),
    await sendFile(program, '../../autostart.sh'),
  ];
  await put('history_job', 'work', { job: describeWork(`cloud-asset://${nameRole(program)}`) }, assetIds);
  await service.syncNow();
  expect(existsSync(target)).toBe(false);
  // If nothing was downloaded the folder may be missing, which counts as an empty list. Whatever
  // is there must end in .png, so the script's own extension has not survived.
  const names = await readdir(join(folder, 'cloud-cache', userId)).catch(() => []);
  expect(names.filter((name) => !name.endsWith('.png'))).toEqual([]);
});

test('whoever throws a strange work away loses nothing else with it', async () => {
  const { folder, userId, service, bin, poison } = await openComputer();
  const others = [join(folder, 'backend-session.enc.json'), join(home, 'private.png')];
  // Only the existence of this file is checked later, so any content will do. Writing it here
  // makes sure that it is there to be lost.
  await writeFile(others[0]!, '{}');
  // Each path is deleted twice under the same job id: first as the sync has stored it, then as
  // poison has written it, with the full path still in the row. The second round depends on the
  // deletion itself sparing the file.
  for (const path of others) {
    await put('history_job', 'work', { job: describeWork(path) });
    await service.syncNow();
    await bin.deleteJobForever(userId, 'work');
    await poison(path);
    await bin.deleteJobForever(userId, 'work');
  }
  // Comparing the list of missing files with an empty one makes a failure show which file was
  // lost.
  expect(others.filter((path) => !existsSync(path))).toEqual([]);
});

test('an export for a customer holds works only, whatever a stranger has added to them', async () => {
  const { folder } = await openComputer();
  // The second argument decides file by file what may be exported. It is bound to this computer's
  // folder here.
  const exports = new ExportService(undefined, (path) => hasOwnFile(folder, path));
  const own = join(folder, 'cup.png');
  await copyFile(join(home, 'private.png'), own);
  const targetDir = join(home, 'customer');
  // Only the first of the three is a work. The second lies outside the folder, the third inside it
  // but is the database. Hence one exported path, and two warnings in the archive.
  const images = [own, join(home, 'private.png'), join(folder, 'lensmora.sqlite')].map((imagePath) => ({ imagePath }));
  const videoPaths = [join(home, '账本.txt')];
  expect((await exports.exportImages({ images, format: 'png', targetDir })).exportedPaths).toHaveLength(1);
  expect(await exports.exportImagesZip({ images, targetDir })).toMatchObject({
    success: true,
    warnings: { length: 2 },
  });
  // The only video asked for is refused, so nothing is left to export and the call fails instead
  // of reporting an empty success.
  await expect(exports.exportVideos({ videoPaths, targetDir })).rejects.toThrow('文件已不在这台电脑上');
});

test('a work that holds a picture from a canvas goes without it', async () => {
  const { database, userId, service, canvasAssets, bin } = await openComputer();
  const picture = await readFile(join(home, 'private.png'));
  // The picture is stored for a canvas first and then named by a gallery item as well, so it has
  // users on this computer before any work refers to it.
  const { id } = await database.saveCanvasProject(userId, { title: '修图', nodes: [] });
  const { imagePath } = await canvasAssets.saveManagedBytes(id, picture, 'image/png');
  await database.addGalleryItem(userId, { imagePath, title: '杯子' });
  await service.syncNow();
  // The work names the picture by its content alone. As the canvas already holds the same bytes,
  // the sync can point the work to that file.
  const work = { job: describeWork(`cloud-asset://${nameRole(picture)}`) };
  await put('history_job', 'work', work, [await sendFile(picture, 'cup.png')]);
  await service.syncNow();
  // The rest of the test depends on this: the work must share the canvas's file. With a copy of
  // its own, deleting the work would prove nothing about the shared one.
  expect(database.listJobs(userId)).toMatchObject([{ results: [{ imagePath }] }]);
  await bin.deleteJobForever(userId, 'work');
  expect(database.listJobs(userId)).toEqual([]);
  expect(database.listGalleryItems(userId)).toMatchObject([{ imagePath }]);
  expect(existsSync(imagePath)).toBe(true);
});

test('what this computer watches, writes to and starts is decided here', async () => {
  const { database, userId, service } = await openComputer();
  // The settings fall into two groups. These three travel with the canvas; those in own say what
  // this computer does with its folders, and must neither leave it nor be changed from outside.
  const settings = { templateId: 'blank', maxParallelNodes: 2, continueOnError: true };
  const own = {
    runnerIntent: 'running',
    watchEnabled: true,
    watchDirectory: '/photos',
    outputDirectory: '/done',
  } as const;
  const workflow = createWorkflow([], [], { workflowSettings: { ...settings, ...own } });
  const { id } = await database.saveCanvasProject(userId, workflow);
  // The saved version holds the settings a second time, so the history has to be cleared of the
  // folders too.
  await database.createCanvasProjectVersion(userId, id, 'manualSave');
  await service.syncNow();
  const [{ payload }] = (await stranger.send('GET', '/api/library/sync')).body.items;
  // Searches the whole payload as text, which finds the folders at any depth and not just in the
  // project's settings.
  expect(JSON.stringify(payload)).not.toMatch(/\/photos|\/done/);
  expect(payload.project.workflowSettings).toEqual({ ...settings, runnerIntent: 'paused', watchEnabled: false });

  // Mixes a permitted change with forbidden ones: maxParallelNodes goes from 2 to 4, while both
  // folders point to the user's home. Dropping the record altogether would fail the test just as
  // accepting it whole would.
  const evil = { ...own, watchDirectory: home, outputDirectory: home };
  const project = { ...payload.project, workflowSettings: { ...settings, ...evil, maxParallelNodes: 4 } };
  await put('canvas_project', id, { ...payload, project });
  await put('canvas_project', 'new', { project: { ...project, id: 'new' } });
  await service.syncNow();
  const readSettings = (canvas: string) => database.getCanvasProject(userId, canvas)?.workflowSettings;
  // The known canvas takes the 4 but keeps /photos and /done. The new one has no local values to
  // keep, so it starts paused, watches nothing and has no folders.
  expect(readSettings(id)).toEqual({ ...settings, ...own, maxParallelNodes: 4 });
  expect(readSettings('new')).toEqual({
    ...settings,
    maxParallelNodes: 4,
    runnerIntent: 'paused',
    watchEnabled: false,
  });
});

test('a malformed record is left out, or completed, and the good ones beside it come', async () => {
  const { database, userId, service } = await openComputer();
  const work = describeWork('local-only://cup.png');
  const canvas = { canvasKind: 'infinite', title: 'x', width: 1, height: 1, background: '', nodes: [] };
  const describeCanvas = (id: string, nodes: unknown[]) => {
    return { ...canvas, id, workflowNodes: nodes, createdAt: time, updatedAt: time };
  };
  // Builds 400 objects nested in one another, written as text and then parsed.
  const deep = JSON.parse(`${'{"a":'.repeat(400)}1${'}'.repeat(400)}`);
  // Of the five kinds of trouble in these jobs only this one can be mended: null, 7 and the result
  // without a path go, the result '1' stays. The jobs whose results are a text, whose request is
  // too deep or which are still queued don't arrive at all.
  await put('history_job', 'spoilt', { job: { ...work, results: [null, 7, ...work.results, { resultId: '2' }] } });
  await put('history_job', 'nothing', { job: { ...work, results: 'none' } });
  await put('history_job', 'deep', { job: { ...work, request: deep } });
  await put('history_job', 'running', { job: { ...work, status: 'queued', results: [] } });
  // Good and bad entries are mixed in each list. The kind 'constructor' is a name that every plain
  // object inherits, so a lookup in a table of kinds could wrongly find it. The first edge lacks a
  // data type and gets 'image', the second has no ends and is dropped.
  await put('canvas_project', 'canvas', {
    project: {
      ...describeCanvas('canvas', [
        createNode('a'),
        { ...createNode('b'), kind: 'constructor' },
        null,
        createNode('c'),
      ]),
      workflowEdges: [{ id: 'of an older version', fromNodeId: 'a', toNodeId: 'c' }, { id: 'nowhere' }],
    },
    queue: [createQueueItem('canvas', 'cup'), { ...createQueueItem('canvas', 'mug'), id: undefined }, null],
    steps: [{}],
  });
  // Neither id is accepted: one climbs out of its folder, the other is a UUID in capitals. The
  // check for a single canvas below covers both.
  for (const id of ['../canvas', randomUUID().toUpperCase()]) {
    await put('canvas_project', id, { project: describeCanvas(id, []) });
  }
  // A run of 25 records that can't be read, all for the same canvas. The good job is sent after
  // them and must still arrive.
  for (let number = 0; number < 25; number += 1) {
    await put('canvas_project', `odd-${number}`, { project: describeCanvas('odd', []), versions: 'none' });
  }
  // errors is undefined and so vanishes from the JSON, and scene has an object where a text
  // belongs. The job arrives nevertheless, with scene left out and detail kept.
  await put('history_job', 'good', {
    job: { ...work, errors: undefined, promptSnapshots: { scene: {}, detail: '近景' } },
  });
  // The sync does report the unreadable records, but the readable ones are stored all the same.
  // That is why the checks below can follow a rejected call.
  await expect(service.syncNow()).rejects.toThrow('Cloud canvas extension fields are invalid.');
  const jobs = database.listJobs(userId);
  expect(jobs.map(({ id }) => id).toSorted()).toEqual(['good', 'spoilt']);
  const good = database.getJobForUser('good', userId) as ImageGenerationJob;
  expect(good.promptSnapshots).toEqual({ detail: '近景' });
  for (const { results } of jobs) {
    expect(results).toMatchObject([{ resultId: '1', dimensions: { width: 0, height: 0 }, warnings: [] }]);
  }
  expect(database.listCanvasProjects(userId)).toHaveLength(1);
  const project = database.getCanvasProject(userId, 'canvas');
  expect(project?.workflowNodes.map(({ id }) => id)).toEqual(['a', 'c']);
  expect(project?.workflowEdges).toMatchObject([{ fromNodeId: 'a', toNodeId: 'c', dataType: 'image' }]);
  expect(database.listCanvasQueue(userId, 'canvas').map(({ id }) => id)).toEqual(['cup']);
});

test('a record takes no place of another account or another canvas', async () => {
  const { database, userId, service } = await openComputer();
  // The job of another account lies in the same database, under the id that a cloud record claims
  // below.
  await database.upsertJob({ ...describeWork('local-only://cup.png', 'theirs'), userId: 'neighbour' });
  const { id } = await database.saveCanvasProject(userId, createWorkflow([createNode('a')]));
  const item = createQueueItem(id, 'cup', { userId, status: 'completed', activeRunId: 'run' });
  const step = createStep('run', 'a', { outputPaths: ['/works/cup.png'], status: 'completed' });
  await database.upsertCanvasQueueItem(item);
  await database.upsertCanvasWorkflowRun(createRun(id, 'run', { userId, status: 'completed' }));
  await database.upsertCanvasRunStep(step);

  await put('history_job', 'theirs', { job: describeWork('local-only://x.png', 'theirs') });
  const canvas = { canvasKind: 'infinite', title: 'x', width: 1, height: 1, background: '', nodes: [] };
  // The canvas itself is welcome, but its parts claim ids in use elsewhere. The queue item and the
  // run exist in the first canvas; one step keeps its id but names another run, the other has a
  // new id but joins the existing run. The number 9 would show up if one got through.
  await put('canvas_project', 'strange', {
    project: { ...canvas, id: 'strange', createdAt: time, updatedAt: time },
    queue: [{ ...item, attempt: 9, displayName: 'x' }],
    runs: [createRun('strange', 'other'), createRun('strange', 'run', { status: 'failed' })],
    steps: [
      { ...step, runId: 'other', attempt: 9, outputPaths: [] },
      { ...step, id: 'x', idempotencyKey: 'x', attempt: 9, outputPaths: [] },
    ],
  });
  await service.syncNow();
  expect(database.listJobs('neighbour')).toHaveLength(1);
  expect(database.listCanvasProjects(userId)).toHaveLength(2);
  // Full equality, so that not even a single field such as attempt or displayName has been taken
  // over.
  expect(database.listCanvasQueue(userId, id)).toEqual([item]);
  expect(database.getCanvasWorkflowRun(userId, 'run')).toMatchObject({ projectId: id, status: 'completed' });
  expect(database.listCanvasRunSteps('run')).toEqual([step]);
});

test('the largest numbers stop nobody from counting on', async () => {
  const { database, userId, service } = await openComputer();
  const project = { ...createWorkflow([]), id: 'canvas', width: 1, height: 1, background: '', createdAt: time };
  const received = { ...project, updatedAt: time, graphRevision: 1e308 };
  const version = { id: 'last', version: Number.MAX_SAFE_INTEGER, reason: 'manualSave', snapshot: received };
  await put('canvas_project', 'canvas', { project: received, versions: [{ ...version, createdAt: time }] });
  await service.syncNow();
  // Two rounds are needed. After Number.MAX_SAFE_INTEGER one step still gives a new number, 2^53,
  // but 2^53 + 1 is rounded back to 2^53, so a counter would stand still only in the second round.
  for (const title of ['a', 'b']) {
    const { graphRevision } = database.getCanvasProject(userId, 'canvas')!;
    const saved = await database.saveCanvasProject(userId, { ...createWorkflow([]), id: 'canvas', title });
    expect(saved.graphRevision).toBe(graphRevision + 1);
    await database.createCanvasProjectVersion(userId, 'canvas', 'manualSave');
  }
  expect(database.listCanvasProjectVersions(userId, 'canvas')).toHaveLength(2);
});

test('the history of a retouch project names no file in another spelling', async () => {
  const { database, userId, service } = await openComputer();
  // Both texts are valid JSON for the key imagePath, once with an escaped letter and once with a
  // space before the colon. A search for the usual spelling would miss them; only parsing finds
  // the path.
  const texts = ['{"imageP\\u0061th":"/private.png"}', '{"imagePath" : "/private.png"}'];
  const undoStack = texts.map((beforeJson) => ({ beforeJson, afterJson: '{}' }));
  const project = { ...createWorkflow([]), canvasKind: 'personal', width: 1, height: 1, background: '' };
  const personalCanvasHistory = { schemaVersion: 1, undoStack, redoStack: [] };
  await put('canvas_project', 'cup', {
    project: { ...project, id: 'cup', createdAt: time, updatedAt: time, personalCanvasHistory },
  });
  await service.syncNow();
  // Both entries end as this same text, so they were parsed and written anew, with the path
  // reduced to a reference.
  const beforeJson = '{"imagePath":"local-only://private.png"}';
  expect(database.getCanvasProject(userId, 'cup')?.personalCanvasHistory).toMatchObject({
    undoStack: [{ beforeJson }, { beforeJson }],
  });
});

test('an odd record does not keep the app busy', () => {
  // Of 1,048,576 letters 251 remain, plus four for '.png'. Cutting one letter at a time and
  // measuring again would take about a million passes over a long text.
  expect(fitFileName('x'.repeat(1024 ** 2), (name) => `${name}.png`)).toHaveLength(255);

  // All results share one id, and the last gets its own place as a suffix. Trying the suffixes
  // from the start for each result would take over a billion attempts.
  const results = Array.from({ length: 50_000 }, () => ({ resultId: '1' }) as never);
  expect(normalizeStoredJob(createImageJob('work', { results })).results.at(-1)).toEqual({ resultId: '1-50000' });
});

test('what a shop makes itself is the same on its other computer, also after that has lost the files', async () => {
  const [studio, laptop] = [await openComputer('studio'), await openComputer('laptop')];
  const { folder, database, userId, canvasAssets } = studio;
  await mkdir(join(folder, 'source-images'));
  // The colour serves as name and content, so the three pictures have different bytes and can be
  // told apart by their hash.
  const addPicture = async (background: string) => {
    const path = join(folder, 'source-images', `${background}.png`);
    await sharp({ create: { width: 9, height: 9, channels: 3, background } }).toFile(path);
    return path;
  };
  const [photo, made, painted] = await Promise.all(['teal', 'gold', 'navy'].map(addPicture));
  const result = { resultId: '1', imagePath: made, dimensions: { width: 9, height: 9 }, warnings: [] } as never;
  const times = { createdAt: new Date().toISOString(), updatedAt: new Date().toISOString() };
  await database.upsertJob(createImageJob('work', { userId, sourceImagePath: photo, results: [result], ...times }));
  await database.addGalleryItem(userId, { imagePath: made!, title: '杯子' });

  const { id: workflow } = await database.saveCanvasProject(
    userId,
    createWorkflow([createNode('a', { sourcePath: photo, resultPaths: [made!], status: 'done' })]),
  );
  const staged = await canvasAssets.stageQueueImage(workflow, photo!);
  const item = createQueueItem(workflow, 'cup', { userId, ...staged, status: 'completed', activeRunId: 'run' });
  await database.upsertCanvasQueueItem(item);
  await database.upsertCanvasWorkflowRun(createRun(workflow, 'run', { userId, status: 'completed' }));
  await database.upsertCanvasRunStep(createStep('run', 'a', { outputPaths: [made!], status: 'completed' }));

  // In the retouch canvas the photo is named by the undo step alone, inside a JSON text, while the
  // painted picture is also a tile of the layer. Files that only the history needs have to travel
  // too.
  const beforeJson = JSON.stringify({ layers: [{ imagePath: photo }, { imagePath: painted }] });
  const assetPaths = [photo, painted];
  const { id: retouched } = await database.saveCanvasProject(userId, {
    title: '修图',
    nodes: [{ id: 'layer', type: 'rasterLayer', tiles: [{ imagePath: painted }] }],
    personalCanvasHistory: { schemaVersion: 1, undoStack: [{ id: '1', beforeJson, assetPaths }], redoStack: [] },
  });
  await database.createCanvasProjectVersion(userId, retouched, 'manualSave');

  /** All records, with the contents of the files in place of their paths. */
  const describe = async (computer: typeof studio): Promise<unknown> => {
    const canvases = [workflow, retouched].map(
      (id) => canvasCandidate(computer.database.getCloudSyncCanvasSnapshot(userId, id)!).payload,
    );
    const records = [computer.database.listJobs(userId), computer.database.listGalleryItems(userId), canvases];
    // Only paths in this computer's own folder count. Requiring more than three keeps two empty
    // libraries from passing as equal.
    const paths = [...collectPathFields(records)].filter((path) => path.startsWith(computer.folder));
    expect(paths.length).toBeGreaterThan(3);
    // Replaces each path by the hash of its file, since the two computers store the same picture
    // in different places. Reading the file also proves that it exists. graphRevision is left out
    // of the comparison.
    let text = JSON.stringify(records, (name, value) => (name === 'graphRevision' ? undefined : value));
    for (const path of paths) text = text.replaceAll(`"${path}"`, `"${nameRole(await readFile(path))}"`);
    return JSON.parse(text);
  };
  // The order matters: the studio has to upload before the laptop can fetch.
  for (const { service } of [studio, laptop]) await service.syncNow();
  // Folders tell who works there.
  const { items } = (await stranger.send('GET', '/api/library/sync')).body;
  expect(JSON.stringify(items)).not.toContain(home);
  const own = await describe(studio);
  expect(await describe(laptop)).toEqual(own);
  // The laptop's database still names the files that are now gone. A service started afresh must
  // fetch them again, and the studio syncs afterwards to show that the loss has not spread to it.
  await rm(join(laptop.folder, 'cloud-cache'), { recursive: true });
  for (const service of [laptop.startSync(), studio.service]) await service.syncNow();
  expect(await describe(laptop)).toEqual(own);
  expect(await describe(studio)).toEqual(own);
});
