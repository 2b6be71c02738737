/*
 * Lists the history the way the page does, but within one process. The real handler answers behind
 * the bridge's rememberHistory, so what that keeps between calls lasts as long as the returned
 * function is used.
 */
import { rememberHistory } from '../../bridge/rememberHistory.ts';
import { createHistoryHandlers } from '../../main/handlers/historyHandlers.ts';
import type { RequestContext } from '../../main/handlers/IpcHandlers.ts';
import type { AppDatabase } from '../../main/library/AppDatabase.ts';
import { ipcChannels } from '../../shared/ipcChannels.ts';
import type { HistoryPart } from '../../shared/records/generation.ts';

/** As the page asks for it every few seconds while a job is under way. */
export function openHistory(database: AppDatabase): () => Promise<unknown> {
  const cloudWork = { queueCloudLibrarySync: () => {}, resumePendingCloudJobs: () => {} };
  const handlers = createHistoryHandlers({ database, recycleBin: {} as never, cloudWork });
  const messaging = rememberHistory({
    platform: '',
    // The channel is ignored, as only history requests are sent.
    invoke: async (_channel, part) => {
      const answer = await handlers['history:list']({ userId: 'user' } as RequestContext, part as HistoryPart);
      // The answer is turned into text and back, so the receiver gets a copy and shares no objects
      // with the handler.
      return JSON.parse(JSON.stringify(answer)) as unknown;
    },
    on: () => () => {},
    getPathForFile: () => '',
  });
  return () => messaging.invoke(ipcChannels.historyList, 'without-prompts');
}
