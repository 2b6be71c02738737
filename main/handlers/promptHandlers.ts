/*
 * Passes the page's prompt requests on to the backend client, each after `requireSignedIn` has
 * looked at the context. A single generation runs through `promptRequests` under the request's
 * idempotency key, and cancelling hands the same key to `abort`, so both must use one key.
 */
import type { PromptRequests } from '../cloud/prompts/PromptRequests.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import { type IpcHandlers, requireSignedIn } from './IpcHandlers.ts';

interface PromptDependencies {
  backendClient: BackendClient;
  promptRequests: PromptRequests;
}

export function createPromptHandlers({ backendClient, promptRequests }: PromptDependencies): IpcHandlers<'prompt'> {
  return {
    'prompt:generate': async (context, request) => {
      requireSignedIn(context);
      // `run` supplies the signal, which must reach the backend call for an abort to have effect
      // there. The batch below goes to the backend directly, without key or signal.
      return promptRequests.run(request.idempotencyKey, (signal) =>
        backendClient.generatePromptForDelivery(request, signal),
      );
    },
    'prompt:generate-batch': async (context, request) => {
      requireSignedIn(context);
      return backendClient.generatePromptBatchForDelivery(request);
    },
    'prompt:acknowledge-delivery': async (context, receipt) => {
      requireSignedIn(context);
      await backendClient.acknowledgePromptDelivery(receipt);
    },
    'prompt:cancel-request': (context, idempotencyKey) => {
      requireSignedIn(context);
      return promptRequests.abort(idempotencyKey);
    },
    'prompt:get-config': async (context) => {
      requireSignedIn(context);
      return backendClient.getPromptServiceConfig();
    },
  };
}
