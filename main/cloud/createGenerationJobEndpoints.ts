/*
 * Places paid image and video jobs, follows or cancels them, and downloads their results. A
 * creation first runs through prepare, which captures the session, checks and reads the input
 * files, and either uploads them or packs them into a form; only then is the job posted with its
 * idempotency key. The captured session is handed through all these steps, so that files and order
 * belong to the same account. Status and cancel calls share follow, and nothing is remembered here
 * between calls.
 */
import { createHash } from 'node:crypto';
import { basename } from 'node:path';
import { ALIYUN_MANAGED_PROVIDER_ID, getDomesticImageModelById } from '../../shared/domesticImageModels.ts';
import { isPlainObject } from '../../shared/isPlainObject.ts';
import { type Obstacle, ObstacleError } from '../../shared/obstacles.ts';
import { createBlob } from './createBlob.ts';
import { readValidatedGenerationImages } from '../images/readValidatedImageFile.ts';
import type { FileCheck } from '../files/ownFiles.ts';
import type { BackendSession, CapturedSession } from './session/BackendSession.ts';
import type {
  ManagedArtifactContext,
  ManagedImageJob,
  ManagedImageJobInput,
  ManagedRequestContext,
  ManagedVideoArtifact,
  ManagedVideoJob,
  ManagedVideoJobInput,
} from './managedJobRecords.ts';
import { name, record } from '../../shared/node/recordReaders.ts';
import { readAnswer } from './readAnswer.ts';
import { type ManagedTransport, parseManagedJsonResponse, unreadableMessage } from './createManagedTransport.ts';
import { prepareCloudImage } from './prepareCloudImage.ts';
import { presignedUpload, putPresigned } from './putPresigned.ts';
import { readManagedImageJob, readManagedVideoJob } from './readManagedJob.ts';

type InputRole = 'source' | 'mask' | 'reference';

interface InputFile {
  role: InputRole;
  path: string;
  label: string;
}

/**
 * An input as it will be sent: after prepareCloudImage the bytes, type and name can differ from
 * the file on disk, and size and hash are taken from these bytes.
 */
export interface GenerationInputUpload {
  role: InputRole;
  bytes: Uint8Array;
  mimeType: string;
  fileName: string;
}

const jsonHeaders = { 'Content-Type': 'application/json' };
const imageJobs = '/api/generation/image-jobs';
const videoJobs = '/api/generation/video-jobs';

