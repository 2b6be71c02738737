/*
 * Picks one of four screens for retouching: the project list, the viewer for legacy projects, a
 * waiting or error screen, or the editor. The entry mode comes from the props, everything else
 * from a session store that is created once and shared with the controllers. The newest props are
 * written into that store after each change, so that controllers can read them there. The editor
 * gets its callbacks from here, and those that save or export also receive the session state of
 * the render they belong to.
 */
import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import type { CanvasRepairSource } from '../../shared/records/canvas.ts';
import { toFileUrl } from '../utils/toFileUrl.ts';
import type { PersonalCanvasEditorSource } from './editor/editorProps.ts';
import { PersonalCanvasEditor } from './editor/PersonalCanvasEditor.tsx';
import { exportLegacyProject } from './legacy/exportLegacyProject.ts';
import { LegacyPersonalCanvasViewer } from './legacy/LegacyPersonalCanvasViewer.tsx';
import { loadLayerRasterAtProxy } from './project/loadLayerRasterAtProxy.ts';
import { toDocumentSource } from './project/repairSources.ts';
import { createNewRepairs, editorTitle } from './repair/createNewRepairs.ts';
import { createRepairActions } from './repair/createRepairActions.ts';
import { createRepairProjectList } from './repair/createRepairProjectList.ts';
import { createRepairSession } from './repair/createRepairSession.ts';
import {
  importDroppedImage,
  selectAiReferenceImageThroughBridge,
  selectOverlayImageThroughBridge,
} from './repair/pickPictures.ts';
import { PreparingScreen } from './repair/PreparingScreen.tsx';
import { RepairProjectHub } from './repair/RepairProjectHub.tsx';
import { type RepairViewProps, resolvePersonalCanvasEntryMode } from './repair/RepairViewProps.ts';

/**
 * The actions work on the whole session and the new repairs on its store alone, so both must be
 * built from the same session. The project list depends on neither.
 */
const createRepairView = (props: RepairViewProps) => {
  const session = createRepairSession(props);
  const { store } = session;
  return {
    ...session,
    actions: createRepairActions(session),
    newRepairs: createNewRepairs(store),
    list: createRepairProjectList(),
  };
};

/** The retouch view: the list of projects, or the open one in the editor. Only here the main process is asked. */
export function PersonalCanvasRepairContainer(props: RepairViewProps) {
  // The initialiser runs for the first render only. Creating the view in the render body would
  // give every render a fresh store and lose the open project.
  const [view] = useState(() => createRepairView(props));
  const { store, actions, newRepairs, list, handleDirtyChange, backToRepairHub } = view;
  // Layout effects run before the passive effect below, so the store holds the current props when
  // the session starts.
  useLayoutEffect(() => store.set({ props }), [store, props]);
  // What start returns serves as the cleanup when the view leaves the screen.
  useEffect(() => view.start(), [view]);
  const state = useSyncExternalStore(store.subscribe, store.get);
  const { opening, status, message, project, legacyProject, source, document } = state;
  const mode = resolvePersonalCanvasEntryMode(props.source, props.activeProjectId);

  // Asked before any session state, so a project that is still in the store can't cover the list.
  if (mode === 'hub') {
    return (
      <RepairProjectHub
        list={list}
        onOpen={props.onActiveProjectIdChange}
        onCreateBlank={newRepairs.createAndOpenBlankProject}
        onCreateFromImage={newRepairs.createProjectFromImage}
      />
    );
  }
  // Must come before the next check: a legacy project without source or document would otherwise
  // end on the preparing screen.
  if (legacyProject) {
    return (
      <LegacyPersonalCanvasViewer
        project={legacyProject}
        onBack={backToRepairHub}
        onFlatten={newRepairs.flattenLegacyProject}
        onExport={(picture) => exportLegacyProject(legacyProject, picture)}
      />
    );
  }
  // An error wins even when source and document are there. Past this point both are known to
  // exist.
  if (status === 'error' || !source || !document) {
    return <PreparingScreen hasFailed={status === 'error'} message={message} onBack={backToRepairHub} />;
  }
  const { width, height } = document;
  // The editor reads its initial document only when it is created, so a new value of opening, used
  // as key, replaces it with a fresh one. The update time in the preview address keeps the browser
  // from showing an older cached thumbnail. A document may be shown before the status is ready;
  // the editor is then told that it is provisional.
  return (
    <PersonalCanvasEditor
      key={opening}
      projectId={project?.id ?? null}
      source={toEditorSource(source)}
      previewUrl={project?.thumbnailPath && `${toFileUrl(project.thumbnailPath)}?${project.updatedAt}`}
      initialDocument={document}
      initialHistory={state.history}
      isProvisional={status !== 'ready'}
      edition={state.edition}
      autoSaveSettings={props.autoSaveSettings}
      rememberPanelWidths={props.rememberPanelWidths}
      rememberView={props.rememberView}
      onExit={backToRepairHub}
      onProjectIdChange={props.onActiveProjectIdChange}
      onDirtyChange={handleDirtyChange}
      onSave={(request) => actions.saveRepairProject(request, state)}
      onExport={(request) => actions.exportThroughBridge(request, state)}
      onSaveAsNewImage={(request) => actions.saveAsNewGalleryImage(request, state)}
      {...(source.kind === 'infiniteCanvas' && {
        // For other kinds of source the spread adds nothing, so the editor gets no such prop at
        // all.
        onReplaceSource: (request) => actions.replaceSourceNode(request, state),
      })}
      onLateOutcome={props.onLateOutcome}
      onLoadLayerRaster={(layer, ...proxySize) => loadLayerRasterAtProxy(layer, ...proxySize, width, height)}
      onSelectOverlayImage={selectOverlayImageThroughBridge}
      onImportOverlayImage={importDroppedImage}
      onSelectAiReferenceImage={selectAiReferenceImageThroughBridge}
      onQuoteAiEdit={window.lensmora.quoteCanvasAiEdit}
      onRunAiEdit={actions.confirmAiEditThroughBridge}
      onCancelAiEdit={window.lensmora.cancelCanvasAiEdit}
      onListAiEditTasks={window.lensmora.listCanvasAiEditTasks}
      onAcknowledgeAiEditTask={window.lensmora.acknowledgeCanvasAiEditTask}
      onSubscribeAiEditTasks={window.lensmora.onCanvasAiEditTaskUpdated}
      onOpenAiOutpaint={newRepairs.openAiOutpaintResult}
    />
  );
}

export function toEditorSource(source: CanvasRepairSource): PersonalCanvasEditorSource {
  const { imagePath, naturalWidth, naturalHeight, projectId, title, providerId, modelId, jobId, presetId } = source;
  return {
    imagePath,
    imageUrl: toFileUrl(imagePath),
    title: editorTitle(source),
    width: naturalWidth,
    height: naturalHeight,
    format: imageFormatFromPath(imagePath),
    source: { ...toDocumentSource(source), projectId, title, providerId, modelId, jobId, presetId },
  };
}

/** "JPEG", "PNG" …, by the file's name. */
export function imageFormatFromPath(path: string): string {
  // Only letters and digits after the last dot count: "a.b.webp" gives WEBP, and a name without an
  // ending gives PNG. "photo.jpg" gives JPG, which the next line turns into JPEG.
  const format = /\.([a-z\d]+)$/i.exec(path)?.[1]?.toUpperCase() ?? 'PNG';
  return format === 'JPG' ? 'JPEG' : format;
}
