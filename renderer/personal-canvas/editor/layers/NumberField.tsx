import { useState } from 'react';
import { Field } from '../../../ui/Field.tsx';

interface NumberFieldProps {
  label: string;
  /** None leaves the field empty. */
  value: number | undefined;
  min: number;
  max: number;
  disabled: boolean;
  onChange: (value: number) => void;
}

/** Reports what was typed once it is complete: half a number would already move things for good. */
export function NumberField({ label, value, onChange, ...props }: NumberFieldProps) {
  const [typed, setTyped] = useState<string | null>(null);
  const finish = (): void => {
    setTyped(null);
    if (typed !== null && typed !== '' && Number.isFinite(Number(typed))) onChange(Number(typed));
  };
  return (
    <Field
      {...props}
      type="number"
      label={label}
      value={typed ?? (value === undefined ? '' : Math.round(value))}
      onChange={({ currentTarget, nativeEvent }) => {
        // The arrow keys and buttons of the field step to a complete number.
        const isStep = !(nativeEvent instanceof InputEvent);
        if (isStep && Number.isFinite(currentTarget.valueAsNumber)) onChange(currentTarget.valueAsNumber);
        else setTyped(currentTarget.value);
      }}
      onBlur={finish}
      onKeyDown={({ key }) => {
        if (key === 'Enter') finish();
      }}
    />
  );
}
