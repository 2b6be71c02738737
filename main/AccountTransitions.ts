import type { AuthCredentials, SessionSummary } from '../shared/records/account.ts';
import type { CloudWork } from './CloudWork.ts';
import type { PromptRequests } from './cloud/prompts/PromptRequests.ts';
import type { AccountService } from './account/AccountService.ts';
import type { AlipayEmbeddedCheckoutController } from './billing/AlipayEmbeddedCheckoutController.ts';

export interface AccountTransitionDependencies {
  accountService: AccountService;
  checkout: Pick<AlipayEmbeddedCheckoutController, 'close'>;
  cloudWork: CloudWork;
  promptRequests: PromptRequests;
}

/** What a change of the signed-in user means for the work under way. */
export class AccountTransitions {
  readonly #dependencies: AccountTransitionDependencies;
  /** Who works here. The cloud can end a session at any time; what the user makes is theirs until they sign out. */
  #userAtWork: string | undefined;

  constructor(dependencies: AccountTransitionDependencies) {
    this.#dependencies = dependencies;
  }

  signUp(credentials: AuthCredentials): Promise<SessionSummary> {
    return this.#enter(() => this.#dependencies.accountService.signUp(credentials));
  }

  login(credentials: AuthCredentials): Promise<SessionSummary> {
    return this.#enter(() => this.#dependencies.accountService.login(credentials));
  }

  resumeRemembered(): Promise<SessionSummary | null> {
    return this.#enter(() => this.#dependencies.accountService.resumeRememberedSession());
  }

  async logout(): Promise<void> {
    const { accountService, checkout, cloudWork, promptRequests } = this.#dependencies;
    checkout.close();
    promptRequests.abortAll();
    const userId = this.#findUserAtWork();
    this.#userAtWork = undefined;
    await cloudWork.finishUserCloudWork(userId);
    await accountService.logout();
    this.#restWithoutSession();
  }

  async deleteAccount(userId: string): Promise<void> {
    const { accountService, checkout, cloudWork } = this.#dependencies;
    if (accountService.getSession()?.userId === userId) checkout.close();
    await cloudWork.suspendUserCloudWork(userId);
    await accountService.deleteAccount(userId);
    if (this.#userAtWork === userId) this.#userAtWork = undefined;
    this.#restWithoutSession();
  }

  /** For all that only this computer's library is asked. */
  requireUserId(): string {
    return this.#findUserAtWork() ?? this.#dependencies.accountService.requireSession().userId;
  }

  #findUserAtWork(): string | undefined {
    return this.#dependencies.accountService.getSession()?.userId ?? this.#userAtWork;
  }

  /** Somebody may have signed in while the old session was still ending. */
  #restWithoutSession(): void {
    if (!this.#dependencies.accountService.getSession()) this.#dependencies.cloudWork.stopPresenceHeartbeat();
  }

  /** A sign-in that fails leaves the previous user's work as it was. */
  async #enter<Session extends SessionSummary | null>(signIn: () => Promise<Session>): Promise<Session> {
    const { checkout, cloudWork } = this.#dependencies;
    const previousId = this.#findUserAtWork();
    const session = await signIn();
    if (!session) return session;
    this.#userAtWork = session.userId;
    if (previousId !== session.userId) {
      checkout.close();
      if (previousId) void cloudWork.suspendUserCloudWork(previousId);
    }
    cloudWork.startPresenceHeartbeat();
    cloudWork.resumePendingCloudJobs(session.userId);
    cloudWork.queueCloudLibrarySync();
    return session;
  }
}
