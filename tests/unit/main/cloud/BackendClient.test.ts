/*
 * Drives a BackendClient against a test server that runs once for the whole file, and checks what
 * the user is told, how many requests went out and what stays in the session store. Faults come
 * from two sides: server.control sets rules and ends tokens, while the line and the store sit on
 * the client's side and can hold or change what passes. Tests about work in flight shut a gate
 * first, start the call, wait until it has got far enough, change the account and then open the
 * gate. server.control is shared, so it is reset after each test and again inside signUp.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { MemoryBackendSessionStore } from '../../../../main/cloud/session/MemoryBackendSessionStore.ts';
import { RememberedAccountsFile } from '../../../../main/cloud/session/RememberedAccountsFile.ts';
import type { StoredBackendSession } from '../../../../main/cloud/session/StoredBackendSession.ts';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import { getErrorMessage } from '../../../../shared/node/getErrorMessage.ts';
import type { FaultAction } from '../../../doubles/Faults.ts';
import { createGate } from '../../../doubles/createGate.ts';
import { createLine } from '../../../doubles/createLine.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

let server: StandIn;
beforeAll(async () => {
  server = await startStandIn();
});
afterEach(() => server.control.reset());
afterAll(() => server.stop());

const password = 'long enough';

/** A client with a new user signed in, and everything that a test looks at. */
async function signUp(requestTimeoutMs?: number) {
  // The store and the line are made once and captured by connect, so later clients share them with
  // the first. Such a client is like the program after a restart: it can read the remembered
  // session but has none in memory.
  const store = new SlowSessionStore();
  const line = createLine();
  const connect = () =>
    new BackendClient(server.dataDir, `${server.url}/`, line.fetch, {}, { requestTimeoutMs }, store);
  const client = connect();
  const { userId } = await client.signUp({ username: randomUUID(), password });
  // Compares the whole path, so a request to /api/me/avatar/bytes does not count as one to
  // /api/me.
  const countRequests = (path: string): number => server.control.log().filter((entry) => entry.path === path).length;
  // Comes after the registration, so that what a test counts and rules starts with its own calls.
  server.control.reset();
  return { client, connect, store, line, userId, countRequests };
}

/** Reads at once but answers late, and clears late: as a keychain that asks the user first. */
class SlowSessionStore extends MemoryBackendSessionStore {
  /**
   * Open from the start: until hold is called, waiting on it costs no more than a turn of the
   * promise queue.
   */
  #gate = Promise.resolve();

  /** Holds reading and clearing until the function that it gives is called. */
  hold(): () => void {
    const { opened, open } = createGate();
    // Works for calls that reach their wait from now on. One that is already waiting keeps the
    // gate that it found.
    this.#gate = opened;
    return open;
  }

  override async get(): Promise<StoredBackendSession | null> {
    // Read before the wait, so the caller can be handed a session that was cleared or replaced
    // while the gate was shut.
    const session = await super.get();
    await this.#gate;
    return session;
  }

  override async clear(): Promise<void> {
    // Here the wait comes first: while the gate is shut the session is still in the store, and a
    // get that starts meanwhile finds it. Saving is not overridden and does not wait.
    await this.#gate;
    await super.clear();
  }
}

test('an answer without an end is left after 2 MB', async () => {
  const { client, line } = await signUp();
  let sent = 0;
  const pull = (body: ReadableStreamDefaultController) => {
    sent += 65_536;
    // Ends the test if the client sets no limit: the 77th chunk brings the sum to 5,046,272 and
    // throws, instead of filling the memory.
    if (sent > 5_000_000) throw new Error('It never ends.');
    // Blanks may stand before a JSON value, so what has arrived is not wrong as such, just too
    // long.
    body.enqueue(Buffer.alloc(65_536, ' '));
  };
  line.meddle(async () => new Response(new ReadableStream({ pull })));
  await expect(client.getWallet()).rejects.toThrow('无法连接云端账本服务');
  // The message alone would not prove a limit, since the throw in pull also breaks the answer off.
  // The sum does, with some room for chunks pulled ahead: 38 of them make 2,490,368 and pass, 39
  // make 2,555,904 and fail.
  expect(sent).toBeLessThan(2_500_000);
});

