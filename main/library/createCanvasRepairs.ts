/*
 * Applies a retouched picture to what it came from. A picture from outside a workflow becomes a
 * gallery item, next to a version of the retouch project. For a workflow picture, the source is
 * resolved to a target with its project, node and perhaps run step, which then gains a new node or
 * a manual override. The change and the raised revision belong to one transaction, which fails if
 * the workflow has moved on since the target was read. Restoring and switching an override take
 * the same path, and workflow answers are built from the project as read back afterwards.
 */
import { randomUUID } from 'node:crypto';
import { clamp } from '../../shared/clamp.ts';
import type {
  CanvasManualOverride,
  CanvasManualRevisionResult,
  CanvasProject,
  CanvasRepairCommitRequest,
  CanvasRepairCommitResult,
  CanvasRepairRestoreResult,
  CanvasRepairSource,
} from '../../shared/records/canvas.ts';
import type { GalleryItem } from '../../shared/records/library.ts';
import type { WorkflowNode } from '../../shared/records/workflow.ts';
import { dateStepChange } from './canvasWorkflowRows.ts';
import { withoutAbsentFields } from './columnValues.ts';
import { createCanvasProjects } from './createCanvasProjects.ts';
import { createCanvasVersions } from './createCanvasVersions.ts';
import { createCanvasWorkflowRecords } from './createCanvasWorkflowRecords.ts';
import { createGalleryRecords } from './createGalleryRecords.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { type CanvasRepairTarget, resolveCanvasRepairTarget } from './resolveCanvasRepairTarget.ts';

/**
 * Horizontal space between a node and its repair: a node at x 100 with width 300 puts the new one
 * at 448.
 */
const gapToSource = 48;

