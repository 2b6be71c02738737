/*
 * Imports pictures by path or by dialog, reads local ones for the canvas, and passes ratio
 * adaptations to the local or the AI service. The AI requests carry the signed-in user's id, from
 * the quote through the confirmation to the tasks that can be retried, cancelled or discarded.
 * Importing and the local adaptation do not read it from the context and so demand no login here.
 */
import type { ShellWindow } from '../../platform/index.ts';
import { importPictures, type PartialImport } from '../../shared/importPictures.ts';
import type { AccountService } from '../account/AccountService.ts';
import type { AiRatioAdaptationService } from '../ratio-adaptation/AiRatioAdaptationService.ts';
import type { ImageService } from '../images/ImageService.ts';
import type { RatioAdaptationService } from '../ratio-adaptation/RatioAdaptationService.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import { createFileCheck } from '../files/ownFiles.ts';
import { readLocalCanvasImage } from '../images/readLocalCanvasImage.ts';
import { type IpcHandlers, type RequestContext, requireSignedIn } from './IpcHandlers.ts';

export interface ImageDependencies {
  userDataPath: string;
  accountService: Pick<AccountService, 'getSession'>;
  /**
   * Needed to tell whether a path is already named by one of the user's works.
   */
  database: Pick<AppDatabase, 'isNamedByOtherJob' | 'getGalleryItemByPath'>;
  imageService: ImageService;
  ratioAdaptationService: RatioAdaptationService;
  aiRatioAdaptationService: AiRatioAdaptationService;
  /** Hears of files that were no pictures, when others of the same choice were. */
  onPartialImport(outcome: PartialImport): void;
  /** The paths that the user picked; none when the dialog was cancelled. */
  showOpenDialog(window: ShellWindow, options: { multiple: boolean; extensions: string[] }): Promise<string[]>;
}

const imageExtensions = ['png', 'jpg', 'jpeg', 'webp'];

export function createImageHandlers(dependencies: ImageDependencies): IpcHandlers<'image'> {
  const { userDataPath, accountService, database, imageService, ratioAdaptationService, aiRatioAdaptationService } =
    dependencies;
  // Bound once to the data folder, so that later calls need just the paths.
  const requireOwnFiles = createFileCheck(userDataPath);
  // The dialog opens over the window that asked, and a cancelled one gives an empty list, which
  // both callers must handle.
  const pick = ({ sender }: RequestContext, multiple: boolean): Promise<string[]> =>
    dependencies.showOpenDialog(sender, { multiple, extensions: imageExtensions });
  return {
    'image:import': async (_context, filePath) => {
      // Taken from the session, not from the context, whose userId would throw without a login.
      // Signed out, it is undefined and the search for works is skipped.
      const userId = accountService.getSession()?.userId;
      // Works name the app's own copies. Any other file in them is what a stranger would like to see in the cloud.
      const isWork =
        userId && (database.isNamedByOtherJob(userId, '', filePath) || database.getGalleryItemByPath(userId, filePath));
      // Awaited before the import, so a path that fails the check is never read. A file that no
      // work names, such as one fresh from the disk, goes straight to the import.
      if (isWork) await requireOwnFiles([filePath]);
      return imageService.importImage(filePath);
    },
    'image:select': async (context) => {
      // After a cancelled dialog the list is empty and filePath is undefined, which becomes the
      // null answer.
      const [filePath] = await pick(context, false);
      return filePath ? imageService.importImage(filePath) : null;
    },
    'image:select-many': async (context) => {
      const filePaths = await pick(context, true);
      // Pictures that could be read are returned even if others of the choice could not. Example:
      // of three files with one that is no picture, the page gets two images, and onPartialImport
      // hears of the third.
      const { images, partialImport } = await importPictures(filePaths, (path) => imageService.importImage(path));
      if (partialImport) dependencies.onPartialImport(partialImport);
      return images;
    },
    'image:read-local-for-canvas': (_context, filePath) => readLocalCanvasImage(userDataPath, filePath),
    'image:persist-ratio-adaptation': (_context, request) =>
      ratioAdaptationService.persistLocalBackgroundExtension(request),
    'image:discard-ratio-adaptation': (_context, filePath) =>
      ratioAdaptationService.discardLocalBackgroundExtension(filePath),
    'image:list-ai-ratio-adaptation-models': async (context, targetAspectRatio) => {
      // The list of models depends on the aspect ratio alone, so no user id is passed on and the
      // login is checked by hand.
      requireSignedIn(context);
      return aiRatioAdaptationService.listCompatibleModels(targetAspectRatio);
    },
    'image:quote-ai-ratio-adaptation': ({ userId }, request) => aiRatioAdaptationService.quote(userId, request),
    'image:confirm-ai-ratio-adaptation': ({ userId }, confirmation) =>
      aiRatioAdaptationService.confirm(userId, confirmation),
    'image:list-ai-ratio-adaptation-tasks': ({ userId }) => aiRatioAdaptationService.listTasks(userId),
    'image:get-ai-ratio-adaptation-task': ({ userId }, taskId) => aiRatioAdaptationService.getTask(userId, taskId),
    'image:retry-ai-ratio-adaptation': ({ userId }, taskId) => aiRatioAdaptationService.retry(userId, taskId),
    'image:cancel-ai-ratio-adaptation': ({ userId }, taskId) => aiRatioAdaptationService.cancel(userId, taskId),
    'image:discard-ai-ratio-adaptation': ({ userId }, taskId) => aiRatioAdaptationService.discard(userId, taskId),
  };
}
