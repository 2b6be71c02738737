// Starts the stand-in backend as a child and waits until it answers.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';

const preferredPort = 4317;
const patience = 15_000;

/** @param {number} port @returns {Promise<boolean>} */
function isFree(port) {
  return new Promise((done) => {
    const probe = createServer();
    probe.once('error', () => done(false));
    probe.listen(port, '127.0.0.1', () => probe.close(() => done(true)));
  });
}

/**
 * The address comes from the backend itself: on a port that another app has just taken, that app's backend would answer.
 * @param {string} dataFolder @param {number} port
 */
async function launch(dataFolder, port) {
  const child = spawn(process.execPath, ['--enable-source-maps', 'dist/server/main.js'], {
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    detached: process.platform !== 'win32', // an interrupt in the terminal is for the app
    env: { ...process.env, PORT: String(port), STANDIN_DATA: dataFolder },
  });
  let complaints = '';
  child.stderr?.on('data', (text) => (complaints = (complaints + text).slice(-4000)));
  const url = await Promise.race([
    once(child, 'message').then(([address]) => String(address)),
    once(child, 'exit').then(() => null),
    delay(patience, null, { ref: false }),
  ]);
  if (!url) child.kill();
  return { child, url, complaints };
}

/** @param {string} dataFolder @returns {Promise<{ url: string, stop: () => Promise<void> }>} */
export async function startBackend(dataFolder) {
  let { child, url, complaints } = await launch(dataFolder, (await isFree(preferredPort)) ? preferredPort : 0);
  if (!url) ({ child, url, complaints } = await launch(dataFolder, 0));
  if (!url) {
    console.error(`The stand-in backend did not start. Is another one at work with ${dataFolder}?\n${complaints}`);
    process.exit(1);
  }
  const stop = async () => {
    if (!child.connected) return;
    const ended = once(child, 'exit');
    child.disconnect(); // as the end of this process does
    await ended;
  };
  return { url, stop };
}
