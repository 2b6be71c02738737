/*
 * Draws the total, the page size and two arrows around the current page, and leaves changing the
 * page to the caller.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { IconButton } from '../../ui/IconButton.tsx';
import styles from './PageSwitch.module.css';

interface PageSwitchProps {
  total: string;
  size: string;
  /**
   * Counts from 1. On page 1 of 3 only the right arrow works, on page 3 only the left; with a
   * single page neither does.
   */
  page: number;
  pageCount: number;
  disabled?: boolean;
  /**
   * Gets the page wanted, never one below 1.
   */
  onChange: (page: number) => void;
}

/** The foot of a table that is too long for one page. */
export function PageSwitch({ total, size, page, pageCount, disabled = false, onChange }: PageSwitchProps) {
  return (
    <footer className={styles.foot}>
      <span className={styles.total}>{total}</span>
      <span>{size}</span>
      <IconButton
        icon={ChevronLeft}
        size="small"
        label="上一页"
        disabled={disabled || page <= 1}
        onClick={() => onChange(Math.max(1, page - 1))}
      />
      <span>
        {page} / {pageCount}
      </span>
      <IconButton
        icon={ChevronRight}
        size="small"
        label="下一页"
        disabled={disabled || page >= pageCount}
        onClick={() => onChange(page + 1)}
      />
    </footer>
  );
}
