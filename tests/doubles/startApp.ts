import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright';

export interface RunningApp {
  page: Page;
  process: ChildProcess;
  /** As a power cut ends it. */
  kill: () => Promise<void>;
  /** Resolves with the exit code. */
  ended: Promise<number | null>;
}

export interface AppOptions {
  /** Holds the user's home and the data of app and backend. */
  folder: string;
  /** Without it the app starts as `npm start` does, with a backend of its own. */
  backendUrl?: string;
  env?: NodeJS.ProcessEnv;
}

/** Only a fault takes so long, however busy the machine is. */
const patience = 60_000;

/** The whole built app in a browser without a window, and a connection that drives its page. */
export async function startApp({ folder, backendUrl, env }: AppOptions): Promise<RunningApp> {
  const userData = join(folder, 'app');
  await forgetPage(userData);
  const program = backendUrl ? 'dist/main/main.js' : 'scripts/start.mjs';
  const child = spawn(process.execPath, ['--enable-source-maps', program], {
    stdio: ['ignore', 'inherit', 'inherit'],
    env: {
      ...process.env,
      HOME: join(folder, 'home'),
      TOVIRA_DATA: folder,
      TOVIRA_HEADLESS: '1',
      TOVIRA_TEST_PORT: '1',
      LENSMORA_DEV_USER_DATA: userData,
      ...(backendUrl && { LENSMORA_BACKEND_URL: backendUrl }),
      ...env,
    },
  });
  const ended = once(child, 'exit').then(([code]) => code as number | null);
  return {
    page: await findPage(userData),
    process: child,
    ended,
    kill: async () => {
      child.kill('SIGKILL');
      await ended;
    },
  };
}

const getPortFile = (userData: string): string => join(userData, 'page-profile', 'DevToolsActivePort');

/** Before a start: else the page of the run before would be looked for. */
export const forgetPage = (userData: string): Promise<void> => rm(getPortFile(userData), { force: true });

async function connect(userData: string): Promise<Browser> {
  for (const deadline = Date.now() + patience; ; await delay(50)) {
    const [port, path] = (await readFile(getPortFile(userData), 'utf8').catch(() => '')).split('\n');
    // Being local lets the file choosers name real paths.
    if (port && path) return chromium.connectOverCDP(`ws://127.0.0.1:${port}${path}`, { isLocal: true });
    if (Date.now() > deadline) throw new Error('The app did not start its browser.');
  }
}

/** The page of the app that keeps its data in the folder. */
export async function findPage(userData: string): Promise<Page> {
  const browser = await connect(userData);
  for (const deadline = Date.now() + patience; ; await delay(50)) {
    const page = browser
      .contexts()[0]
      ?.pages()
      .find((candidate) => candidate.url().endsWith('/index.html'));
    if (page) {
      page.setDefaultTimeout(patience);
      // With a listener the test library leaves the browser's questions to the app.
      return page.on('dialog', () => {});
    }
    if (Date.now() > deadline) throw new Error('The app showed no page.');
  }
}
