/*
 * Runs the prompt assistant: the user fills in a draft, confirms the cost, and gets an answer to
 * copy or to put into the field. requestConfirmation checks the draft and opens the confirmation,
 * submitPromptGeneration sends the request, and showAnswer works out the cost, shows the result
 * and stores it in the history. Regenerating from the result card goes straight to sending. While
 * a result is set, its card takes the place of the form and the history. The message line is
 * shared by all these steps, and its wording decides how it is shown.
 */
import { useRef, useState } from 'react';
import { getPromptSingleReservationPoints } from '../../../shared/infiniteCanvas/estimateInfiniteCanvasNodeCost.ts';
import type { PromptGenerationRequest, PromptGenerationResult } from '../../../shared/records/prompt.ts';
import { toUserFacingErrorMessage } from '../../../shared/toUserFacingErrorMessage.ts';
import { missingCreditTexts } from '../../../shared/missingCreditTexts.ts';
import { Button } from '../../ui/Button.tsx';
import { Dialog } from '../../ui/Dialog.tsx';
import { Select } from '../../ui/Select.tsx';
import { Tabs } from '../../ui/Tabs.tsx';
import type { PromptModel } from '../../page/promptModels.ts';
import { canPay } from '../../page/walletPoints.ts';
import { describePromptFailure } from './describePromptFailure.ts';
import { PromptConfirmation } from './PromptConfirmation.tsx';
import styles from './PromptGeneratorDialog.module.css';
import { PromptHistoryList } from './PromptHistoryList.tsx';
import { PromptImageReferencePanel } from './PromptImageReferencePanel.tsx';
import { PromptImageViewer } from './PromptImageViewer.tsx';
import { PromptRequestForm } from './PromptRequestForm.tsx';
import { PromptResultCard, type ShownPromptResult } from './PromptResultCard.tsx';
import { formatPromptPoints, promptModelKey } from './promptDisplay.ts';
import {
  changePromptMode,
  countPromptImages,
  createPromptRequest,
  describePromptAnswer,
  isPromptDraftComplete,
  type PromptDraft,
  type PromptRequest,
  startPromptDraft,
} from './promptDraft.ts';
import { addPromptHistoryRecord, loadPromptHistory, removePromptHistoryRecord } from './promptHistory.ts';
import { type PromptAssistantMode, promptAssistantModes } from './promptTargets.ts';

interface PromptGeneratorDialogProps {
  /**
   * The mode to begin with; the tabs change the draft's mode, not this.
   */
  mediaType: PromptAssistantMode;
  /** The field that the text is for. */
  targetTitle: string;
  /**
   * Only checked for being blank, to warn that using a result will replace it.
   */
  currentPrompt: string;
  /** Null while it isn't known. */
  walletBalancePoints: number | null;
  /** Whose history is shown. */
  userId?: string | undefined;
  models: readonly PromptModel[];
  /**
   * Null when none can be used: the reservation is then 0, and nothing can be sent.
   */
  selectedModel: PromptModel | null;
  onModelChange: (model: PromptModel) => void;
  onClose: () => void;
  /**
   * A rejection is turned into a message by describePromptFailure, and the dialog stays open.
   */
  onGenerate: (request: PromptGenerationRequest) => Promise<PromptGenerationResult>;
  onUse: (prompt: string) => void;
}

/**
 * In milliseconds: how long something stays marked as copied.
 */
const copiedTime = 1600;

