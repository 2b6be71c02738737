import type { CanvasAiEditQuote, CanvasAiMaskMode } from '../../../../shared/records/canvas.ts';
import type { CanvasRect } from '../../engine/PersonalCanvasDocument.ts';
import type { PersonalCanvasSelection } from '../../engine/PersonalCanvasSelection.ts';
import type { AiEditAttachment, CanvasAiEditAnnotation } from '../editorProps.ts';

/** A price that the user has not answered yet, with all that is sent once they agree. */
export interface PendingAiEditQuote {
  quote: CanvasAiEditQuote;
  prompt: string;
  /** All three are PNG. */
  sourceBlob: Blob;
  referenceBlob?: Blob;
  maskBlob?: Blob;
  /** The part of the document that is sent. */
  crop: CanvasRect;
  /** All regions with notes, in document pixels. */
  selection: PersonalCanvasSelection | null;
  maskMode: CanvasAiMaskMode;
  /** Of the content that was priced; any later edit makes the quote void. */
  documentRevision: number;
  sourceKey: string;
  inputScope: AiEditAttachment['inputScope'];
  targetLayerId?: string;
  inputSourcePath: string;
  overallPrompt: string;
  annotations: CanvasAiEditAnnotation[];
}
