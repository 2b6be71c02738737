/*
 * Has works written into the export folder and tells the user how it went. Images, videos and zip
 * archives each supply a write function and their texts to runExport, which finds the folder,
 * moves exportPhase from running to done and back to idle, and turns the response into toasts, a
 * notice and a notification. Session, history and automatic exports all lead into the image and
 * video functions. Failures of the write are reported in runExport and reach callers as false, not
 * as an error.
 */
import type {
  GenerationJob,
  ImageGenerationJob,
  ImageGenerationResult,
  VideoGenerationJob,
  VideoGenerationResult,
} from '../../../shared/records/generation.ts';
import type { ExportResponse, ImageExportEntry } from '../../../shared/records/library.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import type { PageCore } from '../../page/createPageCore.ts';
import { readExportFolder, storeExportFolder } from '../../page/pageStorage.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { findImageResultJob, listVisibleImageWorks } from '../deriveImageWorkspace.ts';
import { signVisibleVideos } from '../deriveVideoWorkspace.ts';
import { fileNameFromPath } from '../../../shared/fileNames.ts';
import { toExportImageEntry } from '../../works/pictureNames.ts';
import { findVideoJobWith, isVideoJob } from '../../works/jobRecords.ts';

/**
 * Milliseconds for which exportPhase stays 'done' before it returns to 'idle'.
 */
const doneTime = 1600;
/**
 * Compared letter by letter with the warnings in the response, so a different wording would be
 * shown to the user as a real warning.
 */
const cancelWarning = 'Export canceled.';
const unknownFailure = '未获得具体错误信息。';

interface ExportTexts {
  kind: 'image' | 'video' | 'zip';
  /**
   * Without it no toast opens the export, as with the zip archive.
   */
  starting?: string;
  canceled: string;
  failed: string;
  /** Titles and text of the system's notification. */
  noticeTitle: string;
  noticeFailure: string;
  noticeBody(response: ExportResponse): string;
  /** What the page says when files were written. */
  describe(response: ExportResponse, folder: string): { title: string; message: string; detail: string };
}

export type ResultExports = ReturnType<typeof createResultExports>;

