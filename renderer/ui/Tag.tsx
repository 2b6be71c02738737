/*
 * Draws a span whose class follows its tone, `neutral` by default. The caller's `className` is
 * added to these classes.
 */
import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import styles from './Tag.module.css';

interface TagProps extends ComponentProps<'span'> {
  tone?: 'neutral' | 'success' | 'danger' | 'accent' | 'line';
}

export function Tag({ tone = 'neutral', className, ...props }: TagProps) {
  return <span {...props} className={classNames(styles.tag, styles[tone], className)} />;
}
