/*
 * Drives `AccountTransitions` and `CloudWork` together through logins, logouts, lost sessions,
 * deletion and shutdown, over services that merely write to a log. A login changes the session in
 * the account double; the transitions then decide whose work rests and whose resumes, and the log
 * shows the order. Tests empty the log with `log.length = 0` to look at one step alone, since the
 * services hold on to the same array. Time is fake throughout, so heartbeats come when a test
 * moves the clock.
 */
import { once } from 'node:events';
import { afterEach, expect, test, vi } from 'vitest';
import { type AccountTransitionDependencies, AccountTransitions } from '../../../../main/AccountTransitions.ts';
import { CloudWork, type CloudWorkDependencies } from '../../../../main/CloudWork.ts';
import { PromptRequests } from '../../../../main/cloud/prompts/PromptRequests.ts';
import { ipcChannels } from '../../../../shared/ipcChannels.ts';
import type { GenerationProgress } from '../../../../shared/records/generation.ts';

type Forward = (progress: GenerationProgress) => void;

afterEach(() => vi.useRealTimers());

/** The services write down what they are told; whoever signs in is the user of that name. */
function createStudio() {
  vi.useFakeTimers();
  const log: string[] = [];
  const sent: unknown[] = [];
  const forwards: Forward[] = [];
  let userId: string | null = null;
  const library = { changes: 0, synced: 0, run: undefined as Promise<void> | undefined };
  /** A run sees what has changed before its start, and everybody shares the one under way. */
  const runSync = async (): Promise<void> => {
    // The count is read before the await. A run that starts at 0 records 0, even if a change
    // raises the count to 1 in the meantime.
    const { changes } = library;
    await Promise.resolve();
    library.synced = changes;
    library.run = undefined;
  };
  const note = (name: string) => (who: string) => void log.push(`${name} ${who}`);
  const accountService = {
    // Gives null while nobody is signed in, otherwise a new object with the current id.
    getSession: () => userId && { userId },
    // Throws whether or not there is a session, so an id returned by `requireUserId` can't have
    // come from here.
    requireSession: () => {
      throw new Error('请先登录账号。');
    },
    login: async ({ username }: { username: string }) => {
      // Thrown before `userId` is set, so a failed login leaves the earlier session in place.
      if (username === 'nobody') throw new Error('账号或密码不正确。');
      userId = username;
      return { userId };
    },
    logout: async () => void (userId = null),
    deleteAccount: async () => void (userId = null),
  };
  const cloudWork = new CloudWork({
    accountService,
    backendClient: {
      heartbeat: async () => void log.push('beat'),
      refreshProfile: async () => {},
      markOffline: async () => void log.push('offline'),
    },
    cloudLibrarySyncService: { syncNow: () => (library.run ??= runSync()) },
    productShotService: {
      suspendUser: note('suspend'),
      // Keeps the callback of each resumption, so that a test can report progress long after the
      // user has changed.
      resumePendingJobs: async (who: string, forward: Forward) => {
        log.push(`resume ${who}`);
        forwards.push(forward);
      },
    },
    videoGenerationService: { suspendUser: () => {}, resumePendingJobs: async () => {} },
    aiRatioAdaptationService: { suspendUser: () => {}, resumeForUser: async () => {} },
    canvasAiEditService: { resumeForUser: async () => {} },
    canvasWorkflowRunner: { suspendUser: () => {}, resumeForUser: async () => {} },
    sendEvent: (channel: string, progress: unknown) => sent.push([channel, progress]),
  } as unknown as CloudWorkDependencies);
  const promptRequests = new PromptRequests();
  const checkout = { close: () => void log.push('close checkout') };
  const dependencies = { accountService, checkout, cloudWork, promptRequests };
  const transitions = new AccountTransitions(dependencies as unknown as AccountTransitionDependencies);
  const login = (username: string) => transitions.login({ username, password: '' });
  // Ends the session without a word to the transitions, as when the cloud drops it.
  const loseSession = () => void (userId = null);
  return { log, sent, forwards, library, cloudWork, promptRequests, transitions, login, loseSession };
}