/** Writes works into the user's folder, by hand or after each generation. */
export function createResultExports({ store, bridge, notices }: PageCore) {
  const { showToast, closeToast, showTaskNotification } = notices;
  // The folder in the store goes first; the bridge is asked only when there is none. That default
  // is kept in the store alone, while chooseExportFolder also passes its folder to
  // storeExportFolder.
  async function resolveDefaultExportDir(): Promise<string> {
    const { exportFolder } = store.get();
    if (exportFolder) return exportFolder;
    const { defaultExportPath } = await bridge.getPaths();
    store.set({ exportFolder: defaultExportPath });
    return defaultExportPath;
  }

  async function loadDefaultExportFolder(): Promise<void> {
    const stored = readExportFolder();
    if (stored) store.set({ exportFolder: stored });
    else await resolveDefaultExportDir();
  }

  async function chooseExportFolder(): Promise<void> {
    const exportFolder = await bridge.selectExportFolder();
    // No folder chosen: the earlier one stays in use.
    if (!exportFolder) return;
    storeExportFolder(exportFolder);
    store.set({ exportFolder });
    showToast(`${uiTexts.defaultExportFolder} ${exportFolder}`);
  }

  /** The road that all exports share. Answers whether something was written. */
  async function runExport(
    write: (targetDir: string) => Promise<ExportResponse>,
    texts: ExportTexts,
    { isAutomatic = false } = {},
  ): Promise<boolean> {
    const { kind } = texts;
    // The notice of the previous export goes away at once, so it can't be taken for the outcome of
    // this one.
    store.set({ exportPhase: 'running', exportNotice: null });
    if (texts.starting) showToast(texts.starting);
    /** What the queue has said meanwhile stays. */
    const closeStart = (): void => {
      if (store.get().toast.text === texts.starting) closeToast();
    };
    try {
      const folder = await resolveDefaultExportDir();
      const response = await write(folder);
      const { exportedPaths } = response;
      const warnings = response.warnings ?? [];
      if (exportedPaths.length === 0) {
        store.set({ exportPhase: 'idle', exportNotice: null });
        // No written path can mean a cancel or that every work was left out. The first warning
        // other than the cancel text tells them apart: ['Export canceled.'] shows the canceled
        // text, ['Export canceled.', 'x'] shows 'x' as a warning.
        const warning = warnings.find((text) => text !== cancelWarning);
        if (warning) showToast(warning, 'warn');
        else showToast(texts.canceled);
        return false;
      }
      // What was left out must not hide behind what was written.
      const [warning, ...others] = warnings;
      // The number counts all warnings, the quoted one included: 'a', 'b' and 'c' become 'a 等 3
      // 项'.
      if (warning) showToast(others.length > 0 ? `${warning} 等 ${warnings.length} 项` : warning, 'warn');
      else closeStart();
      store.set({ exportPhase: 'done', exportNotice: { tone: 'success', ...texts.describe(response, folder) } });
      // An automatic export never opens the folder, whatever the preference says.
      if (!isAutomatic && store.get().preferences.export.openFolderAfterExport) {
        // Not awaited, and a rejection is dropped: the files are already written, so a folder that
        // won't open must not turn the export into a failure.
        bridge.openStorageLocation('export', folder).catch(() => undefined);
      }
      // Built from the kind and the paths, so writing the same paths again gives the same id.
      const id = `export:${kind}:${exportedPaths.join('|')}`;
      showTaskNotification('exportCompleted', id, texts.noticeTitle, texts.noticeBody(response), folder);
      setTimeout(() => {
        // A new export may have started in the meantime; its 'running' must not be overwritten.
        if (store.get().exportPhase === 'done') store.set({ exportPhase: 'idle' });
      }, doneTime);
      return true;
    } catch (error) {
      const message = errorMessage(error, unknownFailure);
      closeStart();
      // The phase skips 'done' here, and the error notice stays until another export clears or
      // replaces it.
      store.set({ exportPhase: 'idle', exportNotice: { tone: 'error', title: texts.failed, message } });
      // A failure has no paths to tell it from others, so the time in milliseconds takes their
      // place.
      const id = `export:${kind}:failed:${Date.now()}`;
      showTaskNotification('exportFailed', id, texts.noticeFailure, message);
      return false;
    }
  }

  /** Answers whether something was written, like those below. */
  async function exportImageResults(entries: ImageExportEntry[], { automatic = false } = {}): Promise<boolean> {
    // Ends before runExport, so the phase and notice of an earlier export remain untouched.
    if (entries.length === 0) {
      showToast(uiTexts.noExportImages, 'warn');
      return false;
    }
    const { exportFormat: format, preferences } = store.get();
    const isWritten = await runExport(
      (targetDir) => bridge.exportImages({ images: entries, format, targetDir, filePreferences: preferences.export }),
      {
        kind: 'image',
        starting: automatic ? '图片生成完成，正在自动导出。' : uiTexts.exporting,
        canceled: '已取消导出，未保存任何图片。',
        failed: '导出失败',
        noticeTitle: '图片导出完成',
        noticeFailure: '图片导出失败',
        noticeBody: ({ exportedPaths }) => `已导出 ${exportedPaths.length} 张图片。`,
        describe: ({ exportedFiles, exportedPaths }) => {
          const verb = automatic ? '已自动保存' : '已保存';
          const names = exportedFiles.map(({ fileName }) => fileName).join('、');
          // One file reads '已保存：a.png', two read '已保存 2 张：a.png、b.png'; an automatic export begins
          // with '已自动保存' instead.
          const count = exportedFiles.length;
          return {
            title: automatic ? '自动导出完成' : '导出成功',
            message: count === 1 ? `${verb}：${names}` : `${verb} ${count} 张：${names}`,
            detail: exportedPaths.join('\n'),
          };
        },
      },
      { isAutomatic: automatic },
    );
    // Set only after something was written, so a canceled or failed export keeps the previous
    // signature.
    if (isWritten) store.set({ exportedImages: listVisibleImageWorks(store.get()).signature });
    return isWritten;
  }

  async function exportVideoResults(videoPaths: string[], { automatic = false } = {}): Promise<boolean> {
    if (videoPaths.length === 0) {
      showToast(uiTexts.videoWaiting, 'warn');
      return false;
    }
    const filePreferences = store.get().preferences.export;
    const isWritten = await runExport(
      (targetDir) => bridge.exportVideos({ videoPaths, targetDir, filePreferences }),
      {
        kind: 'video',
        starting: automatic ? '视频生成完成，正在自动导出。' : uiTexts.exporting,
        canceled: '已取消导出，未保存任何视频。',
        failed: '导出失败',
        noticeTitle: '视频导出完成',
        noticeFailure: '视频导出失败',
        noticeBody: ({ exportedPaths }) => `已导出 ${exportedPaths.length} 个视频。`,
        describe: ({ exportedPaths }, folder) => ({
          title: automatic ? '自动导出完成' : '导出成功',
          message: `${exportedPaths.length} 个视频${automatic ? '已自动保存到' : '已保存到'}`,
          detail: folder,
        }),
      },
      { isAutomatic: automatic },
    );
    if (isWritten) store.set({ exportedVideos: signVisibleVideos(store.get()) });
    return isWritten;
  }

  async function exportImagesAsZip(
    entries: { job: ImageGenerationJob; result: ImageGenerationResult }[],
  ): Promise<boolean> {
    // Unlike the two exports above, an empty list is passed over without a toast.
    if (entries.length === 0) return false;
    const images = entries.map(({ job, result }) => toExportImageEntry(result, job));
    const filePreferences = store.get().preferences.export;
    return runExport(
      (targetDir) => bridge.exportImagesZip({ images, targetDir, archiveName: '历史作品', filePreferences }),
      {
        kind: 'zip',
        canceled: '已取消批量导出。',
        failed: '批量导出失败',
        noticeTitle: '批量导出完成',
        noticeFailure: '批量导出失败',
        // The response names the archive, not the pictures in it, so the count comes from the
        // entries handed over.
        noticeBody: () => `${images.length} 张图片已打包。`,
        describe: ({ exportedPaths: [archive = ''] }) => ({
          title: '批量导出成功',
          message: `${images.length} 张图片已打包为 ${fileNameFromPath(archive, '历史作品.zip')}`,
          detail: archive,
        }),
      },
    );
  }

  function findVideoResultJob(result: VideoGenerationResult): VideoGenerationJob | undefined {
    const { activeVideoJob, historyJobs } = store.get();
    // The active job stands before the history, and is added only when there is one, so the list
    // never holds null.
    return findVideoJobWith(activeVideoJob ? [activeVideoJob, ...historyJobs] : historyJobs, result);
  }

  // The page keeps results without their jobs, so each job is looked up before the entry is built.
  // Videos need only their paths.
  const exportSessionImages = (): Promise<boolean> =>
    exportImageResults(
      store.get().imageResults.map((result) => toExportImageEntry(result, findImageResultJob(store.get(), result))),
    );
  const exportSessionVideos = (): Promise<boolean> =>
    exportVideoResults(store.get().videoResults.map(({ videoPath }) => videoPath));

  // Options left out fall back to the defaults of the function called, which means an export by
  // hand.
  function exportHistoryJob(job: GenerationJob, options?: { automatic?: boolean }): Promise<boolean> {
    return isVideoJob(job)
      ? exportVideoResults(
          job.results.map(({ videoPath }) => videoPath),
          options,
        )
      : exportImageResults(
          job.results.map((result) => toExportImageEntry(result, job)),
          options,
        );
  }

  async function autoExport(job: ImageGenerationJob | VideoGenerationJob): Promise<void> {
    // Jobs without results stop here; otherwise the export would warn that there is nothing to
    // write.
    const isWanted = store.get().preferences.export.autoExportAfterGeneration && job.results.length > 0;
    if (isWanted) await exportHistoryJob(job, { automatic: true });
  }

  // autoExport serves under two names because exportHistoryJob tells images from videos itself.
  return {
    resolveDefaultExportDir,
    loadDefaultExportFolder,
    chooseExportFolder,
    exportImageResults,
    exportVideoResults,
    exportImagesAsZip,
    exportSessionImages,
    exportSessionVideos,
    exportHistoryJob,
    autoExportImageJob: autoExport,
    autoExportVideoJob: autoExport,
    // Reads the store at each call, so the search covers the jobs of that moment.
    findImageResultJob: (result: ImageGenerationResult) => findImageResultJob(store.get(), result),
    findVideoResultJob,
  };
}
