/*
 * Lays out the building blocks of the settings: a titled card, a named field, and rows that pair a
 * text with a control. The toggle and the action both pass their label and description on to one
 * shared row and differ in the control they give it. Nothing here keeps state: values come in as
 * props and changes leave through callbacks.
 */
import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '../ui/Button.tsx';
import { Switch } from '../ui/Switch.tsx';
import { classNames } from '../ui/classNames.ts';
import styles from './SettingsCard.module.css';

interface SettingsCardProps {
  /**
   * Ends up in data-setting-id and not in the element's own id, so getElementById doesn't find the
   * card by it.
   */
  id?: string;
  icon: LucideIcon;
  title: string;
  description: string;
  /** At the right of the title. */
  action?: ReactNode;
  children: ReactNode;
}

/**
 * The icon is renamed with a capital because JSX takes a lowercase tag for an HTML element.
 */
export function SettingsCard({ id, icon: Icon, title, description, action, children }: SettingsCardProps) {
  return (
    <section data-setting-id={id} className={classNames('surface', styles.card)}>
      <header>
        <Icon size={18} aria-hidden />
        <h2>{title}</h2>
        {action}
        <p className="quiet">{description}</p>
      </header>
      {children}
    </section>
  );
}

/** Shows the name of a control above it; the control carries it as well, for those who can't see that. */
export const SettingsField = ({ label, help, children }: { label: string; help?: string; children: ReactNode }) => (
  <div className={styles.field}>
    <span>{label}</span>
    {children}
    {help && <small className="faint">{help}</small>}
  </div>
);

interface SettingsRowProps {
  label: string;
  description: string;
  /**
   * Stands under the description, in the same block as the text and not beside the control.
   */
  children?: ReactNode;
}

interface SettingsToggleProps extends SettingsRowProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
}

/**
 * The label names both the row and the switch, so what is seen and what a screen reader says stay
 * the same. Children travel along in the rest props.
 */
export const SettingsToggle = ({ checked, onChange, ...row }: SettingsToggleProps) => (
  <SettingsRow {...row} control={<Switch label={row.label} checked={checked} onChange={onChange} />} />
);

interface SettingsActionProps extends SettingsRowProps {
  buttonLabel: string;
  onClick: () => void;
}

export const SettingsAction = ({ buttonLabel, onClick, ...row }: SettingsActionProps) => (
  <SettingsRow
    {...row}
    control={
      <Button size="small" onClick={onClick}>
        {buttonLabel}
      </Button>
    }
  />
);

function SettingsRow({ label, description, control, children }: SettingsRowProps & { control: ReactNode }) {
  return (
    <div className={styles.row}>
      <div>
        <span>{label}</span>
        <p className="quiet">{description}</p>
        {children}
      </div>
      {control}
    </div>
  );
}
