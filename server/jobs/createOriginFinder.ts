import type { ImageRequest } from '../render/contract.ts';
import type { Assets } from '../storage/Assets.ts';
import type { FileStore } from '../storage/FileStore.ts';
import type { ImageOrder } from './imageOrder.ts';
import type { Job, Jobs } from './Jobs.ts';

/** Tells how a picture that was made here came to be, from its beginning on. */
export function createOriginFinder(jobs: Jobs, assets: Assets, files: FileStore) {
  const isSame = async (file: string, picture: Buffer): Promise<boolean> =>
    (await files.read(file).catch(() => undefined))?.equals(picture) ?? false;

  async function findMaker(userId: string, picture: Buffer, known: Set<string>) {
    for (const { job, artifact } of jobs.listMakers(userId, picture.length)) {
      // an edit changes what it likes: its picture is a beginning of its own
      if (known.has(job.id) || (job.order as ImageOrder).purpose === 'canvas_ai_edit') continue;
      if (await isSame(artifact.id, picture)) return { job, position: artifact.position };
    }
    return undefined;
  }

  return async (userId: string, picture: Buffer): Promise<ImageRequest['origin']> => {
    const known = new Set<string>();
    const prompts: string[] = [];
    let photo = picture;
    for (;;) {
      const maker = await findMaker(userId, photo, known);
      if (!maker) return prompts.length > 0 ? { photo, prompts } : undefined;
      const { job, position } = maker;
      known.add(job.id);
      prompts.unshift((job.order as ImageOrder).pictures[position]?.prompt ?? '');
      const source = job.inputIds.map((id) => assets.get(userId, id)).find(({ role }) => role === 'source');
      if (!source) return { seed: seedOf(job, position), prompts };
      photo = await files.read(source.file);
    }
  };
}

/** An interrupted picture comes out the same when it is drawn again. */
export const seedOf = ({ id }: Job, position: number): string => `${id}:${position}`;
