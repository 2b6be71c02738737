/*
 * Offers the adaptive layout as a direct button and the other layouts in a list that opens beside
 * it. Whether the list is open is the only state here; the chosen layout belongs to the owner and
 * is changed through onChange. The list is mounted anew at each opening, and its focus handling
 * relies on that: focus moves in on mount and back on unmount.
 */
import { ChevronDown } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import { Button } from '../../ui/Button.tsx';
import { Field } from '../../ui/Field.tsx';
import { IconButton } from '../../ui/IconButton.tsx';
import { classNames } from '../../ui/classNames.ts';
import { useEscape } from '../../ui/useEscape.ts';
import { useOutsidePointer } from '../../ui/useOutsidePointer.ts';
import type { ComparisonLayout } from './comparison.ts';
import styles from './ComparisonLayoutMenu.module.css';

interface ComparisonLayoutMenuProps {
  layout: ComparisonLayout;
  customColumns: number;
  /**
   * The fixed and adaptive layouts leave customColumns out, so an owner that merges the change
   * keeps the last custom number for later.
   */
  onChange: (change: { layout: ComparisonLayout; customColumns?: number }) => void;
}

/** How many compared pictures stand side by side. */
export function ComparisonLayoutMenu({ layout, customColumns, onChange }: ComparisonLayoutMenuProps) {
  // Encloses the opener as well as the list, so isInside answers true for a press on the opener
  // and its own click does the toggling.
  const groupRef = useRef<HTMLDivElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  return (
    <div ref={groupRef} role="group" aria-label="对比图显示模式" className={styles.group}>
      <Button
        variant={layout === 'adaptive' ? 'tonal' : 'plain'}
        title="自适应对比"
        aria-pressed={layout === 'adaptive'}
        onClick={() => onChange({ layout: 'adaptive' })}
      >
        自适应
      </Button>
      <IconButton
        icon={ChevronDown}
        label="展开布局选项"
        aria-expanded={isOpen}
        className={styles.opener}
        onClick={() => setIsOpen(!isOpen)}
      />
      {isOpen && (
        <Choices
          layout={layout}
          customColumns={customColumns}
          isInside={(target) => groupRef.current?.contains(target) ?? false}
          onClose={() => setIsOpen(false)}
          onChange={onChange}
        />
      )}
    </div>
  );
}

interface ChoicesProps extends ComparisonLayoutMenuProps {
  isInside: (target: Node) => boolean;
  onClose: () => void;
}

function Choices({ layout, customColumns, isInside, onClose, onChange }: ChoicesProps) {
  const choicesRef = useRef<HTMLDivElement>(null);
  // The focused element has to be read before the first choice takes the focus, or there would be
  // nothing to return to. The cleanup gives the focus back however the list was closed.
  useLayoutEffect(() => {
    const opener = document.activeElement;
    choicesRef.current?.querySelector('button')?.focus();
    return () => {
      if (opener instanceof HTMLElement) opener.focus();
    };
  }, []);
  useEscape(onClose);
  useOutsidePointer(isInside, onClose);
  return (
    <div ref={choicesRef} className={classNames('floating', styles.choices)}>
      {(['2x2', '3x3', '4x4'] as const).map((name) => (
        <Button
          key={name}
          variant={layout === `grid-${name}` ? 'tonal' : 'plain'}
          aria-pressed={layout === `grid-${name}`}
          onClick={() => {
            // A fixed choice is final and closes the list; the number field below leaves it open,
            // so that the number can be changed further.
            onChange({ layout: `grid-${name}` });
            onClose();
          }}
        >
          {name}
        </Button>
      ))}
      <Field
        label="自定义"
        type="number"
        min={2}
        max={8}
        value={customColumns}
        onChange={({ target }) => {
          // An emptied field gives NaN, and NaN and 0 both fall back to 2. So 3.7 becomes 3, 12 is
          // held at 8, and an empty field selects 2 columns.
          const columns = Math.trunc(target.valueAsNumber) || 2;
          onChange({ layout: 'custom', customColumns: clamp(columns, 2, 8) });
        }}
      />
    </div>
  );
}