test('a full disk keeps nobody out, who may free some of it', async () => {
  const { connect, userId } = await signUp();
  const full = Object.assign(new Error('no space left'), { code: 'ENOSPC' });
  // Replaced on the prototype, because the test has no hold on the instance that the client uses.
  // It is set after signUp, so that the one rejection is left for the resume.
  const write = vi.spyOn(RememberedAccountsFile.prototype, 'rememberAccount').mockRejectedValueOnce(full);
  expect(await connect().resumeRememberedSession()).toMatchObject({ userId });
  // Proves that the write was tried and failed, so that the resume succeeded in spite of it.
  expect(write).toHaveBeenCalledOnce();
  write.mockRestore();
});

test('who signs up again after the answer was lost is in, and nobody else', async () => {
  const { connect } = await signUp();
  const client = connect();
  const credentials = { username: randomUUID(), password };
  // The account is created and just the answer gets lost: the name is taken, yet the client has no
  // session for it.
  server.control.rule({ match: { path: '/api/auth/register' }, action: { drop: 'after' } });
  await expect(client.signUp(credentials)).rejects.toThrow('无法连接');
  const stranger = { ...credentials, password: 'another one' };
  // Another client with another password gets the plain refusal; knowing the name is not enough to
  // get in.
  await expect(connect().signUp(stranger)).rejects.toThrow('已被使用');
  // The same client with the same credentials is let in, as this repeats its own lost attempt.
  // That works once: after the success, the next try finds the name taken like anybody else's.
  await expect(client.signUp(credentials)).resolves.toMatchObject({ username: credentials.username });
  await expect(client.signUp(credentials)).rejects.toThrow('已被使用');
});

/** Whose wallet the client reads, or what the user is told instead. */
const readOwner = (client: BackendClient): Promise<string> =>
  client.getWallet().then((wallet) => wallet.userId, getErrorMessage);

const refreshPath = '/api/auth/refresh';

interface Fault {
  fault: string;
  /**
   * What the server ends before the call. After "access" a refresh still helps; after "session"
   * the refresh is refused too.
   */
  ends?: 'access' | 'session';
  path: string;
  action?: FaultAction;
  /**
   * How many requests the rule is for, one if left out. A second 401 takes two: one for the call
   * and one for its repetition after the refresh.
   */
  times?: number;
  /** What the user reads; nothing when the call succeeds all the same. */
  message?: string;
  /**
   * Requests to the refresh path during the first call, including those that failed.
   */
  refreshes: number;
  isSignedOut?: boolean;
}

// The rows draw the line between losing a session and keeping it. A refresh that the backend
// refuses with a 500 signs the user out, as an ended sign-in does. One that is lost, malformed,
// redirected or answered with a page of HTML leaves the session for another try.
test.each<Fault>([
  { fault: 'an access token that ended', ends: 'access', path: '', refreshes: 1 },
  {
    fault: 'a second 401',
    path: '/api/wallet',
    action: { status: 401, body: { message: '请重新验证。' } },
    times: 2,
    message: '请重新验证。',
    refreshes: 1,
  },
  {
    fault: 'a dead line',
    path: '/api/wallet',
    action: { drop: 'before' },
    message: '无法连接云端账本服务，请检查网络连接后重试。',
    refreshes: 0,
  },
  {
    fault: 'an answer cut in the middle',
    path: '/api/wallet',
    action: { drop: 'middle' },
    message: '无法连接云端账本服务，请检查网络连接后重试。',
    refreshes: 0,
  },
  {
    fault: 'a refresh that never arrives',
    ends: 'access',
    path: refreshPath,
    action: { drop: 'before' },
    message: '无法刷新登录会话，请检查网络连接后重试。',
    refreshes: 1,
  },
  {
    fault: 'a refresh whose answer is lost',
    ends: 'access',
    path: refreshPath,
    action: { drop: 'after' },
    message: '无法刷新登录会话，请检查网络连接后重试。',
    refreshes: 1,
  },
  {
    fault: 'a refresh without a new refresh token',
    ends: 'access',
    path: refreshPath,
    action: { patch: { refreshToken: '' } },
    message: '登录刷新响应格式异常，请重新登录。',
    refreshes: 1,
  },
  {
    fault: 'a refresh that is refused',
    ends: 'access',
    path: refreshPath,
    action: { status: 500 },
    message: '云端服务暂时不可用，请稍后重试。',
    refreshes: 1,
    isSignedOut: true,
  },
  {
    fault: "a web filter's page in place of a refresh",
    ends: 'access',
    path: refreshPath,
    action: { status: 403, body: '<html>' },
    message: '无法连接云端账本服务，请检查网络连接后重试。',
    refreshes: 1,
  },
  {
    fault: "a way to a hotel's sign-in page in place of a refresh",
    ends: 'access',
    path: refreshPath,
    action: { status: 302, headers: { location: 'http://127.0.0.1:9/welcome' } },
    message: '无法刷新登录会话，请检查网络连接后重试。',
    refreshes: 1,
  },
  {
    fault: 'a sign-in that ended',
    ends: 'session',
    path: '',
    message: '登录状态已失效，请重新登录。',
    refreshes: 1,
    isSignedOut: true,
  },
])('$fault', async ({ ends, path, action = {}, times = 1, message, refreshes, isSignedOut = false }) => {
  const { client, store, userId, countRequests } = await signUp();
  // Ends the token on the server alone. The expiry that the client holds still lies ahead, so it
  // learns of the end by a 401 and refreshes after that.
  if (ends) server.control.token({ user: userId, end: ends });
  server.control.rule({ match: { path }, times, action });
  // readOwner gives a user id or the text of the error, so one comparison serves rows that succeed
  // and rows that fail.
  expect(await readOwner(client)).toBe(message ?? userId);
  expect(countRequests(refreshPath)).toBe(refreshes);
  expect(client.getSession() === null).toBe(isSignedOut);
  expect((await store.get()) === null).toBe(isSignedOut);
  // By now the rule is used up, so a second call shows whether the failure lasts. For the refresh
  // whose answer was lost this also means that the old refresh token must be accepted once more.
  expect(await readOwner(client)).toBe(isSignedOut ? '请先登录账号。' : userId);
});

