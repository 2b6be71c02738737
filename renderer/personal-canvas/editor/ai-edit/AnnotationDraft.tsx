/*
 * Edits the one region note being written, which is held in the editor state as annotationDraft.
 * Each keystroke goes through changeAnnotation under the draft's id, and the field shows the text
 * that the state holds. The submit key and the add button commit the draft; Escape and the cancel
 * button drop it.
 */
import { Button } from '../../../ui/Button.tsx';
import { TextArea } from '../../../ui/TextArea.tsx';
import optionStyles from '../screen/options.module.css';
import { useEditor, useEditorState, useElementRef } from '../useEditor.ts';
import styles from './annotations.module.css';
import { isSubmitKey } from './isSubmitKey.ts';
import { ReferencePicture } from './ReferencePicture.tsx';

/** Asks what is to change in a region that was just framed. */
export function AnnotationDraft() {
  const { annotations } = useEditor();
  const draft = useEditorState((state) => state.annotationDraft);
  const attachText = useElementRef('annotationText');
  // Has to stay below the hooks, since React needs the same ones called on every render, with or
  // without a draft.
  if (!draft) return null;
  const { id, text, rect, referenceImage } = draft;
  return (
    <section aria-label="填写区域注释" className={styles.card}>
      <h3 className={optionStyles.head}>
        填写区域注释{' '}
        <span>
          {rect.width} × {rect.height}px
        </span>
      </h3>
      <TextArea
        ref={attachText}
        aria-label="区域注释内容"
        rows={3}
        value={text}
        placeholder="例如：删除这里的杯子，并自然补全桌面"
        onChange={({ currentTarget }) => annotations.changeAnnotation(id, { text: currentTarget.value })}
        onKeyDown={(event) => {
          // These keys work only while the text field has the focus, as the handler sits on it.
          if (isSubmitKey(event)) annotations.commitAnnotationDraft();
          if (event.key === 'Escape') annotations.cancelAnnotationDraft();
        }}
      />
      <ReferencePicture
        annotationId={id}
        image={referenceImage}
        addLabel="添加参考图"
        removeLabel="移除待添加注释的参考图"
      />
      <div className={styles.buttons}>
        <Button onClick={annotations.cancelAnnotationDraft}>取消</Button>
        <Button variant="primary" onClick={annotations.commitAnnotationDraft}>
          添加注释
        </Button>
      </div>
    </section>
  );
}
