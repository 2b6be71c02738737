import type { Services } from '../createServices.ts';
import { notFound } from '../http/HttpError.ts';
import type { JsonRecord } from '../http/jsonRecords.ts';
import { Reply } from '../http/Reply.ts';
import type { Routes } from '../http/routes.ts';
import type { Job, Media } from './Jobs.ts';
import type { Order } from './Order.ts';
import { type JobInput, readJobRequest } from './readJobRequest.ts';

export interface JobKind {
  media: Media;
  /** Checks and prices what the user wants; nothing is kept of a request that it refuses. */
  createOrder: (request: JsonRecord, inputs: JobInput[]) => Order | Promise<Order>;
  /** The job as the app reads it. */
  describe: (job: Job) => object;
}

/** The life of a job: pictures and videos differ only in what is ordered and told. */
export function createJobRoutes(services: Services, { media, createOrder, describe }: JobKind): Routes {
  const { files, jobs, runner } = services;
  const path = `/api/generation/${media}-jobs`;

  /** Sees to it that the job is worked on, and answers how it stands. */
  const answer = async (job: Job): Promise<object> => {
    runner.start(job);
    await runner.settle(job.id);
    return describe(jobs.require(job.id));
  };

  return {
    [`POST ${path}`]: async (call) => {
      const { idempotencyKey, userId } = call;
      const known = jobs.findByKey(userId, media, idempotencyKey);
      if (known) return answer(known);
      const { request, inputs } = await readJobRequest(call, services);
      const order = await createOrder(request, inputs);
      const inputIds = await Promise.all(inputs.map(({ keep }) => keep()));
      return answer(jobs.create(userId, media, idempotencyKey, order, inputIds));
    },
    [`GET ${path}/*`]: ({ userId, parts: [id = ''] }) => answer(jobs.get(userId, media, id)),
    [`POST ${path}/*/cancel`]: ({ userId, parts: [id = ''] }) =>
      describe(runner.cancel(jobs.get(userId, media, id).id)),
    [`GET ${path}/*/artifacts/*`]: ({ userId, parts: [id = '', artifactId] }) => {
      const artifact = jobs.get(userId, media, id).artifacts.find((one) => one.id === artifactId);
      if (!artifact) throw notFound();
      return Reply.file(files.path(artifact.id), artifact.mimeType);
    },
  };
}
