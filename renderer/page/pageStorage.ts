/*
 * Reads and writes small page choices in browser storage, one key or a few per choice: start-up
 * model, layouts, panel widths, export, auto-save, sidebar and the projects last open. Writes go
 * through `keep`, which swallows a failing write, while removals call `localStorage` directly.
 * What is read back is checked first where a range or a fixed set applies: numbers are clamped and
 * unknown choices give way to a default. The project ids are tied to the last user, so
 * `recallActiveProjects` must run with the new user's id before they are relied on.
 */
import { clamp } from '../../shared/clamp.ts';
import { type ProviderId, providerConfigs } from '../../shared/imageModelChoices.ts';
import type { ImageExportFormat } from '../../shared/records/generation.ts';
import { getPageStorage } from '../utils/getPageStorage.ts';
import { exportFormats } from '../works/exportFormats.ts';
import type { GalleryViewMode, WorkspaceLayout } from './AppState.ts';

// The page's choices that belong to this computer, not to an account. Readers never fail on what they find.

export interface CanvasAutoSaveSettings {
  enabled: boolean;
  /**
   * Milliseconds, held between 5,000 and 300,000 by `clampAutoSaveDelay`.
   */
  delayMs: number;
}

export interface InfinitePanelWidths {
  left: number;
  right: number;
}

type LayoutPage = 'image' | 'video';

export const startupModelStorageKeys = {
  provider: 'lensmora.providerId',
  // One key per provider, so going back to a provider finds the model last stored for it.
  model: (providerId: string) => `lensmora.modelId.${providerId}`,
};
export const pageLayoutStorageKeys: Record<LayoutPage, string> = {
  image: 'lensmora.layout.image.v2',
  video: 'lensmora.layout.video',
};
export const panelWidthStorageKeys = {
  personal: 'lensmora.personalCanvasPanelWidths',
  infinite: 'lensmora.infiniteCanvasLayout',
};
export const activeProjectStorageKeys = {
  personal: 'lensmora.activePersonalCanvasProjectId',
  infinite: 'lensmora.activeInfiniteCanvasProjectId',
};
/** The project's id follows. */
export const canvasViewKeyPrefixes = {
  personal: 'lensmora.personalCanvasView.',
  infinite: 'lensmora.infiniteCanvasView.',
};
/**
 * Compared with the user signing in, to tell whether the stored project ids are still theirs.
 */
const lastUserKey = 'lensmora.lastUserId';
const exportFormatKey = 'lensmora.exportFormat';
const galleryViewKey = 'lensmora.galleryViewMode';
const exportFolderKey = 'lensmora.defaultExportDir';
const autoSaveKeys = { enabled: 'lensmora.canvasAutoSaveEnabled', delay: 'lensmora.canvasAutoSaveDelayMs' };
const sidebarKey = 'tovira.sidebarCollapsed';
const startupSettingsKey = 'lensmora.lastStartupSettings';
const migrationNoticeKey = 'lensmora.pendingLegacyDoubaoMigrationNotice';

export const defaultPageLayouts: Record<LayoutPage, WorkspaceLayout> = {
  image: { splitPercent: 36, resultHeight: 350 },
  video: { splitPercent: 42, resultHeight: 240 },
};
export const defaultCanvasAutoSave: CanvasAutoSaveSettings = { enabled: true, delayMs: 30_000 };
export const defaultInfinitePanelWidths: InfinitePanelWidths = { left: 230, right: 280 };

/**
 * Zero counts as missing, just like NaN: null and `'0'` both give the fallback, while `'42'` gives
 * 42. Negative numbers and Infinity pass and are left to the clamp of the caller.
 */
const numberOr = (value: unknown, fallback: number): number => Number(value) || fallback;

export function clampPageLayout(layout: WorkspaceLayout): WorkspaceLayout {
  // Only the height is rounded. A split of 80 with a height of 100 becomes 68 and 150; a split of
  // 41.5 stays as it is.
  return {
    splitPercent: clamp(numberOr(layout.splitPercent, 50), 30, 68),
    resultHeight: clamp(Math.round(numberOr(layout.resultHeight, 220)), 150, 420),
  };
}

export function clampAutoSaveDelay(milliseconds: number): number {
  // 3,000 becomes 5,000 and 400,000 becomes 300,000, but 0 becomes the default 30,000, since
  // `numberOr` takes it for missing.
  return clamp(Math.round(numberOr(milliseconds, defaultCanvasAutoSave.delayMs)), 5000, 300_000);
}

export function clampInfinitePanelWidths(widths: InfinitePanelWidths): InfinitePanelWidths {
  // The right panel has the higher minimum: widths of 100 on both sides become 180 and 220.
  return {
    left: clamp(Math.round(numberOr(widths.left, defaultInfinitePanelWidths.left)), 180, 420),
    right: clamp(Math.round(numberOr(widths.right, defaultInfinitePanelWidths.right)), 220, 420),
  };
}

/** What finds no room in a full storage still holds for the open page. */
export function keep(key: string, text: string, storage: Pick<Storage, 'setItem'> | null = getPageStorage()): void {
  // A null storage makes this a silent no-op. Callers are not told whether the text was kept.
  try {
    storage?.setItem(key, text);
  } catch {
    // The next start begins as before.
  }
}

/** The record stored under a key, or null when there is none. */
export function readRecord(
  key: string,
  storage: Pick<Storage, 'getItem'> | null = getPageStorage(),
): Record<string, unknown> | null {
  try {
    // A missing key or storage is read as the JSON text `null`, which parses without an error.
    const value: unknown = JSON.parse(storage?.getItem(key) ?? 'null');
    // An array passes as well; the named fields that callers look up on it are then undefined and
    // take their defaults.
    return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : null;
  } catch {
    return null;
  }
}

