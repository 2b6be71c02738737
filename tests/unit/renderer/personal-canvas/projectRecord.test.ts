/*
 * Follows a document into the nodes of a stored project and back, and checks how a project is tied
 * to the picture it repairs. Documents become nodes, the nodes pass through JSON as they would in
 * the library, and the result is opened again as a document. The repair source travels beside the
 * nodes and carries the crop and the revision. Further tests cover nodes with missing fields,
 * pictures whose project has another size, and the rule for when two sources mean the same
 * picture.
 */
import { describe, expect, test } from 'vitest';
import { createPersonalCanvasDocument } from '../../../../renderer/personal-canvas/engine/document/createPersonalCanvasDocument.ts';
import type { PersonalCanvasDocument } from '../../../../renderer/personal-canvas/engine/document/PersonalCanvasDocument.ts';
import {
  createAdjustmentLayer,
  createImageLayer,
  createTextLayer,
} from '../../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import type { PersonalCanvasSelection } from '../../../../renderer/personal-canvas/engine/selections/PersonalCanvasSelection.ts';
import { offsetPerspective } from '../../../../renderer/personal-canvas/engine/geometry/perspective.ts';
import { documentToProjectNodes } from '../../../../renderer/personal-canvas/project/documentToProjectNodes.ts';
import { projectToDocument } from '../../../../renderer/personal-canvas/project/projectToDocument.ts';
import {
  isRepairProject,
  isSamePersonalCanvasRepairSource,
  repairSourceOfProject,
  withPictureSize,
} from '../../../../renderer/personal-canvas/project/repairSources.ts';
import {
  createEditableImageDocumentForSource,
  createSourceDocument,
  ensureEditableSourceImageLayer,
} from '../../../../renderer/personal-canvas/project/sourceDocument.ts';
import type { CanvasProject, CanvasRepairSource } from '../../../../shared/records/canvas.ts';

const source: CanvasRepairSource = {
  kind: 'gallery',
  imagePath: '/data/cup.png',
  originalPath: '/data/cup.png',
  naturalWidth: 400,
  naturalHeight: 300,
  title: '杯子',
};
/**
 * Tiles are handed over separately from the document, in a map keyed by layer id.
 */
const tile = { x: 0, y: 0, width: 400, height: 300, imagePath: '/data/tile.png', contentHash: 'ab' };
const lasso: PersonalCanvasSelection = { type: 'lasso', feather: 4, inverted: true, points: [{ x: 1, y: 2 }] };

/** What the library answers: everything has been JSON once. */
const store = (project: Partial<CanvasProject>): CanvasProject =>
  JSON.parse(
    JSON.stringify({ id: 'p', canvasKind: 'personal', title: 'P', width: 400, height: 300, nodes: [], ...project }),
  );

test('a stored document opens as it was', () => {
  const document = createPersonalCanvasDocument('p', 400, 300);
  const [original, repair, global] = document.layers;
  // The lower left corner is moved in by one, so the shape is no rectangle and swapped corners
  // would show.
  const corners = {
    topLeft: { x: 0, y: 0 },
    topRight: { x: 9, y: 0 },
    bottomRight: { x: 9, y: 9 },
    bottomLeft: { x: 1, y: 9 },
  };
  // The stack mixes the kinds of layer and of selection, with values away from their defaults, so
  // that a field lost on the way cannot be hidden by its default.
  const layers = [
    { ...original!, visible: false },
    createImageLayer('/data/cup.png', 400, 300, {
      flipX: true,
      perspective: corners,
    }),
    {
      ...repair!,
      carried: { from: offsetPerspective(corners, 5, 5), to: corners },
      mask: lasso,
      opacity: 0.5,
      blendMode: 'multiply' as const,
    },
    createTextLayer({ text: '新品', x: 5, rotation: 30 }),
    createAdjustmentLayer('局部', { type: 'ellipse', x: 10, y: 20, width: 30, height: 40, feather: 2 }),
    createAdjustmentLayer('像素', { type: 'pixels', runs: [{ x: 1, y: 1, width: 5 }], feather: 0 }),
    global!,
  ];
  const edited: PersonalCanvasDocument = { ...document, layers };
  // Neither the crop nor the revision is set on the document; both must come back from this
  // record, hence the 7 expected below although the document itself starts at 0.
  const repairSource = { ...source, cropRect: { x: 10, y: 10, width: 100, height: 90 }, documentRevision: 7 };
  const nodes = documentToProjectNodes(edited, repairSource, new Map([[repair!.id, [tile]]]));
  const opened = projectToDocument(store({ nodes, repairSource }));
  expect(opened).toMatchObject({ revision: 7, cropRect: repairSource.cropRect, activeLayerId: repair!.id });
  expect(opened.layers).toHaveLength(layers.length);
  for (const [index, layer] of opened.layers.entries()) {
    // The creation time is left out of the comparison. The expected layer goes through JSON as
    // well, since undefined fields vanish there and would otherwise be asked of the opened one.
    const { createdAt: _createdAt, ...expected } = layers[index]!;
    expect(layer).toMatchObject(JSON.parse(JSON.stringify(expected)));
  }
  // The original gets its picture's path from the repair source, as the layer it was stored from
  // had none of its own to compare.
  expect(opened.layers[0]).toMatchObject({ imagePath: '/data/cup.png', locked: true });
  expect(opened.layers[2]).toMatchObject({ tiles: [tile], tilePaths: [tile.imagePath] });
});

