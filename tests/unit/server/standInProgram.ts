import type { Renderers } from '../../../server/render/contract.ts';
import { startServer } from '../../../server/startServer.ts';
import { plainRenderers } from '../../doubles/plainRenderers.ts';

// Bundled and run as a process of its own by tests that kill it.
const [, , dataDir = '', isStuck] = process.argv;
const secret = 'the same in every run';
const renderers: Renderers = {
  ...plainRenderers,
  renderImage: (request) =>
    isStuck && !request.seed.endsWith(':0') ? new Promise(() => {}) : plainRenderers.renderImage(request),
};
const { url } = await startServer({ dataDir, secret, pace: isStuck ? 0.01 : 0, renderers });
process.send?.(url);
