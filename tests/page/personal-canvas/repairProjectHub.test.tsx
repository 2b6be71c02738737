/*
 * Drives the project list and the hub that displays it against a library stubbed as
 * `window.lensmora`. `openHub` saves one project per title through that stub, renders the hub and
 * waits until the list has a card for each stored project. The tests then act through the buttons
 * and read either the page or the list's store. The last test needs no hub: it holds back the
 * library's answers and releases them in the wrong order.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { createRepairProjectList } from '../../../renderer/personal-canvas/repair/createRepairProjectList.ts';
import { RepairProjectHub } from '../../../renderer/personal-canvas/repair/RepairProjectHub.tsx';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import { openRepairLibrary } from './openRepairLibrary.ts';

afterEach(() => vi.unstubAllGlobals());

type Library = ReturnType<typeof openRepairLibrary>;

async function openHub(library: Library, titles: string[]) {
  vi.stubGlobal('lensmora', library.bridge.api);
  for (const title of titles) {
    // Besides the title, the nodes are the only difference between these projects: '旧海报' gets a
    // lone note, and this has to be enough for its mark as an older project.
    const nodes = title === '旧海报' ? [{ type: 'note' }] : [{ type: 'rasterLayer', role: 'original' }];
    await window.lensmora.saveCanvasProject({ title, nodes, canvasKind: 'personal', width: 400, height: 400 });
  }
  const onOpen = vi.fn<(id: string) => void>();
  // Both ways of creating a project fail with this message, so whichever button is clicked, the
  // hub has an error to show.
  const create = async (): Promise<void> => {
    throw new Error('磁盘空间不足。');
  };
  const list = createRepairProjectList();
  const screen = await render(
    <RepairProjectHub list={list} onOpen={onOpen} onCreateBlank={create} onCreateFromImage={create} />,
  );
  const readTitles = (): string[] => list.store.get().cards.map(({ title }) => title);
  // Counts against the library and not against `titles`, so that projects stored before the call
  // are waited for, too.
  await vi.waitUntil(() => readTitles().length === library.projects.size);
  return { screen, list, onOpen, readTitles };
}

test('projects that could not be deleted with the others stay, and can be tried again', async () => {
  let isStuck = true;
  const library = openRepairLibrary({
    deleteCanvasProject: async (id) => {
      // Fails for '杯子' alone and only while `isStuck` holds, so one of the two selected projects
      // is deleted and the other stays.
      if (isStuck && library.projects.get(id)?.title === '杯子') throw new Error('文件正在使用。');
      library.projects.delete(id);
    },
  });
  const { screen, readTitles } = await openHub(library, ['香薰', '杯子', '精华']);
  await screen.getByRole('button', { name: '多选' }).click();
  await screen.getByRole('button', { name: '选择 精华' }).click();
  await screen.getByRole('button', { name: '选择 杯子' }).click();
  await screen.getByRole('button', { name: '删除选中 2' }).click();
  await screen.getByRole('button', { name: '确认删除' }).click();
  await expect.element(screen.getByRole('alert')).toHaveTextContent('文件正在使用。');
  // '精华' is gone, and of the other two the one saved later stands first.
  await vi.waitUntil(() => readTitles().join() === '杯子,香薰');
  isStuck = false;
  // Nothing is selected again: the confirmation and the selection of '杯子' must have outlived the
  // failure.
  await screen.getByRole('button', { name: '确认删除' }).click();
  await vi.waitUntil(() => readTitles().join() === '香薰');
  await expect.element(screen.getByRole('button', { name: '继续编辑 香薰' })).toBeVisible();
});

test('projects of the older canvas are marked, and a failed creation says why', async () => {
  const { screen, onOpen } = await openHub(openRepairLibrary(), ['杯子', '旧海报']);
  await expect.element(screen.getByText('旧版项目')).toBeVisible();
  await screen.getByRole('button', { name: '继续编辑 旧海报' }).click();
  expect(onOpen).toHaveBeenCalledTimes(1);
  await screen.getByRole('button', { name: '新建空白项目' }).click();
  await expect.element(screen.getByRole('alert')).toHaveTextContent('磁盘空间不足。');
});

test('the card of a cropped picture has the shape of what is left', async () => {
  const library = openRepairLibrary();
  // The stub is needed before `openHub` sets it, because this project is saved here with its crop.
  // `openHub` then gets no titles and only shows it.
  vi.stubGlobal('lensmora', library.bridge.api);
  await window.lensmora.saveCanvasProject({
    title: '杯子',
    nodes: [],
    canvasKind: 'personal',
    width: 900,
    height: 900,
    repairSource: { imagePath: '/cup.png', cropRect: { x: 0, y: 0, width: 600, height: 300 } } as never,
    thumbnailDataUrl: 'data:image/png;base64,',
  });
  const { screen } = await openHub(library, []);
  const card = screen.getByRole('button', { name: '继续编辑 杯子' });
  await expect.element(card).toBeVisible();
  const { width, height } = card.element().getBoundingClientRect();
  // The crop of 600 × 300 gives 2, while the whole 900 × 900 canvas would give 1. One digit of
  // precision lets the ratio be off by less than 0.05.
  expect(width / height).toBeCloseTo(2, 1);
});

test('an answer that a newer one has overtaken changes nothing', async () => {
  const answers: ((projects: CanvasProject[]) => void)[] = [];
  // Keeps the resolve function of each call in the order of the calls, so the test decides which
  // request is answered first.
  const listCanvasProjects = () => new Promise<CanvasProject[]>((resolve) => answers.push(resolve));
  vi.stubGlobal('lensmora', openRepairLibrary({ listCanvasProjects }).bridge.api);
  const list = createRepairProjectList();
  const refreshes = [list.refreshRepairProjectList(), list.refreshRepairProjectList()];
  const project = { id: 'p', canvasKind: 'personal', title: '新', updatedAt: '' } as CanvasProject;
  // The second request is answered first, with one project. The empty answer to the first request
  // comes later and must not clear the list.
  answers[1]!([project]);
  answers[0]!([]);
  await Promise.all(refreshes);
  expect(list.store.get().cards).toMatchObject([{ title: '新' }]);
});
