/*
 * Gathers the settings of a node that generates images or videos: its prompt, its reference
 * picture where the input mode asks for one, its model, and the fields that go with that model.
 * The model is resolved first, since the select, the title and the image or video fields all
 * depend on it. Edits leave through `onChange` as partial nodes, while picking a reference and
 * opening the prompt generator are left to the caller. The prompt and reference parts get the same
 * props as the whole and take what they need.
 */
import { ImagePlus, Trash2, Upload } from 'lucide-react';
import type { DomesticImageModelDefinition } from '../../../shared/domesticImageModels.ts';
import { modelKey } from '../../../shared/imageModelChoices.ts';
import { nodeInputKind } from '../../../shared/infiniteCanvas/nodeInputKind.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../../shared/records/models.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import type { PromptGeneratorRequest } from '../../page/AppState.ts';
import { IconButton } from '../../ui/IconButton.tsx';
import { uiTexts } from '../../ui/uiTexts.ts';
import { providerDisplayName } from '../../works/displayNames.ts';
import { PromptFieldHeading } from '../../workspaces/templates/PromptFieldHeading.tsx';
import { PromptTemplateMenu } from '../../workspaces/templates/PromptTemplateMenu.tsx';
import type { DisplayedCanvasNode } from '../runs/displayedNodes.ts';
import type { ImageDragStart } from '../stage/imageDrags.ts';
import { CardControls } from './CardControls.tsx';
import { CardFields, CardSelect } from './CardField.tsx';
import { DraggableImage } from './DraggableImage.tsx';
import { estimateTextBlockHeight } from './cardTextEstimates.ts';
import { CardTextArea } from './CardTextArea.tsx';
import { connectedPromptHeight } from './getInfiniteNodeCardSize.ts';
import { ImageNodeFields } from './ImageNodeFields.tsx';
import styles from './InfiniteNodeInlineSettings.module.css';
import { buildNodeModelPatch, listNodeModelOptions, resolveNodeModelOption } from './nodeModelOptions.ts';
import { VideoNodeFields } from './VideoNodeFields.tsx';

interface InfiniteNodeInlineSettingsProps {
  node: DisplayedCanvasNode;
  /**
   * Goes into the estimate of the prompt field's height, as the text wraps according to the width
   * of the card.
   */
  nodeWidth: number;
  managedImageModels: readonly ManagedImageModel[];
  domesticImageModels: readonly DomesticImageModelDefinition[];
  managedVideoModels: readonly ManagedVideoModel[];
  onSelect: () => void;
  onChange: (patch: Partial<WorkflowNode>) => void;
  /**
   * The request carries an `onUse` callback, through which the generated text comes back into this
   * node's prompt.
   */
  onOpenPromptGenerator: (request: PromptGeneratorRequest) => void;
  /**
   * Called from the reference part, which image nodes show only while `nodeInputKind` gives
   * `reference`. The same call serves for a first choice and for a replacement;
   * `onRemoveReference` is offered once there is a path.
   */
  onSelectReference: () => void;
  onRemoveReference: () => void;
  onDragImage: ImageDragStart;
  /** The prompt comes from another node. */
  promptInputConnected: boolean;
}

