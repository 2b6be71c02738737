/*
 * Lists the errors of a job, each with a folded section that shows the model, settings and prompts
 * behind it. `FailurePanel` passes the whole job along with each error, because the prompt and the
 * image settings are looked up by the error's template.
 */
import { EyeOff } from 'lucide-react';
import type { GenerationJob, ProviderError } from '../../../shared/records/generation.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { IconButton } from '../../ui/IconButton.tsx';
import { Facts } from '../../ui/Facts.tsx';
import {
  imageModelDisplayName,
  presetName,
  providerDisplayName,
  videoModelDisplayName,
} from '../../works/displayNames.ts';
import styles from './FailurePanel.module.css';
import { describeImageJobParameters, resolveJobPromptInfo } from '../../works/jobParameters.ts';
import { isImageJob, visiblePromptText } from '../../works/jobRecords.ts';

/** What went wrong in a job, with what it had been asked for. */
export function FailurePanel({ job, onDismiss }: { job: GenerationJob; onDismiss?: () => void }) {
  // The index keeps keys apart when a template fails twice; errors without a template become
  // `job-0`, `job-1` and so on. Without `onDismiss` there is no hide button.
  return (
    <section className={styles.panel}>
      <h3>{uiTexts.failureReasons}</h3>
      {onDismiss && (
        <IconButton icon={EyeOff} size="small" label="仅从当前结果区隐藏" className={styles.hide} onClick={onDismiss} />
      )}
      {job.errors.map((error, index) => (
        <Failure key={`${error.presetId ?? 'job'}-${index}`} job={job} error={error} />
      ))}
    </section>
  );
}

function Failure({ job, error }: { job: GenerationJob; error: ProviderError }) {
  const { presetId, providerId, code, retryable, message } = error;
  const { originalPrompt, actualPrompt, reconstructed } = resolveJobPromptInfo(job, presetId);
  // An error without a template is headed by its provider instead. A prompt falls back to the note
  // only when it is null or undefined, and the prompt actually sent is shown for image jobs alone.
  return (
    <article>
      <strong>{presetId ? presetName(presetId) : providerDisplayName(providerId)}</strong>
      <small>
        {code} / {retryable ? uiTexts.retryable : uiTexts.notRetryable}
      </small>
      <p>{message}</p>
      <details>
        <summary>查看本次提示词与参数</summary>
        <Facts facts={describeRequest(job, presetId)} />
        <h4>原始提示词</h4>
        <p>{visiblePromptText(originalPrompt) ?? '本次任务未记录原始提示词'}</p>
        {isImageJob(job) && (
          <>
            <h4>实际发送提示词{reconstructed && '（根据旧任务参数还原）'}</h4>
            <p>{visiblePromptText(actualPrompt) ?? '本次任务未记录可显示的提示词'}</p>
          </>
        )}
      </details>
    </article>
  );
}

/**
 * The keys of the result are the Chinese labels themselves.
 */
function describeRequest(job: GenerationJob, presetId: string | undefined): { 模型: string; 参数: string } {
  const { providerId, modelId } = job.request;
  if (isImageJob(job)) {
    return {
      模型: imageModelDisplayName(providerId, modelId),
      参数: describeImageJobParameters(job, null, presetId),
    };
  }
  // Past the image branch the request is a video's, so these fields exist. They read like `9:16 ·
  // 5s · 720p`.
  const { aspectRatio, durationSeconds, resolution } = job.request;
  return {
    模型: videoModelDisplayName(providerId, modelId),
    参数: `${aspectRatio} · ${durationSeconds}s · ${resolution}`,
  };
}
