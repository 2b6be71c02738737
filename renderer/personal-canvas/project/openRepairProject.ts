/*
 * Opens the project that retouches a picture and creates it when there is none. Opens with the
 * same key share one promise for a short while. Behind it, a search with creation races against
 * repeated searches of the project list, under one time limit. Whoever changes a stored project
 * has to empty the shared answers, as saveMigratedProject does after saving.
 */
import type { CanvasProject, CanvasProjectSummary, CanvasRepairSource } from '../../../shared/records/canvas.ts';
import type { PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import { assertPersonalCanvasSize } from '../engine/document/personalCanvasLimits.ts';
import { documentToProjectNodes } from './documentToProjectNodes.ts';
import { loadCanvasImageElement } from './loadCanvasImageElement.ts';
import { withPersonalCanvasTimeout } from './personalCanvasTimeouts.ts';
import {
  hasSameOriginal,
  isRepairProject,
  isSamePersonalCanvasRepairSource,
  repairSourceKey,
  repairSourceOfProject,
  withPictureSize,
} from './repairSources.ts';
import { createEditableImageDocumentForSource } from './sourceDocument.ts';

const searchedProjects = 40;
/**
 * In milliseconds. Polling waits 1000 + 15 × 300 = 5500 in all, so it can run out of tries before
 * this limit unless the searches themselves take long.
 */
const openLimit = 8000;
const pollDelays = { first: 1000, next: 300 };
const pollTries = 16;
/** How long opens of the same picture share one answer. */
const cachePeriod = 2500;

interface OpenedRepairProject {
  project: CanvasProject;
  source: CanvasRepairSource;
}

export interface NewProjectOptions {
  gridEnabled: boolean;
  snapEnabled: boolean;
}

const delay = (milliseconds: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, milliseconds));

/** The newest project that retouches the source's picture. */
export async function findRepairProjectForSource(source: CanvasRepairSource): Promise<CanvasProject | null> {
  // The originals are compared only after the sources have matched.
  const isWanted = (stored: CanvasRepairSource | null): boolean =>
    isSamePersonalCanvasRepairSource(source, stored) && hasSameOriginal(source, stored!);
  // Whole projects are large. Only those are read that can be the one.
  const mayFit = ({ repairSource }: CanvasProjectSummary): boolean => !repairSource || isWanted(repairSource);
  // The limit counts personal projects before mayFit sorts them out, so a match in place 41 isn't
  // found. Summaries without a source stay in, because only the whole project can tell.
  const candidates = (await window.lensmora.listCanvasProjects())
    .filter(({ canvasKind }) => canvasKind === 'personal')
    .toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt))
    .slice(0, searchedProjects)
    .filter(mayFit);
  // A project that can't be read counts as null, so it doesn't end the whole search. The answers
  // keep the order of the candidates, which makes the first match the newest.
  const projects = await Promise.all(
    candidates.map(({ id }) => window.lensmora.getCanvasProject(id).catch(() => null)),
  );
  return (
    projects.find((project) => project && isRepairProject(project) && isWanted(repairSourceOfProject(project))) ?? null
  );
}

/**
 * Fields of the caller's source win over the stored ones, but the size is the project's.
 */
function answerFound(found: CanvasProject, source: CanvasRepairSource): OpenedRepairProject {
  const project = withPictureSize(found);
  const { width: naturalWidth, height: naturalHeight } = project;
  return { project, source: { ...repairSourceOfProject(project), ...source, naturalWidth, naturalHeight } };
}

export async function findOrCreateRepairProject(
  source: CanvasRepairSource,
  { gridEnabled, snapEnabled }: NewProjectOptions,
): Promise<OpenedRepairProject> {
  const found = await findRepairProjectForSource(source);
  if (found) return answerFound(found, source);
  // The picture is read only now, as a found project brings its own size.
  const sized = await ensureSourceNaturalSize(source);
  const { naturalWidth: width, naturalHeight: height } = sized;
  // This id doesn't reach the project: the nodes take the ids of the layers, and the save is sent
  // without one.
  const document = createEditableImageDocumentForSource('personal-draft', sized, width, height);
  const project = await window.lensmora.saveCanvasProject({
    canvasKind: 'personal',
    title: `${source.title || '图片'} · 修复`,
    width,
    height,
    background: 'transparent',
    nodes: documentToProjectNodes(document, sized),
    repairSource: sized,
    gridEnabled,
    snapEnabled,
  });
  return { project: withPictureSize(project), source: sized };
}

