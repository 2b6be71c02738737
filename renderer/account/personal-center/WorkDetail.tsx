/*
 * Shows one work beside the table: its media, its facts, and for pictures the prompts behind them.
 * The work and its actions come from outside; what is fetched here is the whole job, for the
 * prompts. PromptSection waits for that record and finds the picture in it, then Prompts displays
 * what it is handed.
 */
import { Check, Copy, Download, RefreshCw, Trash2, X } from 'lucide-react';
import type { ImageGenerationJob, ImageGenerationResult } from '../../../shared/records/generation.ts';
import { formatLocalTime } from '../../utils/formatLocalTime.ts';
import { toFileUrl } from '../../utils/toFileUrl.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { Button } from '../../ui/Button.tsx';
import { Facts } from '../../ui/Facts.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { Picture } from '../../ui/Picture.tsx';
import { useCopy } from '../../ui/useCopy.ts';
import { describeImageJobParameters, resolveJobPromptInfo } from '../../works/jobParameters.ts';
import { visiblePromptText } from '../../works/jobRecords.ts';
import { joinSentences } from '../../works/joinSentences.ts';
import { useWholeJob } from '../../works/useWholeJob.ts';
import type { WorkActions } from './createWorkActions.ts';
import { isFilm, type PersonalWork } from './personalWorks.ts';
import styles from './WorkDetail.module.css';

interface WorkDetailProps {
  work: PersonalWork;
  actions: WorkActions;
  onOpen: () => void;
  onClose: () => void;
}

export function WorkDetail({ work, actions, onOpen, onClose }: WorkDetailProps) {
  const { id, title, mediaType, sizeLabel, modelName, createdAt, result } = work;
  const { exportWork, regenerate, trash } = actions;
  // A work without a result, such as a failed job, can't be viewed or exported, and its trash
  // button is hidden here too. Making it again stays possible where regenerate exists.
  const isDone = result !== undefined;
  // The prompt section is keyed by the work's id, so switching to another work mounts it anew and
  // state held by its hooks doesn't carry over.
  return (
    <aside aria-label="作品详情" className={styles.detail}>
      <header>
        <h2>作品详情</h2>
        <IconButton icon={X} size="small" label="关闭详情" onClick={onClose} />
      </header>
      <div className={styles.body}>
        <WorkMedia work={work} />
        <h3>{title}</h3>
        <Facts
          facts={{
            作品类型: mediaType === 'video' ? uiTexts.videoPage : uiTexts.imagePage,
            尺寸: sizeLabel,
            [uiTexts.usedModel]: modelName,
            创建时间: formatLocalTime(createdAt),
            '作品 ID': id,
          }}
        />
        {mediaType === 'image' && <PromptSection key={id} job={work.job} image={result} />}
      </div>
      <footer>
        <Button disabled={!isDone} onClick={onOpen}>
          查看原图
        </Button>
        {regenerate && <IconButton icon={RefreshCw} label="再次生成" onClick={regenerate} />}
        {isDone && trash && <IconButton icon={Trash2} isDanger label={trash.label} onClick={trash.run} />}
        <Button variant="primary" icon={Download} disabled={!isDone} onClick={exportWork}>
          {uiTexts.export}
        </Button>
      </footer>
    </aside>
  );
}

export function WorkMedia({ work }: { work: PersonalWork }) {
  const address = toFileUrl(work.path);
  // oxlint-disable-next-line jsx-a11y/media-has-caption -- product videos have no speech
  if (isFilm(work)) return <video src={address} controls preload="metadata" className={styles.media} />;
  // Also reached by a video job without a result, whose path is that of its source picture.
  return <Picture src={address} alt={work.title} className={styles.media} />;
}

interface PromptSectionProps {
  job: ImageGenerationJob;
  image: ImageGenerationResult | undefined;
}

function PromptSection({ job, image }: PromptSectionProps) {
  const wholeJob = useWholeJob(job);
  // Matched by path, since comparing objects would depend on both job records sharing them.
  // Without a match the picture passed in is used, and until the whole job is there nothing is
  // rendered.
  const wholeImage = wholeJob?.results.find(({ imagePath }) => imagePath === image?.imagePath);
  return wholeJob && <Prompts job={wholeJob} image={wholeImage ?? image} />;
}

function Prompts({ job, image }: PromptSectionProps) {
  const { outcome: copyOutcome, copy } = useCopy();
  // A job that made no picture still has prompts to show; they are resolved for the first preset
  // it requested.
  const presetId = image?.presetId ?? job.request.presetIds[0];
  const { originalPrompt, actualPrompt, reconstructed } = resolveJobPromptInfo(job, presetId, image);
  // The visible text decides whether the button is enabled, but what gets copied is actualPrompt
  // itself.
  const visiblePrompt = visiblePromptText(actualPrompt);
  // The check icon depends on the exact outcome text that useCopy returns; if the wording changes
  // there, it has to change here, or the copy icon stays.
  return (
    <section className={styles.prompt}>
      <header>
        <h3>本次生成提示词</h3>
        <Button
          size="small"
          variant="plain"
          icon={copyOutcome === '已复制' ? Check : Copy}
          disabled={!visiblePrompt}
          onClick={() => copy(actualPrompt)}
        >
          {copyOutcome || '复制'}
        </Button>
      </header>
      <h4>原始提示词</h4>
      <p>{visiblePromptText(originalPrompt) ?? '历史版本未记录原始提示词'}</p>
      <h4>实际发送提示词{reconstructed && '（根据旧任务参数还原）'}</h4>
      <p>{visiblePrompt ?? '历史版本未记录提示词'}</p>
      <h4>生成参数</h4>
      <p>{describeImageJobParameters(job, image, presetId)}</p>
      {job.errors.length > 0 && (
        <>
          <h4>{uiTexts.failureReasons}</h4>
          <p>{joinSentences(job.errors.map(({ message }) => message))}</p>
        </>
      )}
    </section>
  );
}