/** Brings retouched pictures back: as new results, or in place of the workflow outputs that they came from. */
export function createCanvasRepairs(store: LibraryStore) {
  const { getCanvasProject } = createCanvasProjects(store);
  const versions = createCanvasVersions(store);
  const { listCanvasRunSteps } = createCanvasWorkflowRecords(store);
  const { insertGalleryItem } = createGalleryRecords(store);

  /** Answers the item that is there when the picture is pinned already. The caller writes the file. */
  function insertRepairGalleryItem(userId: string, request: CanvasRepairCommitRequest): GalleryItem {
    // A blank title counts as none: a source called "Cat" then gives "Cat · 修复", and one without a
    // title "图片 · 修复".
    const { providerId, modelId, jobId, presetId, title: sourceTitle } = request.source;
    const title = request.title?.trim() || `${sourceTitle || '图片'} · 修复`;
    const imagePath = request.resultPath;
    return insertGalleryItem(userId, { imagePath, title, providerId, modelId, jobId, presetId });
  }

  // Only the mode newNode is recorded as newResult, everything else as replace. Pruning follows in
  // either case, because ensureCanvasActionVersion may insert a version but doesn't prune.
  function storeRepairVersion(userId: string, project: CanvasProject, { mode }: CanvasRepairCommitRequest): void {
    versions.ensureCanvasActionVersion(userId, project, mode === 'newNode' ? 'newResult' : 'replace');
    versions.pruneCanvasProjectVersions(userId, project.id);
  }

  /** Raises the workflow's revision, so that editors which still show the old state are refused. */
  function updateWorkflow({ project }: CanvasRepairTarget, nodes: WorkflowNode[], failure: string): void {
    // Check and write are one statement, so nothing can come between them. A target read at
    // revision 7 changes the row only while it is still at 7, and leaves it at 8.
    const changed = store.run(
      `UPDATE canvas_projects
       SET workflow_nodes_json = ?, workflow_edges_json = ?, graph_revision = ?, updated_at = ?
       WHERE id = ? AND user_id = ? AND graph_revision = ?`,
      [
        JSON.stringify(nodes),
        JSON.stringify(project.workflowEdges),
        project.graphRevision + 1,
        new Date().toISOString(),
        project.id,
        project.userId,
        project.graphRevision,
      ],
    );
    // Callers have already stored versions or overrides in the same transaction by now. The error
    // has to leave that transaction, so that those don't remain without the raised revision.
    if (changed !== 1) throw new Error(failure);
  }

  /** Stores an output's manual revisions where they belong. Answers the workflow's nodes as they are then. */
  function storeOverrides(
    { project, node, step }: CanvasRepairTarget,
    overrides: CanvasManualOverride[],
  ): WorkflowNode[] {
    // Without a step the node itself holds the revisions. It is found by identity, so the target's
    // node must be the very object from the project's workflowNodes.
    if (!step) {
      return project.workflowNodes.map((other) => (other === node ? { ...node, manualOverrides: overrides } : other));
    }
    // With a step the revisions live in its own row, and an empty list is stored as NULL. The
    // nodes stay as they were, but still go through updateWorkflow, which raises the revision.
    store.run('UPDATE canvas_run_steps SET manual_overrides_json = ?, updated_at = ? WHERE id = ?', [
      overrides.length > 0 ? JSON.stringify(overrides) : null,
      dateStepChange(store, step.runId),
      step.id,
    ]);
    return project.workflowNodes;
  }

  async function readBack({ project, node }: CanvasRepairTarget, failure: string): Promise<CanvasRepairRestoreResult> {
    await store.persist();
    // Read from the store instead of computed, so that the answer has the revision and date which
    // the next save is compared with.
    const sourceProject = getCanvasProject(project.userId, project.id);
    if (!sourceProject) throw new Error(failure);
    return { sourceProject, nodeId: node.id, graphRevision: sourceProject.graphRevision };
  }

  return {
    insertRepairGalleryItem,

    resolveCanvasRepairTarget: (userId: string, source: CanvasRepairSource): CanvasRepairTarget =>
      resolveCanvasRepairTarget(store, userId, source),

    async commitCanvasRepairResult(
      userId: string,
      request: CanvasRepairCommitRequest,
    ): Promise<CanvasRepairCommitResult> {
      const { repairProjectId, resultPath, mode, source } = request;
      const repairProject = getCanvasProject(userId, repairProjectId);
      // A missing project fails this test as well, since its kind is undefined.
      if (repairProject?.canvasKind !== 'personal') throw new Error('Personal canvas project not found.');
      if (!resultPath?.trim()) throw new Error('Repair result path is required.');
      // There is no workflow node to change here, so replacing is refused. The answer has an empty
      // nodeId and the retouch project with its revision unchanged.
      if (source.kind !== 'infiniteCanvas') {
        if (mode !== 'newNode') throw new Error('Only workflow results can be replaced.');
        const galleryItem = store.transaction(() => {
          storeRepairVersion(userId, repairProject, request);
          return insertRepairGalleryItem(userId, request);
        });
        await store.persist();
        const { graphRevision } = repairProject;
        return { sourceProject: repairProject, nodeId: '', imagePath: resultPath, graphRevision, galleryItem };
      }

      // Resolved before the transaction; the revision that it holds is the one updateWorkflow
      // expects to find.
      const target = resolveCanvasRepairTarget(store, userId, source);
      // Made outside the transaction because its id is needed again for the answer.
      const newNode = mode === 'newNode' ? createRepairNode(target.node, request) : undefined;
      const galleryItem = store.transaction(() => {
        storeRepairVersion(userId, repairProject, request);
        // A replacement is stored while this value is being worked out, before updateWorkflow
        // checks the revision.
        const nodes = newNode
          ? [...target.project.workflowNodes, newNode]
          : storeOverrides(target, replaceOutputOverride(listOverrides(target), createOverride(target, request)));
        updateWorkflow(target, nodes, 'Canvas source changed while committing the repair.');
        // Only a new result is pinned to the gallery. A replacement gives undefined here, and so
        // has no gallery item in its answer.
        return newNode && insertRepairGalleryItem(userId, request);
      });
      const result = await readBack(target, 'Repair result commit failed.');
      // Comes after the spread result below, so the id of a new node takes the place of the source
      // node's.
      const nodeId = newNode?.id ?? target.node.id;
      return withoutAbsentFields({ ...result, nodeId, imagePath: resultPath, galleryItem });
    },

    /** Shows what was generated again; the retouched picture stays on the disk. */
    async restoreCanvasGeneratedResult(
      userId: string,
      { source }: { source: CanvasRepairSource },
    ): Promise<CanvasRepairRestoreResult> {
      if (source.kind !== 'infiniteCanvas') throw new Error('Only workflow results can be restored.');
      const target = resolveCanvasRepairTarget(store, userId, source);
      // Stops before the transaction, so that a result without an override doesn't raise the
      // revision for nothing.
      requireOverride(target);
      store.transaction(() => {
        // Drops the entry of this output alone; the overrides of the node's or step's other
        // outputs stay.
        const nodes = storeOverrides(target, removeOutputOverride(listOverrides(target), target.outputIndex));
        updateWorkflow(target, nodes, 'Canvas source changed while restoring the generated result.');
      });
      return readBack(target, 'Generated result restore failed.');
    },

    async setCanvasManualRevisionEnabled(
      userId: string,
      { source, enabled }: { source: CanvasRepairSource; enabled: boolean },
    ): Promise<CanvasManualRevisionResult> {
      if (source.kind !== 'infiniteCanvas') throw new Error('Only workflow results can use manual revisions.');
      const target = resolveCanvasRepairTarget(store, userId, source);
      const override = requireOverride(target);
      // The number that updateWorkflow is about to store, so the override carries the revision in
      // which it was switched.
      const graphRevision = target.project.graphRevision + 1;
      store.transaction(() => {
        const switched = { ...override, enabled, graphRevision };
        // Compared by identity: the target's override has to be one of the objects in its own
        // list, not a copy.
        const overrides = listOverrides(target).map((entry) => (entry === override ? switched : entry));
        updateWorkflow(
          target,
          storeOverrides(target, overrides),
          'Canvas source changed while switching the manual revision.',
        );
      });
      const result = await readBack(target, 'Manual revision switch failed.');
      // Read again, because target.step still shows the state before the switch. It stays
      // undefined when the node itself holds the override.
      const step = target.step && listCanvasRunSteps(target.step.runId).find(({ id }) => id === target.step?.id);
      return withoutAbsentFields({ ...result, step });
    },
  };
}

