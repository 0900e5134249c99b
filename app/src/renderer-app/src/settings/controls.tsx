/** What the settings pages are made of beside the frame's blocks and rows. */
import { SettingsRow } from '@agent-vantle/ui';
import { type ReactNode, useEffect, useEffectEvent, useId } from 'react';
import { host } from '../bridge';

interface SwitchProps {
  checked: boolean;
  label: string;
  disabled?: boolean;
  onChange(on: boolean): void;
}

/** Shows what it is told: a change that was refused springs back. */
export function Switch({ checked, label, disabled, onChange }: SwitchProps) {
  return (
    <input
      type="checkbox"
      role="switch"
      className="av-switch"
      aria-label={label}
      aria-checked={checked}
      checked={checked}
      disabled={disabled}
      onChange={(event) => onChange(event.target.checked)}
    />
  );
}

export const Card = ({ children }: { children: ReactNode }) => <div className="av-setcard">{children}</div>;

/** Opens a page of the service's web site in the browser. */
export const open = (address: string): void => void host().openExternal(address);

/** Runs when the page opens, whenever the pace changes, and regularly in between. */
export function useRegularly(milliseconds: number, run: () => void): void {
  const latest = useEffectEvent(run);
  useEffect(() => {
    latest();
    const timer = setInterval(() => latest(), milliseconds);
    return () => clearInterval(timer);
  }, [milliseconds]);
}

interface ChoicesProps<T extends string> {
  name: string;
  value: T;
  choices: readonly { id: T; label: string; preview: ReactNode }[];
  onChoose(id: T): void;
}

/** One of a few, each with a small picture of what it does. */
export function PictureChoices<T extends string>({ name, value, choices, onChoose }: ChoicesProps<T>) {
  const group = useId();
  return (
    <div role="radiogroup" aria-label={name} className="av-picturechoices">
      {choices.map(({ id, label, preview }) => (
        <label key={id}>
          <span className="av-picturechoices__preview" aria-hidden>
            {preview}
          </span>
          <span className="av-picturechoices__name">
            <input type="radio" name={group} checked={id === value} onChange={() => onChoose(id)} />
            {label}
          </span>
        </label>
      ))}
    </div>
  );
}

interface SelectRowProps<T extends string> {
  name: string;
  description?: string;
  value: T;
  options: readonly { id: T; label: string; lang?: string }[];
  onChoose(id: T): void;
}

/** A row whose name is the label of its list. */
export function SelectRow<T extends string>({ name, description, value, options, onChoose }: SelectRowProps<T>) {
  const id = useId();
  return (
    <SettingsRow
      name={<label htmlFor={id}>{name}</label>}
      description={description}
      control={
        <select id={id} className="av-input" value={value} onChange={(event) => onChoose(event.target.value as T)}>
          {options.map((option) => (
            <option key={option.id} value={option.id} lang={option.lang}>
              {option.label}
            </option>
          ))}
        </select>
      }
    />
  );
}

/** A row that a switch turns on and off. */
export const SwitchRow = ({ name, description, ...rest }: { name: string; description: string } & Omit<Parameters<typeof Switch>[0], 'label'>) => (
  <SettingsRow name={name} description={description} control={<Switch label={name} {...rest} />} />
);