export function isKnownProvider(value: unknown): value is ProviderId {
  // Own keys only, so an inherited name such as `toString` is no provider.
  return typeof value === 'string' && Object.hasOwn(providerConfigs, value);
}

export function readStoredProviderId(): ProviderId {
  const stored = localStorage.getItem(startupModelStorageKeys.provider);
  return isKnownProvider(stored) ? stored : 'tovira-cloud';
}

export function readStoredModelId(providerId: ProviderId): string {
  // The stored id is not compared with the models on offer here; `readStartupImageModel` does that
  // afterwards.
  return localStorage.getItem(startupModelStorageKeys.model(providerId)) || providerConfigs[providerId].defaultModel;
}

export function storeStartupModel(providerId: string, modelId?: string): void {
  keep(startupModelStorageKeys.provider, providerId);
  // Without a model id, the one stored earlier for this provider stays.
  if (modelId) keep(startupModelStorageKeys.model(providerId), modelId);
}

/** What the image workspace's start-up defaults were at the last start. */
export const readStartupSettings = (): string | null => localStorage.getItem(startupSettingsKey);
export const keepStartupSettings = (settings: string): void => keep(startupSettingsKey, settings);

export function storeMigrationNotice(notice: string): void {
  keep(migrationNoticeKey, notice);
}

/** The notice of a replaced start-up model; given out once. */
export function takeMigrationNotice(): string | null {
  const notice = localStorage.getItem(migrationNoticeKey);
  if (notice) localStorage.removeItem(migrationNoticeKey);
  return notice;
}

export function readExportFormat(): ImageExportFormat {
  const stored = localStorage.getItem(exportFormatKey);
  // Searching the list yields a value of the right type; text that is not in it becomes `png`.
  return exportFormats.find((format) => format === stored) ?? 'png';
}

export function storeExportFormat(format: ImageExportFormat): void {
  keep(exportFormatKey, format);
}

export function readExportFolder(): string {
  return localStorage.getItem(exportFolderKey) ?? '';
}

export function storeExportFolder(folder: string): void {
  keep(exportFolderKey, folder);
}

export function readGalleryViewMode(): GalleryViewMode {
  const stored = localStorage.getItem(galleryViewKey);
  return stored === 'personalCanvas' || stored === 'infiniteCanvas' ? stored : 'works';
}

export function storeGalleryViewMode(mode: GalleryViewMode): void {
  keep(galleryViewKey, mode);
}

/** Drafts have no lasting id and count as no project. */
export function readActiveProjectId(key: string): string | null {
  const id = localStorage.getItem(key);
  return id && !id.startsWith('draft-') ? id : null;
}

/** The projects to open again for a user who signs in. Those of whoever was here before are forgotten. */
export function recallActiveProjects(userId: string): Record<'personal' | 'infinite', string | null> {
  const { personal, infinite } = activeProjectStorageKeys;
  // With no last user on record the current one stands in, so the ids stay. For a different user
  // both are removed before they are read below.
  if ((localStorage.getItem(lastUserKey) ?? userId) !== userId) {
    localStorage.removeItem(personal);
    localStorage.removeItem(infinite);
  }
  // Must follow the comparison above, which would otherwise find the new user already stored and
  // forget nothing.
  keep(lastUserKey, userId);
  return { personal: readActiveProjectId(personal), infinite: readActiveProjectId(infinite) };
}

export function writeOptionalKey(key: string, value: string | null | undefined): void {
  // An absent value removes the key, so that no text such as `null` is later read as an id.
  if (value) keep(key, value);
  else localStorage.removeItem(key);
}

export function readCanvasAutoSave(): CanvasAutoSaveSettings {
  // A missing switch counts as on, and any text other than `true` as off. A missing delay becomes
  // 0 through `Number(null)` and so takes the default.
  return {
    enabled: (localStorage.getItem(autoSaveKeys.enabled) ?? 'true') === 'true',
    delayMs: clampAutoSaveDelay(Number(localStorage.getItem(autoSaveKeys.delay))),
  };
}

export function storeCanvasAutoSave({ enabled, delayMs }: CanvasAutoSaveSettings): void {
  keep(autoSaveKeys.enabled, String(enabled));
  keep(autoSaveKeys.delay, String(clampAutoSaveDelay(delayMs)));
}

export function readPageLayout(page: LayoutPage): WorkspaceLayout {
  const stored = readRecord(pageLayoutStorageKeys[page]);
  // The page's own defaults fill the gaps before the clamp can apply its general 50 and 220: a
  // video page with nothing stored gets 42 and 240.
  const initial = defaultPageLayouts[page];
  return clampPageLayout({
    splitPercent: numberOr(stored?.['splitPercent'], initial.splitPercent),
    resultHeight: numberOr(stored?.['resultHeight'], initial.resultHeight),
  });
}

export function storePageLayout(page: LayoutPage, layout: WorkspaceLayout): void {
  keep(pageLayoutStorageKeys[page], JSON.stringify(clampPageLayout(layout)));
}

export function readInfinitePanelWidths(): InfinitePanelWidths {
  const stored = readRecord(panelWidthStorageKeys.infinite);
  // A missing side becomes NaN and takes its default inside the clamp: a stored `{ left: 500 }`
  // gives 420 and 280.
  return stored
    ? clampInfinitePanelWidths({ left: Number(stored['left']), right: Number(stored['right']) })
    : defaultInfinitePanelWidths;
}

export function readSidebarCollapsed(): boolean {
  try {
    return localStorage.getItem(sidebarKey) === 'true';
  } catch {
    // A storage that cannot be read leaves the sidebar open.
    return false;
  }
}

export function storeSidebarCollapsed(isCollapsed: boolean): void {
  keep(sidebarKey, String(isCollapsed));
}
