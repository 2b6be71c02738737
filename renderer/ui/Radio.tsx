import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import styles from './Radio.module.css';

/** The bare ring of 14 px, for a `<label>` or a choice card of the caller's. */
export function Radio({ className, ...props }: Omit<ComponentProps<'input'>, 'type'>) {
  return <input type="radio" {...props} className={classNames(styles.radio, className)} />;
}
