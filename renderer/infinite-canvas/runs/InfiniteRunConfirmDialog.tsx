/*
 * Shows the summary of a planned run and lets the user confirm or cancel it. All figures come
 * ready-made in `state`: the component adds up no prices and starts nothing itself, but passes the
 * decision to its two callbacks. It works out only whether the images differ in price, which
 * decides where prices are shown.
 */
import { TriangleAlert } from 'lucide-react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import { toFileUrl } from '../../utils/toFileUrl.ts';
import { Dialog } from '../../ui/Dialog.tsx';
import { Picture } from '../../ui/Picture.tsx';
import type { WorkflowRunConfirmation } from '../CanvasState.ts';
import styles from './InfiniteRunConfirmDialog.module.css';

interface InfiniteRunConfirmDialogProps {
  state: WorkflowRunConfirmation;
  /**
   * True while the confirmed run is starting: the dialog is then marked busy and its button reads
   * differently.
   */
  confirming: boolean;
  /**
   * Also what closing the dialog does, as it is passed on as `onClose`.
   */
  onCancel: () => void;
  onConfirm: () => void;
}

/** What a run of the whole workflow will take in, do and cost. */
export function InfiniteRunConfirmDialog({ state, confirming, onCancel, onConfirm }: InfiniteRunConfirmDialogProps) {
  // The three counts may be absent. As 0 they hide their lines, so the warning about paying again
  // appears only if finished images are to be remade.
  const { projectTitle, images, nodes, keptResultCount = 0, finishedCount = 0, remadeCount = 0 } = state;
  const { isRetry, estimatedPointsPerImage, estimatedTotalPoints } = state;
  // Of some products a part is there already, others go through other nodes.
  const hasOwnPrices = new Set(images.map(({ estimatedPoints }) => estimatedPoints)).size > 1;
  // `hasOwnPrices` moves the price from the note to the images. Prices of 4, 4 and 4 make a set of
  // one, so the note gives the price per image; 4, 0 and 4 make a set of two, so the note goes and
  // each image shows its own. A missing price counts as a value of its own here, and is shown as 0
  // beside the others. Without images the set is empty, the note stays and the confirm button is
  // blocked.
  return (
    <Dialog
      width="confirmation"
      title={isRetry ? '确认重新生成' : '确认运行工作流'}
      subtitle={projectTitle}
      note={hasOwnPrices ? undefined : `单张约 ${estimatedPointsPerImage} 积分`}
      isBusy={confirming}
      onClose={onCancel}
      decision={{
        label: confirming ? '正在启动' : '确认运行',
        isBlocked: images.length === 0,
        onTake: onConfirm,
      }}
    >
      <p className={styles.summary}>
        <span>{images.length} 张选中图片</span>
        <span>{nodes.length} 个可执行节点</span>
        {keptResultCount > 0 && <span>保留 {keptResultCount} 个已有结果</span>}
        {finishedCount > 0 && <span>另有 {finishedCount} 张已完成，不再生成</span>}
        <strong>预计 {estimatedTotalPoints} 积分</strong>
      </p>
      <p className={styles.hint}>
        无依赖关系的同层节点最多同时运行5个；下游节点会等待其上游完成。多张商品图可进入并行任务矩阵。
      </p>
      {remadeCount > 0 && (
        <p className={styles.caution}>
          <TriangleAlert size={14} aria-hidden />
          其中 {remadeCount} 张已经完成，本次会重新生成并扣费；不需要的请先在图片队列中取消勾选。
        </p>
      )}
      <section className={styles.section}>
        <h3>本次图片</h3>
        <ul className={styles.images}>
          {images.map(({ queueItemId, path, name, status, estimatedPoints }) => (
            <li key={queueItemId}>
              <Picture src={toFileUrl(path)} alt={name} fit="cover" />
              <span title={name} className="one-line">
                {name}
              </span>
              <small>
                {status}
                {hasOwnPrices && ` · ${formatCredits(estimatedPoints ?? 0)}`}
              </small>
            </li>
          ))}
        </ul>
      </section>
      <section className={styles.section}>
        <h3>节点与参数</h3>
        <ul className={styles.nodes}>
          {nodes.map(({ id, title, parameters, prompt, estimatedPoints }) => (
            <li key={id}>
              <strong>{title}</strong>
              {estimatedPoints !== undefined && <span>预留/预计 {formatCredits(estimatedPoints)}</span>}
              <small>{parameters.join(' · ')}</small>
              {prompt && (
                <p title={prompt} className="quiet">
                  {prompt}
                </p>
              )}
            </li>
          ))}
        </ul>
      </section>
    </Dialog>
  );
}
