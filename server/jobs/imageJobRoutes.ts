/*
 * Supplies what is special about pictures to the shared job routes: how an order is made and
 * checked against its inputs, and how a job is told to the app. The quote route stands apart; it
 * only prices a request and creates no job.
 */
import type { Services } from '../createServices.ts';
import { malformed } from '../http/HttpError.ts';
import type { Routes } from '../http/routes.ts';
import { createJobRoutes } from './createJobRoutes.ts';
import { createImageOrder, type ImageOrder, quoteImages } from './imageOrder.ts';
import type { JobInput } from './readJobRequest.ts';

export const imageJobRoutes = (services: Services): Routes => ({
  'POST /api/generation/image-quotes': async (call) => quoteImages(await call.readJson(), services.catalogue),
  ...createJobRoutes(services, {
    media: 'image',
    createOrder: (request, inputs) => {
      // Both steps run before createJobRoutes keeps the inputs and reserves credits, so either may
      // throw without anything to undo.
      const order = createImageOrder(request, services.catalogue);
      requireInputs(order, inputs);
      return order;
    },
    describe: (job) => ({
      id: job.id,
      status: job.status,
      artifacts: job.artifacts.map(({ id, position, mimeType, sizeBytes }) => {
        // Found by position, not by place in the list: when only files 0 and 2 are finished, the
        // second artifact belongs to pictures[2].
        const { presetId, outputIndex } = (job.order as ImageOrder).pictures[position] ?? {};
        return { id, presetId, outputIndex, mimeType, sizeBytes };
      }),
      errorMessage: job.errorMessage ?? undefined,
      chargedPoints: services.jobs.getCharge(job),
    }),
  }),
});

function requireInputs({ capability }: ImageOrder, inputs: JobInput[]): void {
  const has = (role: JobInput['role']): boolean => inputs.some((input) => input.role === role);
  // This has to come before the test for a source, which would otherwise refuse orders made from
  // text alone.
  if (capability.startsWith('text_to_image')) return;
  if (!has('source')) throw malformed('当前生成模式需要一张商品主图，请先添加商品主图。');
  if (capability.startsWith('multi_ref') && !has('reference')) {
    throw malformed('多参考图模式需要商品主图和至少一张参考图。');
  }
}
