/*
 * Lists deleted work that can be restored or removed for good, and counts it. The jobs are split
 * into two kinds of entries, pictures deleted singly and jobs deleted whole, and both are laid out
 * as one run of indexes with the pictures first. The heights given to the layout have to follow
 * the order in which entries are rendered, since the index is what links the two. The entries hold
 * no state; their buttons call back to the page with the job or picture concerned.
 */
import { Clapperboard, ImageIcon, RotateCcw, Trash2, TriangleAlert } from 'lucide-react';
import { useMemo } from 'react';
import type {
  GenerationJob,
  ImageGenerationJob,
  TrashedGenerationJob,
  TrashedJobResult,
} from '../../../shared/records/generation.ts';
import { formatLocalTime } from '../../utils/formatLocalTime.ts';
import { toFileUrl } from '../../utils/toFileUrl.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { stackEntries } from '../../ui/arrangeCards.ts';
import { Button } from '../../ui/Button.tsx';
import { CardList } from '../../ui/CardList.tsx';
import { classNames } from '../../ui/classNames.ts';
import { EmptyState } from '../../ui/EmptyState.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { Picture } from '../../ui/Picture.tsx';
import {
  imageModelDisplayName,
  pixelSizeLabel,
  presetName,
  providerDisplayName,
  videoModelDisplayName,
} from '../../works/displayNames.ts';
import { isImageJob, isVideoJob, jobStatusLabels, visiblePromptText } from '../../works/jobRecords.ts';
import type { PersonalCenterPageProps } from './PersonalCenterPageProps.ts';
import styles from './RecycleBinList.module.css';

/**
 * Falls back to an empty list for video jobs and for image jobs without the field, so callers can
 * take its length or map it without a check.
 */
const trashedResultsOf = (job: GenerationJob): TrashedJobResult[] => (isImageJob(job) && job.trashedResults) || [];

/** Single pictures count one by one, everything else by its job. */
export function countTrashedWorks(jobs: readonly TrashedGenerationJob[]): number {
  // A job without singly deleted pictures adds 1 through the fallback: one job with three such
  // pictures and one with none give 3 + 1 = 4.
  return jobs.reduce((sum, job) => sum + (trashedResultsOf(job).length || 1), 0);
}

type RecycleBinListProps = Pick<
  PersonalCenterPageProps,
  'trashedJobs' | 'onRestore' | 'onDeleteForever' | 'onRestoreImage' | 'onDeleteImageForever'
>;

/**
 * True when a job has no results left but does have singly deleted pictures. Those pictures get
 * entries of their own, so the job isn't listed a second time. A job that produced nothing has no
 * deleted pictures either, gives false here and can still appear as a whole job.
 */
const isEmptiedByImages = (job: GenerationJob): boolean => job.results.length === 0 && trashedResultsOf(job).length > 0;

/**
 * The layout works from these numbers, so they have to agree with the rendered entries or cards
 * would overlap or leave gaps. A picture with a failed cloud state shows one more line of text and
 * takes 98 + 18 = 116.
 */
const imageEntryHeight = 98;
const failureHeight = 18;
const jobEntryHeight = 84;

/** What was deleted and can come back: single pictures first, then whole jobs. */
export function RecycleBinList(props: RecycleBinListProps) {
  const { trashedJobs } = props;
  // Memoized so that filtering and sorting wait for a change of the jobs, and arrange stays the
  // same function between other renders.
  const { images, wholeJobs, arrange } = useMemo(() => listEntries(trashedJobs), [trashedJobs]);
  if (images.length + wholeJobs.length === 0) {
    return <EmptyState className={classNames('surface', styles.list)} title={uiTexts.recycleBin} />;
  }
  return (
    <CardList aria-label={uiTexts.recycleBin} className={classNames('surface', styles.list)} arrange={arrange}>
      {(index, place) => {
        const image = images[index];
        // Indexes past the pictures belong to whole jobs: with two pictures, index 3 is
        // wholeJobs[1]. The assertion holds while indexes stay within the number of heights, which
        // equals the number of entries.
        const job = image?.job ?? wholeJobs[index - images.length]!;
        // Several pictures of one job can be listed at once, so the job's id alone would give
        // duplicate keys.
        return (
          <div key={image ? `${job.id}:${image.entry.resultId}` : job.id} style={place}>
            {image ? (
              <TrashedImageEntry
                {...image}
                onRestore={props.onRestoreImage}
                onDeleteForever={props.onDeleteImageForever}
              />
            ) : (
              <TrashedJobEntry job={job} onRestore={props.onRestore} onDeleteForever={props.onDeleteForever} />
            )}
          </div>
        );
      }}
    </CardList>
  );
}

