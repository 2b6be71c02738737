/*
 * Turns a state and an action into the next state. Changes to layers and the crop run through
 * `applyDocumentEdit`, which records an undo step only if the content differs. Selecting, zooming
 * and comparing bypass the history and rely on `replaceFields` to keep the same object when
 * nothing changes. Replacing or syncing a document swaps it whole, without adding a step.
 */
import { clamp } from '../../../../shared/clamp.ts';
import { toStoredCrop } from '../geometry/cropGeometry.ts';
import { clampZoom } from '../geometry/editorView.ts';
import {
  addLayer,
  deleteLayer,
  isOriginalLayer,
  mergeVisibleLayers,
  putAside,
  reorderLayer,
  updateImageLayer,
  updateTextLayer,
} from '../document/layerEdits.ts';
import { snapshotDocument } from '../document/cloneDocument.ts';
import type { PersonalCanvasAction } from './PersonalCanvasAction.ts';
import type { PersonalCanvasDocument, PersonalCanvasLayer } from '../document/PersonalCanvasDocument.ts';
import {
  applyDocumentEdit,
  commitHistoryCommand,
  createEditorState,
  redoLastCommand,
  undoLastCommand,
  type DocumentEdit,
  type PersonalCanvasEditorState,
} from './PersonalCanvasEditorState.ts';
import { cloneSelection } from '../selections/PersonalCanvasSelection.ts';

