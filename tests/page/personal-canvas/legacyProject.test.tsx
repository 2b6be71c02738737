/*
 * Checks how projects of the older canvas are turned into a flat picture, first by reading colours
 * from the drawing itself, then through the viewer that offers it. Both tests put an in-memory
 * library in the place of the global `lensmora` before anything is drawn, since the pictures are
 * read through it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { LegacyPersonalCanvasViewer } from '../../../renderer/personal-canvas/legacy/LegacyPersonalCanvasViewer.tsx';
import { renderLegacyProject } from '../../../renderer/personal-canvas/legacy/renderLegacyProject.ts';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import { drawPng, openRepairLibrary } from './openRepairLibrary.ts';

afterEach(() => vi.unstubAllGlobals());

test('a project of the older canvas is drawn node by node; what is hidden or unknown is left out', async () => {
  const library = openRepairLibrary();
  library.files.set('/photo.png', await drawPng(4, 4, 'blue'));
  vi.stubGlobal('lensmora', library.bridge.api);
  // Each node gets a slot 20 wide in a picture of 120 by 20, so x = 10, 30, 50 and so on read the
  // middle of one slot after another.
  const place = { visible: true, opacity: 1, x: 0, y: 0, width: 20, height: 20, rotation: 0 };
  const red = { fill: 'red', stroke: 'red', strokeWidth: 2 };
  const nodes = [
    { ...place, type: 'image', sourcePath: '/photo.png' },
    { ...place, type: 'shape', shapeType: 'rect', x: 20, height: 10, rotation: 90, ...red },
    { ...place, type: 'shape', shapeType: 'rect', x: 40, fill: 'red' },
    { ...place, type: 'shape', shapeType: 'rect', x: 60, ...red, visible: false },
    { ...place, type: 'frame', x: 80, points: [0, 0, 20, 20], ...red },
    { ...place, type: 'connector', x: 100, points: [0, 0], ...red }, // from corner to corner, whatever they say
  ];
  const project = { width: 120, height: 20, background: '', nodes } as unknown as CanvasProject;
  const context = (await renderLegacyProject(project)).getContext('2d')!;
  const readColour = (x: number, y = 10): string => context.getImageData(x, y, 1, 1).data.slice(0, 3).join();
  const [blue, filled, white] = ['0,0,255', '255,0,0', '255,255,255'];
  expect([10, 30, 50, 70, 90, 110].map((x) => readColour(x))).toEqual([blue, filled, filled, white, white, filled]);
  // Turned about its centre at 30, 5, the box of 20 by 10 covers x 25 to 35. So 22, 5 is white,
  // though the box would cover it unturned.
  expect([readColour(22, 5), readColour(30, 1)]).toEqual([white, filled]); // The second node stands upright.
});

test('a project whose picture is gone is not handed on as a blank one', async () => {
  vi.stubGlobal('lensmora', openRepairLibrary().bridge.api);
  // No file is stored under this path, so the library refuses to read it, and the viewer shows
  // that message.
  const nodes = [{ type: 'image', visible: true, sourcePath: '/gone.png' }];
  const project = { title: '旧海报', width: 100, height: 20, background: '', nodes } as unknown as CanvasProject;
  // One spy serves both flattening and export, so the last check covers either way of handing the
  // picture on.
  const onFlatten = vi.fn<(picture: Blob) => Promise<void>>();
  const screen = await render(
    <LegacyPersonalCanvasViewer project={project} onBack={() => {}} onFlatten={onFlatten} onExport={onFlatten} />,
  );
  await expect.element(screen.getByRole('alert')).toHaveTextContent('画布图片不存在或不是普通文件。');
  await screen.getByRole('button', { name: '转成平面图并修复' }).click();
  // The click changes the message, which shows that the press was answered and not merely lost
  // before the spy is checked.
  await expect.element(screen.getByRole('alert')).toHaveTextContent('旧项目预览尚未完成。');
  expect(onFlatten).not.toHaveBeenCalled();
});
