/*
 * Draws one work as a table row that can be clicked or used from the keyboard. A click on the row
 * shows the details or, while selecting, ticks the work; the thumbnail opens it or ticks it
 * likewise. The buttons at the end run actions made by the caller for this work. The row holds no
 * state, so selection and details come in as props.
 */
import { Check, Download, Eye, Images, RefreshCw, Square, Trash2 } from 'lucide-react';
import { formatLocalTime } from '../../utils/formatLocalTime.ts';
import { toFileUrl } from '../../utils/toFileUrl.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { CheckBox } from '../../ui/CheckBox.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { Picture } from '../../ui/Picture.tsx';
import { isActiveJob, isStoppingJob } from '../../works/jobRecords.ts';
import { activateOnEnterOrSpace } from '../usage/activateOnEnterOrSpace.ts';
import type { WorkActions } from './createWorkActions.ts';
import { isFilm, type PersonalWork, workStatusLabel } from './personalWorks.ts';
import styles from './PersonalWorkRow.module.css';

interface PersonalWorkRowProps {
  work: PersonalWork;
  actions: WorkActions;
  /**
   * Swaps the gallery button's icon and label but doesn't disable it.
   */
  isInGallery: boolean;
  /** In detail beside the table. */
  isShown: boolean;
  isSelecting: boolean;
  /**
   * If false, the row stays visible while selecting, with a dash for the checkbox, and clicks on
   * it do nothing.
   */
  canBeChosen: boolean;
  isChosen: boolean;
  onToggle: () => void;
  onOpen: () => void;
  onShow: () => void;
}

/**
 * Built once and shared, since making a formatter costs far more than using it. The year is left
 * out; the cell's title has the full time.
 */
const shortTime = new Intl.DateTimeFormat('zh-CN', {
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
});

/** Unlike the texts of a date, its formats fail for one that can't be read. */
const formatShortTime = (time: string): string => (Date.parse(time) ? shortTime.format(new Date(time)) : time);

export function PersonalWorkRow(props: PersonalWorkRowProps) {
  const { work, isShown, isSelecting, canBeChosen, isChosen, onToggle, onOpen, onShow } = props;
  // `result` is undefined for a job that has produced nothing, and the row must still work then.
  const { job, mediaType, result, title, createdAt } = work;
  // Thumbnail, checkbox and row all end here. The row ignores clicks from inside a button or
  // label; otherwise one click on the thumbnail would toggle twice and leave the choice as it was.
  const toggle = (): void => {
    if (canBeChosen) onToggle();
  };
  // Mouse and keyboard share this choice, so both act alike in either mode.
  const choose = isSelecting ? toggle : onShow;
  // Not every kind of result has this field, hence the `in` check before it is read. Without it
  // the value is false or undefined, and the text below shows the job's id alone.
  const resultId = result && 'resultId' in result && result.resultId;
  const ids = `任务: ${job.id}${resultId ? ` · 图片: ${resultId}` : ''}`;
  return (
    <tr
      tabIndex={0}
      className={styles.row}
      aria-selected={isSelecting ? isChosen : isShown}
      onClick={({ target }) => {
        // What stands in the row acts for itself.
        if (!(target instanceof Element && target.closest('button, label'))) choose();
      }}
      onKeyDown={(event) => {
        // Key presses bubble up from the buttons in the row. Without this check, Enter on the
        // export button would export and also choose the row.
        if (event.target === event.currentTarget) activateOnEnterOrSpace(event, choose);
      }}
    >
      {isSelecting && (
        <td>{canBeChosen ? <CheckBox aria-label={`选择 ${title}`} checked={isChosen} onChange={toggle} /> : '—'}</td>
      )}
      <td>
        <button
          type="button"
          title={result ? '预览该作品' : '查看失败任务详情'}
          className={styles.thumbnail}
          onClick={isSelecting ? toggle : onOpen}
        >
          <WorkThumbnail work={work} />
        </button>
      </td>
      <td className={styles.name}>
        <strong>{title}</strong>
        <span title={ids} className="muted">
          {ids}
        </span>
      </td>
      <td>{mediaType === 'video' ? uiTexts.videoPage : uiTexts.imagePage}</td>
      <td title={formatLocalTime(createdAt)}>{formatShortTime(createdAt)}</td>
      <td className={styles.model} title={work.modelName}>
        {work.modelName}
      </td>
      <td>{work.sizeLabel}</td>
      <td>
        <span className={styles.status} data-status={job.status}>
          {workStatusLabel(work)}
        </span>
      </td>
      <td>
        <ActionButtons {...props} />
      </td>
    </tr>
  );
}

/**
 * Films get a muted video element that is asked to load metadata only, so a long table doesn't
 * fetch whole files.
 */
export function WorkThumbnail({ work }: { work: PersonalWork }) {
  const address = toFileUrl(work.path);
  if (isFilm(work)) return <video src={address} muted preload="metadata" />;
  return <Picture src={address} alt="" fit="cover" />;
}

/**
 * Stop appears for active jobs only, and regenerate and trash only when the caller supplies them.
 * Gallery and export are always there but disabled without a result, with a label that says why.
 */
function ActionButtons({ work, actions, isInGallery, onOpen }: PersonalWorkRowProps) {
  const { job, result } = work;
  // A job that is still active while it stops keeps its button, busy and disabled, so the request
  // can't be sent twice.
  const isStopping = isStoppingJob(job);
  // Goes by the result and not by the job's status: what matters to the buttons is whether there
  // is something to add or export.
  const isDone = result !== undefined;
  const galleryHint = isInGallery ? '已加入个人图库' : '加入个人图库';
  return (
    <span className={styles.actions}>
      {isActiveJob(job) && (
        <IconButton
          icon={Square}
          size="small"
          label={isStopping ? '正在停止任务' : '停止任务'}
          isBusy={isStopping}
          disabled={isStopping}
          onClick={actions.stop}
        />
      )}
      <IconButton
        icon={isInGallery ? Check : Images}
        size="small"
        label={isDone ? galleryHint : '该任务没有可加入图库的作品'}
        disabled={!isDone}
        data-done={isInGallery || undefined}
        onClick={actions.addToGallery}
      />
      <IconButton icon={Eye} size="small" label={isDone ? '查看原图' : '查看失败任务详情'} onClick={onOpen} />
      {actions.regenerate && <IconButton icon={RefreshCw} size="small" label="再次生成" onClick={actions.regenerate} />}
      <IconButton
        icon={Download}
        size="small"
        label={isDone ? '导出该作品' : '该任务没有可导出结果'}
        disabled={!isDone}
        onClick={actions.exportWork}
      />
      {actions.trash && (
        <IconButton icon={Trash2} size="small" isDanger label={actions.trash.label} onClick={actions.trash.run} />
      )}
    </span>
  );
}
