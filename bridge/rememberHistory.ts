import { ipcChannels } from '../shared/ipcChannels.ts';
import type { GenerationJob, HistoryPart } from '../shared/records/generation.ts';
import { restoreRepeatedPrompts } from '../shared/repeatedPrompts.ts';
import type { PageMessaging } from './createLensmoraApi.ts';

/** Keeps the main process from being busy for long at once. */
const jobsAtOnce = 200;

/** The page asks for its history all the time, and a year's work is large: only jobs that have changed travel again. */
export function rememberHistory(messaging: PageMessaging): PageMessaging {
  let known = new Map<string, GenerationJob>();
  let history: GenerationJob[] = [];
  let reading: Promise<unknown> = Promise.resolve();
  const read = <Answer>(part: HistoryPart) => messaging.invoke(ipcChannels.historyList, part) as Promise<Answer>;

  async function listHistory(): Promise<GenerationJob[]> {
    const keys = await read<string[]>('keys');
    const missing = keys.filter((key) => !known.has(key));
    if (missing.length === 0 && keys.length === known.size) return history; // the same list: nothing is drawn anew
    const found = new Map(known);
    for (let start = 0; start < missing.length; start += jobsAtOnce) {
      const part = missing.slice(start, start + jobsAtOnce);
      for (const [index, job] of (await read<(GenerationJob | null)[]>(part)).entries()) {
        if (job) found.set(part[index]!, restoreRepeatedPrompts(job));
      }
    }
    known = new Map(keys.flatMap((key) => (found.has(key) ? [[key, found.get(key)!]] : [])));
    history = [...known.values()];
    return history;
  }

  return {
    ...messaging,
    invoke(channel, ...args) {
      if (channel !== ipcChannels.historyList) return messaging.invoke(channel, ...args);
      reading = reading.then(listHistory, listHistory);
      return reading;
    },
  };
}
