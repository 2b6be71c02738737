/*
 * Lists the presets of one media type in a native details element and hands the chosen prompt to
 * onUse. The open state lives in the DOM element and not in React, so closing means writing to it
 * through the ref. That happens after a choice and on Escape; presses outside are left to the hook
 * that gets the same ref.
 */
import { LayoutTemplate } from 'lucide-react';
import { useRef } from 'react';
import { productShotPresets } from '../../shared/productShotPresets.ts';
import { videoPromptPresets } from '../../shared/videoPromptPresets.ts';
import { useCloseDetailsOnOutsidePointer } from '../ui/useCloseDetailsOnOutsidePointer.ts';
import styles from './PromptTemplateMenu.module.css';

interface PromptTemplateMenuProps {
  mediaType: 'image' | 'video';
  compact?: boolean;
  onUse: (prompt: string) => void;
}

/** Fills a prompt field from the templates. Presses in it stay its own: a node card that holds it must not move. */
export function PromptTemplateMenu({ mediaType, compact = false, onUse }: PromptTemplateMenuProps) {
  const menuRef = useRef<HTMLDetailsElement>(null);
  // Presets whose prompt is blank are left out of the list below.
  const templates = mediaType === 'video' ? videoPromptPresets : productShotPresets;
  const close = (): void => {
    if (menuRef.current) menuRef.current.open = false;
  };
  useCloseDetailsOnOutsidePointer(menuRef);
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the summary and the buttons act
    <details
      ref={menuRef}
      className={styles.menu}
      data-compact={compact || undefined}
      onPointerDown={(event) => event.stopPropagation()}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        // A closed menu lets Escape pass on to whatever surrounds it; an open one uses the key up.
        if (event.key !== 'Escape' || !event.currentTarget.open) return;
        event.stopPropagation();
        // Focus goes to the summary first, because closing hides the template button that may hold
        // it.
        event.currentTarget.querySelector('summary')?.focus();
        close();
      }}
    >
      <summary title={`选择${mediaType === 'video' ? '视频' : '图片'}提示词模板`}>
        <LayoutTemplate size={14} aria-hidden />
        模板
      </summary>
      <div className={styles.templates}>
        {templates
          .filter(({ prompt }) => prompt.trim())
          .map(({ id, name, description, prompt }) => (
            <button
              key={id}
              type="button"
              title={description}
              onClick={() => {
                onUse(prompt);
                close();
              }}
            >
              <strong>{name}</strong>
              <span>{description}</span>
            </button>
          ))}
      </div>
    </details>
  );
}