test('what older nodes lack gets its default, and unknown ones are left out', () => {
  const common = { id: 'a', name: 'A', visible: true, opacity: 1, locked: false, x: 0, y: 0, width: 9, height: 9 };
  // The adjustment knows just its brightness, and its selection has the older form with a kind and
  // one point. That point, 3, 4, becomes a rectangle of no size there. No node describes the
  // original, so one is put at the bottom, and the connector yields no layer.
  const nodes = [
    {
      ...common,
      type: 'adjustmentLayer',
      adjustments: { brightness: 5 },
      selection: { kind: 'rectangle', points: [{ x: 3, y: 4 }] },
    },
    { ...common, type: 'connector' },
  ];
  const { layers } = projectToDocument(store({ nodes }));
  expect(layers).toMatchObject([
    { role: 'original', locked: true },
    {
      role: 'local',
      blendMode: 'normal',
      maskEnabled: true,
      adjustments: { brightness: 5, gamma: 1, whitePoint: 255 },
      selection: { x: 3, y: 4, width: 0, height: 0 },
    },
  ]);
});

test('the picture gets a layer that can be moved, once', () => {
  const fixed = createSourceDocument('p', source, 400, 300);
  // The fixed original is hidden and a movable image of the same picture is placed right above it
  // and made active. Running this again on the result must not add a second image.
  const { document, migrated } = ensureEditableSourceImageLayer(fixed, source);
  expect(migrated).toBe(true);
  expect(document.layers.map(({ kind, visible }) => [kind, visible])).toEqual([
    ['raster', false],
    ['image', true],
    ['raster', true],
    ['adjustment', true],
  ]);
  expect(document.activeLayerId).toBe(document.layers[1]!.id);
  expect(ensureEditableSourceImageLayer(document, source)).toMatchObject({ migrated: false });
  // The migration works on a copy, so the document passed in still shows its original.
  expect(fixed.layers[0]!.visible).toBe(true);
});

test('a picture smaller than any project keeps its size', () => {
  const small = { ...source, naturalWidth: 120, naturalHeight: 90 };
  const nodes = documentToProjectNodes(createEditableImageDocumentForSource('p', small, 120, 90), small);
  // The record says 320 × 320 while the picture has 120 × 90; the size has to be recovered from
  // the nodes before the document is opened. No repair source is stored either, so it is derived
  // from the nodes and comes back as standalone instead of gallery.
  const project = store({ width: 320, height: 320, nodes });
  expect(projectToDocument(withPictureSize(project))).toMatchObject({ width: 120, height: 90 });
  expect(isRepairProject(project)).toBe(true);
  expect(repairSourceOfProject(project)).toMatchObject({ kind: 'standalone', imagePath: source.imagePath });
});

describe('the same picture', () => {
  const node = { ...source, kind: 'infiniteCanvas', projectId: 'w', nodeId: 'n' } as const;
  // Gallery pictures are matched by their original path, so an edited file still counts as the
  // same. Canvas nodes are matched by their place: a missing output index equals 0, and a run and
  // step make it another picture. An empty node id identifies nothing, so even two identical
  // sources do not match.
  test.each<[boolean, CanvasRepairSource, CanvasRepairSource | null]>([
    [true, source, { ...source, imagePath: '/data/cup-edited.png' }],
    [false, source, { ...source, originalPath: '/data/mug.png' }],
    [false, source, { ...source, kind: 'standalone' }],
    [false, source, null],
    [true, node, { ...node, outputIndex: 0, imagePath: '/data/retouched.png' }],
    [false, node, { ...node, outputIndex: 1 }],
    [false, node, { ...node, runId: 'r', stepId: 's' }],
    [false, { ...node, nodeId: '' }, { ...node, nodeId: '' }],
  ])('%s: %o and %o', (expected, a, b) => {
    expect(isSamePersonalCanvasRepairSource(a, b)).toBe(expected);
  });
});
