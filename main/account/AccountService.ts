/*
 * Passes each account call straight to one BackendClient and hands its result back unchanged.
 * Nothing is kept, awaited or caught here, so session state and failures are the client's own. The
 * bootstrap gives the same client to billing and sync, so a login made through this class is the
 * one they see.
 */
import type { AccountAvatarUpdate, AuthCredentials } from '../../shared/records/account.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';

/** The account and its session, as the request handlers see them. */
export class AccountService {
  /**
   * The session lives behind this reference; a second client here would split the account from the
   * services that share the first.
   */
  readonly #backendClient: BackendClient;

  constructor(backendClient: BackendClient) {
    this.#backendClient = backendClient;
  }

  getSession() {
    return this.#backendClient.getSession();
  }
  requireSession() {
    return this.#backendClient.requireSession();
  }
  getRememberedSession() {
    return this.#backendClient.getRememberedSession();
  }
  resumeRememberedSession() {
    return this.#backendClient.resumeRememberedSession();
  }
  signUp(credentials: AuthCredentials) {
    return this.#backendClient.signUp(credentials);
  }
  login(credentials: AuthCredentials) {
    return this.#backendClient.login(credentials);
  }
  logout() {
    return this.#backendClient.logout();
  }
  listAccounts() {
    return this.#backendClient.listAccounts();
  }
  deleteAccount(userId: string) {
    return this.#backendClient.deleteAccount(userId);
  }
  updateAccountName(username: string) {
    return this.#backendClient.updateAccountName(username);
  }
  getAccountAvatar(userId: string) {
    return this.#backendClient.getAccountAvatar(userId);
  }
  updateAccountAvatar(update: AccountAvatarUpdate) {
    return this.#backendClient.updateAccountAvatar(update);
  }
}
