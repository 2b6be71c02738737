import type { ComponentProps, ReactNode } from 'react';
import { classNames } from './classNames.ts';
import fieldStyles from './Field.module.css';
import styles from './TextArea.module.css';

interface TextAreaProps extends ComponentProps<'textarea'> {
  value: string;
  /** Stands below, at the left of the counter. */
  note?: ReactNode;
  /** In place of the count of characters. */
  counter?: ReactNode;
}

/** Takes the height that its surroundings give it. With a `maxLength` it counts the characters. */
export function TextArea({ note, counter, className, ...props }: TextAreaProps) {
  return (
    <div className={classNames(styles.area, className)}>
      <div className={classNames(fieldStyles.box, styles.box)}>
        <textarea {...props} />
      </div>
      {(note || props.maxLength) && (
        <div className={styles.foot}>
          <span className={styles.note}>{note}</span>
          {counter ??
            (props.maxLength && (
              <span>
                {props.value.length} / {props.maxLength}
              </span>
            ))}
        </div>
      )}
    </div>
  );
}
