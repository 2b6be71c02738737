import type { Services } from '../../server/createServices.ts';
import type { Job, JobStatus } from '../../server/jobs/Jobs.ts';

/** What a test wants of one job. */
export interface JobScript {
  /** Stay "running" until released. */
  hold?: boolean;
  /** How many files succeed. */
  make?: number;
  errorMessage?: string;
  status?: JobStatus;
}

/** Lets jobs turn out as tests say. */
export function scriptJobs({ database, jobs, runner }: Services) {
  let waiting: JobScript[] = [];
  const scripts = new Map<string, JobScript>();
  const held = new Set<string>();
  const start = runner.start.bind(runner);
  const addArtifact = jobs.addArtifact.bind(jobs);
  const finish = jobs.finish.bind(jobs);

  runner.start = (job: Job): void => {
    if (job.status === 'queued' && !scripts.has(job.id)) {
      const script = waiting.shift() ?? {};
      scripts.set(job.id, script);
      if (script.hold) {
        held.add(job.id);
        jobs.begin(job.id);
        database.run('update jobs set error_message = ? where id = ?', [script.errorMessage, job.id]);
      }
    }
    if (!held.has(job.id)) start(job);
  };
  jobs.addArtifact = (jobId, artifact) =>
    artifact.position < (scripts.get(jobId)?.make ?? Infinity) && addArtifact(jobId, artifact);
  jobs.finish = (id, status, message) => {
    const { hold, errorMessage, status: wanted = status } = scripts.get(id) ?? {};
    if (status === 'canceled') return finish(id, status, message);
    return finish(id, wanted, (hold && status === 'completed' ? null : errorMessage) ?? message);
  };

  return {
    scriptNext: (script: JobScript): void => void waiting.push(script),
    clear: (): void => void (waiting = []),
    /** Also what is scripted to be held: its order may still be on its way. */
    release: (): void => {
      waiting = waiting.map((script) => ({ ...script, hold: false }));
      const released = [...held];
      held.clear();
      for (const id of released) start(jobs.require(id));
    },
  };
}
