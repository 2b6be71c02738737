/*
 * Renders the video page from props alone and checks what the user can see and press for a given
 * set of them. `open` fills in a complete set, lets a test replace single props, and returns both
 * the props and the screen. Callbacks that a test looks at are mocks and the rest do nothing, so a
 * press changes no prop by itself. A new state has to be rendered by the test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { defaultPageLayouts } from '../../../renderer/page/pageStorage.ts';
import { VideoGenerationPage } from '../../../renderer/workspaces/video-page/VideoGenerationPage.tsx';
import type { VideoGenerationPageProps } from '../../../renderer/workspaces/video-page/VideoGenerationPageProps.ts';
import type { VideoGenerationResult } from '../../../shared/records/generation.ts';
import type { WalletSummary } from '../../../shared/records/wallet.ts';
import { createScriptedBridge } from '../../doubles/createScriptedBridge.ts';
import { createImage } from '../../doubles/openTestPage.ts';

// Each test gets a fresh scripted bridge under the global name `lensmora`, and the stub is taken
// away afterwards so that it does not outlive the test.
beforeEach(() => vi.stubGlobal('lensmora', createScriptedBridge().api));
afterEach(() => vi.unstubAllGlobals());

const bottle = createImage('bottle');
const candle = createImage('candle');

/** Two pictures and 50 credits, for videos at 30. */
async function open(change: Partial<VideoGenerationPageProps> = {}) {
  const doNothing = (): void => {};
  // The mocks are created anew on each call of `open`, so their counts start at zero. A callback
  // that a new test wants to check has to become a mock here or come in through `change`.
  const props: VideoGenerationPageProps = {
    activeImage: bottle,
    importedImages: [bottle, candle],
    providerId: 'volcano',
    modelId: 'seedance',
    modelOptions: [{ providerId: 'volcano', modelId: 'seedance', displayName: 'Seedance' }],
    aspectRatioOptions: ['16:9', '9:16'],
    durationOptions: [5, 10],
    resolutionOptions: ['720p', '1080p'],
    prompt: '镜头缓慢推近',
    aspectRatio: '16:9',
    durationSeconds: 5,
    resolution: '720p',
    audioMode: 'selectable',
    enableAudio: false,
    selectedPresetId: 'custom',
    settlementMode: 'duration_seconds',
    estimatedCost: 30,
    wallet: { availableCents: 50, balanceCents: 50, reservedCents: 0 } as WalletSummary,
    setupWarning: '',
    canGenerate: true,
    canBatchGenerate: false,
    workflowSteps: [],
    progress: null,
    job: null,
    results: [],
    galleryPaths: new Set(),
    layout: defaultPageLayouts.video,
    dragActive: false,
    isGenerating: false,
    generationActivityActive: false,
    queueCount: 0,
    editingQueueItem: false,
    isExporting: false,
    onSelectImage: doNothing,
    onSelectImagePath: vi.fn<(path: string) => void>(),
    onPreviewImage: doNothing,
    onDeleteImage: vi.fn<(path: string) => void>(),
    onClearImages: doNothing,
    onDragActiveChange: doNothing,
    onDropFiles: doNothing,
    onModelSelect: doNothing,
    onPromptChange: doNothing,
    onOpenPromptGenerator: doNothing,
    onPresetSelect: doNothing,
    onAspectRatioChange: doNothing,
    onDurationChange: doNothing,
    onResolutionChange: vi.fn<(resolution: string) => void>(),
    onEnableAudioChange: doNothing,
    onInvalidInput: vi.fn<(message: string) => void>(),
    onLayoutChange: doNothing,
    onGenerate: vi.fn<() => void>(),
    onBatchPrepare: vi.fn<() => void>(),
    onOpenQueue: doNothing,
    onCancelQueueEdit: doNothing,
    onSaveQueueEdit: doNothing,
    onCancel: doNothing,
    onAddToGallery: doNothing,
    onPreviewVideo: doNothing,
    onExport: doNothing,
    onExportAll: doNothing,
    onClearResults: doNothing,
    onDismiss: doNothing,
    onDelete: doNothing,
    resolveJob: () => undefined,
    ...change,
  };
  // The props are returned as rendered, with the changes applied, so a test can reach the mocks
  // and spread the whole set into a later render.
  return { props, screen: await render(<VideoGenerationPage {...props} />) };
}

