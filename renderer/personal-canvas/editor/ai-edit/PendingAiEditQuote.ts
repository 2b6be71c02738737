import type { CanvasSize } from '../../engine/document/PersonalCanvasDocument.ts';
import type { HistoryCommand } from '../../engine/history/HistoryCommand.ts';
import type { AiEditRunRequest } from '../editorProps.ts';

/** A price that the user has not answered yet, with all that is sent once they agree. */
export interface PendingAiEditQuote extends AiEditRunRequest {
  /** As they were when it was asked for: it holds only until the next edit, undo or redo. */
  undoStack: readonly HistoryCommand[];
  /** Tells the picture that was open. */
  sourceKey: string;
  /** Of the picture as it is sent; smaller than what it shows when that has no room. */
  sentSize: CanvasSize;
  /** The quoted names of the layers that it lacks, because their files can't be read. */
  missingLayers: string;
}
