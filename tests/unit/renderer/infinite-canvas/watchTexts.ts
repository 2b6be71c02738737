import type { GenerationJob } from '../../../../shared/records/generation.ts';
import type { OpenCanvas } from '../../../doubles/openCanvas.ts';
import type { Studio } from '../../../doubles/openStudio.ts';

/** Edits reach the main process a moment after they are made. */
const savingDelay = 1500;

interface CardText {
  nodeId: string;
  text: string;
  since: number;
}

/** Remembers what has stood on the cards, to tell whether pictures were made from it. */
export function watchTexts() {
  const texts: CardText[] = [];
  /** By run: when the turn of its product came. */
  const turns = new Map<string, number[]>();

  function stoodThere(nodeId: string, text: string, time: number): boolean {
    const known = texts.filter((entry) => entry.nodeId === nodeId);
    return known.some((entry, index) => {
      const until = known[index + 1]?.since ?? Infinity;
      return entry.text === text && entry.since <= time && until >= time - savingDelay;
    });
  }

  return {
    follow({ store }: OpenCanvas, { reports }: Studio): void {
      store.watch(
        ({ project }) => [project.workflowNodes],
        () => {
          for (const { id: nodeId, prompt: text = '' } of store.get().project.workflowNodes) {
            const last = texts.findLast((entry) => entry.nodeId === nodeId);
            if (last?.text !== text) texts.push({ nodeId, text, since: Date.now() });
          }
        },
        true,
      );
      reports.on('workflow', ({ queueItem, run, step }) => {
        const isTurn = !step && run && queueItem?.status === 'running';
        if (isTurn) turns.set(run.id, [...(turns.get(run.id) ?? []), Date.now()]);
      });
    },

    /** For orders of workflows; all others are as they should be. */
    isFromItsTime({ request }: GenerationJob): boolean {
      const [runId = '', nodeId = ''] = request.idempotencyKey?.split(':') ?? [];
      const text = 'productBrief' in request ? (request.productBrief ?? '') : '';
      return turns.get(runId)?.some((time) => stoodThere(nodeId, text, time)) ?? true;
    },
  };
}
