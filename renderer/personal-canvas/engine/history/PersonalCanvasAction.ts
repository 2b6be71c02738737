/*
 * Describes, as plain data, what can be asked of the editor, one union told apart by `type`. The
 * reducer takes one of these with the current state and gives back the next. Actions on a single
 * existing layer are listed apart in `LayerAction` and get their `layerId` where they join the
 * union.
 */
import type { HistoryCommand, HistoryStacks } from './HistoryCommand.ts';
import type {
  CanvasRect,
  ImageAdjustments,
  ImageLayer,
  PersonalCanvasBlendMode,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
  TextLayer,
} from '../document/PersonalCanvasDocument.ts';
import type { PersonalCanvasSelection } from '../selections/PersonalCanvasSelection.ts';

/**
 * Every change of the editor's state. Edits with the same merge key, one after another, are one undo step. The stroke ids
 * name painted layers that go with a picture.
 */
export type PersonalCanvasAction =
  | { type: 'history/commit'; command: HistoryCommand }
  | { type: 'history/undo' | 'history/redo' | 'history/clear' }
  | {
      /**
       * Starts from a given document. Without `markDirty` it counts as saved, and without
       * `history` the state is built from an empty history object.
       */
      type: 'document/replace';
      document: PersonalCanvasDocument;
      history?: Partial<HistoryStacks>;
      markDirty?: boolean;
    }
  | { type: 'document/sync-saved'; document: PersonalCanvasDocument }
  | { type: 'document/mark-saved' }
  | { type: 'selection/set'; selection: PersonalCanvasSelection | null }
  | { type: 'selection/set-feather'; feather: number }
  | { type: 'selection/invert' }
  | { type: 'crop/set'; cropRect: CanvasRect | null }
  | { type: 'crop/clear' }
  | {
      /**
       * The new layer goes in first, then the layers in `replacedIds` are put aside, all within
       * one undo step.
       */
      type: 'layer/add';
      layer: PersonalCanvasLayer;
      index?: number;
      replacedIds?: readonly string[];
      mergeKey?: string;
    }
  | { type: 'layer/merge-visible'; layerIds?: string[]; replacement: PersonalCanvasLayer }
  | ({ layerId: string } & LayerAction)
  | { type: 'view/set-zoom'; zoom: number }
  | { type: 'view/compare-original'; active: boolean };

/**
 * The intersection above spreads `layerId` over each member, so checking `type` still narrows to
 * the right payload.
 */
type LayerAction =
  | { type: 'layer/delete'; strokeIds?: readonly string[] }
  | { type: 'layer/select' | 'layer/toggle' | 'layer/toggle-lock' | 'layer/toggle-mask' }
  | { type: 'layer/set-name'; name: string }
  | { type: 'layer/set-blend-mode'; blendMode: PersonalCanvasBlendMode }
  | { type: 'layer/set-mask'; mask: PersonalCanvasSelection | null }
  | { type: 'layer/set-opacity'; opacity: number; mergeKey?: string }
  | { type: 'layer/reorder'; toIndex: number }
  | { type: 'layer/set-adjustments'; adjustments: Partial<ImageAdjustments>; mergeKey?: string }
  | { type: 'layer/update-text'; updates: Partial<TextLayer>; mergeKey?: string }
  | { type: 'layer/update-image'; updates: Partial<ImageLayer>; mergeKey?: string; strokeIds?: readonly string[] };
