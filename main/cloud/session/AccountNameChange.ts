/*
 * Sends a new account name to the backend, checks the answer, and carries the saved name into the
 * current session and the list of remembered accounts. The outer method holds the pending flag and
 * the time limit, while the private one makes the request under that limit's signal. Both use one
 * account check, taken before anything is sent, so that a switch of account in between throws
 * instead of putting one user's name into another's profile.
 */
import type { SessionSummary } from '../../../shared/records/account.ts';
import { normalizeAccountName } from '../../../shared/normalizeAccountName.ts';
import { withTimeLimit } from '../../../shared/withTimeLimit.ts';
import { record } from '../../../shared/node/recordReaders.ts';
import { parseJsonAnswer } from '../backendAnswers.ts';
import { BackendNetworkError } from '../backendErrors.ts';
import { readText } from '../readText.ts';
import type { BackendSession } from './BackendSession.ts';
import type { RememberedAccountsFile } from './RememberedAccountsFile.ts';
import { sessionProfile } from './StoredBackendSession.ts';

interface AccountNameChangeDependencies {
  session: BackendSession;
  accounts: RememberedAccountsFile;
  timeoutMs: number;
}

/** Gives the signed-in account another name; one change at a time. */
export class AccountNameChange {
  readonly #dependencies: AccountNameChangeDependencies;
  #accountNameUpdatePending = false;

  constructor(dependencies: AccountNameChangeDependencies) {
    this.#dependencies = dependencies;
  }

  async updateAccountName(value: string): Promise<SessionSummary> {
    const username = normalizeAccountName(value);
    if (this.#accountNameUpdatePending) throw new Error('账户名称正在保存，请稍候。');
    const { session, accounts, timeoutMs } = this.#dependencies;
    const requireSameAccount = session.watchAccount('账号已切换，请在当前账号中重新修改名称。');
    // The result counts as unconfirmed because the PATCH may have reached the server before the
    // time ran out.
    const overdue = new BackendNetworkError(
      '保存账户名称请求超时，结果暂未确认；请刷新账号信息后检查名称，再决定是否重试。',
    );
    // Set only after `watchAccount`, which throws when nobody is signed in: a throw up there must
    // not leave the flag standing. No await lies between the test and this line, so two calls
    // can't both get through.
    this.#accountNameUpdatePending = true;
    try {
      const savedName = await withTimeLimit(timeoutMs, overdue, (signal) =>
        this.#send(username, signal, requireSameAccount),
      );
      // The server has the name now. A failure to note it here is mended by the next sign-in.
      await session.adoptProfile({ ...requireSameAccount(), username: savedName }).catch(() => undefined);
      // Storing the profile took time, in which the user may have signed out or changed.
      requireSameAccount();
      await accounts.rememberAccount(requireSameAccount).catch(() => undefined);
      // The catch above also swallows a failed account check inside the queue, so this call is the
      // one that reports a switch.
      return requireSameAccount();
    } finally {
      this.#accountNameUpdatePending = false;
    }
  }

  /** Gives the name as the server has stored it. */
  async #send(username: string, signal: AbortSignal, requireSameAccount: () => SessionSummary): Promise<string> {
    const { session } = this.#dependencies;
    const check = (): SessionSummary => {
      signal.throwIfAborted();
      return requireSameAccount();
    };
    // An abort makes the request fail too. Throwing the signal's reason first keeps a timeout from
    // being told as a connection problem.
    const failOnLine = (cause: unknown): never => {
      signal.throwIfAborted();
      throw new BackendNetworkError('无法保存账户名称，请检查网络连接后重试。', { cause });
    };
    const request = {
      method: 'PATCH',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ username }),
      signal,
    };
    // `check` runs before the first sending and again before the repetition that follows a 401.
    const response = await session.sendWithRenewal('/api/me', request, check, failOnLine);
    check();
    if (!response.ok) throw await session.responseError(response);
    const answer = parseJsonAnswer(await readText(response).catch(failOnLine));
    const saved = record<{ session: SessionSummary }>({ session: sessionProfile })(answer)?.session;
    const { userId, accountId } = check();
    // A 2xx status alone proves nothing: an unreadable answer leaves `saved` undefined, which
    // fails here.
    const isSameAccount = saved?.userId === userId && saved.accountId === accountId;
    // A blank name is refused; one of 48 UTF-16 units passes, one of 49 doesn't.
    const isUsable = isSameAccount && Boolean(saved.username?.trim()) && saved.username.length <= 48;
    if (!isUsable) throw new Error('账户名称响应异常，请刷新账号信息后重试。');
    return saved.username;
  }
}
