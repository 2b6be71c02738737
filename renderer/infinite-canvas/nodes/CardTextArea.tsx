import type { ComponentProps } from 'react';
import { classNames } from '../../ui/classNames.ts';
import fieldStyles from '../../ui/Field.module.css';
import { UndoableTextArea } from '../../ui/UndoableTextArea.tsx';
import styles from './CardTextArea.module.css';

interface CardTextAreaProps extends Omit<ComponentProps<'textarea'>, 'onChange'> {
  value: string;
  /** Estimated from the text, so that the card knows its size before it is drawn. */
  height: number;
  onChange: (text: string) => void;
}

export const CardTextArea = ({ height, onChange, ...props }: CardTextAreaProps) => (
  <div className={classNames(fieldStyles.box, styles.box)} style={{ height }}>
    <UndoableTextArea {...props} onChange={(event) => onChange(event.currentTarget.value)} />
  </div>
);