function listEntries(trashedJobs: readonly TrashedGenerationJob[]) {
  // Makes one entry per picture and keeps its job beside it, which the callbacks need. The latest
  // deletion comes first; deletedAt is compared as text, so this relies on timestamps in one
  // format that sorts by time.
  const images = trashedJobs
    .flatMap((job) => (isImageJob(job) ? trashedResultsOf(job).map((entry) => ({ job, entry })) : []))
    .toSorted((a, b) => b.entry.deletedAt.localeCompare(a.entry.deletedAt));
  const wholeJobs = trashedJobs.filter((job) => job.wholeJobTrashed && !isEmptiedByImages(job));
  const heights = [
    ...images.map(({ entry }) => imageEntryHeight + (entry.cloudState === 'failed' ? failureHeight : 0)),
    ...wholeJobs.map(() => jobEntryHeight),
  ];
  return { images, wholeJobs, arrange: (width: number) => stackEntries(heights, width) };
}

interface TrashedImageEntryProps {
  job: ImageGenerationJob;
  entry: TrashedJobResult;
  onRestore: PersonalCenterPageProps['onRestoreImage'];
  onDeleteForever: PersonalCenterPageProps['onDeleteImageForever'];
}

export function TrashedImageEntry({ job, entry, onRestore, onDeleteForever }: TrashedImageEntryProps) {
  const { result, resultId, deletedAt, cloudState, cloudError } = entry;
  const { imagePath, presetId, providerId, modelId, dimensions, promptUsed } = result;
  // A failed cloud state changes the wording to a retry and adds the alert line, but the button
  // still runs the same onDeleteForever.
  const hasFailed = cloudState === 'failed';
  return (
    <article>
      <Picture src={toFileUrl(imagePath)} alt={presetName(presetId)} fit="cover" className={styles.picture} />
      <div className={styles.texts}>
        <strong>{presetName(presetId)}</strong>
        <span className="quiet one-line">
          {imageModelDisplayName(providerId, modelId)} · {pixelSizeLabel(dimensions)}
        </span>
        <span className="quiet one-line">
          删除于 {formatLocalTime(deletedAt)} · 图片 {resultId}
        </span>
        <span className="faint one-line">{visiblePromptText(promptUsed) ?? '历史版本未记录提示词'}</span>
        {hasFailed && (
          <span role="alert" className={classNames('quiet danger one-line', styles.failure)}>
            <TriangleAlert size={14} aria-hidden />
            云端操作未完成：{cloudError || '请重试永久删除'}
          </span>
        )}
      </div>
      <Button icon={RotateCcw} onClick={() => onRestore(job.id, resultId)}>
        {uiTexts.restore}
      </Button>
      <Button
        variant="plain-danger"
        icon={Trash2}
        title={hasFailed ? '重试云端及本地永久删除' : uiTexts.deleteForever}
        onClick={() => onDeleteForever(job, entry)}
      >
        {hasFailed ? '重试删除' : '永久删除'}
      </Button>
    </article>
  );
}

interface TrashedJobEntryProps extends Pick<PersonalCenterPageProps, 'onRestore' | 'onDeleteForever'> {
  job: GenerationJob;
}

function TrashedJobEntry({ job, onRestore, onDeleteForever }: TrashedJobEntryProps) {
  const { providerId, modelId } = job.request;
  const isVideo = isVideoJob(job);
  // Both functions take the same arguments, so the kind of job picks the function and the call is
  // written once.
  const modelName = (isVideo ? videoModelDisplayName : imageModelDisplayName)(providerId, modelId);
  return (
    <article>
      <HistoryJobThumbnail job={job} />
      <div className={styles.texts}>
        <strong>{formatLocalTime(job.createdAt)}</strong>
        <span className="quiet one-line">
          整个{isVideo ? uiTexts.videoPage : uiTexts.imagePage}任务 / {providerDisplayName(providerId)} / {modelName}
        </span>
        <span className="quiet one-line">
          {jobStatusLabels[job.status]} / {job.results.length} {uiTexts.records}
        </span>
      </div>
      <Button icon={RotateCcw} onClick={() => onRestore(job.id)}>
        {uiTexts.restore}
      </Button>
      <IconButton icon={Trash2} isDanger label={uiTexts.deleteForever} onClick={() => onDeleteForever(job)} />
    </article>
  );
}

export function HistoryJobThumbnail({ job }: { job: GenerationJob }) {
  const [result] = job.results;
  // The result itself is asked, not the job: having videoPath marks a video and narrows the type
  // for both branches. Preloading metadata hints to the browser that a thumbnail doesn't need the
  // whole video.
  if (result && 'videoPath' in result) {
    return <video src={toFileUrl(result.videoPath)} muted preload="metadata" className={styles.picture} />;
  }
  if (result) {
    return <Picture src={toFileUrl(result.imagePath)} alt={job.id} fit="cover" className={styles.picture} />;
  }
  // Without a first result there is no media to show, so an icon for the kind of job fills the
  // same box.
  const Icon = isVideoJob(job) ? Clapperboard : ImageIcon;
  return (
    <span className={styles.picture}>
      <Icon size={20} aria-hidden />
    </span>
  );
}
