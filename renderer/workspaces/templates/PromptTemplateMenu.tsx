/*
 * Offers the ready-made prompts for images or videos in a drop-down menu and hands the chosen text
 * to onUse. What happens to that text, such as replacing or extending a prompt, is up to the
 * caller.
 */
import { LayoutTemplate } from 'lucide-react';
import { productShotPresets } from '../../../shared/productShotPresets.ts';
import { videoPromptPresets } from '../../../shared/videoPromptPresets.ts';
import { DisclosureMenu } from '../../ui/DisclosureMenu.tsx';
import styles from './PromptTemplateMenu.module.css';

interface PromptTemplateMenuProps {
  mediaType: 'image' | 'video';
  compact?: boolean;
  onUse: (prompt: string) => void;
}

/** Fills a prompt field from the templates. */
export function PromptTemplateMenu({ mediaType, compact = false, onUse }: PromptTemplateMenuProps) {
  const templates = mediaType === 'video' ? videoPromptPresets : productShotPresets;
  // Templates whose prompt is empty or only spaces are left out, as choosing one would hand over
  // no usable text. The trimming serves this test alone: onUse gets the prompt unchanged.
  return (
    <DisclosureMenu
      align="end"
      size={compact ? 'compact' : 'small'}
      title={`选择${mediaType === 'video' ? '视频' : '图片'}提示词模板`}
      summary={
        <>
          <LayoutTemplate size={14} aria-hidden />
          模板
        </>
      }
    >
      <div data-keeps-wheel className={styles.templates}>
        {templates
          .filter(({ prompt }) => prompt.trim())
          .map(({ id, name, description, prompt }) => (
            <button key={id} type="button" title={description} data-closes-menu onClick={() => onUse(prompt)}>
              <strong>{name}</strong>
              <span className="faint">{description}</span>
            </button>
          ))}
      </div>
    </DisclosureMenu>
  );
}
