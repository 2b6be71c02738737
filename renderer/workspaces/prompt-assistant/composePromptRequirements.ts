import { imagePromptRuleText, videoPromptRuleText } from './promptRuleTexts.ts';
import type { PromptAssistantMode, PromptTarget } from './promptTargets.ts';

/** What the model is told besides the product's name and pictures. A free question goes out as it was typed. */
export function composePromptRequirements(
  mode: PromptAssistantMode,
  target: PromptTarget,
  typedText: string,
  preferences: readonly string[],
): string {
  const text = typedText.trim();
  if (mode === 'text') return text;
  return [
    `生成目标：${target.title}。${target.instruction}`,
    text,
    preferences.length > 0 ? `补充偏好：${preferences.join('、')}` : '',
    mode === 'video' ? videoPromptRuleText : imagePromptRuleText,
  ]
    .filter(Boolean)
    .join('；');
}