/** The only writer of the editor's state. An action that changes nothing gives back the very same state. */
export function personalCanvasReducer(
  state: PersonalCanvasEditorState,
  action: PersonalCanvasAction,
): PersonalCanvasEditorState {
  const { selection } = state.document;
  // Cases that use this need no check of their own for an edit without effect: the contents are
  // compared afterwards and the old state is returned.
  const edit = (label: string, change: DocumentEdit, mergeKey?: string): PersonalCanvasEditorState =>
    applyDocumentEdit(state, label, change, mergeKey);
  // An unknown id matches no layer, so nothing changes and no step is made. `change` works on the
  // layers of a snapshot and may write to them.
  const editLayer = (
    label: string,
    layerId: string,
    change: (layer: PersonalCanvasLayer) => void,
    mergeKey?: string,
  ): PersonalCanvasEditorState =>
    edit(label, ({ layers }) => layers.filter((layer) => layer.id === layerId).forEach(change), mergeKey);

  switch (action.type) {
    case 'history/commit':
      // The command comes ready-made and is committed without a comparison of contents.
      return commitHistoryCommand(state, action.command);
    case 'history/undo':
      return undoLastCommand(state);
    case 'history/redo':
      return redoLastCommand(state);
    case 'history/clear':
      // The document and its dirty flag stay as they are; only the steps back and forth are
      // dropped.
      return { ...state, undoStack: [], redoStack: [], historyBytes: 0 };

    case 'document/replace':
      // The two fields must follow the spread, which brings a zoom of 1 and a clean flag. The
      // comparison with the original is switched off by the fresh state.
      return {
        ...createEditorState(action.document, action.history),
        zoom: state.zoom,
        dirty: action.markDirty ?? false,
      };
    case 'document/sync-saved':
      // Unlike a replacement, this keeps both stacks, so earlier steps can still be undone.
      return { ...state, document: snapshotDocument(action.document), dirty: false };
    case 'document/mark-saved':
      return replaceFields(state, { dirty: false });

    case 'selection/set':
      // Compared by identity: an equal selection in another object is still cloned and set.
      return action.selection === selection
        ? state
        : changeDocument(state, { selection: cloneSelection(action.selection) });
    case 'selection/set-feather':
      // With a feather of 200, asking for 250 is clamped to 200, so selection, document and state
      // all stay the same objects.
      return selection
        ? changeDocument(state, { selection: replaceFields(selection, { feather: clamp(action.feather, 0, 200) }) })
        : state;
    case 'selection/invert':
      // A new object rather than a flipped flag, because selections are never changed in place.
      return selection ? changeDocument(state, { selection: { ...selection, inverted: !selection.inverted } }) : state;

    case 'crop/set':
      return edit('裁剪画布', (document) => {
        document.cropRect = toStoredCrop(action.cropRect, document.width, document.height);
      });
    case 'crop/clear':
      return edit('清除裁剪', (document) => {
        document.cropRect = null;
      });

    case 'layer/select':
      // An id that no layer has is ignored, so the active layer cannot become one that is not
      // there.
      return state.document.layers.some((layer) => layer.id === action.layerId)
        ? changeDocument(state, { activeLayerId: action.layerId })
        : state;
    case 'layer/add':
      return edit(
        `新增${action.layer.name}`,
        (document) => {
          // Both happen in one edit, so a single undo takes the new layer out and brings the
          // replaced ones back.
          addLayer(document, action.layer, action.index);
          for (const id of action.replacedIds ?? []) putAside(document, id);
        },
        action.mergeKey,
      );
    case 'layer/delete':
      return edit('删除图层', (document) => {
        // The painted layers go first and the picture last, in the same step, so one undo restores
        // them together.
        for (const id of [...(action.strokeIds ?? []), action.layerId]) deleteLayer(document, id);
      });
    case 'layer/reorder':
      return edit('调整图层顺序', (document) => reorderLayer(document, action.layerId, action.toIndex));
    case 'layer/merge-visible':
      return edit('合并可见图层', (document) => mergeVisibleLayers(document, action.replacement, action.layerIds));
    case 'layer/toggle':
      return editLayer('显示/隐藏图层', action.layerId, (layer) => {
        layer.visible = !layer.visible;
      });
    case 'layer/set-name':
      return editLayer('重命名图层', action.layerId, (layer) => {
        // "  Sky " becomes "Sky". A name of blanks trims to nothing and the old one is kept, which
        // leaves no undo step.
        layer.name = action.name.trim().slice(0, 80) || layer.name;
      });
    case 'layer/toggle-lock':
      return editLayer('锁定/解锁图层', action.layerId, (layer) => {
        // The original layer's lock cannot be toggled; trying it returns the same state.
        if (!isOriginalLayer(layer)) layer.locked = !layer.locked;
      });
    case 'layer/set-blend-mode':
      return editLayer('更改混合模式', action.layerId, (layer) => {
        if (layer.kind !== 'adjustment') layer.blendMode = action.blendMode;
      });
    case 'layer/set-mask':
      // The mask and its switch change together: a new mask is on at once, and null takes the mask
      // away and turns the switch off.
      return editLayer(action.mask ? '创建图层蒙版' : '删除图层蒙版', action.layerId, (layer) => {
        if (layer.kind === 'adjustment') return;
        layer.mask = cloneSelection(action.mask);
        layer.maskEnabled = Boolean(action.mask);
      });
    case 'layer/toggle-mask':
      return editLayer('启用/停用图层蒙版', action.layerId, (layer) => {
        // Without a mask there is nothing to switch, so the flag is left alone.
        if (layer.kind !== 'adjustment' && layer.mask) layer.maskEnabled = !layer.maskEnabled;
      });
    case 'layer/set-opacity':
      return editLayer(
        '调整图层透明度',
        action.layerId,
        (layer) => {
          // 1.4 is stored as 1. At 0 the layer is left out by `listShownLayers`. With one merge
          // key, a run of values is a single undo step.
          layer.opacity = clamp(action.opacity, 0, 1);
        },
        action.mergeKey,
      );
    case 'layer/set-adjustments':
      return editLayer(
        '调整图片',
        action.layerId,
        (layer) => {
          // Only the given adjustments are overwritten, the rest keep their values. Other kinds of
          // layer are left as they are.
          if (layer.kind === 'adjustment') Object.assign(layer.adjustments, action.adjustments);
        },
        action.mergeKey,
      );
    case 'layer/update-text':
      return edit('编辑文字', (document) => updateTextLayer(document, action.layerId, action.updates), action.mergeKey);
    case 'layer/update-image':
      // The stroke ids go along in the same edit, so the picture and its painted layers share one
      // undo step.
      return edit(
        '变换图片',
        (document) => updateImageLayer(document, action.layerId, action.updates, action.strokeIds),
        action.mergeKey,
      );

    case 'view/set-zoom':
      // Clamped before the comparison, so zooming further at the limit gives back the same state.
      return replaceFields(state, { zoom: clampZoom(action.zoom) });
    case 'view/compare-original':
      return replaceFields(state, { compareOriginal: action.active });
    default:
      return state;
  }
}

/** The value with other fields, or the very same value when they are what it has. */
function replaceFields<Value extends object>(value: Value, fields: Partial<Value>): Value {
  const names = Object.keys(fields) as (keyof Value)[];
  // Compares each field with `===`, not by content. That is enough when calls are nested: an
  // unchanged inner object comes back as itself, and the outer one then sees no change either.
  return names.every((name) => fields[name] === value[name]) ? value : { ...value, ...fields };
}

/** Selecting is neither an undo step nor an unsaved change. */
const changeDocument = (
  state: PersonalCanvasEditorState,
  fields: Pick<PersonalCanvasDocument, 'selection'> | Pick<PersonalCanvasDocument, 'activeLayerId'>,
): PersonalCanvasEditorState => replaceFields(state, { document: replaceFields(state.document, fields) });
