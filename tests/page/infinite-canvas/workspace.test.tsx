import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { userEvent } from 'vitest/browser';
import { announceReceivedWorks } from '../../../renderer/page/receivedWorks.ts';
import type { InfiniteCanvasWorkspaceProps } from '../../../renderer/infinite-canvas/InfiniteCanvasWorkspaceProps.ts';
import { InfiniteCanvasWorkspace } from '../../../renderer/infinite-canvas/InfiniteCanvasWorkspace.tsx';
import { createCanvasProps } from '../../doubles/createCanvasProps.ts';
import { openRepairLibrary } from '../personal-canvas/openRepairLibrary.ts';

let library: ReturnType<typeof openRepairLibrary>;
beforeEach(() => {
  // The view mode outlives an unmount, so the test that ends on the board would otherwise make a
  // later one start there instead of on the workflow.
  localStorage.removeItem('lensmora.infiniteCanvasViewMode');
  library = openRepairLibrary({
    listCanvasQueue: async () => [],
    listCanvasRuns: async () => [],
    getCanvasRunnerState: async () => null as never,
  });
  vi.stubGlobal('lensmora', library.bridge.api);
});
afterEach(() => vi.unstubAllGlobals());

/**
 * The fixed 1200 by 700 box gives the stage a known size, on which the viewport checks below
 * depend.
 */
const renderCanvas = (props: Partial<InfiniteCanvasWorkspaceProps> = {}) =>
  render(
    <div style={{ width: 1200, height: 700 }}>
      <InfiniteCanvasWorkspace {...createCanvasProps(props)} />
    </div>,
  );

test('a project is made from a template, saved, renamed and undone from its menu', async () => {
  const screen = await renderCanvas();
  await screen.getByText('项目', { exact: true }).click();
  await expect.element(screen.getByText('暂无已保存项目')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await screen.getByRole('button', { name: /快速上架/ }).click();
  await expect.element(screen.getByText('7 节点 / 10 连线')).toBeVisible();
  await screen.getByRole('button', { name: '保存更改' }).click();
  // The button changes its name once nothing is left to save, so seeing the new name means that
  // the save has finished.
  await expect.element(screen.getByRole('button', { name: '保存项目' })).toBeVisible();

  await screen.getByText('项目', { exact: true }).click();
  await screen.getByRole('button', { name: '重命名项目' }).click();
  const field = screen.getByRole('textbox', { name: '重命名未命名无限画布' });
  await expect.element(field).toHaveFocus();
  await field.fill('杯子');
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByRole('status')).toHaveTextContent('项目已重命名为“杯子”。');
  // The array must match in length too: renaming has to update the saved project, not add a second
  // one.
  expect([...library.projects.values()]).toMatchObject([{ title: '杯子', graphRevision: 2 }]);
  // One undo leads back to the choice of templates, so the rename in between has not become an
  // undo step of its own.
  await screen.getByRole('button', { name: '撤销' }).click();
  await expect.element(screen.getByText('选择一套电商图工作流')).toBeVisible();
});

test('a template is shown whole, also in a project that was saved while it was empty', async () => {
  const screen = await renderCanvas();
  await screen.getByRole('button', { name: '保存项目' }).click();
  // The empty project has to be stored before the template is chosen, or this would repeat the
  // case of an unsaved canvas.
  await vi.waitUntil(() => library.projects.size === 1);
  await screen.getByRole('button', { name: /快速上架/ }).click();
  for (const title of ['图片队列', '结果汇总']) {
    // Without a ratio, a single visible pixel would pass. 0.99 asks for practically the whole
    // heading and leaves room for rounding.
    await expect.element(screen.getByRole('heading', { name: title })).toBeInViewport({ ratio: 0.99 });
  }
});

test('the stage can be used also where nothing around it gives it a height', async () => {
  const screen = await render(<InfiniteCanvasWorkspace {...createCanvasProps()} />);
  await screen.getByRole('button', { name: /快速上架/ }).click();
  await expect.element(screen.getByRole('heading', { name: '结果汇总' })).toBeInViewport();
});

