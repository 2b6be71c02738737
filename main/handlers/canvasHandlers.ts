/*
 * Answers the canvas requests that are not the workflow runner's, from saving a project to
 * exporting its picture. Each handler checks ownership or paths where needed, lets the database or
 * a canvas service do the work, and then starts the follow-up work. That follow-up is file cleanup
 * and a cloud sync, and it comes after the database write because both depend on what is stored.
 * Paid edits go straight to their own service with the user id.
 */
import { randomUUID } from 'node:crypto';
import type { CanvasProjectSummary } from '../../shared/records/canvas.ts';
import type { WorkflowSettings } from '../../shared/records/workflow.ts';
import type { CanvasAssetCleanup } from '../canvas/CanvasAssetCleanup.ts';
import type { CloudWork } from '../CloudWork.ts';
import type { RunningExports } from '../export/RunningExports.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { CanvasAiEditService } from '../canvas/ai-edits/CanvasAiEditService.ts';
import type { CanvasAssetService } from '../canvas/assets/CanvasAssetService.ts';
import { fitForTravel } from '../images/fitForTravel.ts';
import type { CanvasWorkflowRunner } from '../workflow/CanvasWorkflowRunner.ts';
import { adoptWorkflowSettings } from '../library/workflowActivity.ts';
import { type IpcHandlers, requireSignedIn } from './IpcHandlers.ts';
import { withCloudSync } from './withCloudSync.ts';

export interface CanvasDependencies {
  database: AppDatabase;
  canvasAssetService: CanvasAssetService;
  canvasAiEditService: CanvasAiEditService;
  canvasAssetCleanup: CanvasAssetCleanup;
  /**
   * Deleting a project is the one moment when these handlers need the runner, so they get no more
   * of it than that.
   */
  canvasWorkflowRunner: Pick<CanvasWorkflowRunner, 'prepareProjectDeletion'>;
  cloudWork: Pick<CloudWork, 'queueCloudLibrarySync'>;
  runningExports: RunningExports;
}

/** The runner's own requests are answered elsewhere. */
type WorkflowChannel = `canvas:${'queue' | 'run' | 'watch'}${string}`;

