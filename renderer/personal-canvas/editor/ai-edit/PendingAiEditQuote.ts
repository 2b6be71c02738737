import type { CanvasSize } from '../../engine/document/PersonalCanvasDocument.ts';
import type { AiEditRunRequest } from '../editorProps.ts';

/**
 * A price that the user has not answered yet, with all that is sent once they agree. It holds for the document revision
 * in its attachment only.
 */
export interface PendingAiEditQuote extends AiEditRunRequest {
  /** Tells the picture that was open. */
  sourceKey: string;
  /** Of the picture as it is sent; smaller than what it shows when that has no room. */
  sentSize: CanvasSize;
}