test('a session that a busy backend has ended can be resumed until its user leaves, a refused one not', async () => {
  const { client, userId } = await signUp();
  // Leaves the client signed out by a refresh that is refused with the given status. readOwner
  // turns the error into text, so the failed call does not end the test.
  const end = async (status: number): Promise<void> => {
    server.control.token({ user: userId, end: 'access' });
    server.control.rule({ match: { path: refreshPath }, action: { status } });
    await readOwner(client);
    expect(client.getSession()).toBeNull();
  };
  await end(503);
  // A 503 speaks of the backend and not of the session, so the session can be taken up again. The
  // 401 below refuses the token itself, and nothing is left to resume.
  expect(await client.resumeRememberedSession()).toMatchObject({ userId });
  expect(await readOwner(client)).toBe(userId);
  await end(401);
  expect(await client.resumeRememberedSession()).toBeNull();

  // signUp resets server.control as well, so the token and the rule for this user are set after
  // it.
  const other = await signUp();
  server.control.token({ user: other.userId, end: 'access' });
  server.control.rule({ match: { path: refreshPath }, action: { status: 503 } });
  await readOwner(other.client);
  // The session has already ended at this point; logging out must still take away the chance to
  // resume it.
  await other.client.logout();
  expect(await other.client.resumeRememberedSession()).toBeNull();
});

test('any number of calls that find the token due share one refresh', async () => {
  const { client, store, countRequests } = await signUp();
  const { accessTokenExpiresAt } = (await store.get())!;
  // Fakes Date and nothing else, since the requests need working timers. With 30 seconds left the
  // token counts as due, because renewal starts at one minute.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse(accessTokenExpiresAt) - 30_000 });
  try {
    await Promise.all(Array.from({ length: 10 }, () => client.getWallet()));
  } finally {
    // Stands in finally because a faked clock would otherwise reach the following tests when a
    // call fails.
    vi.useRealTimers();
  }
  // Ten reads wait for the same refresh, and then each sends its own request once.
  expect([countRequests(refreshPath), countRequests('/api/wallet')]).toEqual([1, 10]);
});

// Pins the border to the millisecond: exactly 60,000 ms left is due and brings one refresh, 60,001
// is not and brings none.
test.each([
  ['with a minute left', 60_000, 1],
  ['with more', 60_001, 0],
])('a token %s is renewed first or not', async (_case, left, refreshes) => {
  const { connect, store, countRequests } = await signUp();
  const stored = (await store.get())!;
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse(stored.accessTokenExpiresAt) - left });
  try {
    await connect().getWallet();
  } finally {
    vi.useRealTimers();
  }
  expect(countRequests(refreshPath)).toBe(refreshes);
});

