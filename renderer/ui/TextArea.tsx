import type { ComponentProps, ReactNode } from 'react';
import { classNames } from './classNames.ts';
import fieldStyles from './Field.module.css';
import styles from './TextArea.module.css';
import { UndoableTextArea } from './UndoableTextArea.tsx';

interface TextAreaProps extends ComponentProps<'textarea'> {
  value: string;
  /** Stands below, at the left of the counter. */
  note?: ReactNode;
  /** In place of the count of characters. */
  counter?: ReactNode;
  /** The app fills the field too, and undo brings the user's own words back. */
  isFilledByApp?: boolean;
}

/** Takes the height that its surroundings give it. With a `maxLength` it counts the characters. */
export function TextArea({ note, counter, isFilledByApp, className, ...props }: TextAreaProps) {
  return (
    <div className={classNames(styles.area, className)}>
      <div className={classNames(fieldStyles.box, styles.box)}>
        {isFilledByApp ? <UndoableTextArea {...props} /> : <textarea {...props} />}
      </div>
      {(note || props.maxLength) && (
        <div className={classNames('quiet', styles.foot)}>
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