test('the board takes the stage’s place, also the next time, and gives it back as it was', async () => {
  const screen = await renderCanvas();
  await screen.getByRole('button', { name: /快速上架/ }).click();
  const card = screen.getByText('结果汇总', { exact: true });
  await expect.element(card).toBeVisible();
  // The new nodes are fitted into the view a moment after they are there.
  await screen.getByRole('button', { name: '适应' }).click();
  const place = card.element().getBoundingClientRect().x;
  await screen.getByRole('tab', { name: '生产看板' }).click();
  await expect.element(card).not.toBeVisible();
  await screen.getByRole('tab', { name: '工作流' }).click();
  // The position must be exactly the same, so switching to the board and back may neither refit
  // nor scroll the workflow.
  expect(card.element().getBoundingClientRect().x).toBe(place);
  await screen.getByRole('tab', { name: '生产看板' }).click();
  await screen.unmount();
  const next = await renderCanvas();
  await expect.element(next.getByRole('tab', { name: '生产看板' })).toHaveAttribute('aria-selected', 'true');
});

test('a project is shown as it was left, also by somebody who only looked around', async () => {
  const workflowNodes = [
    { id: 'a', kind: 'collection', title: '旧作', x: 0, y: 0, width: 280, height: 180, status: 'idle' },
  ];
  const stored = await library.bridge.api.saveCanvasProject({
    canvasKind: 'infinite',
    title: '旧',
    nodes: [],
    width: 9000,
    height: 6000,
    workflowNodes: workflowNodes as never,
    workflowEdges: [],
    workflowSettings: { templateId: 'blank', runnerIntent: 'paused', maxParallelNodes: 1, continueOnError: false },
    viewport: { panX: 100, panY: 200, zoom: 1 },
  });
  const openProject = async () => {
    const screen = await renderCanvas({ activeProjectId: stored.id });
    const card = screen.getByRole('article');
    await expect.element(card).toBeVisible();
    const stage = card.element().closest('[class*=stage]')!;
    // Measured from the stage's corner, so the numbers don't depend on where the page puts the
    // stage. A card at 0, 0 with zoom 1 then lies exactly at panX, panY.
    const { x, y } = card.element().getBoundingClientRect();
    const corner = stage.getBoundingClientRect();
    return { screen, stage, place: [x - corner.x, y - corner.y] };
  };
  const { screen, stage, place } = await openProject();
  expect(place).toEqual([100, 200]);
  // Scrolling back by 30 and 40 moves the content right and down, so the card goes from 100, 200
  // to 130, 240.
  stage.querySelector('[class*=sheet]')!.scrollBy(-30, -40);
  // Scroll events are delivered with the next frame. Unmounting earlier would remove the page
  // before it heard of the move.
  await new Promise(requestAnimationFrame);
  await screen.unmount();
  const next = await openProject();
  expect(next.place).toEqual([130, 240]);
  await next.screen.unmount();
  const elsewhere = { panX: 10, panY: 20, zoom: 1 };
  // A viewport that has changed in the library wins over the place where this page was left.
  library.projects.set(stored.id, { ...library.projects.get(stored.id)!, viewport: elsewhere });
  expect((await openProject()).place).toEqual([10, 20]);
});

test('the open project follows what another computer saves, also a card of a later version, and its deletion', async () => {
  const screen = await renderCanvas();
  await screen.getByRole('button', { name: /快速上架/ }).click();
  await screen.getByRole('button', { name: '保存更改' }).click();
  await expect.element(screen.getByRole('button', { name: '保存项目' })).toBeVisible();
  const [project] = [...library.projects.values()];
  // A kind that this version doesn't know must still be drawn, under a general label, instead of
  // breaking the canvas.
  const later = { ...project!.workflowNodes[0]!, id: 'later', kind: 'sound' as never, title: '声音' };
  const workflowNodes = [...project!.workflowNodes, later];
  library.projects.set(project!.id, { ...project!, graphRevision: 2, workflowEdges: [], workflowNodes });
  // The announcement carries just ids, so the page has to read the project again. The template's 7
  // nodes and the added one make 8, and the emptied edges make 0.
  announceReceivedWorks([project!.id]);
  await expect.element(screen.getByText('8 节点 / 0 连线')).toBeVisible();
  await expect.element(screen.getByRole('article').filter({ hasText: '声音' })).toHaveTextContent('AI 工作流节点');
  library.projects.clear();
  // The same announcement now finds no project under its id, which the page must report as a
  // deletion.
  announceReceivedWorks([project!.id]);
  await expect.element(screen.getByRole('status')).toHaveTextContent('“未命名无限画布”已在另一台电脑上删除。');
});