test('a token that tells no end lasts by the clock of the cloud, which this computer may be behind', async () => {
  const { client, line, countRequests } = await signUp();
  line.meddle(async (_path, send) => {
    const answer = await send();
    const { accessTokenExpiresAt: _, ...content } = (await answer.json()) as Record<string, unknown>;
    // Builds a new answer without accessTokenExpiresAt, whose Date header runs one hour ahead of
    // this computer.
    return Response.json(content, { headers: { date: new Date(Date.now() + 3_600_000).toUTCString() } });
  });
  const credentials = { username: randomUUID(), password };
  await client.signUp(credentials);
  await client.getWallet();
  // If the client took the missing end for one that is past or near, the wallet call would have
  // refreshed first.
  expect(countRequests(refreshPath)).toBe(0);
});

describe('when the account changes under work in flight', () => {
  test.each([
    ['answered', {}, '账号已切换，旧账号的会话刷新结果已忽略。'],
    ['refused', { status: 401 }, '登录状态已失效，请重新登录。'],
  ])('a refresh of the old account that is %s leaves the new one alone', async (_answer, action, message) => {
    const { client, store, line, userId, countRequests } = await signUp();
    server.control.rule({ match: { path: refreshPath }, action });
    server.control.token({ user: userId, end: 'access' });
    // Must be set before the call starts, or the refresh could be over before the account changes.
    // The request still reaches the server and is counted; it is the answer that waits.
    const release = line.hold(refreshPath);
    const reading = client.getWallet();
    await expect.poll(() => countRequests(refreshPath)).toBe(1);
    const other = await client.signUp({ username: randomUUID(), password });
    release();
    await expect(reading).rejects.toThrow(message);
    // Neither new tokens nor a refusal may touch the new account, in memory or in the store: a
    // refusal signs out just the account that it was meant for.
    expect(client.getSession()).toEqual(other);
    expect((await store.get())?.session).toEqual(other);
  });

  test('a refused request is not sent again for the new account', async () => {
    const { client, line, userId, countRequests } = await signUp();
    server.control.token({ user: userId, end: 'access' });
    const release = line.hold('/api/wallet');
    const reading = client.getWallet();
    await expect.poll(() => countRequests('/api/wallet')).toBe(1);
    await client.signUp({ username: randomUUID(), password });
    release();
    await expect(reading).rejects.toThrow('账号已切换，请重新操作。');
    // Still one request: a repetition would carry the token of the new account and act for the
    // wrong user.
    expect(countRequests('/api/wallet')).toBe(1);
  });

  test('a request at the moment of logout signs nobody in again', async () => {
    const { client, store } = await signUp();
    // Keeps the logout inside its clear, where the session has left the memory but still lies in
    // the store.
    const answer = store.hold();
    const leaving = client.logout();
    await expect.poll(() => client.getSession()).toBeNull();
    // Finds no session in memory, and would normally serve itself from the store, which still has
    // one. The logout in progress must prevent that.
    const heartbeat = client.heartbeat();
    answer();
    await expect(heartbeat).rejects.toThrow('请先登录账号。');
    await leaving;
    expect([client.getSession(), await store.get()]).toEqual([null, null]);
  });

  test('nor does one that was still reading the remembered session', async () => {
    const { connect, store } = await signUp();
    const client = connect();
    const answer = store.hold();
    // This client has nothing in memory, so the call reads the store first. It has the session in
    // hand, but not yet delivered, when the logout begins.
    const heartbeat = client.heartbeat();
    const leaving = client.logout();
    // There is no request to wait for here. One turn of the event loop lets both calls run up to
    // the gate before it opens.
    await new Promise(setImmediate);
    answer();
    await expect(heartbeat).rejects.toThrow('请先登录账号。');
    await leaving;
  });

  test('a login that overtakes a logout stays; a mere refresh does not save the old session', async () => {
    const { client, store, line, countRequests } = await signUp();
    const release = line.hold('/api/auth/logout');
    const leaving = client.logout();
    await expect.poll(() => countRequests('/api/auth/logout')).toBe(1);
    // The new login is complete while the old logout still waits for its answer. When that logout
    // goes on, it must notice that the session is no longer the one it set out to end.
    const next = await client.signUp({ username: randomUUID(), password });
    release();
    await leaving;
    expect(client.getSession()).toEqual(next);

    // Now the logout meets an access token that has ended. A refresh on the way changes the tokens
    // but not the login, so the session must go, unlike the new login above.
    server.control.token({ user: next.userId, end: 'access' });
    await client.logout();
    expect([client.getSession(), await store.get()]).toEqual([null, null]);
  });
});

