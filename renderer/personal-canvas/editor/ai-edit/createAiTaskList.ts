/*
 * Keeps `aiTasks` in the store in step with the open project. Changes arrive by subscription, by a
 * poll every five seconds and from `addCompletedTask` right after a run. `start` begins the
 * syncing, renews it when the project id changes, and returns the function that ends it. Changes
 * to the list make a new array, and `listTasks` relies on that to notice that its answer has
 * become old.
 */
import type { CanvasAiEditResult, CanvasAiEditTask } from '../../../../shared/records/canvas.ts';
import type { EditorCore } from '../createEditor.ts';
import type { AiEditRunRequest } from '../editorProps.ts';

const pollMilliseconds = 5000;

/** The AI edits of the open project; they outlive the editor. */
export function createAiTaskList({ store }: EditorCore) {
  // Keeps one entry per request id: a newer version takes the place of the former one, wherever it
  // came from.
  const putTask = (task: CanvasAiEditTask): void =>
    store.set(({ aiTasks }) => ({
      aiTasks: [task, ...aiTasks.filter(({ requestId }) => requestId !== task.requestId)].toSorted(compareAge),
    }));

  const dropTask = (id: string): void =>
    store.set(({ aiTasks }) => ({ aiTasks: aiTasks.filter(({ requestId }) => requestId !== id) }));

  function receiveTask(task: CanvasAiEditTask): void {
    // The subscription may also report tasks of other projects; these must not get into this list.
    if (task.projectId !== store.get().currentProjectId) return;
    // A claimed task is over for the editor, so it leaves the list instead of being updated.
    if (task.status === 'claimed') dropTask(task.requestId);
    else putTask(task);
  }

  async function listTasks({ isResultExpected = false } = {}): Promise<void> {
    const { currentProjectId: projectId, aiTasks: known, props } = store.get();
    if (!projectId) return;
    // A failed request answers with the list already known, so a short outage does not empty it.
    const aiTasks = await props.onListAiEditTasks(projectId).catch(() => known);
    // What has happened since the question is newer than the answer.
    const isOutdated = store.get().aiTasks !== known || store.get().currentProjectId !== projectId;
    // Right after a run an empty answer can mean that the new task is not listed yet. It is
    // ignored then, or the result just shown would vanish. An ordinary poll does accept an empty
    // list.
    if (!isOutdated && (aiTasks.length > 0 || !isResultExpected)) store.set({ aiTasks });
  }

  /** Follows the tasks of the open project until the returned function is called. */
  function syncAiTaskList(): () => void {
    // Comes before the check for a project, so that the tasks of the former one disappear even
    // when none is open now.
    store.set({ aiTasks: [] });
    if (!store.get().currentProjectId) return () => undefined;
    const unsubscribe = store.get().props.onSubscribeAiEditTasks(receiveTask);
    const poll = setInterval(() => void listTasks(), pollMilliseconds);
    // The interval first fires after five seconds; this fills the list without that delay.
    void listTasks();
    return () => {
      unsubscribe();
      clearInterval(poll);
    };
  }

  function start(): () => void {
    let stopSync = syncAiTaskList();
    const stopWatching = store.watch(
      ({ currentProjectId }) => [currentProjectId],
      () => {
        // The old subscription and timer end before new ones begin, otherwise each change of
        // project would leave one more poll running.
        stopSync();
        stopSync = syncAiTaskList();
      },
    );
    return () => {
      stopWatching();
      stopSync();
    };
  }

  /** Shows a result at once, and what is stored of it as soon as that is listed. */
  function addCompletedTask({ quote, prompt, attachment }: AiEditRunRequest, result: CanvasAiEditResult): void {
    const now = new Date().toISOString();
    const { requestId, projectId, operation } = result;
    const { quality, aspectRatio } = quote;
    // Uses the request id of the result, so the stored task later replaces this entry instead of
    // standing beside it. The selection is left out of the attachment.
    putTask({
      requestId,
      userId: 'local',
      projectId,
      operation,
      status: 'completed',
      attachment: { ...attachment, selection: undefined },
      result,
      prompt,
      quality,
      aspectRatio,
      recoverable: true,
      createdAt: now,
      updatedAt: now,
    });
    // Must follow `putTask`: asked earlier, the answer would find a changed list and be thrown
    // away as outdated.
    void listTasks({ isResultExpected: true });
  }

  return { start, addCompletedTask, dropTask };
}

/** The newest first. */
const compareAge = (a: CanvasAiEditTask, b: CanvasAiEditTask): number =>
  a.createdAt < b.createdAt ? 1 : a.createdAt > b.createdAt ? -1 : 0;
