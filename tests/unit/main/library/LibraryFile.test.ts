/*
 * Tests how the library lives on disk: the first start, older and damaged files, shared and failed
 * writes, and the log of changes beside a large file. Most tests change a library through
 * AppDatabase and then open the same folder with a second object, which knows only what was
 * stored. Others read the bytes with the plain SQLite engine or look at the folder itself. Writes
 * run in the background, so whenIdle is awaited wherever the final state of the files matters.
 */
import { randomBytes } from 'node:crypto';
import { appendFile, mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { AppDatabase } from '../../../../main/library/AppDatabase.ts';
import { loadSqlite } from '../../../../shared/node/sqliteEngine.ts';
import { createWorkflow } from './canvasRecords.ts';
import { createImageJob, createTestFolder, openMemoryLibrary } from './testLibrary.ts';

const refusal = '本地数据库文件无法读取或已损坏；为避免覆盖原数据，软件已停止初始化。请先备份数据目录再进行恢复。';

/**
 * Calling this again for the same folder acts as a restart; the earlier object is not closed.
 */
async function openLibrary(folder: string): Promise<AppDatabase> {
  const database = new AppDatabase(folder);
  await database.init();
  return database;
}

/**
 * Builds a database in memory and returns it as the bytes of a file, which lets a test prepare
 * files that AppDatabase would not write.
 */
async function createImage(...statements: string[]): Promise<Uint8Array> {
  const openDatabase = await loadSqlite();
  const database = openDatabase();
  for (const statement of statements) database.exec(statement);
  return database.export();
}

test('a first start creates the whole schema in a file of its own', async () => {
  const database = await openLibrary(await createTestFolder());
  const { mode } = await stat(database.dbPath);
  // The mask keeps the permission bits: only the owner may read and write the file.
  expect(mode & 0o777).toBe(0o600);

  const openDatabase = await loadSqlite();
  // Opens the stored bytes separately, so that the tables counted are those in the file and not
  // those in memory.
  const stored = openDatabase(await readFile(database.dbPath));
  expect(stored.rows("SELECT name FROM sqlite_schema WHERE type = 'table'")).toHaveLength(15);
  expect(stored.rows('PRAGMA table_info(canvas_projects)').at(-1)?.name).toBe('cloud_extensions_json');
});

test('an empty file, which a power cut can leave, is as good as none', async () => {
  const folder = await createTestFolder();
  await writeFile(join(folder, 'lensmora.sqlite'), '');
  const database = await openLibrary(folder);
  expect((await stat(database.dbPath)).size).toBeGreaterThan(0);
  expect(database.listJobs('ann')).toEqual([]);
});

test('files of earlier versions get what they lack and keep what they hold', async () => {
  const folder = await createTestFolder();
  // JSON leaves out undefined values, so the stored job has no owner at all. It therefore stays
  // out of the list until it is claimed.
  const job = JSON.stringify({ ...createImageJob('old'), userId: undefined });
  const image = await createImage(
    `CREATE TABLE product_jobs (id TEXT PRIMARY KEY, provider_id TEXT NOT NULL, status TEXT NOT NULL,
       source_image_path TEXT NOT NULL, created_at TEXT NOT NULL, updated_at TEXT NOT NULL, payload_json TEXT NOT NULL)`,
    `INSERT INTO product_jobs VALUES ('old', 'cloud', 'completed', '', '2024', '2024', '${job}')`,
    `CREATE TABLE personal_gallery (id TEXT PRIMARY KEY, user_id TEXT NOT NULL, image_path TEXT NOT NULL,
       title TEXT NOT NULL, provider_id TEXT, model_id TEXT, job_id TEXT, preset_id TEXT, sort_order INTEGER NOT NULL,
       created_at TEXT NOT NULL)`,
    "INSERT INTO personal_gallery VALUES ('1', 'ann', '/a.png', 'A', NULL, NULL, NULL, NULL, 0, '2024')",
  );
  await writeFile(join(folder, 'lensmora.sqlite'), image);
  const database = await openLibrary(folder);
  // The old table has no column for the media type, so the value has to be supplied when the file
  // is brought up to date.
  expect(database.listGalleryItems('ann')).toMatchObject([{ title: 'A', mediaType: 'image' }]);
  expect(database.listJobs('ann')).toEqual([]);
  await database.claimUnownedJobs('ann');
  expect(database.listJobs('ann')).toMatchObject([{ id: 'old' }]);
});

test('a file gets smaller with what it holds', async () => {
  const openDatabase = await loadSqlite();
  const database = openDatabase();
  database.exec('CREATE TABLE works (text TEXT)');
  // SQLite normally keeps the pages of deleted rows in the file. Once the long text is gone, the
  // export must be below a hundredth of its former 5 MB, with the short row intact.
  for (const length of [5_000_000, 5000]) database.run('INSERT INTO works VALUES (?)', ['x'.repeat(length)]);
  const { length } = database.export();
  database.run('DELETE FROM works WHERE length(text) > 5000');
  const image = database.export();
  expect(image.length).toBeLessThan(length / 100);
  expect(openDatabase(image).rows('SELECT length(text) AS length FROM works')).toEqual([{ length: 5000 }]);
});

/**
 * Made at the top level because the table of cases below needs the bytes before any test runs.
 */
const complete = await createImage('CREATE TABLE product_jobs (id)', "INSERT INTO product_jobs VALUES ('a')");
// The damaged and the shortened file both begin with an intact header, so recognising SQLite by
// its first bytes is not enough. The last two are sound databases that must be refused for what
// they say or hold.
test.each([
  ['random bytes', randomBytes(5000)],
  ['a file with a damaged page', Buffer.from(complete).fill(7, complete.length - 3000)],
  ['a file cut off in the middle', complete.subarray(0, complete.length / 2)],
  ['a library of a later version', await createImage('CREATE TABLE product_jobs (id)', 'PRAGMA user_version = 1')],
  ['the database of another program', await createImage('CREATE TABLE bookmarks (url)')],
])('%s stops the start and stays untouched', async (_kind, bytes) => {
  const folder = await createTestFolder();
  const path = join(folder, 'lensmora.sqlite');
  await writeFile(path, bytes);
  const database = new AppDatabase(folder);
  await expect(database.init()).rejects.toThrow(refusal);
  // Waits for any write still under way, which could otherwise change the file after the
  // comparison. The folder is listed too, since temporary files or a log would also be traces.
  await database.whenIdle();
  expect(Buffer.compare(await readFile(path), bytes)).toBe(0);
  expect(await readdir(folder)).toEqual(['lensmora.sqlite']);
});

test('what killed writes have left is gone after the next start', async () => {
  const folder = await createTestFolder();
  // The second name merely begins like the first and belongs to another file, so cleaning up has
  // to match the whole file name and the dot after it.
  const [unfinished, other] = ['.lensmora.sqlite.5e0c.tmp', '.lensmora.sqlite-settings.5e0c.tmp'];
  for (const name of [unfinished, other]) await writeFile(join(folder, name), 'half a library');
  await openLibrary(folder);
  expect((await readdir(folder)).toSorted()).toEqual([other, 'lensmora.sqlite']);
});

test('nothing works before the start', async () => {
  const database = new AppDatabase(await createTestFolder());
  // Reading methods throw at once, while changing ones return a promise that rejects.
  expect(() => database.listJobs('ann')).toThrow('Database has not been initialized.');
  await expect(database.trashJob('a', 'ann')).rejects.toThrow('Database has not been initialized.');
});

test('changes that wait share a write, and no change writes nothing', async () => {
  const database = await openMemoryLibrary();
  const ids = Array.from({ length: 10 }, (_, index) => `job-${index}`);
  // The ten changes are made without waiting in between, so one write can carry them all.
  await Promise.all(ids.map((id) => database.upsertJob(createImageJob(id))));
  expect(database.writeCount).toBe(1);

  // None of these three finds anything to change, so the count must stay at one.
  await database.claimUnownedJobs('ann');
  await database.deleteJobForever('unknown', 'ann');
  await database.removeAssetReferences('ann', '/works/unknown.png');
  expect(database.writeCount).toBe(1);
});

test('a change made during a write is in the file when it is awaited', async () => {
  const database = await openLibrary(await createTestFolder());
  const firstWrite = database.upsertJob(createImageJob('a'));
  // Gives the first write time to begin. Without this pause both changes could share one write,
  // and the case of a change that comes too late for the running write would go untested.
  await setImmediate();
  await database.upsertJob(createImageJob('b'));
  // Opened before the first promise is awaited: awaiting the second change alone must be enough to
  // find it in the file.
  const reopened = await openLibrary(dirname(database.dbPath));
  expect(reopened.listJobs('ann')).toHaveLength(2);
  await firstWrite;
});

test('a failed write leaves no trace, and a later one stores its change', async () => {
  const folder = await createTestFolder();
  const database = await openLibrary(folder);
  await rm(database.dbPath);
  // A folder with something in it takes the place of the file, so the new library cannot be put
  // there.
  await mkdir(join(database.dbPath, 'in the way'), { recursive: true });
  await expect(database.upsertJob(createImageJob('a'))).rejects.toThrow();
  // No half-written temporary file may remain after the failure.
  expect(await readdir(folder)).toEqual(['lensmora.sqlite']);

  await rm(database.dbPath, { recursive: true });
  // No further change is made here. The one whose write failed is still in memory and must have
  // reached the file by the time this resolves.
  await database.whenIdle();
  const reopened = await openLibrary(folder);
  expect(reopened.listJobs('ann')).toHaveLength(1);
});

test('a log of changes that can be neither written nor removed costs no change', async () => {
  const database = await openLibrary(await createTestFolder());
  const logPath = `${database.dbPath}-changes`;
  // A folder at the path of the log can neither be written as a file nor removed as one, so the
  // change has to reach the library file without it.
  await mkdir(logPath);
  await database.upsertJob(createImageJob('a'));
  await rm(logPath, { recursive: true });
  expect((await openLibrary(dirname(database.dbPath))).listJobs('ann')).toHaveLength(1);
});

test('a library opens where nothing can be written; a new one does not', async () => {
  const folder = await createTestFolder();
  const openFull = async () => {
    const database = new AppDatabase(folder);
    const write = vi.spyOn(database, 'persistSnapshot').mockRejectedValue(new Error('ENOSPC'));
    // Writes fail during the start only; the real method is put back even when init rejects.
    await database.init().finally(() => write.mockRestore());
    return database;
  };
  // A new library has to be created on disk, so its start fails. An existing one can be read and
  // opens in spite of the same error.
  await expect(openFull()).rejects.toThrow('ENOSPC');
  await (await openLibrary(folder)).upsertJob(createImageJob('a'));
  const database = await openFull();
  expect(database.listJobs('ann')).toMatchObject([{ id: 'a' }]);
  await database.upsertJob(createImageJob('b')); // once there is room again
  expect((await openLibrary(folder)).listJobs('ann')).toHaveLength(2);
});

test('a large library is written whole only now and then, and loses nothing', async () => {
  const folder = await createTestFolder();
  let database = await openLibrary(folder);
  const logPath = `${database.dbPath}-changes`;
  // 40 MB of text makes writing the whole file expensive, which is when changes go to the log
  // instead.
  database.run("INSERT INTO generation_workspaces VALUES ('bob', ?, '')", ['x'.repeat(40_000_000)]);
  // Leaves the next start something to do, so that a change made while opening is covered as well.
  database.exec('DROP INDEX idx_product_jobs_created_at');
  await database.whenIdle();
  // Replacing the file gives it another inode, so an unchanged number later proves that it was not
  // written whole.
  const { ino } = await stat(database.dbPath);

  database = await openLibrary(folder); // which creates the index again
  for (const id of ['a', 'b', 'c']) await database.upsertJob(createImageJob(id));
  // The deletion is undone by the error and must not reach the log either, or "a" would be missing
  // after the next start.
  const fail = () => {
    database.run("DELETE FROM product_jobs WHERE id = 'a'");
    throw new Error('no');
  };
  expect(() => database.transaction(fail)).toThrow('no');
  await Promise.all([database.trashJob('b', 'ann'), database.deleteJobForever('c', 'ann')]);
  expect((await stat(database.dbPath)).ino).toBe(ino);
  expect((await stat(logPath)).size).toBeLessThan(20_000);

  const log = await readFile(logPath);
  // An entry that breaks off must be passed over, while the complete ones before it still count.
  await appendFile(logPath, '[["DELETE FROM product_jobs WHERE id'); // as a power cut leaves it
  const reopened = await openLibrary(folder);
  const ids = () => reopened.listAllStoredJobs('ann').map(({ id }) => id);
  // All three jobs were stored after the whole write, so they come from the log: "c" was deleted
  // for good, "b" is in the trash and so missing from the plain list, and "a" survived the failed
  // transaction.
  expect(ids().toSorted()).toEqual(['a', 'b']);
  expect(reopened.listJobs('ann')).toHaveLength(1);
  expect(reopened.rows("SELECT name FROM sqlite_schema WHERE name = 'idx_product_jobs_created_at'")).toHaveLength(1);

  await reopened.deleteJobForever('a', 'ann');
  await reopened.whenIdle();
  // By now the changes are in the library file itself, and the log is gone.
  expect(await readdir(folder)).toEqual(['lensmora.sqlite']);
  // This log is older than the file: replaying it would bring back "a", which has been deleted
  // since. It must be recognised as already contained and left out.
  await writeFile(logPath, log); // as if the program had died before it could remove the log
  const last = await openLibrary(folder);
  expect(last.listAllStoredJobs('ann')).toMatchObject([{ id: 'b' }]);
});

test('whoever opens the file after an orderly end with any SQLite reads what was last there', async () => {
  const folder = await createTestFolder();
  const database = await openLibrary(folder);
  // The snapshot is changed in place: its beginning is exchanged for a new one, and a piece of the
  // rest is replaced.
  const [oldStart, newStart] = ['{"version":1,"savedAt":"1"', '{"version":1,"savedAt":"2"'];
  await database.saveGenerationWorkspaceSnapshot('ann', `${oldStart},"status":"queued"}`);
  // The positions count from the end of the old beginning. In what follows it,
  // `,"status":"queued"}`, the word queued takes up 11 to 17, with the end not included.
  const change = { oldStart, newStart, from: 11, to: 17, text: 'completed' };
  await database.changeGenerationWorkspaceSnapshot('ann', change);
  const result = { resultId: '1', imagePath: '/works/a.png', presetId: 'main', promptUsed: '木桌上' } as never;
  // The prompt stands both in the result and in the snapshots, and the stored row must hold it in
  // both places.
  const job = createImageJob('job', { results: [result], promptSnapshots: { main: '木桌上' } });
  await database.upsertJob(job);
  const workflowSettings = { templateId: 'blank', runnerIntent: 'paused', maxParallelNodes: 2, continueOnError: true };
  const settings = { ...workflowSettings, outputDirectory: '/done' } as never;
  await database.saveCanvasProject('ann', createWorkflow([], [], { workflowSettings: settings }));
  await database.whenIdle();

  const openDatabase = await loadSqlite();
  // The plain engine knows nothing of the log or of how AppDatabase reads rows, so each row must
  // be complete in the file by itself.
  const stored = openDatabase(await readFile(database.dbPath));
  const readAll = (query: string) =>
    stored.rows(query).map((row) => JSON.parse(String(Object.values(row)[0])) as unknown);
  expect(readAll('SELECT snapshot_json FROM generation_workspaces')).toEqual([
    { version: 1, savedAt: '2', status: 'completed' },
  ]);
  expect(readAll('SELECT payload_json FROM product_jobs')).toEqual([job]);
  expect(readAll('SELECT workflow_settings_json FROM canvas_projects')).toEqual([settings]);
});