/** The life of paid jobs: made once for each key, read, cancelled, fetched. */
export function createGenerationJobEndpoints(
  session: BackendSession,
  transport: ManagedTransport,
  requireOwnFiles: FileCheck,
) {
  /** `onSetback` hears of each attempt that failed for now. */
  async function createManagedImageJob(
    input: ManagedImageJobInput,
    onSetback?: (obstacle: Obstacle) => void,
  ): Promise<ManagedImageJob> {
    const { idempotencyKey, signal } = input;
    // contentType is undefined when the body is a form, since its boundary is only set on sending.
    const { captured, contentType, body } = await prepare(input, listImageInputs(input));
    const answer = await transport.fetchManagedImageCreateWithRetry(
      body,
      idempotencyKey,
      captured,
      signal,
      contentType,
      onSetback,
    );
    return readManagedImageJob(await parseManagedJsonResponse(answer));
  }

  async function createManagedVideoJob(input: ManagedVideoJobInput): Promise<ManagedVideoJob> {
    const { idempotencyKey, sourceImagePath, signal } = input;
    const firstFrame: InputFile = { role: 'source', path: sourceImagePath, label: '视频首帧' };
    const { captured, contentType, body } = await prepare(input, [firstFrame]);
    // Without a contentType the spread adds nothing, so the header is absent rather than
    // undefined.
    const headers = { 'Idempotency-Key': idempotencyKey, ...(contentType && { 'Content-Type': contentType }) };
    const init = { method: 'POST', headers, body };
    return readManagedVideoJob(await transport.managedJsonRequestWithSession(captured, videoJobs, init, { signal }));
  }

  /** Brings an order's files to the cloud. After that it only has to be placed, if it is still wanted. */
  async function prepare(
    { expectedUserId, request, signal, beforeFiles, beforeOrder }: ManagedImageJobInput | ManagedVideoJobInput,
    files: InputFile[],
  ) {
    const captured = await transport.captureManagedSession(expectedUserId);
    // Checked on the bare paths before any file is opened; a rejection ends the order before
    // anything is uploaded.
    await requireOwnFiles(files.map(({ path }) => path));
    const inputs = await readInputs(files, request.modelId);
    // Reading and converting pictures takes time, in which the account may have changed; nothing
    // may be uploaded after that.
    transport.assertManagedSessionUnchanged(captured);
    // Called without waiting, unlike beforeOrder. An exception from it still stops the order
    // before the upload.
    beforeFiles?.();
    const order = await pack(captured, request, inputs, signal);
    // The last chance to call the order off: if this throws or rejects, the files may be in the
    // cloud, but no job has been placed.
    await beforeOrder?.();
    return { captured, ...order };
  }

  /** Asks for a job, or for `action` on it. Both are answered with the job. */
  function follow<Job>(jobs: string, read: (answer: unknown) => Job, method = 'GET', action = '') {
    return async (jobId: string, context?: ManagedRequestContext): Promise<Job> => {
      // Cancelling image job "a/b" posts to "/api/generation/image-jobs/a%2Fb/cancel"; unencoded,
      // the slash in the id would change the route.
      const endpoint = `${jobs}/${encodeURIComponent(jobId)}${action}`;
      return read(await transport.managedJsonRequest(endpoint, { method }, context));
    };
  }

  function downloadManagedArtifact(
    jobId: string,
    artifactId: string,
    context: ManagedArtifactContext,
  ): Promise<Uint8Array> {
    const endpoint = `${imageJobs}/${encodeURIComponent(jobId)}/artifacts/${encodeURIComponent(artifactId)}`;
    return transport.managedArtifactRequest(endpoint, context);
  }

  /** A video comes from the backend itself, whatever address its record names. */
  async function downloadManagedVideoArtifact(
    { downloadUrl }: ManagedVideoArtifact,
    context: ManagedArtifactContext,
  ): Promise<Uint8Array | AsyncIterable<Uint8Array>> {
    // A missing address becomes an empty string and fails the prefix check below.
    // "/api/generation/video-jobs/7/file" passes, while a full address with a host is refused.
    const endpoint = String(downloadUrl ?? '').trim();
    if (!endpoint.startsWith(`${videoJobs}/`)) throw new Error('服务端返回了无效的视频下载地址。');
    // The caller chooses the form of the result: pieces to be read in turn, or all bytes at once.
    if (context.inPieces) return transport.streamManagedArtifact(endpoint, context);
    return transport.managedArtifactRequest(endpoint, context);
  }

  /** The body of a creation: files go to the storage first where that is possible, else along with the request. */
  async function pack(
    captured: CapturedSession,
    request: object,
    inputs: GenerationInputUpload[],
    signal: AbortSignal | undefined,
  ): Promise<{ contentType?: string; body: string | FormData }> {
    // Without inputs the storage isn't asked at all, and the request goes out as a form with a
    // single field.
    if (inputs.length > 0 && (await supportsDirectGenerationUploads(captured, signal))) {
      const inputAssetIds: string[] = [];
      // One upload after another keeps the ids in the order of the inputs, and the first failure
      // stops the rest.
      for (const input of inputs) inputAssetIds.push(await uploadGenerationInput(captured, input, signal));
      return { contentType: 'application/json', body: JSON.stringify({ request, inputAssetIds }) };
    }
    const form = new FormData();
    form.set('request', JSON.stringify(request));
    for (const { role, bytes, mimeType, fileName } of inputs) {
      // Appended and not set, because several references share the field "reference" and set would
      // keep only the last.
      form.append(role, createBlob(bytes, mimeType), fileName);
    }
    return { body: form };
  }

  async function supportsDirectGenerationUploads(captured: CapturedSession, signal?: AbortSignal): Promise<boolean> {
    // A failed status call counts as "no direct upload", so the creation falls back to the form
    // instead of failing.
    const status = await transport
      .managedJsonRequestWithSession(captured, '/api/storage/status', {}, { signal })
      .catch(() => undefined);
    return isPlainObject(status) && status.cosEnabled === true;
  }

  async function uploadGenerationInput(
    captured: CapturedSession,
    input: GenerationInputUpload,
    signal?: AbortSignal,
  ): Promise<string> {
    const { role, bytes, mimeType, fileName } = input;
    const post = (endpoint: string, content: object): Promise<unknown> => {
      const init = { method: 'POST', headers: jsonHeaders, body: JSON.stringify(content) };
      return transport.managedJsonRequestWithSession(captured, endpoint, init, { signal });
    };
    // Direct upload takes three steps: announce size and hash, put the bytes at the address
    // received, then report completion. Only the first and last go through the managed transport.
    const announcement = await post('/api/generation/input-assets/uploads', {
      role,
      originalName: fileName,
      mimeType,
      sizeBytes: bytes.length,
      sha256: createHash('sha256').update(bytes).digest('hex'),
    });
    const receipt = readAnswer(announcement, presignedUpload, unreadableMessage);
    // A false result is turned into an obstacle of the kind "line"; an exception from putPresigned
    // passes through unchanged.
    if (!(await putPresigned(session, receipt, createBlob(bytes, mimeType), signal))) {
      throw new ObstacleError('line', '生成输入上传到 COS 失败，请检查网络后重试。');
    }
    // The upload may have been long, so the account is checked again before the asset is completed
    // in its name.
    transport.assertManagedSessionUnchanged(captured);
    const endpoint = `/api/generation/input-assets/${encodeURIComponent(receipt.assetId)}/complete`;
    const asset = await post(endpoint, { uploadToken: receipt.uploadToken });
    // The order later refers to the id in this last answer, not to the assetId of the receipt.
    return readAnswer(asset, record<{ id: string }>({ id: name }), unreadableMessage).id;
  }

  return {
    createManagedImageJob,
    createManagedVideoJob,
    getManagedImageJob: follow(imageJobs, readManagedImageJob),
    cancelManagedImageJob: follow(imageJobs, readManagedImageJob, 'POST', '/cancel'),
    downloadManagedArtifact,
    getManagedVideoJob: follow(videoJobs, readManagedVideoJob),
    cancelManagedVideoJob: follow(videoJobs, readManagedVideoJob, 'POST', '/cancel'),
    downloadManagedVideoArtifact,
    supportsDirectGenerationUploads,
    uploadGenerationInput,
  };
}

