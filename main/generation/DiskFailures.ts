const rest = 60_000;
const codes = new Set(['ENOSPC', 'EACCES', 'EPERM', 'EBUSY', 'EMFILE', 'ENFILE', 'EROFS', 'EIO']);

/** The disk refused a result that has been made and paid; it can be fetched again. */
export function isFileSystemFailure(error: unknown): boolean {
  return codes.has((error as NodeJS.ErrnoException | null)?.code ?? '');
}

/** The jobs whose files the disk has refused. They rest a while, lest the same files are fetched every few seconds. */
export class DiskFailures {
  readonly #times = new Map<string, number>();
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  /** Notes how a job's last run failed. */
  note(jobId: string, error: unknown): void {
    if (isFileSystemFailure(error)) this.#times.set(jobId, this.#now());
  }

  isResting(jobId: string): boolean {
    const time = this.#times.get(jobId);
    return time !== undefined && this.#now() - time < rest;
  }
}
