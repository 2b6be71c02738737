import type { GenerationJob } from '../../shared/records/generation.ts';
import { countMadeWorks, isActiveJob, isStoppingJob } from './jobRecords.ts';
import type { AnyQueueItem, GenerationQueueStatus } from './queueRecords.ts';

export type QueueItemFate =
  /** Nothing becomes of it until the user orders it. */
  | 'undecided'
  /** It is ordered, and made when its turn comes. */
  | 'due'
  /** The cloud is at work on it. */
  | 'making'
  /** Some of its works have come, and others are still to come. */
  | 'arrives'
  /** It ends as its job has ended, with all that this has made. */
  | 'ends'
  | 'over';

// A cancel may reach the cloud too late, or long after: what has been made by then is paid, and comes to its entry.
// prettier-ignore
const fates: Record<GenerationQueueStatus, Record<JobState, QueueItemFate>> = {
  draft:     { none: 'undecided', atWork: 'undecided', hasMore: 'undecided', endedWithMore: 'undecided', ended: 'undecided' },
  queued:    { none: 'due',       atWork: 'making',    hasMore: 'arrives',   endedWithMore: 'ends',      ended: 'ends' },
  running:   { none: 'making',    atWork: 'making',    hasMore: 'making',    endedWithMore: 'ends',      ended: 'ends' },
  failed:    { none: 'over',      atWork: 'making',    hasMore: 'making',    endedWithMore: 'ends',      ended: 'over' },
  partial:   { none: 'over',      atWork: 'making',    hasMore: 'making',    endedWithMore: 'ends',      ended: 'over' },
  canceled:  { none: 'over',      atWork: 'over',      hasMore: 'over',      endedWithMore: 'ends',      ended: 'over' },
  completed: { none: 'over',      atWork: 'over',      hasMore: 'over',      endedWithMore: 'over',      ended: 'over' },
};

/** What the job of an entry says. "More" are works that the entry doesn't have yet. */
type JobState = 'none' | 'atWork' | 'hasMore' | 'endedWithMore' | 'ended';

function readJobState({ resultCount = 0 }: AnyQueueItem, job: GenerationJob | undefined): JobState {
  if (!job) return 'none';
  const hasMore = countMadeWorks(job) > resultCount;
  if (isActiveJob(job) && !isStoppingJob(job)) return hasMore ? 'hasMore' : 'atWork';
  return hasMore ? 'endedWithMore' : 'ended';
}

/** The one answer for the runner, the cards, the counts, and the questions before a sign-out and the end of the app. */
export const judgeQueueItem = (item: AnyQueueItem, job: GenerationJob | undefined): QueueItemFate =>
  fates[item.status][readJobState(item, job)];
