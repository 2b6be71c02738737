import { Check, ChevronRight } from 'lucide-react';
import { useRef, type WheelEvent } from 'react';
import { usePage, usePageState } from '../../app-shell/usePage.ts';
import { Button } from '../../ui/Button.tsx';
import { prefersReducedMotion } from '../../ui/prefersReducedMotion.ts';
import { orderedImagePresets, presetName } from '../displayNames.ts';
import { PresetProgressIcon } from '../PresetProgressIcon.tsx';
import { imageTemplateIcon } from '../templateIcons.ts';
import styles from './ImageTemplateRow.module.css';

const smallestStep = 220;
const stepShare = 0.72;

/** The shots on offer. The chosen one fills the prompt. */
export function ImageTemplateRow() {
  const { imageInputs } = usePage();
  const listRef = useRef<HTMLDivElement>(null);
  const selectedIds = usePageState((state) => state.imagePresetIds);
  const progress = usePageState((state) => state.templateProgress);

  /** A wheel turns sideways here; the page can scroll with it too. */
  const scrollSideways = ({ currentTarget: list, deltaX, deltaY }: WheelEvent<HTMLElement>): void => {
    if (list.scrollWidth > list.clientWidth && Math.abs(deltaY) > Math.abs(deltaX)) list.scrollLeft += deltaY;
  };
  const showMore = (): void => {
    const list = listRef.current;
    if (!list) return;
    const isAtEnd = list.scrollLeft + list.clientWidth >= list.scrollWidth - 8;
    const step = Math.max(smallestStep, list.clientWidth * stepShare);
    list.scrollTo({
      left: isAtEnd ? 0 : list.scrollLeft + step,
      behavior: prefersReducedMotion() ? 'instant' : 'smooth',
    });
  };
  return (
    <div className={styles.row}>
      <div className={styles.title}>
        <h2>模板选择</h2>
        <p>当前：{presetName(selectedIds[0] ?? '')}</p>
      </div>
      <div ref={listRef} className={styles.list} onWheel={scrollSideways}>
        {orderedImagePresets.map(({ id, name, description, prompt }) => {
          const Icon = imageTemplateIcon(id);
          const isSelected = selectedIds.includes(id);
          const status = progress[id]?.status;
          return (
            <button
              key={id}
              type="button"
              title={prompt || description}
              aria-pressed={isSelected}
              data-status={status}
              className={styles.card}
              onClick={() => imageInputs.selectImageTemplate(id)}
            >
              <span className={styles.name}>
                {Icon && <Icon size={16} aria-hidden />}
                <strong>{name}</strong>
                {status ? <PresetProgressIcon status={status} /> : isSelected && <Check size={14} aria-hidden />}
              </span>
              <span className={styles.description}>{description}</span>
            </button>
          );
        })}
      </div>
      <Button
        variant="plain"
        title="查看更多模板；到达末尾后再次点击可返回开头"
        className={styles.more}
        onClick={showMore}
      >
        更多模板
        <ChevronRight size={14} aria-hidden />
      </Button>
    </div>
  );
}
