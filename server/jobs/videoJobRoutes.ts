/*
 * Joins a quote route for videos with the job routes that createJobRoutes builds from the two
 * functions given here. One turns a request and its inputs into an order, the other shapes a job
 * for the answer. The order depends on the frame's size, so the picture is read and measured
 * first.
 */
import { readImageSize } from '../../shared/node/imageCodec.ts';
import type { Services } from '../createServices.ts';
import { HttpError, malformed } from '../http/HttpError.ts';
import type { Routes } from '../http/routes.ts';
import { createJobRoutes } from './createJobRoutes.ts';
import { createVideoOrder, quoteVideo, type VideoOrder } from './videoOrder.ts';

export const videoJobRoutes = (services: Services): Routes => ({
  'POST /api/generation/video-jobs/quote': async (call) => quoteVideo(await call.readJson(), services.catalogue),
  ...createJobRoutes(services, {
    media: 'video',
    // Exactly one input is accepted; its role isn't looked at.
    createOrder: async (request, [frame, ...others]) => {
      if (!frame || others.length > 0) throw malformed('请添加一张视频首帧图片。');
      // Only a failure to measure the picture becomes this 422: an error from reading its bytes is
      // thrown earlier and passes on unchanged.
      const size = await readImageSize(await frame.read()).catch(() => {
        throw new HttpError(422, '视频首帧图片无法读取，请更换后重试。');
      });
      return createVideoOrder(request, size, services.catalogue);
    },
    describe: ({ id: jobId, status, order, artifacts, errorMessage }) => {
      const { durationSeconds, resolution, completionTokens } = order as VideoOrder;
      const made = { actualDurationSeconds: durationSeconds, durationSeconds, resolution, completionTokens };
      return {
        id: jobId,
        status,
        artifacts: artifacts.map(({ id, mimeType, sizeBytes }) => {
          const downloadUrl = `/api/generation/video-jobs/${jobId}/artifacts/${id}`;
          return { id, mimeType, sizeBytes, downloadUrl };
        }),
        errorMessage: errorMessage ?? undefined,
        ...(artifacts.length > 0 && made),
      };
    },
  }),
});
