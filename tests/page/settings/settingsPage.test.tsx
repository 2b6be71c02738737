/*
 * Renders the settings page and its output count control in a browser and uses them as a person
 * would, by role, label and keyboard. TestPage plays the parent that owns the preferences, and the
 * bridge is a global that the components find by themselves. A test replaces either by passing
 * props or by stubbing the global again before it renders. The tests look mostly at states between
 * two steps: half-typed numbers, failed resets, running downloads and the focus after going back.
 */
import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { userEvent } from 'vitest/browser';
import { OutputCountControl } from '../../../renderer/settings/OutputCountControl.tsx';
import type { SettingsPageProps } from '../../../renderer/settings/SettingsPageProps.ts';
import { SettingsPageV2 } from '../../../renderer/settings/SettingsPageV2.tsx';
import {
  createDefaultSettingsPreferences,
  normalizeSettingsPreferences,
} from '../../../renderer/page/settingsPreferencesStore.ts';
import type { AppUpdateStatus } from '../../../shared/records/app.ts';
import { updateAnnouncements } from '../../../renderer/settings/updates/updateAnnouncements.ts';
import { createScriptedBridge } from '../../doubles/createScriptedBridge.ts';

// Every test gets a fresh bridge, so neither scripted answers nor recorded calls carry over.
beforeEach(() => vi.stubGlobal('lensmora', createScriptedBridge().api));
afterEach(() => vi.unstubAllGlobals());

const nothing = (): void => undefined;

/**
 * Keeps the generation defaults in state and normalizes each patch, so a field shows what came of
 * its own change. The other callbacks do nothing. The given props are spread last and therefore
 * win over everything set here.
 */
function TestPage(props: Partial<SettingsPageProps>) {
  // The function itself is passed, so React calls it for the first render only.
  const [preferences, setPreferences] = useState(createDefaultSettingsPreferences);
  return (
    <SettingsPageV2
      personalizationPanel={null}
      preferences={preferences}
      defaultExportDir=""
      exportFormat="png"
      selectedModelValue="a:b"
      modelOptions={[{ value: 'a:b', label: '阿里 / 千问', disabled: false }]}
      supportedAspectRatios={['1:1']}
      qualityOptions={[{ value: 'standard', label: '标准' }]}
      selectedQualityValue="standard"
      selectedQualityLabel="标准"
      walletBalancePoints={null}
      canvasAutoSaveEnabled
      canvasAutoSaveDelayMs={30_000}
      onCanvasAutoSaveChange={nothing}
      onResetCanvasLayout={nothing}
      updateInstallBlockedReason=""
      onGenerationDefaultsChange={(patch) =>
        setPreferences((known) =>
          normalizeSettingsPreferences({ ...known, generation: { ...known.generation, ...patch } }),
        )
      }
      onDefaultQualityChange={nothing}
      onPreferenceSectionChange={nothing}
      onModelChange={nothing}
      onExportFormatChange={nothing}
      onChooseExportFolder={nothing}
      onOpenWalletDetails={nothing}
      onResetTab={async () => undefined}
      onOpenTutorial={nothing}
      onOpenFeedback={nothing}
      {...props}
    />
  );
}

test('a reminder threshold can be typed, though its first digits are below the lowest', async () => {
  const screen = await render(<TestPage />);
  await screen.getByRole('button', { name: '生成与导出' }).click();
  const threshold = screen.getByLabelText('提醒阈值');
  await threshold.fill('');
  // The emptied field goes back to 100 while it still has the focus.
  await expect.element(threshold).toHaveValue(100);
  // The digits must replace the 100 and not be added to it. On the way the field holds 2 and 25,
  // which must not be corrected while typing goes on.
  await userEvent.keyboard('2500');
  await expect.element(threshold).toHaveValue(2500);
  await threshold.fill('20');
  // Leaving the field is what corrects it: 20 becomes 100.
  await userEvent.tab();
  await expect.element(threshold).toHaveValue(100);
});

test('a reset that fails says so and can be tried again', async () => {
  // One outcome for each expected click; a further reset would find the list empty and throw.
  const outcomes = [() => Promise.reject(new Error('disk')), () => Promise.resolve()];
  const screen = await render(<TestPage onResetTab={() => outcomes.shift()!()} />);
  await screen.getByRole('button', { name: '通知' }).click();
  await screen.getByRole('button', { name: '恢复本页默认值' }).click();
  const question = screen.getByRole('alertdialog', { name: '恢复“通知”默认值？' });
  await question.getByRole('button', { name: '恢复默认值' }).click();
  await expect.element(question.getByRole('alert')).toHaveTextContent('恢复默认值失败');
  // The same dialog is used again, so a failure must neither close it nor leave its button
  // disabled.
  await question.getByRole('button', { name: '恢复默认值' }).click();
  await expect.element(question).not.toBeInTheDocument();
});

