/*
 * Shows the current generation mode as a button and, when opened, a popover for choosing the mode
 * and managing reference images. Whether it is open is kept in the page state as configPanel,
 * which holds one panel name, so opening another panel closes this one. Validation is computed in
 * the workspace facts and shown twice, as a warning sign with a tooltip on the button and as an
 * alert inside the popover. For server-managed models the popover ends with the state of the price
 * quote.
 */
import { ChevronDown, ChevronUp, Plus, TriangleAlert, X } from 'lucide-react';
import { useRef } from 'react';
import { usePage, usePageState } from '../../page/usePage.ts';
import { useImageWorkspace } from '../useImageWorkspace.ts';
import { AnchoredConfigPopover } from '../../ui/AnchoredConfigPopover.tsx';
import { Button } from '../../ui/Button.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { Picture } from '../../ui/Picture.tsx';
import { ConfigPopoverHeading } from '../configuration/ConfigPopoverHeading.tsx';
import {
  capabilityLabel,
  generationCapabilityOrder,
  suggestMultiReferenceCapability,
} from '../../works/generationModes.ts';
import { GenerationModeSelector } from '../configuration/GenerationModeSelector.tsx';
import styles from './ImageModeButton.module.css';

/**
 * Shared by aria-controls on the trigger and the id of the popover; the two must stay equal for
 * assistive technology to link them.
 */
const popoverId = 'image-generation-mode-popover';

/** Says what the generation starts from, and opens the choice with the reference images. */
export function ImageModeButton() {
  const { imageInputs } = usePage();
  // The popover gets this ref as its anchor. The trigger is rendered whether or not the popover is
  // open, so the ref is already set when the popover mounts.
  const anchorRef = useRef<HTMLButtonElement>(null);
  const isOpen = usePageState((state) => state.configPanel === 'mode');
  const capability = usePageState((state) => state.imageCapability);
  const outputCount = usePageState((state) => state.imageOutputCount);
  // The enabled flag is read only for server-managed models, since the check before it
  // short-circuits for the rest. An unusable model disables the mode selector, but the popover can
  // still be opened to see why.
  const { inputValidation, isUsable } = useImageWorkspace((facts) => ({
    inputValidation: facts.inputValidation,
    isUsable: !facts.isServerManaged || facts.domesticModel!.enabled,
  }));
  const Chevron = isOpen ? ChevronUp : ChevronDown;
  return (
    <>
      <button
        ref={anchorRef}
        type="button"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        aria-controls={popoverId}
        title={inputValidation.valid ? '选择生成模式' : inputValidation.message}
        className={styles.trigger}
        data-open={isOpen || undefined}
        onClick={() => imageInputs.toggleConfigPanel('mode')}
      >
        {!inputValidation.valid && <TriangleAlert size={14} className="danger" aria-hidden />}
        <span className="muted">生成模式</span>
        <strong>{capabilityLabel(capability)}</strong>
        <Chevron size={14} aria-hidden />
      </button>
      {isOpen && (
        <AnchoredConfigPopover
          id={popoverId}
          anchorRef={anchorRef}
          ariaLabel="生成模式与参考图设置"
          size="wide"
          onClose={imageInputs.closeConfigPanel}
        >
          <ConfigPopoverHeading title="生成模式" onCollapse={imageInputs.closeConfigPanel} />
          <div className={styles.body}>
            <GenerationModeSelector
              capabilities={generationCapabilityOrder}
              value={capability}
              seriesOutputCount={outputCount}
              disabled={!isUsable}
              onChange={imageInputs.selectGenerationMode}
            />
            <ReferenceImages />
          </div>
        </AnchoredConfigPopover>
      )}
    </>
  );
}

/**
 * Lists the reference images and offers to add or remove them. They are kept apart from the
 * imported product pictures, and each is identified by its source path, which serves both as the
 * React key and as the argument for removal, so a path must not occur twice in the list.
 */
function ReferenceImages() {
  const { imageInputs } = usePage();
  const images = usePageState((state) => state.referenceImages);
  const capability = usePageState((state) => state.imageCapability);
  // The limit does not trim the list. With a limit of 2 and three images, indexes 0 and 1 look
  // normal and index 2 is marked as not used by the current model. The extra images stay in state,
  // so they count again if a model with a higher limit is chosen.
  const { inputValidation, hasProductImage, isServerManaged, maxReferenceImages } = useImageWorkspace((facts) => ({
    inputValidation: facts.inputValidation,
    hasProductImage: facts.activeImage !== undefined,
    isServerManaged: facts.isServerManaged,
    maxReferenceImages: facts.maxReferenceImages,
  }));
  // The product picture is passed separately from the number of references, because the
  // multi-reference mode asks for one product picture plus at least one reference.
  const inputs = { hasProductImage, referenceImageCount: images.length };
  // The suggestion is only an offer: the mode changes when the user presses the button beside its
  // message. It is given the full number of references, including those above the limit of the
  // model.
  const suggestion = suggestMultiReferenceCapability(capability, inputs, generationCapabilityOrder);
  return (
    <section aria-label="参考图设置" className={styles.references}>
      <header>
        <div>
          <h3>参考图</h3>
          <p>与多商品批处理分开管理；第一张输入始终是当前商品主图。</p>
        </div>
        <Button size="small" icon={Plus} onClick={() => void imageInputs.addReferenceImages()}>
          添加参考图
        </Button>
      </header>
      <p>多参考图模式要求“商品主图 + 至少一张参考图”，即至少两张输入图。</p>
      {images.length > 0 && (
        <div className={styles.figures}>
          {images.map(({ sourceImagePath, previewDataUrl }, index) => (
            <figure key={sourceImagePath} data-unsent={index >= maxReferenceImages || undefined}>
              <Picture src={previewDataUrl} alt={`参考图 ${index + 1}`} fit="cover" />
              <figcaption>
                参考图 {index + 1}
                {index >= maxReferenceImages && '，当前模型不使用'}
              </figcaption>
              <IconButton
                icon={X}
                size="small"
                label={`移除参考图 ${index + 1}`}
                onClick={() => imageInputs.removeReferenceImage(sourceImagePath)}
              />
            </figure>
          ))}
        </div>
      )}
      {suggestion && (
        <div className={styles.suggestion}>
          <span>{suggestion.message}</span>
          <Button size="small" variant="tonal" onClick={() => imageInputs.selectGenerationMode(suggestion.capability)}>
            切换模式
          </Button>
        </div>
      )}
      {!inputValidation.valid && (
        <p role="alert" className={styles.warning}>
          <TriangleAlert size={14} aria-hidden />
          {inputValidation.message}
        </p>
      )}
      {isServerManaged && <QuoteLine />}
    </section>
  );
}

/**
 * Puts the quote state into one line of text, for server-managed models only.
 */
function QuoteLine() {
  const { value: quote, isLoading, error } = usePageState((state) => state.domesticQuote);
  const disabledReason = useImageWorkspace((facts) => facts.domesticModel?.disabledReason);
  // The texts are ranked from weakest to strongest: the waiting text, the disabled reason, the
  // error, a received quote and, above all of them, loading. Using || instead of ?? lets an empty
  // error fall through to the next text. During a reload the loading text therefore hides an older
  // quote or error, and the error mark on the paragraph is dropped as well.
  let text = error || disabledReason || '待服务端报价';
  if (quote) text = `服务端报价：${quote.estimatedPoints} 积分（价格版本 ${quote.pricingVersion}）`;
  if (isLoading) text = '正在获取服务端积分报价…';
  return <p data-error={(error && !isLoading) || undefined}>{text}</p>;
}
