/*
 * Checks how file paths are found in stored JSON and how a deleted file is taken out of it. Two
 * functions over plain JSON values come first; then a library in memory is filled with rows, and
 * `removeAssetReferences` runs against them. `outputs` and `withoutFirst` are the before and after
 * of the same choices and serve both the canvas node and the run step, so they have to change
 * together.
 */
import { expect, test } from 'vitest';
import { collectPathFields, scrubJsonPathReferences } from '../../../../main/library/pathReferences.ts';
import { insertRow } from '../../../../main/library/rowWrites.ts';
import { openMemoryLibrary } from './testLibrary.ts';

test('files are found by the keys that name them', () => {
  // The key decides, not the value: 'd' under `path` and 'e' under `items` are left out. Below a
  // matching key nested lists are walked too, which is how 'c' is found.
  const value = { imagePath: 'a', meta: { outputPaths: ['b', ['c']] }, path: 'd', items: ['e'] };
  expect(collectPathFields(value)).toEqual(new Set(['a', 'b', 'c']));
});

// A record whose own picture is the file goes whole, while a mention such as `note` loses just
// that field. Paths are normalized before the comparison, so '/x/../f' equals '/f', but '/F'
// differs by case and stays.
test.each([
  ['nodes of the file go, others stay', [{ imagePath: '/f' }, { imagePath: '/g', note: '/f' }], [{ imagePath: '/g' }]],
  ['any way of writing the path counts', { file: '/x/../f', file2: '/F' }, { file2: '/F' }],
  ['addresses never name a file', ['cloud-asset:///f', ''], ['cloud-asset:///f', '']],
  ['a source that was the file reads as absent', { sourcePath: '/f', outputIndex: 1 }, null],
])('scrubbing: %s', (_rule, value, expected) => {
  expect(JSON.parse(scrubJsonPathReferences(JSON.stringify(value), '/f'))).toEqual(expected);
});

const outputs = {
  selectedOutputIndex: 2,
  selectedOutputIndices: [0, 2],
  dismissedOutputIndices: [1],
  manualOverrides: [
    { outputIndex: 0, imagePath: '/repaired-a.png' },
    { outputIndex: 2, imagePath: '/repaired-c.png' },
  ],
};
/**
 * What is left of `outputs` without picture 0: 2 becomes 1, the dismissed 1 becomes 0, and the
 * choice and override of 0 disappear. An index that kept its number would point at the wrong
 * picture.
 */
const withoutFirst = {
  selectedOutputIndex: 1,
  selectedOutputIndices: [1],
  dismissedOutputIndices: [0],
  manualOverrides: [{ outputIndex: 1, imagePath: '/repaired-c.png' }],
};

test('a deleted file leaves every record, and choices stay with their pictures', async () => {
  const database = await openMemoryLibrary();
  const now = '2025';
  const node = { id: 'node', resultPaths: ['/a.png', '/b.png', '/c.png'], ...outputs };
  // `nodes_json` holds text that doesn't parse. It has to come back unchanged although it contains
  // the path, while the other columns of the row are still updated.
  insertRow(database, 'canvas_projects', {
    id: 'project',
    user_id: 'ann',
    title: 'Cups',
    width: 1,
    height: 1,
    background: '#fff',
    nodes_json: 'not json /a.png',
    workflow_nodes_json: JSON.stringify([node]),
    thumbnail_path: '/a.png',
    created_at: now,
    updated_at: now,
  });
  insertRow(database, 'canvas_workflow_runs', {
    id: 'run',
    project_id: 'project',
    queue_item_id: 'item',
    user_id: 'ann',
    graph_revision: 1,
    status: 'completed',
    workflow_snapshot_json: '{}',
    created_at: now,
    updated_at: now,
  });
  insertRow(database, 'canvas_run_steps', {
    id: 'step',
    run_id: 'run',
    node_id: 'node',
    node_title: 'Shot',
    status: 'completed',
    idempotency_key: 'key',
    output_paths_json: JSON.stringify(node.resultPaths),
    selected_output_index: outputs.selectedOutputIndex,
    selected_output_indices_json: JSON.stringify(outputs.selectedOutputIndices),
    dismissed_output_indices_json: JSON.stringify(outputs.dismissedOutputIndices),
    manual_overrides_json: JSON.stringify(outputs.manualOverrides),
    created_at: now,
    updated_at: now,
  });
  await database.addGalleryItem('ann', { imagePath: '/a.png', title: 'A' });
  await database.addGalleryItem('ann', { imagePath: '/b.mp4', title: 'B', mediaType: 'video' });
  await database.addGalleryItem('bob', { imagePath: '/a.png', title: 'A' });

  await database.removeAssetReferences('ann', '/a.png');

  const [project] = database.rows('SELECT * FROM canvas_projects');
  expect(project).toMatchObject({ nodes_json: 'not json /a.png', thumbnail_path: null });
  expect(JSON.parse(String(project?.workflow_nodes_json))).toEqual([
    { id: 'node', resultPaths: ['/b.png', '/c.png'], ...withoutFirst },
  ]);
  expect(database.rows('SELECT * FROM canvas_run_steps')).toMatchObject([
    {
      output_paths_json: '["/b.png","/c.png"]',
      selected_output_index: withoutFirst.selectedOutputIndex,
      selected_output_indices_json: JSON.stringify(withoutFirst.selectedOutputIndices),
      dismissed_output_indices_json: JSON.stringify(withoutFirst.dismissedOutputIndices),
      manual_overrides_json: JSON.stringify(withoutFirst.manualOverrides),
    },
  ]);
  // B was added second and moves up to position 0. Bob's item with the same path stays, because
  // the removal is bound to one user.
  expect(database.listGalleryItems('ann')).toMatchObject([{ title: 'B', sortOrder: 0 }]);
  expect(database.listGalleryItems('bob')).toHaveLength(1);

  await database.removeAssetReferences('ann', '/b.mp4');
  expect(database.listGalleryItems('ann')).toEqual([]);
});

test('a retouch project needs the pictures of its steps, whether their documents name them or the lists beside those', async () => {
  const database = await openMemoryLibrary();
  // `JSON.stringify` doubles the backslashes, so a plain text search of `beforeJson` for this path
  // would miss it.
  const path = 'C:\\works\\cup.png';
  const steps = [{ beforeJson: JSON.stringify({ imagePath: path }) }, { beforeJson: '{}', assetPaths: [path] }, {}];
  const ids = steps.map(async (step) => {
    const personalCanvasHistory = { undoStack: [step] };
    return (await database.saveCanvasProject('ann', { title: '', nodes: [], personalCanvasHistory })).id;
  });
  // The third project has an empty step and must not be listed.
  expect(database.listRetouchProjectsOf('ann', path).toSorted()).toEqual(
    (await Promise.all(ids)).slice(0, 2).toSorted(),
  );
});
