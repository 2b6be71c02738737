/*
 * Asks the user to confirm a quoted AI edit. The dialog exists only while the editor's state holds
 * a pending quote, and it draws the price, sizes, prompt and annotations from that quote, not from
 * the input fields. The preview picture and the thumbnails come from separate state fields and may
 * be absent. Confirming runs the edit through the aiEdits controller, closing discards the quote.
 */
import { Aperture, Image as ImageIcon, TriangleAlert } from 'lucide-react';
import { Dialog } from '../../../ui/Dialog.tsx';
import { Facts } from '../../../ui/Facts.tsx';
import { Picture } from '../../../ui/Picture.tsx';
import { qualityLabel } from '../../../works/displayNames.ts';
import type { CanvasSize } from '../../engine/document/PersonalCanvasDocument.ts';
import type { CanvasAiEditAnnotation } from '../editorProps.ts';
import { useEditor, useEditorState } from '../useEditor.ts';
import styles from './AiEditConfirmDialog.module.css';
import { getAiEditOperation } from './aiEditOperations.ts';
import { foreseeAiResult } from './foreseeAiResult.ts';
import type { PendingAiEditQuote } from './PendingAiEditQuote.ts';

/**
 * There is no open flag: setting pendingAiQuote shows the dialog, and null removes it. PendingEdit
 * can therefore rely on having a quote.
 */
export function AiEditConfirmDialog() {
  const pending = useEditorState((state) => state.pendingAiQuote);
  return pending && <PendingEdit pending={pending} />;
}

/** Shows the price and everything that is sent, before anything is ordered. */
function PendingEdit({ pending }: { pending: PendingAiEditQuote }) {
  const { aiEdits } = useEditor();
  const previewUrl = useEditorState((state) => state.pendingQuotePreviewUrl);
  const { quote, attachment, missingLayers } = pending;
  // An attachment may leave out prompt and annotations. The defaults turn both into the empty
  // case, for which the dialog has its own sentences.
  const { overallPrompt = '', annotations = [], inputScope } = attachment;
  // Size and warnings are worked out from the pending edit before it runs, so the size is shown as
  // approximate (约).
  const { size, warnings } = foreseeAiResult(pending);
  // The keys are the labels that the user reads, in this order. With a referenceImageCount of 0
  // the spread adds nothing, and the row on the reference board is left out.
  const facts = {
    预计积分: <strong>{quote.estimatedPoints} 积分</strong>,
    清晰度: qualityLabel(quote.quality),
    图片比例: quote.aspectRatio,
    发送尺寸: formatSize(pending.sentSize),
    返回尺寸: `约 ${formatSize(size)}`,
    ...(quote.referenceImageCount > 0 && { 注释参考: '已附加编号参考板' }),
  };
  // Closing by a click outside also goes through onClose and drops the quote. The edit starts only
  // from the confirm button; its promise isn't awaited here, so this component doesn't handle its
  // outcome.
  return (
    <Dialog
      width="confirmation"
      label="确认画布 AI 修图"
      eyebrow="画布 AI 修图"
      eyebrowIcon={Aperture}
      title={`确认 ${getAiEditOperation(quote.operation).label}`}
      closesOutside
      onClose={aiEdits.discardAiEditQuote}
      cancelLabel="返回修改"
      decision={{ label: '确认并生成', onTake: () => void aiEdits.runConfirmedAiEdit() }}
    >
      <div className={styles.content}>
        <figure className={styles.upload}>
          {previewUrl && <Picture src={previewUrl} alt="本次发送给 AI 的图片" />}
          <figcaption className="quiet">
            <strong>本次上传图片</strong>
            {inputScope === 'canvas' ? '整个画布' : '选中图片 · 仅实际边界'}
          </figcaption>
        </figure>
        <div className={styles.review}>
          <Facts facts={facts} />
          {missingLayers && (
            <p role="alert" className={styles.warning}>
              <TriangleAlert size={16} aria-hidden />
              {missingLayers}的图片暂时无法读取，发送的图片里没有它。
            </p>
          )}
          {warnings.map((warning) => (
            <p key={warning} className={styles.warning}>
              <TriangleAlert size={16} aria-hidden />
              {warning}
            </p>
          ))}
          <h3>整体提示词</h3>
          <p>{overallPrompt || '未填写整体提示词，将仅按区域注释修改。'}</p>
          <h3>
            区域注释 <span>{annotations.length} 条</span>
          </h3>
          {annotations.length > 0 ? <AnnotationReview annotations={annotations} /> : <p>本次没有区域注释。</p>}
        </div>
      </div>
    </Dialog>
  );
}

const formatSize = ({ width, height }: CanvasSize): string => `${width} × ${height}px`;

/**
 * Annotations and thumbnails are two lists matched by position, so both must keep the same order.
 * The entry at index 0 is shown as #1. Where a thumbnail is missing or empty an icon takes its
 * place, and the text stays readable.
 */
function AnnotationReview({ annotations }: { annotations: CanvasAiEditAnnotation[] }) {
  const thumbnails = useEditorState((state) => state.annotationThumbnails);
  return (
    <ol className={styles.annotations}>
      {annotations.map(({ text, referenceImageName }, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- the list is never changed
        <li key={index}>
          {thumbnails[index] ? (
            <img src={thumbnails[index]} alt={`注释 #${index + 1} 圈选区域`} />
          ) : (
            <ImageIcon size={20} aria-hidden />
          )}
          <div>
            <strong>#{index + 1}</strong> <span>{text}</span>
            {referenceImageName && <small>参考图：{referenceImageName}</small>}
          </div>
        </li>
      ))}
    </ol>
  );
}
