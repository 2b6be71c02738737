import type { LucideIcon } from 'lucide-react';
import { type ComponentProps, type ReactNode, useId } from 'react';
import { classNames } from './classNames.ts';
import styles from './Field.module.css';

interface FieldProps extends Omit<ComponentProps<'input'>, 'size'> {
  /** Stands above the field. Without one give an `aria-label`. */
  label?: ReactNode;
  /** A hint at the right of the label. */
  note?: string;
  icon?: LucideIcon;
  /** A button inside the field, at its end. */
  action?: ReactNode;
  size?: 'normal' | 'tall';
}

export function Field({ label, note, icon: Icon, action, size = 'normal', className, ...props }: FieldProps) {
  const generatedId = useId();
  const id = props.id ?? generatedId;
  return (
    <div className={classNames(styles.field, className)}>
      {label && (
        <div className={styles.head}>
          <label htmlFor={id}>{label}</label>
          {note && <small>{note}</small>}
        </div>
      )}
      <div className={classNames(styles.box, size === 'tall' && styles.tall)}>
        {Icon && <Icon size={16} aria-hidden />}
        <input type="text" {...props} id={id} />
        {action}
      </div>
    </div>
  );
}