/** Projects of both canvases with their versions, files, retouched results and paid edits. */
export function createCanvasHandlers(dependencies: CanvasDependencies): Omit<IpcHandlers<'canvas'>, WorkflowChannel> {
  const { database, canvasAssetService, canvasAiEditService, canvasAssetCleanup, cloudWork, runningExports } =
    dependencies;

  // Searches the user's own list, so an id that is unknown and one that belongs to somebody else
  // both give undefined.
  const findProject = (userId: string, projectId: string): CanvasProjectSummary | undefined =>
    database.listCanvasProjects(userId).find(({ id }) => id === projectId);

  // Undefined is not 'personal' either, so a project that was not found fails with the same error
  // as one of another kind.
  function requirePersonalCanvas(userId: string, projectId: string): void {
    if (findProject(userId, projectId)?.canvasKind !== 'personal')
      throw new Error('Personal canvas project not found.');
  }

  /** Whether runner and watched folder are at work is theirs to say: what the page knows of it may be older. */
  function keepWorkflowActivity(userId: string, id: string, settings?: WorkflowSettings): WorkflowSettings | undefined {
    // A save without settings stays without them.
    if (!settings) return undefined;
    // The stored settings are the source for the activity, but outputDirectory and typedNodeId are
    // the page's to change. They are laid over the stored ones: with 'A' stored and 'B' sent, the
    // second argument carries 'B'. A new project has no head yet, and spreading undefined adds
    // nothing.
    const own = database.getCanvasProjectHead(userId, id)?.workflowSettings;
    const { outputDirectory, typedNodeId } = settings;
    return adoptWorkflowSettings(settings, { ...own, outputDirectory, typedNodeId });
  }

  async function deleteProject(userId: string, projectId: string): Promise<void> {
    // Looked up before the deletion, while the project can still be in the list; the answer is
    // needed further down.
    const project = findProject(userId, projectId);
    // The runner has to hear of the deletion first, while the project's record still exists.
    dependencies.canvasWorkflowRunner.prepareProjectDeletion(userId, projectId);
    await database.deleteCanvasProject(userId, projectId);
    cloudWork.queueCloudLibrarySync();
    // The files of somebody else's project are theirs.
    if (!project && !database.isCanvasProjectTombstoned(userId, projectId)) return;
    // Reached when the project was in the user's list a moment ago or has a tombstone of theirs. A
    // repeated request for a project deleted earlier thus still gets to its files.
    await canvasAssetCleanup.removeProjectFiles(userId, projectId);
  }

  return {
    'canvas:list-projects': ({ userId }) => database.listCanvasProjects(userId),
    'canvas:get-project': ({ userId }, projectId) => database.getCanvasProject(userId, projectId),
    'canvas:save-project': async ({ userId }, request, kept) => {
      // An empty id counts as missing, here and in the `||` below. The two must agree: with `??`
      // below, an empty id would count as new and yet be stored as it is.
      const isNew = !request.id;
      const id = request.id || randomUUID();
      // A page may still hold a project that was deleted elsewhere. Its next save must fail here,
      // before a thumbnail is written, and not bring the project back.
      if (!isNew && !findProject(userId, id)) {
        throw new Error('画布项目已删除或不存在，无法继续保存。请重新打开项目或新建画布。');
      }
      // The thumbnail is filed under the project id, which is why the id is settled first, and its
      // path goes into the record saved below.
      const thumbnailPath = await canvasAssetService.saveThumbnail(id, request.thumbnailDataUrl);
      // Creating under a given id is allowed just for an id made in this call.
      const options = { allowCreateWithId: isNew, kept };
      const workflowSettings = keepWorkflowActivity(userId, id, request.workflowSettings);
      // The order of the spread matters: the settled id and the merged settings must replace those
      // of the request.
      const content = { ...request, id, workflowSettings };
      const project = await database.saveCanvasProject(userId, content, thumbnailPath, options);
      // Projects of the other kind get neither a first version nor a cleanup here. The first
      // version is made before the cleanup is queued, so the cleanup can already find it.
      if (project.canvasKind === 'personal') {
        if (isNew) await database.createCanvasProjectVersion(userId, id, 'initial', project.thumbnailPath);
        canvasAssetCleanup.queueCanvasAssetCleanup(userId, id);
      }
      cloudWork.queueCloudLibrarySync();
      // When the page sent `kept`, the three lists go back empty. That means "not repeated", not
      // "no nodes", so the page must go on with its own copies.
      return kept ? { ...project, nodes: [], workflowNodes: [], workflowEdges: [] } : project;
    },
    'canvas:delete-project': ({ userId }, projectId) => deleteProject(userId, projectId),
    'canvas:duplicate-project': ({ userId }, projectId) => database.duplicateCanvasProject(userId, projectId),

    'canvas:save-repair-tiles': async ({ userId }, batch) => {
      requirePersonalCanvas(userId, batch.projectId);
      return canvasAssetService.saveRepairTiles(batch);
    },
    'canvas:save-managed-image': async ({ userId }, request) => {
      requirePersonalCanvas(userId, request.projectId);
      // The purpose stands in when no role is given: a request with purpose 'render' and no role
      // counts as finished and goes through fitForTravel, as does role 'merged'. Images in other
      // roles are saved as they came.
      const { role = request.purpose } = request;
      const isFinished = role === 'render' || role === 'merged';
      return canvasAssetService.saveManagedImage(isFinished ? await fitForTravel(request) : request);
    },

    'canvas:ai-quote': ({ userId }, request) => canvasAiEditService.quote(userId, request),
    'canvas:ai-confirm': ({ userId }, request) => canvasAiEditService.confirm(userId, request),
    'canvas:ai-cancel': ({ userId }, requestId) => canvasAiEditService.cancel(userId, requestId),
    'canvas:ai-list-tasks': ({ userId }, projectId) => canvasAiEditService.listTasks(userId, projectId),
    'canvas:ai-acknowledge-task': ({ userId }, requestId) => canvasAiEditService.acknowledgeTask(userId, requestId),

    'canvas:versions-create': async ({ userId }, { projectId, reason, thumbnailPath }) => {
      // The path comes from the page, so it has to pass both checks before a version may refer to
      // it. A version without a thumbnail skips them.
      if (thumbnailPath) {
        if (!canvasAssetService.isManagedAssetPath(projectId, thumbnailPath)) {
          throw new Error('Canvas version thumbnail must be a managed project asset.');
        }
        await canvasAssetService.assertManagedAssetPath(projectId, thumbnailPath);
      }
      const version = await database.createCanvasProjectVersion(userId, projectId, reason, thumbnailPath);
      // Queued once the version is stored, so that the cleanup can take the files it names into
      // account.
      canvasAssetCleanup.queueCanvasAssetCleanup(userId, projectId);
      return version;
    },
    'canvas:versions-list': ({ userId }, projectId) => database.listCanvasProjectVersions(userId, projectId),
    'canvas:versions-restore': async ({ userId }, { projectId, versionId }) => {
      const restored = await database.restoreCanvasProjectVersion(userId, projectId, versionId);
      // Awaited, unlike the queued cleanup after a save: the page gets its answer when the files
      // match the restored version.
      await canvasAssetCleanup.cleanUpNow(userId, projectId);
      cloudWork.queueCloudLibrarySync();
      return restored;
    },

    'canvas:commit-repair-result': async ({ userId }, request) => {
      // The result path is the page's claim, so it is checked against the repair project before
      // the commit records it.
      await canvasAssetService.assertManagedAssetPath(request.repairProjectId, request.resultPath);
      const committed = await database.commitCanvasRepairResult(userId, request);
      await canvasAssetCleanup.cleanUpNow(userId, request.repairProjectId);
      cloudWork.queueCloudLibrarySync();
      return committed;
    },
    'canvas:restore-generated-result': ({ userId }, request) =>
      withCloudSync(cloudWork, database.restoreCanvasGeneratedResult(userId, request)),
    'canvas:set-manual-revision-enabled': ({ userId }, request) =>
      database.setCanvasManualRevisionEnabled(userId, request),
    'canvas:select-run-step-output': ({ userId }, { earlier, ...request }) =>
      earlier
        ? database.restoreCanvasRunStepChoice(userId, { ...request, choice: earlier })
        : database.selectCanvasRunStepOutput(userId, request),
    'canvas:dismiss-run-step-output': ({ userId }, request) => database.dismissCanvasRunStepOutput(userId, request),

    'canvas:export-image': (_context, request) =>
      runningExports.withTrackedExport(() => canvasAssetService.exportImage(request)),
    'canvas:export-binary': async (context, request) => {
      // The export takes no user id, so the login is asked for explicitly. Since the handler is
      // async, the error reaches the page as a rejection.
      requireSignedIn(context);
      return runningExports.withTrackedExport(() => canvasAssetService.exportBinaryImage(request));
    },
    'canvas:add-render-to-gallery': async ({ userId }, { title, dataUrl, format }) => {
      // The file comes first because the gallery item names its path. A title of nothing but
      // spaces trims to an empty string and gets the fallback title.
      const imagePath = await canvasAssetService.saveRenderForGallery(title, dataUrl, format);
      return database.addGalleryItem(userId, { imagePath, mediaType: 'image', title: title.trim() || '自由画布作品' });
    },
  };
}
