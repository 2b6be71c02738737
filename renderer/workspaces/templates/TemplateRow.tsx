/*
 * Shows templates as a row of cards that scrolls sideways, by wheel, by arrow keys or with a
 * button at the end. It keeps no selection of its own: a click reports the id through onSelect,
 * and the marks follow from selectedIds and statuses as the parent passes them.
 */
import { Check, ChevronRight, type LucideIcon } from 'lucide-react';
import { useRef } from 'react';
import type { GenerationProgressStatus } from '../../../shared/records/generation.ts';
import { Button } from '../../ui/Button.tsx';
import { classNames } from '../../ui/classNames.ts';
import { moveFocus } from '../../ui/moveFocus.ts';
import { prefersReducedMotion } from '../../ui/prefersReducedMotion.ts';
import { PresetProgressIcon } from '../results/PresetProgressIcon.tsx';
import fading from '../fadingEdges.module.css';
import styles from './TemplateRow.module.css';
import { keepInSight } from '../keepInSight.ts';
import { useSidewaysWheel } from '../useSidewaysWheel.ts';

/**
 * In pixels; it keeps the button useful in a narrow row, where the share of the width would be a
 * tiny step.
 */
const smallestStep = 220;
const stepShare = 0.72;

interface TemplateRowProps {
  title: string;
  currentName: string;
  templates: readonly { id: string; name: string; description: string; prompt: string }[];
  selectedIds: readonly string[];
  findIcon: (id: string) => LucideIcon | undefined;
  /** How far the running generation is, by template. */
  statuses?: Readonly<Record<string, GenerationProgressStatus>>;
  /** While the list can still move, a turn of the wheel does not scroll the page too. */
  keepsWheel?: boolean;
  onSelect: (id: string) => void;
}

/** The templates on offer. The chosen one fills the prompt. */
export function TemplateRow({
  title,
  currentName,
  templates,
  selectedIds,
  findIcon,
  statuses = {},
  keepsWheel = false,
  onSelect,
}: TemplateRowProps) {
  const listRef = useRef<HTMLDivElement>(null);
  useSidewaysWheel(listRef, keepsWheel);
  /** The one stop of the Tab key: the arrows lead on. */
  const stopId = (templates.find(({ id }) => selectedIds.includes(id)) ?? templates[0])?.id;
  const showMore = (): void => {
    const list = listRef.current;
    if (!list) return;
    // The 8 pixels allow for rounded or fractional scroll positions. With 2000 pixels of cards in
    // a view of 800, the end counts as reached from 1192 on, and the next click returns to the
    // start.
    const isAtEnd = list.scrollLeft + list.clientWidth >= list.scrollWidth - 8;
    // A view of 800 pixels moves by 576, so some cards stay visible as a bearing; one of 250 would
    // give 180 and moves by 220 instead.
    const step = Math.max(smallestStep, list.clientWidth * stepShare);
    list.scrollTo({
      left: isAtEnd ? 0 : list.scrollLeft + step,
      behavior: prefersReducedMotion() ? 'instant' : 'smooth',
    });
  };
  // Only the card of the first selected id gets keepInSight, so several selected cards don't
  // compete for the scroll position. React calls it when that card receives the ref, not on each
  // drawing.
  return (
    <div className={styles.row}>
      <div className={styles.title}>
        <h2>{title}</h2>
        <p className="quiet one-line">当前：{currentName}</p>
      </div>
      <div
        ref={listRef}
        role="toolbar"
        aria-label={title}
        tabIndex={-1}
        className={classNames(styles.list, fading.edges)}
        onKeyDown={(event) => moveFocus(event, 'button', 'horizontal')}
      >
        {templates.map(({ id, name, description, prompt }) => {
          const Icon = findIcon(id);
          const isSelected = selectedIds.includes(id);
          // A status takes the place of the check mark, so a selected card shows its progress
          // while it has one; aria-pressed still tells that it is selected.
          const status = statuses[id];
          return (
            <button
              key={id}
              ref={id === selectedIds[0] ? keepInSight : undefined}
              type="button"
              tabIndex={id === stopId ? 0 : -1}
              title={prompt || description}
              aria-pressed={isSelected}
              data-status={status}
              className={styles.card}
              onClick={() => onSelect(id)}
            >
              <span className={styles.name}>
                {Icon && <Icon size={16} aria-hidden />}
                <strong className="one-line">{name}</strong>
                {status ? <PresetProgressIcon status={status} /> : isSelected && <Check size={14} aria-hidden />}
              </span>
              <span className={styles.description}>{description}</span>
            </button>
          );
        })}
      </div>
      <Button variant="plain" title="查看更多模板；到达末尾后再次点击可返回开头" onClick={showMore}>
        更多模板
        <ChevronRight size={14} aria-hidden />
      </Button>
    </div>
  );
}