test('logging out on a dead line takes two seconds', async () => {
  const { client, store } = await signUp();
  server.control.rule({ match: { path: '/api/auth/logout' }, action: { hang: true } });
  // Just the two timer functions are faked, so that promises and the network go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const leaving = client.logout();
    await vi.advanceTimersByTimeAsync(1999);
    // The logout waits for the server before it clears the session, so at 1,999 ms the user is
    // still signed in. One more millisecond reaches the limit, and the session goes without an
    // answer.
    expect(client.getSession()).not.toBeNull();
    await vi.advanceTimersByTimeAsync(1);
    await leaving;
  } finally {
    vi.useRealTimers();
  }
  expect([client.getSession(), await store.get()]).toEqual([null, null]);
});

describe('the account name', () => {
  test('is sent tidied, once at a time, and noted everywhere', async () => {
    const { client, store, userId } = await signUp();
    const name = `Shop ${randomUUID()}`;
    // Blanks at the ends are cut and each run inside becomes one, so "  Shop \t x\n" counts as
    // "Shop x" and is saved as "shop x".
    const renaming = client.updateAccountName(`  ${name.replace(' ', ' \t ')}\n`);
    // The first call is not awaited, so the second finds it in progress and is refused instead of
    // queued.
    await expect(client.updateAccountName('二号')).rejects.toThrow('账户名称正在保存，请稍候。');
    const saved = await renaming;
    expect(saved).toEqual({ ...client.requireSession(), username: name.toLowerCase() });
    expect((await store.get())?.session).toEqual(saved);
    // The accounts lie in server.dataDir, which the tests share, so the list can hold other users
    // too. The one used last comes first.
    expect((await client.listAccounts())[0]).toEqual({ ...saved, remembered: true });
    expect(saved.userId).toBe(userId);
  });

  test('survives a refresh that began before it', async () => {
    const { client, store, line, countRequests } = await signUp();
    // A ruled 401 and not an ended token: the token stays good, so the rename can go through while
    // the refresh is held.
    server.control.rule({ match: { path: '/api/wallet' }, action: { status: 401 } });
    const release = line.hold(refreshPath);
    const reading = client.getWallet();
    await expect.poll(() => countRequests(refreshPath)).toBe(1);
    const { username } = await client.updateAccountName(randomUUID());
    release();
    await reading;
    // The held answer dates from before the rename, so its tokens are taken over but not its name.
    expect(client.getSession()?.username).toBe(username);
    expect((await store.get())?.session.username).toBe(username);
  });

  test('comes from another computer, unless it is changed here meanwhile', async () => {
    const { client, connect, line } = await signUp();
    const other = connect();
    // Happens before the rename, so this client keeps the old name in memory until it asks for the
    // profile.
    await other.resumeRememberedSession();
    const { username } = await client.updateAccountName(randomUUID());
    await other.refreshProfile();
    expect(other.getSession()?.username).toBe(username);

    const release = line.hold('/api/me');
    const reading = other.refreshProfile();
    const renaming = other.updateAccountName(randomUUID());
    release();
    // Both must be over before the check, because a profile answer that comes last could bring the
    // old name back.
    const [{ username: newest }] = await Promise.all([renaming, reading]);
    expect(other.getSession()?.username).toBe(newest);
  });

  test.each([
    [{ drop: 'after' as const }, '无法保存账户名称，请检查网络连接后重试。'],
    [{ status: 409 }, '当前操作与已有数据冲突，请刷新后重试。'],
    [{ patch: { session: { userId: 'somebody' } } }, '账户名称响应异常，请刷新账号信息后重试。'],
  ])('stays as it was after %o', async (action, message) => {
    const { client } = await signUp();
    const before = client.getSession();
    server.control.rule({ match: { path: '/api/me' }, action });
    // In the third row the answer names another user, so its name must not be taken over although
    // the request itself succeeded.
    await expect(client.updateAccountName('新名')).rejects.toThrow(message);
    expect(client.getSession()).toEqual(before);
    // A further rename goes through, so the mark of a save in progress is also removed after a
    // failure.
    await client.updateAccountName(randomUUID());
  });

  test('is given up on a line that stays silent', async () => {
    // The limit of 100 ms belongs to the client, so the registration runs under it too.
    const { client } = await signUp(100);
    const before = client.getSession();
    server.control.rule({ match: { path: '/api/me' }, action: { hang: true } });
    await expect(client.updateAccountName('新名')).rejects.toThrow(/^保存账户名称请求超时/);
    expect(client.getSession()).toEqual(before);
  });
});

