import type { CapabilityInputValidation } from '../../works/generationModes.ts';
import { missingCreditTexts } from '../../../shared/missingCreditTexts.ts';

type ImageGenerationBlockCode =
  | 'generation_busy'
  | 'input_invalid'
  | 'provider_unavailable'
  | 'preset_missing'
  | 'prompt_missing'
  | 'quote_loading'
  | 'quote_error'
  | 'quote_missing'
  | 'insufficient_balance';

export interface ImageGenerationBlockReason {
  code: ImageGenerationBlockCode;
  message: string;
}

/** The facts that decide whether a generation may go ahead. */
export interface ImageGenerationBlockInput {
  isGenerating: boolean;
  inputValidation: CapabilityInputValidation;
  /** The chosen model can be used. */
  configuredProvider: boolean;
  selectedPresetCount: number;
  promptRequired: boolean;
  prompt: string;
  /** The price comes from a server quote; the other quote facts count only then. */
  quoteRequired: boolean;
  quoteLoading: boolean;
  quoteError?: string | null;
  quoteAvailable: boolean;
  hasEnoughBalance: boolean;
}

/** The first reason against a generation, or null. */
export function getImageGenerationBlockReason(input: ImageGenerationBlockInput): ImageGenerationBlockReason | null {
  const quoteError = input.quoteError?.trim() ?? '';
  const rules: [boolean, ImageGenerationBlockCode, string][] = [
    [input.isGenerating, 'generation_busy', '图片生成任务正在运行，请等待当前任务完成。'],
    [
      !input.inputValidation.valid,
      'input_invalid',
      input.inputValidation.message || '请检查当前生成模式所需的图片输入。',
    ],
    [!input.configuredProvider, 'provider_unavailable', '当前图片模型暂不可用，请刷新模型目录或选择其他模型。'],
    [input.selectedPresetCount < 1, 'preset_missing', '请先选择一个图片模板。'],
    [input.promptRequired && !input.prompt.trim(), 'prompt_missing', '请先填写图片生成提示词。'],
    [input.quoteRequired && input.quoteLoading, 'quote_loading', '正在获取服务端积分报价，请稍候。'],
    [input.quoteRequired && quoteError !== '', 'quote_error', quoteError],
    [input.quoteRequired && !input.quoteAvailable, 'quote_missing', '暂时无法获取服务端积分报价，请稍后重试。'],
    [!input.hasEnoughBalance, 'insufficient_balance', `${missingCreditTexts.hint}。`],
  ];
  const rule = rules.find(([applies]) => applies);
  return rule ? { code: rule[1], message: rule[2] } : null;
}

/** Reasons that rest on what the cloud has said, and may have been overtaken. */
export const isCloudReason = (reason: ImageGenerationBlockReason | null): boolean =>
  reason !== null && ['quote_error', 'quote_missing', 'insufficient_balance'].includes(reason.code);

/** Reports a reason, if there is one; true when nothing is in the way. */
export function ensureNotBlocked(
  reason: ImageGenerationBlockReason | null,
  report: (reason: ImageGenerationBlockReason) => void,
): boolean {
  if (reason) report(reason);
  return reason === null;
}
