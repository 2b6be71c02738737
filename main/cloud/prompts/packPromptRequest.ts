/*
 * Prepares what a prompt request sends: the content as JSON and up to two pictures in one form.
 * The content and the prepared pictures also feed the request signature, so a change to either
 * makes it another request for the registry.
 */
import type { PromptGenerationRequest } from '../../../shared/records/prompt.ts';
import { createBlob } from '../createBlob.ts';
import { readValidatedImageFile } from '../../images/readValidatedImageFile.ts';
import { type PreparedCloudImage, prepareCloudImage } from '../prepareCloudImage.ts';
import type { FileCheck } from '../../files/ownFiles.ts';
import type { PromptImages } from './promptRequestSignature.ts';

/** What the model is told, as it is sent. */
export function createPromptContent(
  { providerId, modelId, productName, style, scene, extraRequirements }: Omit<PromptGenerationRequest, 'mediaType'>,
  mediaType: NonNullable<PromptGenerationRequest['mediaType']>,
) {
  // Missing texts become empty strings, so these members are present in the JSON.
  return {
    mediaType,
    providerId,
    modelId,
    productName: productName ?? '',
    style: style ?? '',
    scene: scene ?? '',
    extraRequirements: extraRequirements ?? '',
  };
}

/** The form that is sent, with its pictures fitted to the model. */
export async function packPromptRequest(
  requireOwnFiles: FileCheck,
  { productImagePath, referenceImagePath }: Pick<PromptGenerationRequest, 'productImagePath' | 'referenceImagePath'>,
  content: object,
): Promise<{ body: FormData; images: PromptImages }> {
  // Missing and empty paths both drop out here, as they do in prepare.
  const paths = [productImagePath, referenceImagePath].flatMap((path) => path || []);
  // Stands before the first read, so a path that fails the check is not opened.
  await requireOwnFiles(paths);
  const prepare = async (path: string | undefined, label: string): Promise<PreparedCloudImage | null> =>
    path ? prepareCloudImage(await readValidatedImageFile(path, label)) : null;
  const images = {
    product: await prepare(productImagePath, '商品图'),
    reference: await prepare(referenceImagePath, '参考图'),
  };
  const body = new FormData();
  // JSON leaves out undefined members, so a single request carries no targets.
  body.set('request', JSON.stringify(content));
  const attach = (name: string, image: PreparedCloudImage | null): void => {
    if (image) body.set(name, createBlob(image.bytes, image.mimeType), image.fileName);
  };
  attach('productImage', images.product);
  attach('referenceImage', images.reference);
  // The pictures go back too, so that the signature is taken from the very bytes that are sent.
  return { body, images };
}
