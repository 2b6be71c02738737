import { activeProjectStorageKeys, canvasViewKeyPrefixes, panelWidthStorageKeys } from '../page/pageStorage.ts';
import type { SettingsPreferences } from '../page/SettingsPreferences.ts';

type CanvasSettings = SettingsPreferences['canvas'];

/** What each setting lets the canvases remember, by the beginnings of the storage's keys. */
const traces: Partial<Record<keyof CanvasSettings, string[]>> = {
  reopenLastProject: Object.values(activeProjectStorageKeys),
  rememberView: Object.values(canvasViewKeyPrefixes),
  rememberPersonalPanelWidths: [panelWidthStorageKeys.personal],
  rememberInfinitePanelWidths: [panelWidthStorageKeys.infinite],
};

/** What a setting that is switched off let the canvases remember goes at once. */
export function forgetCanvasTraces(patch: Partial<CanvasSettings>): void {
  const unwanted = Object.entries(traces).flatMap(([setting, keys]) =>
    patch[setting as keyof CanvasSettings] === false ? keys : [],
  );
  for (const key of Object.keys(localStorage)) {
    if (unwanted.some((beginning) => key.startsWith(beginning))) localStorage.removeItem(key);
  }
}
