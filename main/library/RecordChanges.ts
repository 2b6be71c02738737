import type { CloudSyncKind } from '../../shared/records/library.ts';

interface WatchedTable {
  table: string;
  kind: CloudSyncKind;
  /** The record that a row belongs to; `row` is the changed one. */
  id: string;
}

const watchedTables: WatchedTable[] = [
  { table: 'product_jobs', kind: 'history_job', id: 'row.id' },
  { table: 'product_job_trash', kind: 'history_job', id: 'row.job_id' },
  { table: 'personal_gallery', kind: 'gallery_item', id: 'row.id' },
  { table: 'canvas_projects', kind: 'canvas_project', id: 'row.id' },
  { table: 'canvas_project_versions', kind: 'canvas_project', id: 'row.project_id' },
  { table: 'canvas_queue_items', kind: 'canvas_project', id: 'row.project_id' },
  { table: 'canvas_workflow_runs', kind: 'canvas_project', id: 'row.project_id' },
  {
    table: 'canvas_run_steps',
    kind: 'canvas_project',
    id: '(SELECT project_id FROM canvas_workflow_runs WHERE id = row.run_id)',
  },
];

/** Report every changed row to `note_change`, whichever statement changed it. */
export const changeTriggers = watchedTables
  .flatMap(({ table, kind, id }) =>
    ['INSERT', 'UPDATE', 'DELETE'].map((event) => {
      const record = id.replace('row.', event === 'DELETE' ? 'OLD.' : 'NEW.');
      return `CREATE TEMP TRIGGER ${table}_${event} AFTER ${event} ON ${table}
        BEGIN SELECT note_change('${kind}', ${record}); END;`;
    }),
  )
  .join('\n');

/** Which records have changed since the start. Whoever keeps what was made from a record sees whether it still holds. */
export class RecordChanges {
  /** Grows with every change. */
  count = 0;
  readonly #numbers = new Map<string, number>();

  note(kind: string, id: string): void {
    this.count += 1;
    this.#numbers.set(`${kind}:${id}`, this.count);
  }

  /** The number of the record's last change; 0 while it is as it was at the start. */
  numberOf(kind: CloudSyncKind, id: string): number {
    return this.#numbers.get(`${kind}:${id}`) ?? 0;
  }

  /** The records that have changed after the change with this number. */
  listSince(kind: CloudSyncKind, number: number): string[] {
    const ids: string[] = [];
    for (const [record, lastNumber] of this.#numbers) {
      if (lastNumber > number && record.startsWith(`${kind}:`)) ids.push(record.slice(kind.length + 1));
    }
    return ids;
  }
}
