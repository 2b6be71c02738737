/*
 * Builds the main process in order of dependency: first the updater, the database and the local
 * backend, then the clients and services on top of them, then the handlers that answer the page,
 * and last the window. Services are created once and passed around, so those that must agree on
 * state, such as running exports or the session, hold the same instance. What changes later, above
 * all the window, is passed as a function that reads it when called. The returned object lets the
 * caller show the window, stop background work and wait for the database.
 */
import { dirname } from 'node:path';
import { type DesktopShell, openWithSystem, type ShellWindow, SystemNotification } from '../platform/index.ts';
import { ipcChannels } from '../shared/ipcChannels.ts';
import { AccountTransitions } from './AccountTransitions.ts';
import { installAppMenu } from './window/applicationMenu.ts';
import { CanvasAssetCleanup } from './canvas/CanvasAssetCleanup.ts';
import { CloseProtocol } from './window/CloseProtocol.ts';
import { CloudWork, type SendEvent } from './CloudWork.ts';
import { collectUpdateInstallBlockers } from './updates/collectUpdateInstallBlockers.ts';
import { createWindow } from './window/createWindow.ts';
import { explainFailedUpdate } from './updates/explainFailedUpdate.ts';
import { explainMissingUpdates } from './updates/explainMissingUpdates.ts';
import { GenerationGates } from './generation/GenerationGates.ts';
import { createAccountHandlers } from './handlers/accountHandlers.ts';
import { createAppHandlers } from './handlers/appHandlers.ts';
import { createCanvasHandlers } from './handlers/canvasHandlers.ts';
import { createCanvasWorkflowHandlers } from './handlers/canvasWorkflowHandlers.ts';
import { createCommerceHandlers } from './handlers/commerceHandlers.ts';
import { createExportHandlers } from './handlers/exportHandlers.ts';
import { createGalleryHandlers } from './handlers/galleryHandlers.ts';
import { createGenerationHandlers } from './handlers/generationHandlers.ts';
import { createHistoryHandlers } from './handlers/historyHandlers.ts';
import { createImageHandlers } from './handlers/imageHandlers.ts';
import { createPromptHandlers } from './handlers/promptHandlers.ts';
import { createStorageHandlers } from './handlers/storageHandlers.ts';
import { createUpdateHandlers } from './handlers/updateHandlers.ts';
import { createFileCheck, hasOwnFile } from './files/ownFiles.ts';
import { createDefaultExportFolder } from './handlers/resolveSettingsExportPath.ts';
import { PromptRequests } from './cloud/prompts/PromptRequests.ts';
import { registerIpc } from './registerIpc.ts';
import { RunningExports } from './export/RunningExports.ts';
import { AccountService } from './account/AccountService.ts';
import { AiRatioAdaptationService } from './ratio-adaptation/AiRatioAdaptationService.ts';
import { AlipayEmbeddedCheckoutController } from './billing/AlipayEmbeddedCheckoutController.ts';
import { AppDatabase } from './library/AppDatabase.ts';
import { AppUpdateService } from './updates/AppUpdateService.ts';
import { AuthCredentialStore } from './account/AuthCredentialStore.ts';
import { BackendClient } from './cloud/BackendClient.ts';
import { BillingService } from './billing/BillingService.ts';
import { CanvasAiEditService } from './canvas/ai-edits/CanvasAiEditService.ts';
import { CanvasAssetService } from './canvas/assets/CanvasAssetService.ts';
import { createCanvasWorkflowRunner } from './workflow/createCanvasWorkflowRunner.ts';
import { CloudLibrarySyncService } from './sync/CloudLibrarySyncService.ts';
import { ExportService } from './export/ExportService.ts';
import { ImageService } from './images/ImageService.ts';
import { LocalBackendService } from './cloud/LocalBackendService.ts';
import { ProductShotService } from './generation/ProductShotService.ts';
import { RatioAdaptationService } from './ratio-adaptation/RatioAdaptationService.ts';
import { followMovedFolder } from './storage/followMovedFolder.ts';
import { RecycleBin } from './storage/RecycleBin.ts';
import { SecureBackendSessionStore } from './cloud/session/SecureBackendSessionStore.ts';
import { SmallCopies } from './images/SmallCopies.ts';
import { SettingsStorageService } from './storage/SettingsStorageService.ts';
import { SystemNotificationService } from './window/SystemNotificationService.ts';
import { hangUp } from './cloud/fetchPatiently.ts';
import { FileUpdateClient } from './updates/FileUpdateClient.ts';
import { findReleaseFeed } from './updates/releaseFeed.ts';
import { VideoGenerationService } from './generation/VideoGenerationService.ts';
import { WorkSizes } from './images/WorkSizes.ts';

