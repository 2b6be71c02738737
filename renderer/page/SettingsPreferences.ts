/*
 * The shape of the user's settings, grouped by the part of the app they concern; it holds types
 * only, so checks and defaults belong to whoever reads or writes them.
 */
import type { ExportFilePreferences } from '../../shared/records/library.ts';
import type { ImageQuality } from '../../shared/records/models.ts';

/** The user's settings as they are kept on this computer. */
export interface SettingsPreferences {
  /**
   * A literal, not a number: settings of any other version do not fit this type and have to be
   * converted first.
   */
  version: 2;
  generation: {
    defaultAspectRatio: string;
    defaultQuality: ImageQuality;
    /** Empty for the vendor's cloud models. */
    defaultSizePresetId: string;
    defaultOutputCount: number;
    confirmBeforeGeneration: boolean;
    lowBalanceReminderEnabled: boolean;
    lowBalanceThresholdPoints: number;
    continuousGenerationReminderEnabled: boolean;
  };
  /**
   * `Required` makes the optional fields of the shared record mandatory here, so code that reads
   * them needs no fallback.
   */
  export: Required<ExportFilePreferences> & {
    autoExportAfterGeneration: boolean;
    openFolderAfterExport: boolean;
  };
  canvas: {
    reopenLastProject: boolean;
    rememberView: boolean;
    newPersonalGrid: boolean;
    newPersonalSnap: boolean;
    rememberPersonalPanelWidths: boolean;
    defaultTemplateId: 'blank' | 'quick-5' | 'detail-9' | 'marketing-11';
    defaultMaxParallelNodes: number;
    continueOnError: boolean;
    rememberInfinitePanelWidths: boolean;
  };
  notifications: {
    imageCompleted: boolean;
    videoCompleted: boolean;
    failureOrPartial: boolean;
    canvasQueueCompleted: boolean;
    watchFolderDiscovered: boolean;
    exportCompleted: boolean;
    exportFailed: boolean;
    /**
     * With a single permitted value each, these two offer no choice; another behavior has to be
     * added to the type first.
     */
    foregroundBehavior: 'in-app';
    backgroundBehavior: 'system';
    showFileLocation: boolean;
  };
  updates: {
    autoCheckOnStartup: boolean;
    notifyWhenDownloaded: boolean;
  };
}
