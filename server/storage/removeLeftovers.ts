/*
 * Deletes outdated asset rows first, then whatever stored file no remaining row names.
 */
import type { Clock } from '../Clock.ts';
import { dayLength } from '../credits/beijingDay.ts';
import type { Database } from './Database.ts';
import type { FileStore } from './FileStore.ts';

/** Removes what nobody needs any more: inputs of ended work, uploads that broke off, files without a record. */
export async function removeLeftovers(database: Database, files: FileStore, clock: Clock): Promise<void> {
  const yesterday = new Date(clock().getTime() - dayLength).toISOString();
  // Rows younger than a day stay, so an input that no job names yet isn't lost at once.
  database.run(
    `delete from assets where created_at < ? and (
      (purpose = 'library' and status = 'pending')
      or (purpose = 'avatar' and id not in (select avatar_asset from users where avatar_asset is not null))
      or (purpose = 'input' and id not in
        (select value from jobs, json_each(jobs.inputs) where jobs.status in ('queued', 'running')))
    )`,
    [yesterday],
  );
  const known = database.rows<{ file: string }>(
    `select file from assets where status != 'purged'
    union select id from artifacts
    union select payload_file from items`,
  );
  // The deletions must be on disk before the files go, or after a crash the database could still
  // name files that are gone.
  await database.saved();
  await files.removeAllBut(known.map(({ file }) => file));
}
