import type { PromptRequests } from '../PromptRequests.ts';
import type { BackendClient } from '../services/BackendClient.ts';
import type { IpcHandlers, RequestContext } from './IpcHandlers.ts';

export interface PromptDependencies {
  backendClient: BackendClient;
  promptRequests: PromptRequests;
}

export function createPromptHandlers({ backendClient, promptRequests }: PromptDependencies): IpcHandlers<'prompt'> {
  const signedIn = (context: RequestContext): void => void context.userId;
  return {
    'prompt:generate': async (context, request) => {
      signedIn(context);
      return promptRequests.run(request.idempotencyKey, (signal) =>
        backendClient.generatePromptForDelivery(request, signal),
      );
    },
    'prompt:generate-batch': async (context, request) => {
      signedIn(context);
      return backendClient.generatePromptBatchForDelivery(request);
    },
    'prompt:acknowledge-delivery': async (context, receipt) => {
      signedIn(context);
      await backendClient.acknowledgePromptDelivery(receipt);
    },
    'prompt:cancel-request': (context, idempotencyKey) => {
      signedIn(context);
      return promptRequests.abort(idempotencyKey);
    },
    'prompt:get-config': async (context) => {
      signedIn(context);
      return backendClient.getPromptServiceConfig();
    },
  };
}