/**
 * A step takes precedence even if it has no overrides: the list is empty then, and the node's are
 * not used in their place.
 */
const listOverrides = ({ node, step }: CanvasRepairTarget): CanvasManualOverride[] =>
  (step ?? node).manualOverrides ?? [];

function requireOverride({ override }: CanvasRepairTarget): CanvasManualOverride {
  if (!override) throw new Error('This result has no manual repair override.');
  return override;
}

function createOverride(
  { project, outputIndex, originalPath }: CanvasRepairTarget,
  { resultPath, repairProjectId, source }: CanvasRepairCommitRequest,
): CanvasManualOverride {
  // The revision is one above the project's as read, the same that updateWorkflow writes in this
  // transaction. originalPath is kept beside the new picture.
  return {
    outputIndex,
    imagePath: resultPath,
    originalPath,
    repairProjectId,
    source,
    graphRevision: project.graphRevision + 1,
    appliedAt: new Date().toISOString(),
    enabled: true,
  };
}

/** Stands beside the node that the picture came from. */
function createRepairNode(from: WorkflowNode, { title, resultPath, source }: CanvasRepairCommitRequest): WorkflowNode {
  // The place depends on the full width of the source node, while the new node's own size is
  // limited: a width of 500 becomes 420, one of 200 becomes 260.
  return {
    id: randomUUID(),
    kind: 'repairResult',
    title: title?.trim() || `${from.title} · 修复`,
    x: from.x + from.width + gapToSource,
    y: from.y,
    width: clamp(from.width, 260, 420),
    height: clamp(from.height, 190, 320),
    status: 'done',
    resultPath,
    resultPaths: [resultPath],
    resultMediaType: 'image',
    providerId: source.providerId,
    modelId: source.modelId,
    jobId: source.jobId,
    presetId: source.presetId,
    sourceDimensions: { width: source.naturalWidth, height: source.naturalHeight },
    repairSource: source,
  };
}

/** One revision for each output, in the outputs' order. */
export function replaceOutputOverride(
  overrides: CanvasManualOverride[] | undefined,
  override: CanvasManualOverride,
): CanvasManualOverride[] {
  // Removing comes first, so a second repair of an output takes the place of the first. Entries
  // for outputs 0 and 2 with a new one for 1 give 0, 1, 2. The given list is left unchanged.
  return [...removeOutputOverride(overrides, override.outputIndex), override].toSorted(
    (a, b) => a.outputIndex - b.outputIndex,
  );
}

/**
 * Answers a new list. A missing one counts as empty, and an index without an entry removes
 * nothing.
 */
export function removeOutputOverride(
  overrides: CanvasManualOverride[] | undefined,
  outputIndex: number,
): CanvasManualOverride[] {
  return (overrides ?? []).filter((entry) => entry.outputIndex !== outputIndex);
}
