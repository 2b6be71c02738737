/*
 * Connects the dialogs above the page with its state: each one is open exactly while its part of
 * the state is set, and closing clears that part. The wrappers here read the state and hand the
 * matching page actions to the dialogs, which know nothing of the store through them. The image
 * and video workspaces and the help bring their own sets of dialogs. The confirmation is exported
 * by itself, since it is mounted apart from the others.
 */
import { findBalance } from '../page/walletPoints.ts';
import { ImageWorkspaceDialogs } from '../workspaces/image-page/ImageWorkspaceDialogs.tsx';
import { VideoWorkspaceDialogs } from '../workspaces/video-page/VideoWorkspaceDialogs.tsx';
import { buildComparisonLibrary } from '../workspaces/createPreviewRecords.ts';
import { listPromptModels, resolvePromptModel } from '../page/promptModels.ts';
import { PromptGeneratorDialog } from '../workspaces/prompt-assistant/PromptGeneratorDialog.tsx';
import { ImagePreviewDialog } from '../workspaces/preview/ImagePreviewDialog.tsx';
import { AppConfirmationDialog } from './AppConfirmationDialog.tsx';
import { DeleteResultDialog } from '../works/DeleteResultDialog.tsx';
import { HelpDialogs } from './HelpDialogs.tsx';
import { uiTexts } from '../ui/uiTexts.ts';
import { usePage, usePageState } from '../page/usePage.ts';

/** Everything that opens above the page; what comes later lies on top. */
export function AppDialogs() {
  // Because of the order, a deletion asked for from the preview opens above the preview.
  return (
    <>
      <OpenPromptGenerator />
      <ImageWorkspaceDialogs />
      <VideoWorkspaceDialogs />
      <HelpDialogs />
      <OpenImagePreview />
      <OpenDeletion />
    </>
  );
}

/**
 * Follows only whether a preview is open. The subscriptions to results, jobs, gallery and trash
 * are made by ImagePreview, and so exist only while it is mounted.
 */
function OpenImagePreview() {
  const isOpen = usePageState((state) => state.imagePreview !== null);
  return isOpen && <ImagePreview />;
}

/** The library to compare with is put together only while somebody looks at a picture. */
function ImagePreview() {
  const { store, notices, exports, gallery, deletion, questions, navigation } = usePage();
  const preview = usePageState((state) => state.imagePreview);
  const exportFormat = usePageState((state) => state.exportFormat);
  const exportFolder = usePageState((state) => state.exportFolder);
  const results = usePageState((state) => state.imageResults);
  const jobs = usePageState((state) => state.historyJobs);
  const galleryItems = usePageState((state) => state.galleryItems);
  const trashedJobs = usePageState((state) => state.trashedJobs);
  // Stands after the hooks, as React needs the same hooks at every render. It also narrows the
  // type for the callbacks below: moving to another picture replaces `record` and keeps the lists
  // of the preview.
  if (!preview) return null;
  return (
    <ImagePreviewDialog
      image={preview.record}
      navigationImages={preview.records}
      {...(preview.comparison && { comparisonImages: preview.comparison })}
      onNavigate={(record) => store.set({ imagePreview: { ...preview, record } })}
      libraryImages={buildComparisonLibrary(results, jobs, galleryItems, trashedJobs)}
      exportFormat={exportFormat}
      defaultExportDir={exportFolder}
      resolveDefaultExportDir={exports.resolveDefaultExportDir}
      onClose={() => store.set({ imagePreview: null })}
      onSaved={(path) => notices.showToast(`${uiTexts.saved} ${path}`)}
      onDelete={gallery.removePreviewedGalleryItem}
      onRequestHistoryDelete={deletion.requestHistoryImageDeletion}
      onRequestConfirmation={questions.requestAppConfirmation}
      onRepair={navigation.retouchPreview}
    />
  );
}

/**
 * Confirming and cancelling are both left to the page's deletion actions; nothing here clears
 * `deleteTarget`.
 */
function OpenDeletion() {
  const { deletion } = usePage();
  const target = usePageState((state) => state.deleteTarget);
  if (!target) return null;
  // These four make up the key, so another target gets a new dialog with fresh state.
  // `permanentOnly` is part of it: the same result counts as another question once it can only be
  // deleted for good.
  const { jobId, resultId, resultPath, permanentOnly } = target;
  return (
    <DeleteResultDialog
      key={[jobId, resultId, resultPath, permanentOnly ? 'permanent' : 'trash'].join(':')}
      target={target}
      onCancel={deletion.cancelDeletion}
      onConfirm={deletion.confirmResultDeletion}
    />
  );
}

/**
 * The request carries the prompt to start from and the callback that takes the finished one, so
 * any input field can open this dialog. Without a media type it is made for images.
 */
function OpenPromptGenerator() {
  const { store, notices, session, status } = usePage();
  const request = usePageState((state) => state.promptGenerator);
  const config = usePageState((state) => state.promptConfig);
  const selection = usePageState((state) => state.promptModel);
  const balance = usePageState((state) => findBalance(state.wallet));
  const userId = usePageState((state) => state.session?.userId);
  if (!request) return null;
  // Dropping the request is what closes the dialog, as the check above then returns null.
  const close = (): void => store.set({ promptGenerator: null });
  return (
    <PromptGeneratorDialog
      mediaType={request.mediaType ?? 'image'}
      targetTitle={request.title}
      currentPrompt={request.currentPrompt}
      walletBalancePoints={balance}
      userId={userId}
      models={listPromptModels(config)}
      selectedModel={resolvePromptModel(config, selection)}
      onModelChange={session.selectPromptModel}
      onClose={close}
      onGenerate={status.generatePromptWithSettlement}
      onUse={(prompt) => {
        // The prompt is handed over before the dialog closes. If `onUse` throws, the dialog stays
        // open with the prompt, and no success is announced.
        request.onUse(prompt);
        close();
        notices.showToast('已填入 AI 生成提示词。', 'success');
      }}
    />
  );
}

/** Lies above every other dialog, and is there on the sign-in screen too: the window's end asks through it. */
export function OpenConfirmation() {
  // The settle action is handed on as it is and gets the id of the request, which tells the
  // answered question from another one.
  const { questions } = usePage();
  const request = usePageState((state) => state.confirmation);
  return request && <AppConfirmationDialog request={request} onSettled={questions.settleAppConfirmation} />;
}
