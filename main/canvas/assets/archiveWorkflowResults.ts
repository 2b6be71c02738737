/*
 * Copies files one after another into a folder for the workflow and product, and returns the new
 * paths in the order of the given ones. The first failed copy ends the call and leaves the earlier
 * copies in place.
 */
import { copyFile, mkdir } from 'node:fs/promises';
import { extname, join, resolve } from 'node:path';
import { isPictureOrFilm } from '../../files/ownFiles.ts';
import { toPathSegment } from '../../files/canvasAssetNames.ts';

export interface WorkflowArchiveRequest {
  outputDirectory: string;
  projectTitle: string;
  /** The name of the product picture. */
  skuTitle: string;
  nodeId: string;
  nodeTitle: string;
  paths: string[];
}

/** Copies what one step of a run has made into the user's folder, sorted by workflow and product. */
export async function archiveWorkflowResults(request: WorkflowArchiveRequest): Promise<string[]> {
  const { outputDirectory, projectTitle, skuTitle, nodeId, nodeTitle, paths } = request;
  const folder = join(resolve(outputDirectory), toPathSegment(projectTitle), toPathSegment(skuTitle));
  await mkdir(folder, { recursive: true });
  // Tells apart steps that share a title, as far as the first 12 characters of their ids differ.
  const nodeKey = toPathSegment(nodeId).slice(0, 12);
  const targets: string[] = [];
  for (const [index, path] of paths.entries()) {
    // Counts from 1 with two digits: index 0 gives '01' and index 99 gives '100'.
    const number = String(index + 1).padStart(2, '0');
    const extension = isPictureOrFilm(path) ? extname(path) : '.png';
    const name = `${toPathSegment(nodeTitle)}-${nodeKey}-${number}${extension}`;
    const target = join(folder, name);
    // copyFile replaces an existing target, so archiving the same step again under the same titles
    // overwrites its earlier results number by number.
    await copyFile(resolve(path), target);
    targets.push(target);
  }
  return targets;
}