describe('a remembered session', () => {
  test('is resumed with the profile as it is now', async () => {
    const { client, connect, store } = await signUp();
    const old = (await store.get())!;
    const session = await client.updateAccountName(randomUUID());
    await client.markOffline();
    // Puts back the session from before the rename: the store now has the old name and the cloud
    // the new one.
    await store.save(old);

    const next = connect();
    expect(next.getSession()).toBeNull();
    // Gives what the store holds without the newer name; it is the resume that fetches the name
    // and saves it.
    expect(await next.getRememberedSession()).toEqual(old.session);
    expect(await next.resumeRememberedSession()).toEqual(session);
    expect((await store.get())?.session).toEqual(session);
  });

  test('keeps its name when the cloud tells only whose it is', async () => {
    const { connect, store, userId } = await signUp();
    const { session } = (await store.get())!;
    const next = connect();
    const action = { patch: { session: { userId } } };
    // Two rules, because resuming asks /api/me and refreshing asks the other path. In both cases
    // the missing fields must come from the session that is already known.
    for (const path of ['/api/me', '/api/auth/refresh']) server.control.rule({ match: { path }, action });
    expect(await next.resumeRememberedSession()).toEqual(session);
    await next.refreshSession();
    expect((await store.get())?.session).toEqual(session);
  });

  test('is not resumed for somebody who signs in meanwhile', async () => {
    const { connect, line, countRequests } = await signUp();
    const client = connect();
    const release = line.hold('/api/me');
    const resuming = client.resumeRememberedSession();
    await expect.poll(() => countRequests('/api/me')).toBe(1);
    const other = await client.signUp({ username: randomUUID(), password });
    release();
    await expect(resuming).rejects.toThrow('账号已切换，请重新操作。');
    expect(client.getSession()).toEqual(other);
  });

  test('serves the first call by itself, but not the goodbye', async () => {
    const { connect, store, userId, countRequests } = await signUp();
    const client = connect();
    const read = vi.spyOn(store, 'get');
    await client.markOffline();
    // The goodbye does not even read the store, so it cannot bring back a session just to sign it
    // off.
    expect(read).not.toHaveBeenCalled();
    expect(await client.getWallet()).toMatchObject({ userId });
    // The wallet call takes the stored session as it is, whereas resumeRememberedSession would ask
    // /api/me first.
    expect([countRequests('/api/auth/logout'), countRequests('/api/me')]).toEqual([0, 0]);
  });

  test('goes when its account is forgotten', async () => {
    const { connect, store, userId } = await signUp();
    const client = connect();
    // An id that does not match the remembered session leaves it in place.
    await client.deleteAccount('somebody');
    expect(await store.get()).not.toBeNull();
    await client.deleteAccount(userId);
    expect(await store.get()).toBeNull();
    expect((await client.listAccounts()).filter((account) => account.userId === userId)).toEqual([]);
  });
});

test('an avatar is stored once, whatever becomes of the token, and never over another device', async () => {
  const { client, userId, countRequests } = await signUp();
  const picture = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10, 1, 2, 3]).toString('base64');
  const custom = { userId, preset: 'custom', imageDataUrl: `data:image/png;base64,${picture}` } as const;
  server.control.token({ user: userId, end: 'access' });
  // expectedRevision is the revision that the change builds on. Starting from 0 it gives 1;
  // sending 0 again below is refused, because 1 is stored by then.
  const saved = await client.updateAccountAvatar({ ...custom, expectedRevision: 0 });
  expect(saved).toMatchObject({ revision: 1, preset: 'custom', imageDataUrl: custom.imageDataUrl });
  expect(await client.getAccountAvatar(userId)).toEqual(saved);
  // The token had ended when the update began, yet one refresh was enough and the bytes went up
  // once.
  expect([countRequests(refreshPath), countRequests('/api/me/avatar/bytes')]).toEqual([1, 1]);
  await expect(client.updateAccountAvatar({ ...custom, expectedRevision: 0 })).rejects.toThrow(
    '头像已在其他页面更新，请刷新后重新选择。',
  );
  await expect(client.getAccountAvatar('somebody')).rejects.toThrow('账号已切换，请重新操作。');
});

test('feedback is answered by its receipt alone', async () => {
  const { client } = await signUp();
  const receipt = await client.submitFeedback({ message: '很好用', appVersion: '1.0.0', userAgent: 'Tovira' });
  // Fixes the order of the keys as well, and that no other field of the answer is passed on.
  expect(Object.keys(receipt)).toEqual(['id', 'createdAt']);
});
