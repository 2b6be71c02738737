import type { ReactNode } from 'react';
import type { ImageExportFormat } from '../../shared/records/generation.ts';
import type { StorageStatus } from '../../shared/records/library.ts';
import type { CanvasAutoSaveSettings } from '../page/pageStorage.ts';
import type { SettingsPreferences } from '../page/SettingsPreferences.ts';

export type SettingsTabId = 'updates' | 'personalization' | 'generation' | 'canvas' | 'notifications' | 'storage';
/** The look has a reset of its own. */
export type ResettableTabId = Exclude<SettingsTabId, 'personalization'>;

interface Choice {
  value: string;
  label: string;
}

/** Everything that the settings show and change belongs to the page around them. */
export interface SettingsPageProps {
  personalizationPanel: ReactNode;
  preferences: SettingsPreferences;
  /** Empty until it is known. */
  defaultExportDir: string;
  exportFormat: ImageExportFormat;
  /** The model that the next start begins with; the other defaults follow from what it offers. */
  selectedModelValue: string;
  modelOptions: readonly (Choice & { disabled: boolean })[];
  supportedAspectRatios: readonly string[];
  /** Its qualities, or its sizes where it has those instead. */
  qualityOptions: readonly Choice[];
  selectedQualityValue: string;
  selectedQualityLabel: string;
  /** Null until the wallet is loaded. */
  walletBalancePoints: number | null;
  canvasAutoSaveEnabled: boolean;
  canvasAutoSaveDelayMs: number;
  /** Why an update may not be installed now; empty when nothing keeps it. */
  updateInstallBlockedReason: string;
  onGenerationDefaultsChange: (patch: Partial<SettingsPreferences['generation']>) => void;
  onDefaultQualityChange: (value: string) => void;
  onPreferenceSectionChange: <Section extends Exclude<keyof SettingsPreferences, 'version'>>(
    section: Section,
    patch: Partial<SettingsPreferences[Section]>,
  ) => void;
  onCanvasAutoSaveChange: (patch: Partial<CanvasAutoSaveSettings>) => void;
  onResetCanvasLayout: (canvas: 'personal' | 'infinite') => void;
  onModelChange: (value: string) => void;
  onExportFormatChange: (format: ImageExportFormat) => void;
  onChooseExportFolder: () => void;
  onOpenWalletDetails: () => void;
  /** Answers what the reset has changed outside the preferences. */
  onResetTab: (tab: ResettableTabId) => Promise<{ storageStatus: StorageStatus } | void>;
  onOpenTutorial: () => void;
  onOpenFeedback: () => void;
}