test('the old user’s work rests when somebody else signs in, and only then', async () => {
  const { log, sent, forwards, login } = createStudio();
  await login('ann');
  log.length = 0;
  await login('ann');
  await expect(login('nobody')).rejects.toThrow('账号或密码不正确。');
  // No 'suspend' and no 'close checkout' for the same user, and the failed login adds no entry at
  // all.
  expect(log).toEqual(['beat', 'resume ann']); // a payment code on the screen stays as well
  log.length = 0;
  await login('bob');
  // The old user's things end before the new user's first heartbeat.
  expect(log).toEqual(['close checkout', 'suspend ann', 'beat', 'resume bob']);

  const progress = { jobId: 'job' } as GenerationProgress;
  // The callbacks kept for ann are called along with bob's, yet one event is all that may get out.
  for (const forward of forwards) forward(progress);
  expect(sent).toEqual([[ipcChannels.productProgress, progress]]);

  log.length = 0;
  // One heartbeat timer gives two beats in 60 seconds, that is one per 30. Three successful logins
  // with a timer left from each would give six.
  await vi.advanceTimersByTimeAsync(60_000);
  // one heartbeat, however many have signed in, and each takes up what a cut line has left
  expect(log).toEqual(['beat', 'resume bob', 'beat', 'resume bob']);
});

test('the cloud ends a session, but not the user’s work on this computer', async () => {
  const { log, transitions, login, loseSession } = createStudio();
  const listRested = () => log.filter((entry) => entry.startsWith('suspend'));
  await login('ann');
  loseSession();
  // The work on this computer still has its owner after the session is gone.
  expect(transitions.requireUserId()).toBe('ann');
  await login('bob');
  // One entry shows that ann's work rested at bob's login and not already when her session was
  // lost.
  expect(listRested()).toEqual(['suspend ann']);
  loseSession();
  await transitions.logout();
  expect(() => transitions.requireUserId()).toThrow('请先登录账号。');
  await login('cid');
  // Bob's work rested at the logout, although his session had gone before; cid's login must not
  // rest it a second time.
  expect(listRested()).toEqual(['suspend ann', 'suspend bob']);
});

test('nobody is left at work after an account has been deleted', async () => {
  const { transitions, login } = createStudio();
  await login('ann');
  await transitions.deleteAccount('ann');
  expect(() => transitions.requireUserId()).toThrow('请先登录账号。');
});

test('logging out ends the prompts under way, the work and the heartbeat', async () => {
  const { log, promptRequests, transitions, login } = createStudio();
  await login('ann');
  // The prompt ends when its signal is aborted and in no other way, so the await below would hang
  // if the logout left it running.
  const prompt = promptRequests.run('key', (signal) => once(signal, 'abort'));
  await transitions.logout();
  await prompt;
  // False means that nothing is registered under the key any more.
  expect(promptRequests.abort('key')).toBe(false);
  log.length = 0;
  vi.advanceTimersByTime(60_000);
  expect(log).toEqual([]);
});

test('a second prompt under the same key is the one that can be taken back', async () => {
  const { promptRequests } = createStudio();
  const ends: (() => void)[] = [];
  const signals: AbortSignal[] = [];
  const start = () =>
    promptRequests.run(' key ', (signal) => {
      signals.push(signal);
      return new Promise<void>((resolve) => ends.push(resolve));
    });
  const first = start();
  const second = start();
  // The end of the first prompt must not remove the entry that by now belongs to the second.
  ends[0]?.();
  await first;
  expect(promptRequests.abort('key')).toBe(true);
  // Neither the second start nor the abort touches the first signal.
  expect(signals.map(({ aborted }) => aborted)).toEqual([false, true]);
  ends[1]?.();
  await second;
  expect(promptRequests.abort('key')).toBe(false);
});

test('the end of the app rests the work once, and no listing wakes it up again', async () => {
  const { log, cloudWork, login } = createStudio();
  await login('ann');
  log.length = 0;
  // Two shutdowns at once share one rest and one 'offline'. The clock stands still here, so no
  // timer may hold them up.
  await Promise.all([cloudWork.prepareForShutdown(), cloudWork.prepareForShutdown()]);
  cloudWork.resumePendingCloudJobs('ann');
  expect(log).toEqual(['suspend ann', 'offline']);
});

test.each<[string, (studio: ReturnType<typeof createStudio>) => Promise<void>]>([
  ['the app ends', ({ cloudWork }) => cloudWork.prepareForShutdown()],
  ['the user signs out', ({ transitions }) => transitions.logout()],
])('what is saved last reaches the cloud before %s, also during a run', async (_case, leave) => {
  const studio = createStudio();
  // Asked for before the change is counted, so a run that starts now would miss it.
  studio.cloudWork.queueCloudLibrarySync();
  studio.library.changes += 1;
  await leave(studio);
  // A 1 needs a run that started after the change; sharing an earlier one would leave 0.
  expect(studio.library.synced).toBe(1);
});