test('a typed count is fitted when the field is left', async () => {
  const counts: number[] = [];
  const screen = await render(<OutputCountControl value={3} onChange={(count) => counts.push(count)} />);
  const field = screen.getByLabelText('手动输入默认张数');
  // 12 is reported as 10 and 0 as 1. 3 equals the current value, while 3.5 and an empty field are
  // no whole numbers, so these three report nothing.
  for (const typed of ['12', '0', '3', '3.5', '']) {
    await field.fill(typed);
    await userEvent.keyboard('{Enter}');
  }
  expect(counts).toEqual([10, 1]);
  // The value prop stays 3 because the test never passes a reported count back, so the field has
  // to return to it.
  await expect.element(field).toHaveValue(3);
});

const updateStatus: AppUpdateStatus = { phase: 'idle', currentVersion: '0.7.7', message: '可检查是否有新版本。' };

test('an update is downloaded and installed only step by step, and waits for running work', async () => {
  const bridge = createScriptedBridge({
    getAppUpdateStatus: async () => updateStatus,
    checkForAppUpdate: async () => ({ ...updateStatus, phase: 'available', availableVersion: '0.8.0' }),
    downloadAppUpdate: async () => ({ ...updateStatus, phase: 'downloaded', availableVersion: '0.8.0' }),
  });
  // Replaces the bridge from beforeEach, and has to do so before rendering, when the components
  // may already ask for the status.
  vi.stubGlobal('lensmora', bridge.api);
  const screen = await render(<TestPage />);
  await screen.getByRole('button', { name: '检查更新' }).click();
  await expect.element(screen.getByText('新版本 0.8.0')).toBeVisible();
  // This status is pushed by the bridge without a click. The percentage is rounded for the button,
  // 41.6 to 42.
  bridge.emit('onAppUpdateStatusChanged', { ...updateStatus, phase: 'downloading', percent: 41.6 });
  await expect.element(screen.getByRole('button', { name: '正在下载 42%' })).toBeDisabled();
  // Back to 'available', because the download button is not offered while a download runs.
  bridge.emit('onAppUpdateStatusChanged', { ...updateStatus, phase: 'available', availableVersion: '0.8.0' });
  await screen.getByRole('button', { name: '下载更新' }).click();
  await expect.element(screen.getByRole('button', { name: '重启并安装' })).toBeEnabled();
  // A rerender keeps the mounted page with its downloaded update; only the reason for blocking is
  // new.
  await screen.rerender(<TestPage updateInstallBlockedReason="图片生成队列仍有任务" />);
  await expect.element(screen.getByRole('button', { name: '重启并安装' })).toBeDisabled();
  // Finishing the download must not start the installation, which needs a click of its own.
  expect(bridge.calls.map(([name]) => name)).not.toContain('installAppUpdate');
});

test('an address that the clipboard refuses can be taken by hand', async () => {
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValue(new Error('denied'));
  const screen = await render(<TestPage />);
  const address = screen.getByRole('list', { name: '联系邮箱' }).getByRole('button').first();
  await address.click();
  // The message has to contain the address itself, so that it can be selected and copied by hand.
  await expect.element(screen.getByText(/^复制失败/)).toHaveTextContent(address.element().textContent);
  // The clean-up after each test restores only stubbed globals, so this spy is taken off here.
  writeText.mockRestore();
});

test('the settings are as they were after a look at all release notes', async () => {
  const screen = await render(<TestPage />);
  await screen.getByRole('button', { name: /条更新公告/ }).click();
  // The list of all notes takes the focus to its way back, so the keyboard does not remain on a
  // button that is gone.
  await expect.element(screen.getByRole('button', { name: '返回设置' })).toHaveFocus();
  await screen.getByText(updateAnnouncements[1]!.title).click();
  await userEvent.keyboard('{Escape}');
  // Escape leads back to the settings, and the focus to the button that opened the list.
  await expect.element(screen.getByRole('button', { name: /条更新公告/ })).toHaveFocus();
  await expect.element(screen.getByText(updateAnnouncements[1]!.summary)).toBeVisible();
});
