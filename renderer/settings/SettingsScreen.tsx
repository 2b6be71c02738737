/*
 * Connects the settings page to the app's state and actions. Values are read from the page state
 * and spread into the page as props; changes go back through the settings, session and export
 * actions or straight into the store. The personalization panel is built here and passed in as a
 * finished element, so the page needs to know nothing of the look or the avatar sync.
 */
import { modelKey } from '../../shared/imageModelChoices.ts';
import { findBalance } from '../page/walletPoints.ts';
import type { AppState } from '../page/AppState.ts';
import { updateInstallBlockedReason } from '../page/updateInstallBlockedReason.ts';
import { usePage, usePageState } from '../page/usePage.ts';
import { PersonalizationPanel } from './personalization/PersonalizationPanel.tsx';
import { SettingsPageV2 } from './SettingsPageV2.tsx';
import { findStartupModel, listStartupModels, listStartupQualities } from './startupModel.ts';
import type { useAccountAvatarSync } from './personalization/useAccountAvatarSync.ts';
import type { PersonalizationBinding } from './personalization/usePersonalizationPreferences.ts';

interface SettingsScreenProps {
  look: PersonalizationBinding;
  /**
   * Takes the changes and the reset of the look, while look itself supplies the preferences and
   * the error. Its sync function reaches the panel only when needsSync is set; otherwise the panel
   * gets undefined.
   */
  avatarSync: ReturnType<typeof useAccountAvatarSync>;
}

/** Joins the settings to the state of the page. */
export function SettingsScreen({ look, avatarSync }: SettingsScreenProps) {
  // Many of these actions are handed on as bare functions, so they have to work when called
  // without their object.
  const { store, session: sessionActions, settings, exports } = usePage();
  // May be missing, in which case the panel gets undefined for both the account name and id.
  const session = usePageState((state) => state.session);
  const shown = usePageState(readSettings);
  return (
    <SettingsPageV2
      {...shown}
      personalizationPanel={
        <PersonalizationPanel
          preferences={look.preferences}
          error={look.error}
          onChange={avatarSync.update}
          onReset={avatarSync.reset}
          accountName={session?.username}
          accountId={session?.accountId}
          onAccountNameSave={sessionActions.saveAccountName}
          avatarSyncing={avatarSync.syncing}
          avatarSyncMessage={avatarSync.message}
          onAvatarSync={avatarSync.needsSync ? avatarSync.sync : undefined}
        />
      }
      onGenerationDefaultsChange={settings.updateGenerationDefaults}
      onDefaultQualityChange={settings.setDefaultQuality}
      onPreferenceSectionChange={settings.updatePreferenceSection}
      onCanvasAutoSaveChange={settings.setCanvasAutoSave}
      onResetCanvasLayout={settings.resetCanvasLayout}
      onModelChange={(value) => {
        // The page gives back just the id that readSettings put in as the option's value, while
        // setStartupModel takes the whole option. The list is read from the store at that moment,
        // not from the last render, and an id that is no longer in it changes nothing.
        const option = listStartupModels(store.get()).find(({ id }) => id === value);
        if (option) settings.setStartupModel(option);
      }}
      onExportFormatChange={settings.setExportFormat}
      onChooseExportFolder={() => void exports.chooseExportFolder()}
      onOpenWalletDetails={() => store.set({ page: 'personal', personalCenterTab: 'overview' })}
      onResetTab={settings.resetSettingsSection}
      onOpenTutorial={() => store.set({ isTutorialOpen: true })}
      onOpenFeedback={() => store.set({ isFeedbackOpen: true })}
    />
  );
}

/**
 * The keys must match the props of SettingsPageV2, because the result is spread into it. Each call
 * builds a new object and a new modelOptions array, so a different identity doesn't mean that a
 * setting has changed.
 */
function readSettings(state: AppState) {
  const { preferences, exportFolder, exportFormat, canvasAutoSave, startupModel, wallet } = state;
  // Read once for the options, the chosen value and its label, so that the three belong to the
  // same state.
  const qualities = listStartupQualities(state);
  return {
    preferences,
    defaultExportDir: exportFolder,
    exportFormat,
    canvasAutoSaveEnabled: canvasAutoSave.enabled,
    canvasAutoSaveDelayMs: canvasAutoSave.delayMs,
    selectedModelValue: modelKey(startupModel),
    modelOptions: listStartupModels(state).map(({ id, displayName, enabled }) => ({
      value: id,
      label: displayName,
      disabled: !enabled,
    })),
    supportedAspectRatios: findStartupModel(state).aspectRatios,
    qualityOptions: qualities.options,
    selectedQualityValue: qualities.value,
    selectedQualityLabel: qualities.label,
    walletBalancePoints: findBalance(wallet),
    updateInstallBlockedReason: updateInstallBlockedReason(state),
  };
}
