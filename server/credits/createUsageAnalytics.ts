/*
 * Builds the usage report of one user from two sources: debits in the ledger and finished jobs
 * that made files. One query brings both into the same event shape, which is then grouped by day,
 * media and model, and `count` turns each group and the whole into the same set of totals. Points
 * come only from debits, files and tasks only from jobs, so nothing is counted twice.
 */
import type { UsageAnalytics, UsageStats } from '../../shared/records/wallet.ts';
import type { Database } from '../storage/Database.ts';
import { beijingDay, dayLength, startOfBeijingDay } from './beijingDay.ts';

/** A debit or a finished job. */
interface UsageEvent {
  time: string;
  media: 'image' | 'video' | null;
  provider_id: string | null;
  model_id: string | null;
  points: number;
  debits: number;
  files: number;
  tasks: number;
}

const mediaTypes = ['image', 'video', 'other'] as const;

/** What a user has spent and made in the last days, counted by days in Beijing. */
export function createUsageAnalytics(database: Database, userId: string, dayCount: number, now: Date): UsageAnalytics {
  const endDate = beijingDay(now);
  // Today counts as one of the days: 7 days begin at the Beijing midnight 6 days before today's.
  const start = startOfBeijingDay(endDate).getTime() - (dayCount - 1) * dayLength;
  const dates = Array.from({ length: dayCount }, (_, index) => beijingDay(new Date(start + index * dayLength)));
  const startAt = new Date(start).toISOString();
  // A debit is stored as a negative amount, so the minus makes spent points positive. The second
  // select takes its column names from the first.
  const events = database.rows<UsageEvent>(
    `select created_at as time, media, provider_id, model_id, -amount as points, 1 as debits, 0 as files, 0 as tasks
      from ledger where user_id = ?1 and type = 'usage' and created_at >= ?2
    union all
    select finished_at, media, json_extract(request, '$.providerId'), json_extract(request, '$.modelId'), 0, 0,
      (select count(*) from artifacts where job_id = jobs.id) as files, 1
      from jobs where user_id = ?1 and finished_at >= ?2 and files > 0`,
    [userId, startAt],
  );

  // Days without events have no group here; `count` then gets undefined and returns zeros, so
  // `days` has no gaps.
  const eventsByDay = groupBy(events, ({ time }) => beijingDay(time));
  const eventsByMedia = groupBy(events, ({ media }) => media ?? 'other');
  const eventsByModel = groupBy(events, ({ provider_id, model_id }) => `${provider_id} ${model_id}`);
  const days = dates.map((date) => ({ date, ...count(eventsByDay.get(date)) }));
  return {
    timezone: 'Asia/Shanghai',
    source: 'server',
    partial: false,
    range: {
      days: dayCount,
      startDate: dates[0] ?? endDate,
      endDate,
      startAt,
      endAt: new Date(start + dayCount * dayLength - 1).toISOString(),
    },
    summary: { ...count(events), activeDays: eventsByDay.size },
    days,
    mediaBreakdown: mediaTypes.map((mediaType) => ({ mediaType, ...count(eventsByMedia.get(mediaType)) })),
    modelBreakdown: [...eventsByModel.values()].map((group) => {
      // `groupBy` never makes an empty group, so there is a first event.
      const { provider_id, model_id } = group[0]!;
      return { providerId: provider_id ?? '', modelId: model_id ?? '', ...count(group) };
    }),
  };
}

function count(events: UsageEvent[] = []): UsageStats {
  // Without `media` each event counts, including those of no media. A job with 4 images adds 4 to
  // `imageCount` but 1 to `imageTaskCount`.
  const sum = (member: 'points' | 'debits' | 'files' | 'tasks', media?: UsageEvent['media']): number =>
    events.reduce((total, event) => total + (media === undefined || event.media === media ? event[member] : 0), 0);
  return {
    usedPoints: sum('points'),
    usageCount: sum('debits'),
    imageCount: sum('files', 'image'),
    videoCount: sum('files', 'video'),
    imageTaskCount: sum('tasks', 'image'),
    videoTaskCount: sum('tasks', 'video'),
    taskCount: sum('tasks'),
  };
}

function groupBy(events: UsageEvent[], getKey: (event: UsageEvent) => string): Map<string, UsageEvent[]> {
  const groups = new Map<string, UsageEvent[]>();
  for (const event of events) {
    const key = getKey(event);
    groups.set(key, [...(groups.get(key) ?? []), event]);
  }
  return groups;
}