test('a model that follows the first frame and always sounds leaves neither to choose', async () => {
  const { screen } = await open({
    aspectRatioOptions: ['跟随首帧'],
    aspectRatio: '跟随首帧',
    audioMode: 'model_native',
  });
  // The single ratio on offer is the one that follows the first frame, so the control shows it but
  // cannot be opened.
  await expect.element(screen.getByRole('button', { name: '比例' })).toBeDisabled();
  // `enableAudio` is false in these props, so the tick comes from `audioMode`: a model with native
  // sound overrules the user's setting.
  const sound = screen.getByRole('checkbox', { name: '模型原生音频（固定开启）' });
  await expect.element(sound).toBeChecked();
  await expect.element(sound).toBeDisabled();
});

test('what the balance does not cover can still be pressed and explains itself', async () => {
  const { screen, props } = await open({ canGenerate: false, generationBlockMessage: '请先填写视频生成提示词。' });
  // The button is blocked but still listens, so that it can give the reason. `force` skips the
  // wait for an enabled element, which would otherwise hold up the click.
  await screen.getByRole('button', { name: '生成视频' }).click({ force: true });
  expect(props.onInvalidInput).toHaveBeenCalledWith('请先填写视频生成提示词。');
  expect(props.onGenerate).not.toHaveBeenCalled();
  // Both imported pictures count as first frames: 2 × 30 makes 60, more than the 50 available,
  // although a single video at 30 would be covered.
  const batch = screen.getByRole('button', { name: '批量准备（2张首帧）' });
  await expect.element(batch).toHaveTextContent('60积分');
  await expect.element(batch).toHaveAttribute('aria-disabled', 'true');
  // Unlike the generate button, this one calls its own callback even while marked as disabled, and
  // leaves the explaining to whoever handles `onBatchPrepare`.
  await batch.click({ force: true });
  expect(props.onBatchPrepare).toHaveBeenCalled();
});

test('removing one of the first frames does not choose it', async () => {
  const { screen, props } = await open();
  // The labels count from 1, so number 2 is `candle`, the second imported picture and not the
  // active one.
  await screen.getByRole('button', { name: '删除视频首帧 2' }).click();
  expect(props.onDeleteImage).toHaveBeenCalledWith(candle.sourceImagePath);
  // Both controls belong to the same picture. If the press on delete also reached the selection, a
  // picture just removed would become the chosen one.
  expect(props.onSelectImagePath).not.toHaveBeenCalled();
  await screen.getByRole('button', { name: '选择视频首帧 2' }).click();
  expect(props.onSelectImagePath).toHaveBeenCalledWith(candle.sourceImagePath);
});

test('a chosen setting closes its popover', async () => {
  const { screen, props } = await open();
  await screen.getByRole('button', { name: '清晰度' }).click();
  // The option is shown as 1080P, but the callback receives the value from `resolutionOptions`,
  // 1080p, with its small letter.
  await screen.getByRole('option', { name: '1080P' }).click();
  expect(props.onResolutionChange).toHaveBeenCalledWith('1080p');
  // The mock leaves the `resolution` prop at 720p, so the popover closes because of the choice and
  // not because a new value came in.
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
});

test('a price that follows the real usage is called a reservation', async () => {
  const { screen } = await open({ settlementMode: 'completion_tokens' });
  // The estimate is still 30, but with `completion_tokens` it is an upper limit, so both the note
  // and the button speak of reserving it.
  await expect.element(screen.getByText('最多预留 30积分，完成按实际用量结算')).toBeVisible();
  await expect.element(screen.getByRole('button', { name: '生成视频' })).toHaveTextContent('预留 30积分');
});

test('hidden videos are not exported with the others', async () => {
  // Holds only the fields needed to draw a result, hence the cast where it is passed on.
  const video = { videoPath: '/v.mp4', aspectRatio: '16:9', durationSeconds: 5, resolution: '720p' };
  const { screen, props } = await open({ results: [video as VideoGenerationResult] });
  await expect.element(screen.getByRole('button', { name: '全部导出' })).toBeEnabled();
  // A render replaces the props as a whole, so the others are spread in again. The page judges by
  // `results` alone: one entry enables the export of all, and an empty list disables it.
  await screen.rerender(<VideoGenerationPage {...props} results={[]} />);
  await expect.element(screen.getByRole('button', { name: '全部导出' })).toBeDisabled();
});
