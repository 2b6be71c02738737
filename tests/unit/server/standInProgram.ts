import { startServer } from '../../../server/startServer.ts';
import { plainRenderers } from '../../doubles/plainRenderers.ts';

// Bundled and run as a process of its own by tests that kill it.
const [, , dataDir = '', pace] = process.argv;
const secret = 'the same in every run';
const { url } = await startServer({ dataDir, secret, pace: Number(pace), renderers: plainRenderers });
process.send?.(url);