/**
 * What the caller must supply; `userDataPath` is the root handed to the database, the local
 * backend and the stores alike.
 */
interface BootstrapOptions {
  shell: DesktopShell;
  userDataPath: string;
  appVersion: string;
  /** An installed app, not one that runs from its sources. */
  isPackaged: boolean;
  /** The text of the bridge script. */
  preload: string;
}

/** The running app, as the events of its life see it. */
export interface Application {
  closeProtocol: CloseProtocol<ShellWindow>;
  /** Brings the window to the front, or opens one. */
  showWindow(): void;
  /** Ends what would go on without a window. */
  release(): void;
  /** Resolves when everything that was saved is on the disk. */
  whenSaved(): Promise<void>;
}

/** Creates every service once, lets them answer the page, and opens the window. */
export async function bootstrap(options: BootstrapOptions): Promise<Application> {
  const { shell, userDataPath, appVersion, isPackaged, preload } = options;
  // Null until the first `openWindow` and again after the window has closed, so users of it must
  // cope with both.
  let mainWindow: ShellWindow | null = null;
  // Made anew with each window, which is why handlers receive a getter for it and not the object.
  let systemNotificationService: SystemNotificationService<ShellWindow> | null = null;
  // Services keep this function instead of a window, so they find a reopened window without being
  // told.
  const getMainWindow = (): ShellWindow | null => mainWindow;
  // Reaches each open window of the shell. A destroyed one is skipped, as an event may come from
  // work that outlives its window; with no window left, the event is dropped.
  const sendEvent: SendEvent = (channel, payload) => {
    for (const window of shell.windows) if (!window.destroyed) window.send(channel, payload);
  };

  const showFolderDialog = (window: ShellWindow | null, title: string): Promise<string> =>
    shell.showFolderDialog(window, title);

  // Run from its sources, the app looks for no feed; without one the updater below stays
  // undefined.
  const feed = isPackaged ? await findReleaseFeed() : undefined;
  const unsupportedMessage = await explainMissingUpdates(isPackaged, feed !== undefined);
  // The folder of the running executable, which the update client is given as the place of
  // installation.
  const installFolder = dirname(process.execPath);
  const quit = (): void => void shell.quit();
  // A message that explains why updates are missing also makes the service treat the app as not
  // packaged. Without such a message the spread adds no key at all.
  const appUpdateService = new AppUpdateService({
    updater: feed && new FileUpdateClient({ feed, installFolder, currentVersion: appVersion, quit }),
    isPackaged: isPackaged && !unsupportedMessage,
    manualMode: process.platform === 'darwin',
    currentVersion: appVersion,
    ...(unsupportedMessage && { unsupportedMessage }),
    // Status changes go to the page as events, so it need not ask again while an update advances.
    onStatusChange: (status) => sendEvent(ipcChannels.appUpdateStatusChanged, status),
  });
  const database = new AppDatabase(userDataPath);
  // Awaited before any service receives the database, since the next step and the services below
  // work on it.
  await database.init();
  // A failure is only logged: the start goes on with the folder as it is.
  await followMovedFolder(userDataPath, database).catch(console.warn); // the next start tries again
  const localBackendService = new LocalBackendService(userDataPath);
  // Started before its address is read: the backend client and the checkout both take that address
  // at construction and would not notice a later change.
  await localBackendService.start();
  const backendClient = new BackendClient(
    userDataPath,
    localBackendService.getBaseUrl(),
    undefined,
    {},
    {},
    new SecureBackendSessionStore(userDataPath),
    createFileCheck(userDataPath),
  );
  const cloudLibrarySyncService = new CloudLibrarySyncService({
    userDataPath,
    database,
    backendClient,
    // This channel carries more than one shape: received ids here, `partialImport` from the image
    // handlers. A listener has to look at which keys are present.
    onReceived: (receivedIds, copyIds) => sendEvent(ipcChannels.productProgress, { receivedIds, copyIds }),
  });
  const accountService = new AccountService(backendClient);
  // Given the local backend's address because sandbox checkout pages are fetched from there. The
  // window getter lets it follow a reopened window.
  const checkout = new AlipayEmbeddedCheckoutController(
    getMainWindow,
    (window, policy) => shell.createView(window, policy),
    localBackendService.getBaseUrl(),
  );
  const aiRatioAdaptationService = new AiRatioAdaptationService({
    userDataPath,
    backend: backendClient,
    // Tasks may outlast a change of account. An update is sent only while its owner is signed in,
    // so one user's task never shows up in another's session; when signed out, the comparison with
    // undefined fails and nothing is sent.
    onTaskUpdated: (task) => {
      if (accountService.getSession()?.userId === task.userId) {
        sendEvent(ipcChannels.imageAiRatioAdaptationProgress, { task });
      }
    },
  });
  // The default folder is created only when no start folder was given; an empty string counts as
  // given, because `??` passes over null and undefined alone.
  const chooseExportFolder = async (title: string, startFolder?: string): Promise<string> =>
    shell.showFolderDialog(mainWindow, title, startFolder ?? (await createDefaultExportFolder()));
  const canvasAssetService = new CanvasAssetService(userDataPath, chooseExportFolder);
  const productShotService = new ProductShotService(userDataPath, database, backendClient);
  const canvasAiEditService = new CanvasAiEditService({
    userDataPath,
    backend: backendClient,
    productShotService,
    canvasAssetService,
    // Searches only the projects of that user, so someone else's project id finds nothing. Nothing
    // found gives undefined, which differs from 'personal', so one test refuses missing, foreign
    // and other kinds of project alike.
    assertProjectOwned: (userId, projectId) => {
      const project = database.listCanvasProjects(userId).find(({ id }) => id === projectId);
      if (project?.canvasKind !== 'personal') throw new Error('个人画布项目不存在或不属于当前账号。');
    },
    // The same ownership rule as for ratio tasks, but the payload is the task itself and not an
    // object around it.
    onTaskUpdated: (task) => {
      if (accountService.getSession()?.userId === task.userId) sendEvent(ipcChannels.canvasAiTaskUpdated, task);
    },
  });
  // One instance serves both the canvas handlers and the tidying after the first load.
  const canvasAssetCleanup = new CanvasAssetCleanup({ database, canvasAssetService, canvasAiEditService });
  const videoGenerationService = new VideoGenerationService(userDataPath, database, backendClient);

  // The canvas and export handlers count into this instance and `listRunningWork` reads it; with
  // separate ones an update could start in the middle of an export.
  const runningExports = new RunningExports();
  // Shared by the prompt handlers and the account transitions, so a change of account can reach
  // the requests that the handlers started.
  const promptRequests = new PromptRequests();
  const generationGates = new GenerationGates({
    accountService,
    productShotService,
    videoGenerationService,
    // `cloudWork` is declared further down. The arrow function looks it up only when a generation
    // ends; a call made before that declaration has run would throw.
    onEnded: () => cloudWork.queueCloudLibrarySync(),
  });
  const canvasWorkflowRunner = createCanvasWorkflowRunner({
    userDataPath,
    database,
    backendClient,
    canvasAssetService,
    generationGates,
    productShotService,
    videoGenerationService,
    onProgress: (progress) => sendEvent(ipcChannels.canvasRunnerProgress, progress),
  });
  // Everything that can have work under way, gathered once so that cloud work and the list of
  // update blockers look at the same set. A new engine has to be added here to be seen by both.
  const engines = {
    productShotService,
    videoGenerationService,
    aiRatioAdaptationService,
    canvasAiEditService,
    canvasWorkflowRunner,
  };
  const cloudWork = new CloudWork({ accountService, backendClient, cloudLibrarySyncService, ...engines, sendEvent });
  // Handed to `registerIpc` as well as to the account handlers, so both go through the same
  // transitions.
  const accountTransitions = new AccountTransitions({ accountService, checkout, cloudWork, promptRequests });

  // Collected afresh on each call, so closing the app and installing an update judge by the work
  // of that moment.
  const listRunningWork = (): string[] => collectUpdateInstallBlockers({ ...engines, runningExports });
  // `openWindow` can be passed before its definition because function declarations are hoisted. It
  // must not be called before the services that it uses exist.
  const closeProtocol = new CloseProtocol<ShellWindow>({
    platform: process.platform,
    getWindow: getMainWindow,
    isSignedIn: () => accountService.getSession() !== null,
    collectUpdateInstallBlockers: listRunningWork,
    showMessageBox: (window, question) => shell.showMessageBox(window, question),
    // Shutdown preparation is left to `cloudWork`, which knows the session, the sync and the
    // engines.
    prepareForShutdown: () => cloudWork.prepareForShutdown(),
    quit,
    openWindow,
  });

  // Registered before the window opens, so the page's first calls already find their handlers. The
  // maps are merged by spreading: if two used the same key, the later one would silently win.
  registerIpc(shell, accountTransitions, {
    ...createAppHandlers({
      userDataPath,
      localBackendService,
      closeProtocol,
      // Still null at this point; the handler must ask at the time of use.
      getSystemNotificationService: () => systemNotificationService,
    }),
    ...createUpdateHandlers({
      appUpdateService,
      collectUpdateInstallBlockers: listRunningWork,
      getMainWindow,
      showMessageBox: (window, question) => shell.showMessageBox(window, question),
      // The update handlers use the same close protocol as the window, so permission given for an
      // install also holds when the window is asked to close.
      allowAppShutdown: () => closeProtocol.allowAppShutdown(),
    }),
    ...createStorageHandlers({
      settingsStorageService: new SettingsStorageService({
        userDataPath,
        cloudLibrarySyncService,
        listNeededSources: database.listNeededSources,
      }),
      openWithSystem,
    }),
    ...createAccountHandlers({
      accountService,
      accountTransitions,
      authCredentialStore: new AuthCredentialStore(userDataPath),
      database,
    }),
    ...createPromptHandlers({ backendClient, promptRequests }),
    ...createCommerceHandlers({
      backendClient,
      billingService: new BillingService(backendClient),
      checkout,
      getMainWindow,
      openWithSystem,
      appVersion,
      // The browser version is asked for on each call, hence the promise.
      getUserAgent: async () => `Tovira/${appVersion} (${process.platform}; ${await shell.getBrowserVersion()})`,
    }),
    ...createImageHandlers({
      userDataPath,
      accountService,
      database,
      imageService: new ImageService(userDataPath),
      ratioAdaptationService: new RatioAdaptationService(userDataPath),
      aiRatioAdaptationService,
      onPartialImport: (partialImport) => sendEvent(ipcChannels.productProgress, { partialImport }),
      showOpenDialog: (window, choice) => shell.showOpenDialog(window, choice),
    }),
    ...createGenerationHandlers({ accountService, generationGates, productShotService, videoGenerationService }),
    ...createHistoryHandlers({
      database,
      recycleBin: new RecycleBin(userDataPath, database, backendClient, cloudLibrarySyncService, canvasAssetService),
      cloudWork,
    }),
    ...createCanvasWorkflowHandlers({ canvasWorkflowRunner, showFolderDialog }),
    ...createGalleryHandlers({
      database,
      workSizes: new WorkSizes(userDataPath, database.listGalleryPaths),
      cloudWork,
    }),
    ...createCanvasHandlers({
      database,
      canvasAssetService,
      canvasAiEditService,
      canvasAssetCleanup,
      canvasWorkflowRunner,
      cloudWork,
      runningExports,
    }),
    ...createExportHandlers({
      exportService: new ExportService(
        chooseExportFolder,
        (path) => hasOwnFile(userDataPath, path),
        (path) => database.findPictureName(accountService.getSession()?.userId ?? '', path),
      ),
      runningExports,
      showFolderDialog,
    }),
  });

  // Used for the first window and for later ones. It replaces both `mainWindow` and the
  // notification service, and relies on `closeProtocol` and `checkout` being there already.
  function openWindow(): void {
    const window = createWindow({ shell, preload, closeProtocol, checkout });
    mainWindow = window;
    // An old window may report its closing after a new one has taken its place; the comparison
    // keeps that late event from clearing the new one.
    window.on('closed', () => {
      if (mainWindow === window) mainWindow = null;
    });
    systemNotificationService = new SystemNotificationService({
      getWindow: getMainWindow,
      // Notifications are tied to the window made in this call, while `getWindow` follows
      // whichever is current.
      createNotification: (texts) => new SystemNotification(window, texts),
      isSupported: () => true,
    });
  }
  installAppMenu(shell);
  openWindow();
  // Housekeeping waits until the page has loaded. It hangs on the first window alone, so reopening
  // the window doesn't repeat it. The three tasks run side by side, each with its own catch, and
  // one failing leaves the others running.
  getMainWindow()?.once('finished-load', () => {
    // `mainWindow` is read when the message is due; it may be null by then if the window has
    // closed.
    explainFailedUpdate((message) => shell.showMessageBox(mainWindow, message)).catch(console.warn);
    new SmallCopies(userDataPath).tidy().catch(console.warn);
    canvasAssetCleanup.tidy().catch(console.warn);
  });
  // Comes after the handlers and the window, so what the sync reports has somewhere to go.
  cloudLibrarySyncService.start();

  return {
    closeProtocol,
    // Once the close protocol has approved closing, no new window is opened, as that would bring
    // back an app on its way out. An existing window is still focused.
    showWindow: () => {
      if (mainWindow) void mainWindow.focus();
      else if (!closeProtocol.isApproved) openWindow();
    },
    // The consumers stop first: checkout, heartbeat, sync and workflow runner end before the local
    // backend they may still be calling. `hangUp` comes last. Nothing here is awaited; waiting for
    // the disk is the task of `whenSaved`.
    release: () => {
      checkout.close();
      cloudWork.stopPresenceHeartbeat();
      cloudLibrarySyncService.stop();
      canvasWorkflowRunner.dispose();
      localBackendService.stop();
      hangUp();
    },
    // Covers the database's writes only, not files that other services may be writing.
    whenSaved: () => database.whenIdle(),
  };
}
