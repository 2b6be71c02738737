import { type Obstacle, readObstacle } from '../../shared/obstacles.ts';
import type { LensmoraApi } from '../../bridge/createLensmoraApi.ts';
import type { Notices } from './createNotices.ts';
import { countCharacters, describeWorkspaceChange } from './describeWorkspaceChange.ts';
import type { GenerationWorkspaceSnapshot } from './generationWorkspaceSnapshot.ts';
import { writeGenerationWorkspace } from './generationWorkspaceText.ts';
import { removeLegacyWorkspaceSnapshot, writeLegacyWorkspaceSnapshot } from './legacyWorkspaceSnapshot.ts';

/** Of a longer workspace only what has changed since it was last saved whole travels, while that is short itself. */
const shortText = 50_000;

/** Brings the workspace into the library, or into the browser's storage as long as the library takes nothing. */
export function createWorkspaceSaving(bridge: LensmoraApi, { showToast }: Notices) {
  /** The last text that was sent to the library, and the last one that was sent whole. */
  let savedPieces: string[] | null = null;
  let wholePieces: string[] | null = null;
  let lastSave: Promise<Obstacle | undefined> = Promise.resolve(undefined);
  let isFailing = false;

  /**
   * Completes, also without anything new to save, when the last save has ended. Never fails, but says what stood in the
   * way.
   */
  function saveGenerationWorkspace(
    userId: string,
    snapshot: GenerationWorkspaceSnapshot,
  ): Promise<Obstacle | undefined> {
    const pieces = writeGenerationWorkspace(snapshot);
    const news = savedPieces && describeWorkspaceChange(savedPieces, pieces);
    if (!news || news.text || news.from < news.to) {
      savedPieces = pieces;
      lastSave = writeSnapshot(userId, snapshot, pieces);
    }
    return lastSave;
  }

  async function writeSnapshot(
    userId: string,
    snapshot: GenerationWorkspaceSnapshot,
    pieces: string[],
  ): Promise<Obstacle | undefined> {
    const saveWhole = (): Promise<void> => {
      wholePieces = pieces;
      return bridge.saveGenerationWorkspaceSnapshot(userId, pieces.join(''));
    };
    const change = wholePieces && describeWorkspaceChange(wholePieces, pieces);
    const isSmall = change && change.text.length < shortText && countCharacters(pieces) > shortText;
    try {
      // A change is refused when the library holds another text than was last saved whole, as after a failed save.
      if (isSmall) await bridge.saveGenerationWorkspaceSnapshot(userId, change).catch(saveWhole);
      else await saveWhole();
      removeLegacyWorkspaceSnapshot(userId);
      if (isFailing) showToast('生成工作区已恢复自动保存。', 'success');
      isFailing = false;
      return undefined;
    } catch (error) {
      forgetSaved();
      const isCopied = writeLegacyWorkspaceSnapshot(userId, snapshot);
      if (!isFailing) {
        const message = isCopied
          ? '生成工作区数据库保存失败，已临时回退到浏览器存储。'
          : '生成工作区保存失败，请立即导出重要结果并检查本地磁盘。';
        showToast(message, 'error');
      }
      isFailing = true;
      return readObstacle(error);
    }
  }

  /** The library may hold another text now: the next one travels whole. */
  function forgetSaved(): void {
    savedPieces = null;
    wholePieces = null;
  }

  return { saveGenerationWorkspace, forgetSaved };
}
