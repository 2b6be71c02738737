/*
 * Offers one optional reference picture for a note, both while it is being drafted and once it is
 * listed. With no picture it shows an add button; with one, a thumbnail with replace and remove.
 * The whole box takes drops in either state, and picking, importing and removing all name the note
 * by annotationId.
 */
import { ImagePlus, X } from 'lucide-react';
import { Button } from '../../../ui/Button.tsx';
import { IconButton } from '../../../ui/IconButton.tsx';
import { Picture } from '../../../ui/Picture.tsx';
import { createPictureDropTarget } from '../createPictureDropTarget.ts';
import type { PersonalCanvasOverlayImage } from '../editorProps.ts';
import { isEditorIdle } from '../isEditorIdle.ts';
import { useEditor, useEditorState } from '../useEditor.ts';
import styles from './annotations.module.css';

interface ReferencePictureProps {
  annotationId: string;
  /** The note's place in the list; none while it is being written. */
  number?: number;
  /**
   * Undefined means no picture, and removing one sets the field back to undefined.
   */
  image: PersonalCanvasOverlayImage | undefined;
  addLabel: string;
  /**
   * The list puts the note's number into it, so that the remove buttons of several notes can be
   * told apart.
   */
  removeLabel: string;
}

/** The picture that shows the model what a note means. It can also be dropped here. */
export function ReferencePicture({ annotationId, number, image, addLabel, removeLabel }: ReferencePictureProps) {
  const { annotations } = useEditor();
  const isIdle = useEditorState(isEditorIdle);
  // Serves both adding and replacing. The promise is dropped, so nothing here would handle a
  // rejection.
  const pick = (): void => void annotations.pickAnnotationReference(annotationId);
  return (
    <div
      className={styles.reference}
      {...createPictureDropTarget((file) => void annotations.importAnnotationReference(annotationId, file))}
    >
      {image ? (
        <>
          <Picture src={image.imageUrl} alt="注释参考图" fit="cover" className={styles.thumbnail} />
          <div className={styles.words}>
            <span title={image.title} className="one-line">
              {image.title || '参考图'}
            </span>
            {number && <small className="one-line">仅用于注释 #{number}</small>}
          </div>
          <Button variant="plain" size="small" title="更换参考图" onClick={pick}>
            更换
          </Button>
          <IconButton
            icon={X}
            label={removeLabel}
            size="small"
            onClick={() => annotations.changeAnnotation(annotationId, { referenceImage: undefined })}
          />
        </>
      ) : (
        <Button variant="plain" size="small" icon={ImagePlus} disabled={!isIdle} onClick={pick}>
          {addLabel}
        </Button>
      )}
    </div>
  );
}
