/*
 * Renders the production board alone, with queue items, runs and steps passed as props, and checks
 * what a row offers and reports. renderBoard fills in every prop, so that a test names only those
 * it is about. The board gets its choices from outside and answers through callbacks; the tests
 * read the rendered cells and collect what the callbacks receive.
 */
import type { ComponentProps } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { InfiniteProductionBoard } from '../../../renderer/infinite-canvas/board/InfiniteProductionBoard.tsx';
import type { CanvasQueueStatus } from '../../../shared/records/workflow.ts';
import { createScriptedBridge } from '../../doubles/createScriptedBridge.ts';
import { createNode, createQueueItem, createRun, createStep } from '../../unit/main/library/canvasRecords.ts';

// The bridge is a global that has to be in place before the board renders, and it is taken away
// again so that no test inherits it.
beforeEach(() => vi.stubGlobal('lensmora', createScriptedBridge().api));
afterEach(() => vi.unstubAllGlobals());

type BoardProps = ComponentProps<typeof InfiniteProductionBoard>;
const nothing = (): void => undefined;

/**
 * The given props are spread last and so replace the empty defaults.
 */
const renderBoard = (props: Partial<BoardProps>) =>
  render(
    <InfiniteProductionBoard
      queueItems={[]}
      nodes={[createNode('scene')]}
      runs={[]}
      stepsByRunId={{}}
      estimatedPointsByNodeId={{}}
      selectedRunIdByQueueItemId={{}}
      selectedQueueItemId={undefined}
      onOpenCell={nothing}
      onSelectQueueItem={nothing}
      onSelectRun={nothing}
      onCancelQueueItem={nothing}
      onRetryQueueItem={nothing}
      onRemoveQueueItem={nothing}
      {...props}
    />,
  );

test.each<[CanvasQueueStatus, string[]]>([
  ['pending', ['取消', '移除队列记录']],
  ['running', ['取消']],
  ['completed', ['移除队列记录']],
  ['partial', ['重试', '移除队列记录']],
])('a product that is %s offers %o', async (status, actions) => {
  const screen = await renderBoard({ queueItems: [createQueueItem('p', 'cup', { status })] });
  // With a single product in the queue, the last cell on the board is the one with that product's
  // actions.
  const labels = screen.getByRole('cell').last().getByRole('button');
  // Compares the whole list in order, so an additional button fails the test just as a missing one
  // does.
  expect(labels.elements().map(({ textContent }) => textContent)).toEqual(actions);
});

test('a product shows the chosen one of its runs, and its cells lead to the stage', async () => {
  // Both callbacks write into one array, which also checks the order of the calls.
  const chosen: unknown[] = [];
  // The newest run comes first, and the numbers count down accordingly: three runs give 3, 2, 1.
  // The run of 'mug' below must neither appear nor raise these numbers.
  const runs = ['third', 'second', 'first'].map((id) => createRun('p', id));
  const made = createStep('second', 'scene', { status: 'failed', error: '模型响应超时' });
  const screen = await renderBoard({
    queueItems: [createQueueItem('p', 'cup', { activeRunId: 'third' })],
    runs: [...runs, createRun('p', 'other', { queueItemId: 'mug' })],
    stepsByRunId: { second: [made] },
    estimatedPointsByNodeId: { scene: 12 },
    selectedRunIdByQueueItemId: { cup: 'second' },
    onSelectRun: (...choice) => void chosen.push(choice),
    onOpenCell: (...cell) => void chosen.push(cell),
  });
  const picker = screen.getByRole('combobox');
  await expect.element(picker).toHaveValue('second');
  // Five characters hold just the number of the run, such as '第 3 次'; whatever follows in the
  // label is left out.
  const labels = [...picker.element().querySelectorAll('option')].map(({ label }) => label.slice(0, 5));
  expect(labels).toEqual(['第 3 次', '第 2 次', '第 1 次']);
  await picker.selectOptions('first');
  // onSelectRun only records the choice and the props stay as they are, so the board still shows
  // the failed step of 'second'.
  const cell = screen.getByTitle('模型响应超时');
  await expect.element(cell).toHaveTextContent('失败尚无结果 · 预计 12积分 · 模型响应超时');
  await cell.click();
  expect(chosen).toEqual([
    ['cup', 'first'],
    ['cup', 'scene'],
  ]);
});