function listImageInputs(input: ManagedImageJobInput): InputFile[] {
  const { sourceImagePath, maskImagePath, referenceImagePath } = input;
  // A given list wins even when it is empty: with referenceImagePaths [] a single
  // referenceImagePath is ignored.
  const references = input.referenceImagePaths ?? (referenceImagePath ? [referenceImagePath] : []);
  // The order is source, mask, references, and it carries through to the uploaded ids. Empty paths
  // for source and mask are left out.
  return [
    ...(sourceImagePath ? [{ role: 'source' as const, path: sourceImagePath, label: '商品主图' }] : []),
    ...(maskImagePath ? [{ role: 'mask' as const, path: maskImagePath, label: '画布 AI 蒙版' }] : []),
    ...references.map((path, index) => ({ role: 'reference' as const, path, label: `参考图 ${index + 1}` })),
  ];
}

async function readInputs(entries: InputFile[], modelId: string): Promise<GenerationInputUpload[]> {
  const files = await readValidatedGenerationImages(entries);
  // A model that isn't found has no provider, so its files are sent as they were read.
  const isPrepared = getDomesticImageModelById(modelId ?? '')?.provider === ALIYUN_MANAGED_PROVIDER_ID;
  const inputs: GenerationInputUpload[] = [];
  for (const [index, file] of files.entries()) {
    // Files and entries are matched by position, so the reader has to return one file for each
    // entry, in the same order.
    const { role } = entries[index]!;
    const { path, bytes, mimeType } = file;
    // Converted one at a time. An unconverted file is sent under its bare name, without the local
    // folder.
    const prepared = isPrepared ? await prepareCloudImage(file) : { bytes, mimeType, fileName: basename(path) };
    inputs.push({ role, ...prepared });
  }
  return inputs;
}
