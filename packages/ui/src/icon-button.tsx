import type { ComponentProps } from 'react';
import { Icon, type IconName } from './icon';

/** A button that shows only its icon; the label names it and is its tooltip. */
export function IconButton({
  icon,
  label,
  className = '',
  iconClass,
  ...rest
}: { icon: IconName; label: string; iconClass?: string } & ComponentProps<'button'>) {
  return (
    <button type="button" aria-label={label} title={label} className={`av-iconbtn ${className}`.trim()} {...rest}>
      <Icon name={icon} className={iconClass} />
    </button>
  );
}