/** Writes a prompt, or answers a question, for the field that opened it. */
export function PromptGeneratorDialog({
  mediaType,
  targetTitle,
  currentPrompt,
  walletBalancePoints,
  userId,
  models,
  selectedModel,
  onModelChange,
  onClose,
  onGenerate,
  onUse,
}: PromptGeneratorDialogProps) {
  // Made only once, so a later change of mediaType or targetTitle doesn't touch what the user has
  // entered.
  const [draft, setDraft] = useState(() => startPromptDraft(mediaType, targetTitle));
  // Read from the store once; after that the functions that add and remove a record give back the
  // new list.
  const [history, setHistory] = useState(() => loadPromptHistory(userId));
  const [expandedId, setExpandedId] = useState<string | null>(null);
  // Null shows the form and the history. Closing the card sets it back, and so does choosing
  // another model.
  const [result, setResult] = useState<ShownPromptResult | null>(null);
  // Its wording matters: a text with 失败, 不足 or 待确认 is marked as failed, and while a result is
  // shown only one with 失败 or 待确认 appears at all. A new failure text needs one of these words.
  const [message, setMessage] = useState('');
  // The id of a history record, or 'result' for the card.
  const [copiedId, setCopiedId] = useState<string | null>(null);
  const [isBusy, setBusy] = useState(false);
  /** Known at once, where `isBusy` waits for the next drawing: a second press must not pay again. */
  const isSending = useRef(false);
  const [isConfirming, setConfirming] = useState(false);
  const [viewedImage, setViewedImage] = useState<{ path: string; label: string } | null>(null);
  // What the last answer left over holds until the wallet brings news.
  const [knownBalance, setKnownBalance] = useState(walletBalancePoints);
  // The balance that the dialog reckons with. After an answer it may differ from the wallet's
  // until the wallet reports another number.
  const [availablePoints, setAvailablePoints] = useState(walletBalancePoints);
  // Compares with the last number from the wallet, not with the points shown. If the wallet said
  // 100 and an answer left 88, the 88 stays while the wallet still says 100, and gives way once it
  // says anything else. Setting state here repeats the render before anything is drawn.
  if (knownBalance !== walletBalancePoints) {
    setKnownBalance(walletBalancePoints);
    setAvailablePoints(walletBalancePoints);
  }

  const { mode, productImage, referenceImage } = draft;
  const isQuestion = mode === 'text';
  const imageCount = countPromptImages(draft);
  // Depends on the number of pictures, so adding or clearing one can change whether the request is
  // affordable.
  const reservation = selectedModel ? getPromptSingleReservationPoints(selectedModel, imageCount) : 0;
  const isAffordable = selectedModel !== null && canPay(availablePoints, reservation);
  const isComplete = isPromptDraftComplete(draft);
  const modelName = selectedModel?.displayName ?? '提示词模型';

  // Merges into the newest draft. A picture that arrives after a wait therefore doesn't undo what
  // was typed in the meantime.
  const change = (part: Partial<PromptDraft>): void => setDraft((known) => ({ ...known, ...part }));

  function changeMode(next: PromptAssistantMode): void {
    // While a request runs the mode must stay, because the tabs and the texts follow it.
    if (isBusy || next === mode) return;
    setDraft(changePromptMode(draft, next));
    setMessage('');
    // The history is filtered by mode, so the open record would no longer be in the list.
    setExpandedId(null);
  }

  function requestConfirmation(): void {
    if (isBusy) return;
    // The first problem in this order is the one told. The button is already disabled for an
    // incomplete draft or too few points, but the form's own onSubmit comes here as well.
    const problem =
      (!isComplete && '请输入问题，或上传一张需要分析的图片。') ||
      (!selectedModel && '提示词生成服务暂未开放，请稍后重试。') ||
      (!isAffordable && missingCreditTexts.prompt);
    // Without a problem the chain ends in false, which becomes an empty text and clears the former
    // message.
    setMessage(problem || '');
    if (!problem) setConfirming(true);
  }

  async function submitPromptGeneration(): Promise<void> {
    // Everything is checked again, because regenerating skips requestConfirmation and the points
    // may have changed while the confirmation was open.
    if (isSending.current || !selectedModel || !isAffordable || !isComplete) return;
    // Set before the first await, so a second call in the same moment already finds it.
    isSending.current = true;
    setConfirming(false);
    setBusy(true);
    setMessage('');
    setCopiedId(null);
    // One request serves both the call and the history, so the record holds what was really sent.
    const request = createPromptRequest(draft, selectedModel);
    try {
      // showAnswer belongs to the render in which sending began, so it reckons with the draft, the
      // balance and the reservation of that moment.
      showAnswer(request, selectedModel, await onGenerate(request));
    } catch (error) {
      setMessage(describePromptFailure(error));
    }
    // Reached after a failure too, since the error is caught above; otherwise nothing could be
    // sent again.
    isSending.current = false;
    setBusy(false);
  }

  function showAnswer(request: PromptRequest, model: PromptModel, given: PromptGenerationResult): void {
    // Without a reported cost the whole reservation is taken as spent.
    const costPoints = given.costPoints ?? reservation;
    // With 100 points and a cost of 12 this gives 88. It doesn't go below 0, and an unknown
    // balance stays unknown.
    const expectedRest = availablePoints === null ? null : Math.max(0, availablePoints - costPoints);
    // A balance that comes with the answer wins over the computed one.
    const remainingPoints = given.remainingPoints ?? expectedRest;
    const createdAt = given.createdAt ?? new Date().toISOString();
    const answer = { ...given, costPoints, createdAt };
    // Comes before the history is written, so a failing store can't take away an answer that has
    // been paid for.
    setResult({ ...answer, remainingPoints });
    setAvailablePoints(remainingPoints);
    try {
      const records = addPromptHistoryRecord({ userId, ...describePromptAnswer(draft, model, request, answer) });
      setHistory(records);
      // Opens the first record of the returned list, which is seen once the card is closed.
      setExpandedId(records[0]?.id ?? null);
      setMessage(`${isQuestion ? '问答完成' : '提示词生成成功'}：已使用${modelName}，消耗 ${costPoints} 积分`);
    } catch {
      const outcome = isQuestion ? '问答已完成' : '提示词已生成';
      // Contains 失败, so it is shown next to the result card and tells the user to copy the text
      // now.
      setMessage(`${outcome}并消耗 ${costPoints} 积分，但本地历史保存失败，请立即复制结果。`);
    }
  }

  async function pickImage(slot: 'productImage' | 'referenceImage'): Promise<void> {
    setMessage('');
    try {
      const image = await window.lensmora.selectImage();
      // When no picture comes back, the slot keeps the one it had.
      if (image) change({ [slot]: image });
    } catch (error) {
      setMessage(toUserFacingErrorMessage(error, '图片选择失败，请重试。'));
    }
  }

  async function copy(id: string, prompt: string): Promise<void> {
    try {
      await navigator.clipboard.writeText(prompt);
      setCopiedId(id);
      // Takes the mark away only if it still belongs to this text; if another one was copied
      // meanwhile, that mark stays.
      setTimeout(() => setCopiedId((current) => (current === id ? null : current)), copiedTime);
    } catch {
      setMessage('复制失败，请手动选择提示词复制。');
    }
  }

  function deleteRecord(id: string): void {
    try {
      // The store comes first: if it throws, neither the list nor the open record changes.
      setHistory(removePromptHistoryRecord(id, userId));
      if (expandedId === id) setExpandedId(null);
    } catch {
      // The record is still stored, and stays on screen.
    }
  }

  // The card tells of its own success; what went wrong since, or may have, it doesn't know.
  const shownMessage = result && !/失败|待确认/.test(message) ? '' : message;
  // A missing model is named before missing points, because without a model the points can't be
  // judged. The note leaves this text out when the message already says the same.
  const obstacle = !selectedModel ? '提示词生成服务暂未开放' : isAffordable ? '' : missingCreditTexts.prompt;

  // The confirmation and the picture viewer stand beside the dialog, not inside it. The form's key
  // changes only between question and prompt, so switching between picture and video keeps the
  // form mounted, while going to or from a question starts a new one. History records without a
  // media type count as pictures.
  return (
    <>
      <Dialog
        width="assistant"
        className={styles.dialog}
        eyebrow={isQuestion ? '通用 AI 问答' : `生成${mode === 'video' ? '视频' : '图片'}提示词`}
        title="AI 生成提示词"
        subtitle={
          <>
            当前填入目标：{targetTitle}
            {currentPrompt.trim() && <span className={styles.replaces}>当前输入框已有内容，使用结果后会替换。</span>}
          </>
        }
        head={
          <Select
            label="选择提示词模型"
            className={styles.models}
            value={selectedModel ? promptModelKey(selectedModel) : ''}
            options={
              models.length > 0
                ? models.map((model) => ({ value: promptModelKey(model), label: model.displayName }))
                : [{ value: '', label: '服务暂不可用' }]
            }
            disabled={isBusy || models.length === 0}
            onChange={(key) => {
              const model = models.find((candidate) => promptModelKey(candidate) === key);
              // The result came from the former model, so its card makes way for the form even
              // before the owner has switched.
              setResult(null);
              setMessage('');
              // The placeholder for an empty list matches no model, and then the owner isn't
              // called.
              if (model) onModelChange(model);
            }}
          />
        }
        isBusy={isBusy}
        ignoresEscape
        onClose={onClose}
        note={
          <>
            <span className={styles.modelName}>{selectedModel?.displayName ?? '提示词模型暂不可用'}</span>
            <span>当前可用：{formatPromptPoints(availablePoints)} · 成功后按实际账单扣费</span>
            {obstacle && obstacle !== shownMessage && <span className={styles.obstacle}>{obstacle}</span>}
            <p
              role="status"
              className={styles.message}
              data-failed={/失败|不足|待确认/.test(shownMessage) || undefined}
            >
              {shownMessage}
            </p>
          </>
        }
        buttons={
          <>
            <Button size="large" disabled={isBusy} onClick={onClose}>
              取消
            </Button>
            <Button
              size="large"
              variant={result ? 'outlined' : 'primary'}
              isBusy={isBusy}
              disabled={isBusy || !isAffordable || !isComplete}
              onClick={requestConfirmation}
            >
              {isBusy ? '处理中...' : isQuestion ? '提交问题' : '生成'}
            </Button>
          </>
        }
      >
        {result ? (
          <PromptResultCard
            result={{ ...result, remainingPoints: result.remainingPoints ?? availablePoints }}
            copied={copiedId === 'result'}
            busy={isBusy}
            canRegenerate={isAffordable}
            onCopy={() => void copy('result', result.prompt)}
            onRegenerate={() => void submitPromptGeneration()}
            onUse={() => onUse(result.prompt)}
            onClose={() => setResult(null)}
          />
        ) : (
          <div className={styles.columns}>
            <div className={styles.request}>
              <Tabs
                look="segments"
                label="生成模式"
                tabs={promptAssistantModes}
                value={mode}
                disabled={isBusy}
                className={styles.modes}
                onChange={changeMode}
              />
              <PromptRequestForm
                key={isQuestion ? 'question' : 'prompt'}
                draft={draft}
                busy={isBusy}
                onType={change}
                onChoose={(part) => {
                  change(part);
                  // Choosing something clears the message, whereas typing, which goes through
                  // onType, leaves it in place.
                  setMessage('');
                }}
                onSubmit={requestConfirmation}
              />
            </div>
            <aside className={styles.aside}>
              <PromptImageReferencePanel
                mediaType={mode}
                productImage={productImage}
                referenceImage={referenceImage}
                busy={isBusy}
                onPickProduct={() => void pickImage('productImage')}
                onPickReference={() => void pickImage('referenceImage')}
                onClearProduct={() => change({ productImage: null })}
                onClearReference={() => change({ referenceImage: null })}
              />
              <PromptHistoryList
                records={history.filter((record) => (record.mediaType ?? 'image') === mode)}
                expandedId={expandedId}
                copiedId={copiedId}
                onToggle={(id) => setExpandedId(expandedId === id ? null : id)}
                onCopy={(record) => void copy(record.id, record.prompt)}
                onUse={(record) => onUse(record.prompt)}
                onDelete={deleteRecord}
                onPreview={(path, label) => setViewedImage({ path, label })}
              />
            </aside>
          </div>
        )}
      </Dialog>
      {isConfirming && (
        <PromptConfirmation
          draft={draft}
          modelName={modelName}
          reservation={reservation}
          availablePoints={availablePoints}
          onCancel={() => setConfirming(false)}
          onConfirm={() => void submitPromptGeneration()}
        />
      )}
      {viewedImage && <PromptImageViewer {...viewedImage} onClose={() => setViewedImage(null)} />}
    </>
  );
}
