// Starts the stand-in backend as a child and waits until it answers.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:net';

const preferredPort = 4317;
const patience = 15_000;

/** @param {number} port @returns {Promise<number | null>} */
function findFreePort(port) {
  return new Promise((done) => {
    const probe = createServer();
    probe.once('error', () => done(null));
    probe.listen(port, '127.0.0.1', () => {
      const address = probe.address();
      probe.close(() => done(address && typeof address === 'object' ? address.port : null));
    });
  });
}

/** @param {string} dataFolder @returns {Promise<{ url: string, stop: () => Promise<void> }>} */
export async function startBackend(dataFolder) {
  const port = (await findFreePort(preferredPort)) ?? (await findFreePort(0));
  const url = `http://127.0.0.1:${port}`;
  const child = spawn(process.execPath, ['--enable-source-maps', 'dist/server/main.js'], {
    stdio: ['ignore', 'ignore', 'pipe'],
    detached: process.platform !== 'win32', // an interrupt in the terminal is for the app
    env: { ...process.env, PORT: String(port), STANDIN_DATA: dataFolder },
  });
  let complaints = '';
  child.stderr.on('data', (text) => (complaints = (complaints + text).slice(-4000)));

  const deadline = Date.now() + patience;
  while (Date.now() < deadline && child.exitCode === null) {
    const health = await fetch(`${url}/health`)
      .then((answer) => answer.json())
      .catch(() => null);
    if (health?.ok === true && health.service === 'tovira-standin') {
      const stop = async () => {
        if (child.exitCode !== null) return;
        const ended = once(child, 'exit');
        child.kill('SIGTERM');
        await ended;
      };
      process.on('exit', () => child.kill());
      return { url, stop };
    }
    await new Promise((next) => setTimeout(next, 50));
  }
  child.kill();
  console.error(`The stand-in backend did not start.\n${complaints}`);
  process.exit(1);
}
