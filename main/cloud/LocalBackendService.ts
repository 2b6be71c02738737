/*
 * Settles which backend address the app uses and, if that is a built-in loopback address, can
 * start a child process to serve it. `start` checks the health, looks for an entry file, checks
 * the settings, reads or creates the secret, and only then spawns the process and polls until it
 * answers. `#child` holds nothing but a process begun here; `stop` clears it, and so does the
 * process's own end.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { delay } from '../../shared/node/delay.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';
import { DEFAULT_BACKEND_URL, getExplicitBackendUrl } from './backendUrl.ts';

interface LocalBackendSecret {
  tokenSecret: string;
}

interface LocalBackendOptions {
  env?: NodeJS.ProcessEnv;
  /** The address without a configured one. Only a loopback address is ever served by a backend of our own. */
  builtInUrl?: string;
  entryCandidates?: string[];
}

const startTimeout = 9000;

/** Knows where the backend is, and in development can start one on this computer. */
export class LocalBackendService {
  readonly #env: NodeJS.ProcessEnv;
  readonly #baseUrl: string;
  readonly #managesBackend: boolean;
  readonly #entryCandidates: string[];
  readonly #secretPath: string;
  #child: ChildProcess | null = null;

  constructor(
    userDataPath: string,
    {
      env = process.env,
      builtInUrl = DEFAULT_BACKEND_URL,
      entryCandidates = listBackendEntries(env),
    }: LocalBackendOptions = {},
  ) {
    const configuredUrl = getExplicitBackendUrl(env);
    this.#env = env;
    this.#baseUrl = configuredUrl ?? builtInUrl;
    // A configured address rules out starting anything, even when it is a loopback one: whoever
    // sets it runs the backend too.
    this.#managesBackend = !configuredUrl && isLoopbackUrl(builtInUrl);
    this.#entryCandidates = entryCandidates;
    this.#secretPath = join(userDataPath, 'local-backend-secret.json');
  }

  getBaseUrl(): string {
    return this.#baseUrl;
  }

  getAdminUrl(): string {
    return `${this.#baseUrl}/admin`;
  }

  /** Returns when the backend answers, and also when it has not done so in time. */
  async start(): Promise<void> {
    // Asking first also means that a second call, made while the backend answers, starts no second
    // process.
    if (!this.#managesBackend || (await this.isHealthy())) return;
    const entry = this.findBackendEntry();
    // Having no entry file is no error; the caller learns of it only by asking `isHealthy`.
    if (!entry) return;
    const databaseUrl = this.#env.LENSMORA_LOCAL_DATABASE_URL?.trim() ?? '';
    // An unset variable has become an empty string and fails here, before any process or secret
    // file is made.
    if (!/^mysql:\/\//i.test(databaseUrl)) {
      throw new Error('本地后端需要 LENSMORA_LOCAL_DATABASE_URL 指向隔离的 MySQL 数据库。');
    }
    const adminPassword = this.#env.LENSMORA_ADMIN_PASSWORD;
    if (!adminPassword) throw new Error('本地后端需要设置 LENSMORA_ADMIN_PASSWORD。');
    // Kept on disk, so the backend gets the same secret after a restart. `LENSMORA_TOKEN_SECRET`
    // takes precedence when set.
    const { tokenSecret } = await this.readOrCreateSecret();

    // The named variables follow the spread and so override inherited ones. The working directory
    // lies two levels above the entry: `server/dist/index.js` runs in `server`.
    const child = spawn(process.execPath, [entry], {
      cwd: dirname(dirname(entry)),
      env: {
        ...this.#env,
        HOST: '127.0.0.1',
        PORT: '4317',
        DATABASE_URL: databaseUrl,
        TOKEN_SECRET: this.#env.LENSMORA_TOKEN_SECRET ?? tokenSecret,
        ADMIN_PASSWORD: adminPassword,
      },
      stdio: 'ignore',
      windowsHide: true,
    });
    // The exit of a stopped process may arrive after another has been started; without the
    // comparison it would clear the new one.
    const forget = (): void => {
      if (this.#child === child) this.#child = null;
    };
    // `error` needs a listener as well, since Node throws an error event that nobody listens to.
    child.once('exit', forget).once('error', forget);
    this.#child = child;
    await this.waitUntilHealthy(startTimeout);
  }

  /** Ends the backend that `start` began; one that was there before stays. */
  stop(): void {
    // Sends the signal without waiting for the process to end.
    this.#child?.kill();
    this.#child = null;
  }

  findBackendEntry(): string | null {
    return this.#entryCandidates.find((candidate) => existsSync(candidate)) ?? null;
  }

  async waitUntilHealthy(timeoutMs: number): Promise<void> {
    const deadline = Date.now() + timeoutMs;
    // A round takes up to 1000 ms for the check and 300 ms of pause, so the wait can overrun the
    // deadline by about that much. A timeout of 0 checks nothing.
    while (Date.now() < deadline && !(await this.isHealthy())) await delay(300);
  }

  async isHealthy(): Promise<boolean> {
    try {
      const response = await fetch(`${this.#baseUrl}/health`, { signal: AbortSignal.timeout(1000) });
      const answer = (await response.json()) as { ok?: unknown };
      // Both the status and the body must agree. A page from some other server on that port is no
      // JSON and ends in the catch.
      return response.ok && answer.ok === true;
    } catch {
      return false;
    }
  }

  async readOrCreateSecret(): Promise<LocalBackendSecret> {
    try {
      const stored = JSON.parse(await readFile(this.#secretPath, 'utf8')) as LocalBackendSecret;
      // A file that parses but holds no secret falls through and is replaced too.
      if (stored.tokenSecret) return stored;
    } catch {
      // Missing or damaged: a new one takes its place.
    }
    const secret = { tokenSecret: randomBytes(32).toString('hex') };
    // Mode 0o600 lets only the owner read and write the file.
    await writeFileAtomically(this.#secretPath, JSON.stringify(secret, null, 2), { mode: 0o600 });
    return secret;
  }
}

/** Relative to the built main process: beside the app's resources, or in the repository. */
function listBackendEntries(env: NodeJS.ProcessEnv): string[] {
  const script = join('dist', 'index.js');
  if (env.TOVIRA_PACKAGED) return [resolve(import.meta.dirname, '../resources/backend', script)];
  // The first that exists is taken: the working directory goes before the place relative to this
  // module.
  return [resolve('server', script), resolve(import.meta.dirname, '../../server', script)];
}

export function isLoopbackUrl(url: string): boolean {
  // Whole host names are compared, so one that merely begins with `localhost` doesn't match. The
  // URL parser keeps the brackets of an IPv6 address, hence `[::1]`.
  return URL.canParse(url) && ['127.0.0.1', 'localhost', '[::1]'].includes(new URL(url).hostname);
}
