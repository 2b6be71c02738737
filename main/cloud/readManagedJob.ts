import { listOf, name, number, oneOf, readAnswer, record, text, withoutNulls } from './answerReaders.ts';
import { unreadableMessage } from './createManagedTransport.ts';
import type {
  ManagedImageArtifact,
  ManagedImageJob,
  ManagedJobStatus,
  ManagedVideoArtifact,
  ManagedVideoJob,
} from './managedJobRecords.ts';

// Jobs have been paid: an answer that can't be read must never pass for the end of one.

const required = { id: name };
const status = oneOf<ManagedJobStatus>(['queued', 'running', 'completed', 'partial', 'failed', 'canceled']);
const artifact = { id: name, mimeType: name };

const imageJob = withoutNulls(
  record<ManagedImageJob>(required, {
    status,
    artifacts: listOf(withoutNulls(record<ManagedImageArtifact>(artifact, { sizeBytes: number }))),
    errorMessage: text,
    chargedPoints: number,
  }),
);
const videoJob = withoutNulls(
  record<ManagedVideoJob>(required, {
    status,
    artifacts: listOf(withoutNulls(record<ManagedVideoArtifact>(artifact, { sizeBytes: number }))),
    errorMessage: text,
    actualDurationSeconds: number,
    durationSeconds: number,
    resolution: text,
    completionTokens: number,
  }),
);

export const readManagedImageJob = (answer: unknown): ManagedImageJob =>
  readAnswer(answer, imageJob, unreadableMessage);
export const readManagedVideoJob = (answer: unknown): ManagedVideoJob =>
  readAnswer(answer, videoJob, unreadableMessage);