/** What a node that makes pictures or videos needs to know. */
export function InfiniteNodeInlineSettings(props: InfiniteNodeInlineSettingsProps) {
  const { node, managedImageModels, managedVideoModels, domesticImageModels, onChange } = props;
  const isVideo = node.kind === 'video';
  // The kind of the node goes in as well, as one list serves image and video nodes.
  const options = listNodeModelOptions(node.kind, managedImageModels, managedVideoModels, domesticImageModels);
  // May be a model that is not among `options`, for instance one the node still names though it is
  // no longer enabled.
  const option = resolveNodeModelOption(node, options);
  // Models are compared by key, built from provider and model, because the same model id can occur
  // under two providers.
  const key = modelKey(option);
  const isOffered = options.some((candidate) => modelKey(candidate) === key);
  const choices = options.map((candidate) => ({ value: modelKey(candidate), label: candidate.label }));
  // A model that is set but not offered gets a disabled entry of its own, so the select can show
  // what the node holds without letting it be picked again. With models A and B offered and C
  // stored, the list reads C, A, B, and C is greyed out.
  const unlisted = isOffered || !option.modelId ? [] : [{ value: key, label: option.label, disabled: true }];
  // With no model to offer, this entry fills the list and the select is disabled.
  const nothing = options.length === 0 ? [{ value: '', label: '暂无已启用模型' }] : [];
  return (
    <CardControls onSelect={props.onSelect}>
      <NodePrompt {...props} />
      {!isVideo && nodeInputKind(node) === 'reference' && <NodeReferenceImage {...props} />}
      <CardFields>
        <CardSelect
          label="模型"
          title={`${providerDisplayName(option.providerId)} / ${option.label}`}
          span={4}
          value={isOffered || unlisted.length > 0 ? key : ''}
          options={[...nothing, ...unlisted, ...choices]}
          disabled={options.length === 0}
          onChange={(value) => {
            // May come back empty for a value that leads to no model, and then the node stays as
            // it is.
            const patch = buildNodeModelPatch(value, options, node, managedVideoModels);
            if (patch) onChange(patch);
          }}
        />
        {isVideo ? (
          <VideoNodeFields
            node={node}
            model={managedVideoModels.find((model) => modelKey(model) === key)}
            onChange={onChange}
          />
        ) : (
          <ImageNodeFields node={node} option={option} onChange={onChange} />
        )}
      </CardFields>
    </CardControls>
  );
}

/**
 * Has two faces. While a text node is connected, the field is disabled and shows a fixed notice,
 * without the generator and the template menu. The node's own `prompt` is left untouched
 * meanwhile, so it is there again once the connection is gone.
 */
function NodePrompt({
  node,
  nodeWidth,
  promptInputConnected,
  onChange,
  onOpenPromptGenerator,
}: InfiniteNodeInlineSettingsProps) {
  const { kind, title, prompt = '' } = node;
  // Picks the placeholder and tells the template menu and the generator which sort of prompt is
  // wanted.
  const mediaType = kind === 'video' ? 'video' : 'image';
  // Typing, a template and the generator all end here, so each of them replaces the whole prompt
  // and marks it as edited by hand.
  const usePrompt = (text: string): void => onChange({ prompt: text, manualPromptEdited: true });
  if (promptInputConnected) {
    return (
      <div title="提示词由连接的文本节点提供" className={styles.prompt}>
        <PromptFieldHeading label="提示词（由上游文本节点提供）" compact />
        <CardTextArea
          aria-label="提示词"
          value="由上游文本节点提供提示词"
          height={connectedPromptHeight}
          disabled
          onChange={usePrompt}
        />
      </div>
    );
  }
  return (
    <div title={prompt} className={styles.prompt}>
      <PromptFieldHeading
        label="提示词"
        compact
        onGeneratePrompt={() =>
          onOpenPromptGenerator({ title: `${title}提示词`, currentPrompt: prompt, mediaType, onUse: usePrompt })
        }
        extraAction={<PromptTemplateMenu mediaType={mediaType} compact onUse={usePrompt} />}
      />
      <CardTextArea
        aria-label="提示词"
        placeholder={mediaType === 'video' ? uiTexts.videoPromptPlaceholder : '输入要生成的画面描述'}
        value={prompt}
        height={estimateTextBlockHeight(prompt, nodeWidth)}
        onChange={usePrompt}
      />
    </div>
  );
}

/** Whose style a node's pictures follow. */
const NodeReferenceImage = ({
  node: { referenceImagePath: path },
  onSelectReference,
  onRemoveReference,
  onDragImage,
}: InfiniteNodeInlineSettingsProps) => (
  <div className={styles.reference}>
    <span className={styles.referencePicture}>
      {path ? (
        <DraggableImage path={path} alt="当前参考图" onDragImage={onDragImage} />
      ) : (
        <Upload size={16} aria-hidden />
      )}
    </span>
    <p>
      <strong>{path ? '参考图' : '尚未选择参考图'}</strong>
      影响风格、构图与光线。
    </p>
    <IconButton
      icon={ImagePlus}
      size="small"
      label={path ? '更换节点参考图' : '选择节点参考图'}
      onClick={onSelectReference}
    />
    {path && <IconButton icon={Trash2} size="small" label="删除节点参考图" isDanger onClick={onRemoveReference} />}
  </div>
);
