/*
 * Joins the session and all groups of backend calls into one flat object. `createEndpoints` builds
 * the helpers that several groups share and spreads their operations into a single record. The
 * constructor sets up the session through `super` and then copies that record onto the instance.
 * The groups receive the instance itself as their session, so they all work on the same sign-in
 * state.
 */
import { join } from 'node:path';
import { fetchPatiently, type HttpFetch } from './fetchPatiently.ts';
import { createAccountEndpoints } from './createAccountEndpoints.ts';
import { type AvatarRequestInit, type AvatarSessionCapture } from './avatars/createAccountAvatarClient.ts';
import { createBackendAvatarClient, fetchAccountAvatar } from './avatars/createBackendAvatarClient.ts';
import { resolveBackendUrl, withoutTrailingSlashes } from './backendUrl.ts';
import { createGenerationJobEndpoints } from './createGenerationJobEndpoints.ts';
import { createLibraryEndpoints } from './createLibraryEndpoints.ts';
import { createManagedTransport, managedResponseError } from './createManagedTransport.ts';
import { createModelEndpoints } from './createModelEndpoints.ts';
import { createPaymentEndpoints } from './createPaymentEndpoints.ts';
import { createPromptEndpoints } from './prompts/createPromptEndpoints.ts';
import { PromptRegistry } from './prompts/PromptRegistry.ts';
import {
  type ImageRetryOptions,
  type PromptRetryOptions,
  resolveImageRetryOptions,
  resolvePromptRetryOptions,
} from './retryOptions.ts';
import type { FileCheck } from '../files/ownFiles.ts';
import { AccountNameChange } from './session/AccountNameChange.ts';
import { BackendSession } from './session/BackendSession.ts';
import { MemoryBackendSessionStore } from './session/MemoryBackendSessionStore.ts';
import { RememberedAccountsFile } from './session/RememberedAccountsFile.ts';
import type { BackendSessionStore } from './session/StoredBackendSession.ts';
import { createUsageEndpoints } from './createUsageEndpoints.ts';
import { createWalletEndpoints } from './createWalletEndpoints.ts';

/** All calls that are made under a session. Their operations are the client's own. */
function createEndpoints(
  session: BackendSession,
  userDataPath: string,
  promptRetryOptions: PromptRetryOptions,
  imageRetryOptions: ImageRetryOptions,
  requireOwnFiles: FileCheck,
) {
  const imageTiming = resolveImageRetryOptions(imageRetryOptions);
  const timeoutMs = imageTiming.requestTimeoutMs;
  // One instance serves both sign-in and the change of name, which keep the same list.
  const accounts = new RememberedAccountsFile(join(userDataPath, 'backend-accounts.json'));
  const nameChange = new AccountNameChange({ session, accounts, timeoutMs });
  // `clear` is taken out of the avatar operations, so it doesn't appear on the client under that
  // general name; the account endpoints call it when the session changes.
  const { clear: forgetAvatar, ...avatar } = createBackendAvatarClient(session, timeoutMs);
  // Used twice: its operations are spread into the client, and the generation jobs send through
  // the same transport.
  const transport = createManagedTransport(session, imageTiming);
  const registry = new PromptRegistry(join(userDataPath, 'prompt-idempotency.json'));
  const models = createModelEndpoints(session);
  // Where two spreads bring the same name, the later one wins, so a new group must not reuse a
  // name by accident.
  return {
    ...createAccountEndpoints({ session, accounts, forgetAvatar }),
    // Wrapped in an arrow function, so that the method keeps `nameChange` as its `this`.
    updateAccountName: (username: string) => nameChange.updateAccountName(username),
    ...avatar,
    fetchAccountAvatar: (path: string, init: AvatarRequestInit, capture: AvatarSessionCapture) =>
      fetchAccountAvatar(session, path, init, capture),
    ...createWalletEndpoints(session),
    ...createUsageEndpoints(session),
    ...createPaymentEndpoints(session),
    ...models,
    quoteDomesticImageJob: models.quoteManagedImageJob,
    ...transport,
    managedResponseError,
    ...createGenerationJobEndpoints(session, transport, requireOwnFiles),
    ...createPromptEndpoints(session, registry, resolvePromptRetryOptions(promptRetryOptions), requireOwnFiles),
    ...createLibraryEndpoints(session, imageTiming),
  };
}

/**
 * The cast only tells the type checker about members that are assigned at run time; the base class
 * is still plain `BackendSession`. An endpoint can't be called until the constructor below has
 * finished assigning.
 */
const SessionWithEndpoints = BackendSession as new (
  ...parameters: ConstructorParameters<typeof BackendSession>
) => BackendSession & ReturnType<typeof createEndpoints>;

/** The main process's only road to the vendor's backend: the signed-in session, and the calls made under it. */
export class BackendClient extends SessionWithEndpoints {
  constructor(
    userDataPath: string,
    baseUrl: string = resolveBackendUrl(),
    fetchImpl: HttpFetch = fetchPatiently,
    promptRetryOptions: PromptRetryOptions = {},
    imageRetryOptions: ImageRetryOptions = {},
    sessionStore: BackendSessionStore = new MemoryBackendSessionStore(),
    requireOwnFiles: FileCheck = () => Promise.resolve(),
  ) {
    // `super` has to come first, since `this` doesn't exist before it and the endpoints need it as
    // their session. What is assigned afterwards sits on the instance, so an endpoint named like a
    // method of the class would hide that method.
    super({ baseUrl: withoutTrailingSlashes(baseUrl), fetchImpl, sessionStore });
    // oxlint-disable-next-line typescript/no-unsafe-class-instance-assignment -- it is one; the rule loses sight of it
    Object.assign(this, createEndpoints(this, userDataPath, promptRetryOptions, imageRetryOptions, requireOwnFiles));
  }

  getBackendUrl() {
    return this.baseUrl;
  }
}
