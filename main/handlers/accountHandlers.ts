/*
 * Answers the page's requests about sessions, accounts, saved credentials and the generation
 * workspace by passing each to one of four services. Sign-up, login, logout, resuming a remembered
 * session and deleting an account go through accountTransitions, while reads and edits of name and
 * avatar go to accountService. The workspace requests read the user id from the context and
 * therefore fail when nobody is signed in. The auth requests never touch it, so this layer asks no
 * login of them.
 */
import type { AccountTransitions } from '../AccountTransitions.ts';
import type { AccountService } from '../account/AccountService.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { AuthCredentialStore } from '../account/AuthCredentialStore.ts';
import { normalizeAccountName } from '../../shared/normalizeAccountName.ts';
import type { IpcHandlers } from './IpcHandlers.ts';

interface AccountDependencies {
  accountService: AccountService;
  accountTransitions: AccountTransitions;
  authCredentialStore: AuthCredentialStore;
  database: AppDatabase;
}

export function createAccountHandlers({
  accountService,
  accountTransitions,
  authCredentialStore,
  database,
}: AccountDependencies): IpcHandlers<'auth' | 'workspace'> {
  // The page names the user whose workspace it means, and that must be the signed-in one. If the
  // account has changed since, a page still naming user A gets an error under user B, and A's
  // snapshot is not written into B's workspace.
  const requireSameUser = (signedIn: string, named: string): void => {
    if (signedIn !== named) throw new Error('工作区账号与当前登录账号不一致。');
  };
  return {
    'auth:get-session': () => accountService.getSession(),
    'auth:get-remembered': () => accountService.getRememberedSession(),
    'auth:resume-remembered': () => accountTransitions.resumeRemembered(),
    'auth:list-accounts': () => accountService.listAccounts(),
    'auth:delete-account': (_context, userId) => accountTransitions.deleteAccount(userId),
    'auth:get-saved-credentials': () => authCredentialStore.get(),
    'auth:save-saved-credentials': (_context, credentials) => authCredentialStore.save(credentials),
    'auth:clear-saved-credentials': () => authCredentialStore.clear(),
    'auth:sign-up': (_context, credentials) => accountTransitions.signUp(credentials),
    'auth:login': (_context, credentials) => accountTransitions.login(credentials),
    'auth:logout': () => accountTransitions.logout(),
    'auth:update-account-name': async (_context, username) =>
      accountService.updateAccountName(normalizeAccountName(username)),
    'auth:get-account-avatar': (_context, userId) => accountService.getAccountAvatar(userId),
    'auth:update-account-avatar': (_context, update) => accountService.updateAccountAvatar(update),
    'workspace:get-generation': ({ userId }, named) => {
      requireSameUser(userId, named);
      return database.getGenerationWorkspaceSnapshot(userId);
    },
    'workspace:save-generation': async ({ userId }, named, snapshot) => {
      requireSameUser(userId, named);
      // A string takes the save path, any other value the change path. Both are awaited, so a
      // failed write rejects the page's request.
      if (typeof snapshot === 'string') await database.saveGenerationWorkspaceSnapshot(userId, snapshot);
      else await database.changeGenerationWorkspaceSnapshot(userId, snapshot);
    },
  };
}
