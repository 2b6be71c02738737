/*
 * Brings a project from the library into a working editor, using the session, loader and save
 * action of the app itself. `storeProject` comes first, because it installs the bridge through
 * which the session reads; its id then goes to `openStoredProject`. What was started or stubbed on
 * the way lasts until `closeStoredProjects` is called.
 */
import { vi } from 'vitest';
import { createEditor } from '../../../renderer/personal-canvas/editor/createEditor.ts';
import { toEditorSource } from '../../../renderer/personal-canvas/PersonalCanvasRepairContainer.tsx';
import { loadLayerRasterAtProxy } from '../../../renderer/personal-canvas/project/loadLayerRasterAtProxy.ts';
import { createRepairActions } from '../../../renderer/personal-canvas/repair/createRepairActions.ts';
import { createRepairSession } from '../../../renderer/personal-canvas/repair/createRepairSession.ts';
import type { CanvasSize } from '../../../renderer/personal-canvas/engine/document/PersonalCanvasDocument.ts';
import { createEditorProps } from '../../doubles/openTestEditor.ts';
import { drawPng, openRepairLibrary } from './openRepairLibrary.ts';

const stops: (() => void)[] = [];

/** To be called after each test. */
export function closeStoredProjects(): void {
  // `splice` empties the list as it hands it over, so nothing is stopped a second time after the
  // next test.
  for (const stop of stops.splice(0)) stop();
  vi.unstubAllGlobals();
}

/** A picture with an empty layer to paint on, and a logo over both. */
export async function storeProject(size: CanvasSize, picture?: Uint8Array) {
  const library = openRepairLibrary();
  library.files.set('/cup.png', picture ?? (await drawPng(size.width, size.height)));
  library.files.set('/logo.png', await drawPng(20, 20));
  vi.stubGlobal('lensmora', library.bridge.api);
  const common = { naturalWidth: size.width, naturalHeight: size.height, visible: true, opacity: 1 };
  const nodes = [
    { ...common, type: 'rasterLayer', role: 'original', id: 'o', name: '', sourcePath: '/cup.png', visible: false },
    { ...common, type: 'rasterLayer', role: 'repair', id: 'r', name: '修复图层' },
    { ...common, type: 'image', id: 'l', name: '标志', sourcePath: '/logo.png', x: 0, y: 0, width: 9, height: 9 },
  ];
  const project = { canvasKind: 'personal', title: '', ...size, nodes };
  // Goes through the library's own save to get an id and a revision. That also raises a side below
  // 320 to 320, while the natural sizes in the nodes stay as given.
  const { id } = await library.bridge.api.saveCanvasProject(project as never);
  return { id, ...library };
}

/** The project with its editor, as after a click on its card. */
export async function openStoredProject(activeProjectId: string) {
  const ignore = (): void => undefined;
  const session = createRepairSession({
    ...createEditorProps(),
    source: null,
    activeProjectId,
    onActiveProjectIdChange: ignore,
    onSourceChange: ignore,
    onGalleryItemAdded: ignore,
  });
  // Noted before the wait, so a session that never gets ready is stopped all the same.
  stops.push(session.start());
  await vi.waitUntil(() => session.store.get().status === 'ready');
  // Source and document are taken as present below, which is why the wait for `ready` has to come
  // first.
  const { document, history, source } = session.store.get();
  const editor = createEditor({
    ...createEditorProps(),
    source: toEditorSource(source!),
    initialDocument: document!,
    initialHistory: history,
    onSave: createRepairActions(session).saveRepairProject,
    // The editor asks with a layer and the reduced size; the full size is added from the document
    // as it was loaded.
    onLoadLayerRaster: (layer, ...proxySize) =>
      loadLayerRasterAtProxy(layer, ...proxySize, document!.width, document!.height),
  });
  stops.push(editor.start());
  await vi.waitUntil(() => editor.store.get().loadState === 'ready');
  return editor;
}
