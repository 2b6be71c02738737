import { mapWithLimit } from '../../../shared/mapWithLimit.ts';
import type { CanvasProject, CanvasProjectSummary } from '../../../shared/records/canvas.ts';
import { createStore } from '../../utils/createStore.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import type { CanvasRect } from '../engine/document/PersonalCanvasDocument.ts';
import { forgetOpenedProjects } from '../project/openRepairProject.ts';
import { isRepairProject, repairSourceOfProject } from '../project/repairSources.ts';

export interface PersonalCanvasProjectCard extends CanvasProjectSummary {
  previewPath?: string | undefined;
  /** Made by the older, free canvas. */
  legacy: boolean;
}

/** Whole projects are read for their previews, beside the user's work. */
const readsAtOnce = 4;

export type RepairProjectList = ReturnType<typeof createRepairProjectList>;

/** The user's retouch projects, the last changed first. */
export function createRepairProjectList() {
  const store = createStore<{ cards: PersonalCanvasProjectCard[]; isLoading: boolean; error: string }>({
    cards: [],
    isLoading: true,
    error: '',
  });
  let lastRequest = 0;

  /** Only the newest of several refreshes counts. */
  async function refreshRepairProjectList(): Promise<void> {
    const request = ++lastRequest;
    const isNewest = (): boolean => request === lastRequest;
    store.set({ isLoading: true, error: '' });
    let projects: CanvasProjectSummary[];
    try {
      projects = await window.lensmora.listCanvasProjects();
    } catch (error) {
      if (isNewest()) store.set({ isLoading: false, error: errorMessage(error, '读取修图项目失败，请重试。') });
      return;
    }
    if (!isNewest()) return;
    const listed = projects
      .filter(({ canvasKind }) => canvasKind === 'personal')
      .toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt));
    const known = new Map(store.get().cards.map((card) => [card.id, card]));
    const cards = listed.map((project) => {
      const card = known.get(project.id);
      return card?.updatedAt === project.updatedAt ? card : toCard(project);
    });
    store.set({ cards, isLoading: false });
    const unknown = listed.filter((project) => !hasPicture(project));
    await mapWithLimit(unknown, readsAtOnce, async (project) => {
      if (!isNewest()) return;
      const card = await readCard(project);
      if (!isNewest()) return;
      store.set((state) => ({ cards: state.cards.map((shown) => (shown.id === card.id ? card : shown)) }));
    });
  }

  /** One after another; those before a failure stay deleted. */
  async function deleteRepairProjects(projectIds: readonly string[]): Promise<void> {
    try {
      for (const id of projectIds) await window.lensmora.deleteCanvasProject(id);
      store.set(({ cards }) => ({ cards: cards.filter(({ id }) => !projectIds.includes(id)) }));
    } finally {
      forgetOpenedProjects();
      void refreshRepairProjectList();
    }
  }

  /** Answers that are still on their way are dropped. */
  const stop = (): void => void (lastRequest += 1);

  return { store, refreshRepairProjectList, deleteRepairProjects, stop };
}

const toCard = (project: CanvasProjectSummary): PersonalCanvasProjectCard => ({
  ...project,
  previewPath: project.thumbnailPath ?? project.repairSource?.imagePath,
  legacy: false,
});

/** Of the picture that a card shows: a save draws what the crop leaves. */
export function findPreviewRatio({ previewPath, repairSource, width, height }: PersonalCanvasProjectCard): number {
  const crop = previewPath === repairSource?.imagePath ? null : (repairSource?.cropRect as CanvasRect | undefined);
  return crop ? crop.width / crop.height : width / height;
}

/** Every save stores one. Whole projects are read only for those that were last saved before that. */
const hasPicture = ({ repairSource, thumbnailPath }: CanvasProjectSummary): boolean =>
  Boolean(repairSource && thumbnailPath);

/** With the picture of the last manual save, and whether the editor can open the project. */
async function readCard(summary: CanvasProjectSummary): Promise<PersonalCanvasProjectCard> {
  try {
    const [project, versions] = await Promise.all([
      window.lensmora.getCanvasProject(summary.id),
      window.lensmora.listCanvasProjectVersions(summary.id),
    ]);
    const newest = versions.toSorted((a, b) => b.version - a.version).find(({ thumbnailPath }) => thumbnailPath);
    return {
      ...summary,
      previewPath: newest?.thumbnailPath ?? (project ? projectPreviewPath(project) : summary.thumbnailPath),
      legacy: project !== null && !isRepairProject(project),
    };
  } catch {
    return toCard(summary);
  }
}

interface PictureNode {
  type?: string;
  role?: string;
  sourcePath?: string;
}

/** The picture that stands for a project that was never saved by hand. */
export function projectPreviewPath(project: CanvasProject): string | undefined {
  const source = project.thumbnailPath || repairSourceOfProject(project)?.imagePath;
  if (source) return source;
  const pictures = (project.nodes as PictureNode[]).filter(({ type }) => type === 'image' || type === 'aiResult');
  return pictures.find(({ sourcePath }) => sourcePath)?.sourcePath;
}

/** A text that is no time is shown as it is. */
export function formatProjectDate(text: string): string {
  const date = new Date(text);
  if (Number.isNaN(date.getTime())) return text;
  const twoDigits = { month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit' } as const;
  return date.toLocaleString('zh-CN', { year: 'numeric', ...twoDigits });
}
