import type { Store } from '../../utils/createStore.ts';
import type { PersonalCanvasAction } from '../engine/history/PersonalCanvasAction.ts';
import type { EditorState, EditorToastTone } from './EditorState.ts';

/** What every controller of the editor works on. After a wait, read the state again: the user goes on meanwhile. */
export interface EditorContext {
  store: Store<EditorState>;
  /** The only way to change the document and its undo history. */
  dispatch: (action: PersonalCanvasAction) => void;
  elements: EditorElements;
  /** One at a time; a newer one takes its place. */
  showEditorToast: (text: string, tone?: EditorToastTone) => void;
  /** The same for work that goes on when the user leaves the editor: then the page says it. */
  tellOutcome: (text: string, tone: 'success' | 'error') => void;
}

/** What controllers draw into or measure; each is null while it isn't on the screen. */
export interface EditorElements {
  canvasArea: HTMLElement | null;
  /** The picture as edited, at proxy size. */
  artboard: HTMLCanvasElement | null;
  /** The untouched picture beside it. */
  splitCompare: HTMLCanvasElement | null;
  /** Lies above the artboard, takes the pointer and shows strokes while they are drawn. Of proxy size as well. */
  interaction: HTMLCanvasElement | null;
  /** A ring that follows the pointer. */
  brushCursor: HTMLElement | null;
  /** Where the note of a new region is written. */
  annotationText: HTMLTextAreaElement | null;
  /** Where the words of a text layer are written. */
  layerText: HTMLTextAreaElement | null;
}
