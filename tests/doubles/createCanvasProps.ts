/*
 * Builds a full set of props for the canvas workspace, with empty lists, nulls and callbacks that
 * do nothing. The given `props` are spread last and replace whole members: a test that passes
 * `autoSaveSettings` must give both its fields, as nothing is merged inside.
 */
import type { InfiniteCanvasWorkspaceProps } from '../../renderer/infinite-canvas/InfiniteCanvasWorkspaceProps.ts';
import { createDefaultSettingsPreferences } from '../../renderer/page/settingsPreferencesStore.ts';

/**
 * Also stands in for `requestAppConfirmation`, so a question to the user gets undefined back.
 */
const ignore = (): void => undefined;

/** An app around the infinite canvas that has no models and wants to know nothing. Nothing is saved by itself. */
export const createCanvasProps = (props: Partial<InfiniteCanvasWorkspaceProps> = {}): InfiniteCanvasWorkspaceProps => ({
  galleryItems: [],
  autoSaveSettings: { enabled: false, delayMs: 30_000 },
  canvasPreferences: createDefaultSettingsPreferences().canvas,
  managedImageModels: [],
  domesticImageModels: [],
  managedVideoModels: [],
  promptServiceConfig: null,
  activeProjectId: null,
  onActiveProjectIdChange: ignore,
  onGalleryItemAdded: ignore,
  onPreviewImage: ignore,
  onPreviewVideo: ignore,
  onOpenPromptGenerator: ignore,
  onOpenGuide: ignore,
  requestAppConfirmation: ignore,
  onRefreshStatus: ignore,
  onTaskSystemNotification: ignore,
  showToast: ignore,
  onOpenRepair: ignore,
  onDirtyChange: ignore,
  onGenerationActivityChange: ignore,
  ...props,
});
