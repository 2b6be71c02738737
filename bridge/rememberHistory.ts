import { ipcChannels } from '../shared/ipcChannels.ts';
import type { GenerationJob, HistoryChanges, HistoryPart } from '../shared/records/generation.ts';
import type { PageMessaging } from './createLensmoraApi.ts';

/** Keeps the main process from being busy for long at once. */
const jobsAtOnce = 200;

/** The page asks for its history all the time, and ten years of work are large: only jobs that have changed travel again. */
export function rememberHistory(messaging: PageMessaging): PageMessaging {
  let known = new Map<string, GenerationJob>();
  let history: GenerationJob[] = [];
  let since = '';
  let reading: Promise<unknown> = Promise.resolve();
  let trash: unknown;
  let trashSince = '';
  const read = <Answer>(part: HistoryPart) => messaging.invoke(ipcChannels.historyList, part) as Promise<Answer>;

  async function readJobs(ids: string[]): Promise<Map<string, GenerationJob>> {
    const jobs = new Map<string, GenerationJob>();
    for (let start = 0; start < ids.length; start += jobsAtOnce) {
      const part = ids.slice(start, start + jobsAtOnce);
      for (const [index, job] of (await read<(GenerationJob | null)[]>(part)).entries()) {
        if (job) jobs.set(part[index]!, job);
      }
    }
    return jobs;
  }

  async function listHistory(): Promise<GenerationJob[]> {
    const { state, listed } = await read<HistoryChanges>({ since });
    const changes = Object.entries(listed ?? {});
    const hasSameJobs = listed !== null && changes.every(([id, isListed]) => isListed === known.has(id));
    // As long as nothing has changed it is the same list, and nothing is drawn anew.
    if (!hasSameJobs || changes.some(([, isListed]) => isListed)) {
      const ids = hasSameJobs ? [...known.keys()] : await read<string[]>('ids');
      const before = listed ? known : new Map<string, GenerationJob>();
      const jobs = await readJobs(ids.filter((id) => listed?.[id] || !before.has(id)));
      known = new Map();
      for (const id of ids) {
        const job = jobs.get(id) ?? before.get(id);
        if (job) known.set(id, job);
      }
      history = [...known.values()];
    }
    since = state;
    return history;
  }

  /** Thousands of works can lie in the recycle bin, with their prompts. */
  async function listTrash(): Promise<unknown> {
    const { state, listed } = await read<HistoryChanges>({ since: trashSince });
    const isSame = listed !== null && Object.keys(listed).length === 0;
    if (!isSame) trash = await messaging.invoke(ipcChannels.historyListTrash);
    trashSince = state;
    return trash;
  }

  return {
    ...messaging,
    invoke(channel, ...args) {
      if (channel === ipcChannels.historyListTrash) return listTrash();
      if (channel !== ipcChannels.historyList || args[0] !== 'without-prompts')
        return messaging.invoke(channel, ...args);
      reading = reading.then(listHistory, listHistory);
      return reading;
    },
  };
}