/** Finds a project that was stored while its answer is slow to arrive. */
export async function pollForRepairProject(
  source: CanvasRepairSource,
  isNeeded: () => boolean = () => true,
): Promise<OpenedRepairProject> {
  // isNeeded is asked again after the pause, since the other search may have settled meanwhile.
  // The error below then comes after the race is over and reaches nobody.
  for (let tries = 0; tries < pollTries && isNeeded(); tries += 1) {
    await delay(tries === 0 ? pollDelays.first : pollDelays.next);
    const project = isNeeded() ? await findRepairProjectForSource(source) : null;
    if (project) return answerFound(project, source);
  }
  throw new Error('修图项目创建超时，请重试；已经保存的项目可从项目列表直接打开。');
}

const openProjects = new Map<string, Promise<OpenedRepairProject>>();

/** The project of the source's picture, made when there is none yet. */
export function openRepairProjectForSource(
  source: CanvasRepairSource,
  options: NewProjectOptions,
): Promise<OpenedRepairProject> {
  // The options aren't part of the key: a second open within the period gets the project of the
  // first, whatever its grid settings.
  const key = repairSourceKey(source);
  const shared = openProjects.get(key);
  if (shared) return shared;
  const open = withPersonalCanvasTimeout(
    findOrPoll(source, options),
    openLimit,
    '修图项目打开超时；已经保存的项目可从项目列表直接打开。',
  );
  // A failed open is shared too until its entry goes. The period runs from the start of the open,
  // so one that takes 4 seconds leaves the map while it is still running.
  openProjects.set(key, open);
  setTimeout(() => {
    // After forgetOpenedProjects a newer open may stand under this key, and the timer of the old
    // one must not remove it.
    if (openProjects.get(key) === open) openProjects.delete(key);
  }, cachePeriod);
  return open;
}

/** To be called when a project was changed or deleted: an answer from before would bring its old state back. */
export const forgetOpenedProjects = (): void => openProjects.clear();

async function findOrPoll(source: CanvasRepairSource, options: NewProjectOptions): Promise<OpenedRepairProject> {
  let isSettled = false;
  try {
    // The save may have stored the project although its answer is late; polling then finds it. The
    // first to settle decides, with an error as well.
    return await Promise.race([
      findOrCreateRepairProject(source, options),
      pollForRepairProject(source, () => !isSettled),
    ]);
  } finally {
    // Stops the polling on success and on failure; otherwise it would go on reading projects in
    // the background.
    isSettled = true;
  }
}

/** The source with the size of its picture, which is read when the source doesn't know it. */
export async function ensureSourceNaturalSize(source: CanvasRepairSource): Promise<CanvasRepairSource> {
  // Zero, negative and NaN sizes count as unknown. The limits below are checked for known sizes
  // too.
  const isKnown = source.naturalWidth > 0 && source.naturalHeight > 0;
  const { naturalWidth, naturalHeight } = isKnown ? source : await loadCanvasImageElement(source.imagePath);
  assertPersonalCanvasSize(naturalWidth, naturalHeight);
  return isKnown ? source : { ...source, naturalWidth, naturalHeight };
}

/** Stores a document that had to be brought up to date for the editor. */
export async function saveMigratedProject(
  project: CanvasProject,
  document: PersonalCanvasDocument,
  source: CanvasRepairSource,
): Promise<CanvasProject> {
  // The history is passed on as it was stored, and graphRevision is the one the project was read
  // with.
  const saved = await window.lensmora.saveCanvasProject({
    id: project.id,
    canvasKind: 'personal',
    title: project.title,
    width: document.width,
    height: document.height,
    background: 'transparent',
    nodes: documentToProjectNodes(document, source),
    graphRevision: project.graphRevision,
    repairSource: source,
    personalCanvasHistory: project.personalCanvasHistory,
    gridEnabled: project.gridEnabled,
    snapEnabled: project.snapEnabled,
  });
  // Done after the save, so that an answer fetched while it was running is dropped as well.
  forgetOpenedProjects();
  return saved;
}
