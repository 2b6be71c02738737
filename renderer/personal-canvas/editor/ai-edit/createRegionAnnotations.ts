/*
 * Lets the user frame regions of the picture and say what should change in them. Annotation mode
 * leads to a framed rect, which becomes `annotationDraft`; committing moves the draft into
 * `regionAnnotations`, the list that later edits work on. Drafts and listed notes share their ids
 * and `changeAnnotation`, so text and reference pictures are handled alike in both.
 * `prepareAiEditQuote` does nothing while a draft is open, so a draft has to be committed or
 * canceled first.
 */
import { errorMessage } from '../../../utils/errorMessage.ts';
import { createPersonalCanvasId } from '../../engine/document/createPersonalCanvasId.ts';
import type { CanvasRect } from '../../engine/document/PersonalCanvasDocument.ts';
import type { EditorCore } from '../createEditor.ts';
import type { PersonalCanvasOverlayImage } from '../editorProps.ts';
import { maxAnnotationLength, maxRegionAnnotations, type RegionAnnotation } from './RegionAnnotation.ts';

type AnnotationChange = Partial<Pick<RegionAnnotation, 'text' | 'referenceImage'>>;

/** The notes that say what an AI edit changes where. */
export function createRegionAnnotations(core: EditorCore) {
  const { store, dispatch, elements, tools, selectionTrail, showEditorToast } = core;
  const focusAnnotationText = (): void => elements.annotationText?.focus();

  function toggleAnnotationMode(): void {
    const { activeTool, regionAnnotations } = store.get();
    // A second press leaves the mode. This comes before the limit, so that a full list does not
    // keep the user in it.
    if (activeTool === 'annotation') {
      tools.selectEditorTool('move', false);
      showEditorToast('已退出框选注释。');
      return;
    }
    if (regionAnnotations.length >= maxRegionAnnotations) {
      showEditorToast('一次最多添加 8 条区域注释，请先删除或合并已有注释。', 'warning');
      return;
    }
    selectionTrail.changeSelection({ type: 'selection/set', selection: null });
    // A draft that was not committed is discarded with its text, since there is room for one draft
    // at a time.
    cancelAnnotationDraft();
    tools.selectEditorTool('annotation', false);
    showEditorToast('请在图片上拖出需要修改的区域。');
  }

  /** Asks what is to change in the region that was just framed. */
  function openAnnotationDraft({ x, y, width, height }: CanvasRect): void {
    // Whole pixels, with place and size rounded separately: x 10.6 and width 99.5 become 11 and
    // 100.
    const rect = { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
    // Going back to the move tool means that one press of the button frames one region; the next
    // one needs a new press.
    store.set({ annotationDraft: { id: createPersonalCanvasId('annotation'), text: '', rect }, activeTool: 'move' });
    queueMicrotask(focusAnnotationText); // the field is drawn first; a timer would let keys through
  }

  function commitAnnotationDraft(): void {
    const { annotationDraft: draft } = store.get();
    if (!draft) return;
    const text = draft.text.trim();
    // Text of spaces alone counts as empty. The draft stays open with its region and gets the
    // focus back.
    if (!text) {
      showEditorToast('请填写这个区域需要怎么修改。', 'warning');
      focusAnnotationText();
      return;
    }
    store.set(({ regionAnnotations }) => ({ regionAnnotations: [...regionAnnotations, { ...draft, text }] }));
    // Also the way to tidy up after success: the list already has its own copy, so just the draft
    // and the selection go.
    cancelAnnotationDraft();
    showEditorToast('区域注释已添加，可以继续框选其它位置。', 'success');
  }

  function cancelAnnotationDraft(): void {
    store.set({ annotationDraft: null });
    dispatch({ type: 'selection/set', selection: null });
  }

  function removeAnnotation(annotationId: string): void {
    store.set(({ regionAnnotations }) => ({
      regionAnnotations: regionAnnotations.filter(({ id }) => id !== annotationId),
    }));
  }

  /** Changes a note of the list, or the one that is being written. */
  function changeAnnotation(annotationId: string, { text, ...change }: AnnotationChange): void {
    // Without `text` the old text stays, and a longer one is cut to the limit. `referenceImage` is
    // taken over whenever the key is present, so passing it as undefined removes the picture.
    const patch = { ...change, ...(text !== undefined && { text: text.slice(0, maxAnnotationLength) }) };
    const update = (annotation: RegionAnnotation): RegionAnnotation =>
      annotation.id === annotationId ? { ...annotation, ...patch } : annotation;
    // The id decides which one changes; an unknown id, such as that of a note removed meanwhile,
    // leaves the contents as they were.
    store.set(({ regionAnnotations, annotationDraft }) => ({
      regionAnnotations: regionAnnotations.map(update),
      annotationDraft: annotationDraft && update(annotationDraft),
    }));
  }

  /** Marks the region on the picture. */
  function showAnnotation({ rect }: RegionAnnotation): void {
    const selection = { type: 'rectangle', ...rect, feather: 0 } as const;
    selectionTrail.changeSelection({ type: 'selection/set', selection });
  }

  // Shared by picking and importing. No image, as after a closed dialog, leaves the note alone.
  // `findImage` is called inside the try, so an error on the way becomes a toast.
  async function attachReference(
    annotationId: string,
    findImage: () => Promise<PersonalCanvasOverlayImage | null>,
  ): Promise<void> {
    try {
      const referenceImage = await findImage();
      if (referenceImage) changeAnnotation(annotationId, { referenceImage });
    } catch (error) {
      showEditorToast(errorMessage(error, '参考图导入失败。'), 'error');
    }
  }

  const pickAnnotationReference = (annotationId: string): Promise<void> =>
    attachReference(annotationId, () => store.get().props.onSelectAiReferenceImage());

  const importAnnotationReference = (annotationId: string, file: File): Promise<void> =>
    attachReference(annotationId, () => store.get().props.onImportOverlayImage(file));

  return {
    toggleAnnotationMode,
    openAnnotationDraft,
    commitAnnotationDraft,
    cancelAnnotationDraft,
    removeAnnotation,
    changeAnnotation,
    showAnnotation,
    pickAnnotationReference,
    importAnnotationReference,
  };
}
