/*
 * Lists the region notes and lets their text and reference picture be changed in place. The cards
 * keep no copies: each change goes to the annotation actions with the note's id, and the cards
 * show what regionAnnotations holds. The heading counts the notes against the limit but doesn't
 * enforce it.
 */
import { Scan, X } from 'lucide-react';
import { IconButton } from '../../../ui/IconButton.tsx';
import { canWriteInstructions } from '../isEditorIdle.ts';
import optionStyles from '../screen/options.module.css';
import { useEditor, useEditorState } from '../useEditor.ts';
import styles from './annotations.module.css';
import { maxAnnotationLength, maxRegionAnnotations, type RegionAnnotation } from './RegionAnnotation.ts';
import { ReferencePicture } from './ReferencePicture.tsx';

/**
 * A note's number is its index plus one, while its React key is its id. Deleting #1 of three
 * therefore renumbers the others to #1 and #2, yet each keeps its own card and the focus in it.
 */
export function AnnotationList() {
  const list = useEditorState((state) => state.regionAnnotations);
  return (
    <section aria-label="区域注释" className={styles.list}>
      <h3 className={optionStyles.head}>
        区域注释{' '}
        <span>
          {list.length}/{maxRegionAnnotations}
        </span>
      </h3>
      {list.length === 0 && (
        <div className={styles.empty}>
          <Scan size={20} aria-hidden />
          <strong>还没有区域注释</strong>
          <p>点击上方“框选注释”，然后在图片上添加区域</p>
        </div>
      )}
      {list.map((annotation, index) => (
        <AnnotationCard key={annotation.id} annotation={annotation} number={index + 1} />
      ))}
    </section>
  );
}

function AnnotationCard({ annotation, number }: { annotation: RegionAnnotation; number: number }) {
  const { annotations } = useEditor();
  const canWrite = useEditorState(canWriteInstructions);
  // The id and not the number must go to the actions, because numbers shift when an earlier note
  // is removed.
  const { id, text, referenceImage } = annotation;
  return (
    <article className={styles.card}>
      <div className={styles.top}>
        <button
          type="button"
          title="在画布上查看这个区域"
          className={styles.badge}
          onClick={() => annotations.showAnnotation(annotation)}
        >
          #{number}
        </button>
        <IconButton icon={X} label="删除注释" size="small" onClick={() => annotations.removeAnnotation(id)} />
      </div>
      <textarea
        aria-label={`注释 #${number}`}
        maxLength={maxAnnotationLength}
        disabled={!canWrite}
        value={text}
        className={styles.text}
        onChange={({ currentTarget }) => annotations.changeAnnotation(id, { text: currentTarget.value })}
      />
      <ReferencePicture
        annotationId={id}
        number={number}
        image={referenceImage}
        addLabel="为此注释添加参考图"
        removeLabel={`移除注释 #${number} 的参考图`}
      />
    </article>
  );
}
