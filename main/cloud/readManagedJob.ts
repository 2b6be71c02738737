/*
 * Turns a cloud answer of unknown shape into an image or video job, or throws. The field readers
 * are put together once, when the module loads, and both exported functions hand theirs to
 * `readAnswer`. That throws `UnreadableAnswerError` with the message given here when the reader
 * yields undefined, so a caller gets a job or an exception, never a half-read value.
 */
import { each, listOf, name, number, oneOf, record, text, withoutNulls } from '../../shared/node/recordReaders.ts';
import { readAnswer } from './readAnswer.ts';
import { unreadableMessage } from './createManagedTransport.ts';
import type {
  ManagedImageArtifact,
  ManagedImageJob,
  ManagedJobStatus,
  ManagedVideoArtifact,
  ManagedVideoJob,
} from './managedJobRecords.ts';

// Jobs have been paid: an answer that can't be read must never pass for the end of one.

const shared = {
  status: oneOf<ManagedJobStatus>(['queued', 'running', 'completed', 'partial', 'failed', 'canceled']),
  artifacts: listOf(
    withoutNulls(
      record<ManagedImageArtifact & ManagedVideoArtifact>({ id: name, mimeType: name }, { sizeBytes: number }),
    ),
  ),
  errorMessage: text,
};
/**
 * Adds the charge to the shared fields; the video reader below takes durations, tokens and
 * resolution instead.
 */
const imageJob = withoutNulls(record<ManagedImageJob>({ id: name }, { ...shared, chargedPoints: number }));
const videoJob = withoutNulls(
  record<ManagedVideoJob>(
    { id: name },
    { ...shared, ...each(number, 'actualDurationSeconds durationSeconds completionTokens'), resolution: text },
  ),
);

export const readManagedImageJob = (answer: unknown): ManagedImageJob =>
  readAnswer(answer, imageJob, unreadableMessage);
export const readManagedVideoJob = (answer: unknown): ManagedVideoJob =>
  readAnswer(answer, videoJob, unreadableMessage);
