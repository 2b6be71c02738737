/*
 * Tells the page where the app keeps its files and which backend addresses are in use, and passes
 * on close states, close answers and notifications. Paths and addresses are put together anew for
 * each request, so a changed backend address shows in the next answer.
 */
import { join } from 'node:path';
import type { CloseProtocol } from '../window/CloseProtocol.ts';
import type { ShellWindow } from '../../platform/index.ts';
import type { LocalBackendService } from '../cloud/LocalBackendService.ts';
import type { SystemNotificationService } from '../window/SystemNotificationService.ts';
import { resolveSettingsExportPath } from './resolveSettingsExportPath.ts';
import type { IpcHandlers } from './IpcHandlers.ts';

interface AppDependencies {
  userDataPath: string;
  localBackendService: Pick<LocalBackendService, 'getBaseUrl' | 'getAdminUrl'>;
  closeProtocol: CloseProtocol<ShellWindow>;
  /** Each main window has its own. */
  getSystemNotificationService(): SystemNotificationService<ShellWindow> | null;
}

export function createAppHandlers(dependencies: AppDependencies): IpcHandlers<'app'> {
  // The getter for the notification service is left out here and called at each request instead,
  // because a service kept from now could belong to an earlier main window. While there is none,
  // the request answers false.
  const { userDataPath, localBackendService, closeProtocol } = dependencies;
  return {
    'app:get-paths': () => ({
      userDataPath,
      outputsPath: join(userDataPath, 'generated-images'),
      defaultExportPath: resolveSettingsExportPath(''),
      backendUrl: localBackendService.getBaseUrl(),
      adminUrl: localBackendService.getAdminUrl(),
    }),
    'app:set-close-state': (_context, state) => closeProtocol.setCloseState(state),
    'app:close-respond': ({ sender }, response) => closeProtocol.respond(response, sender),
    'app:show-notification': (_context, request) => dependencies.getSystemNotificationService()?.show(request) ?? false,
  };
}
