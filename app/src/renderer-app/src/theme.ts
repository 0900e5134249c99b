import { host } from './bridge';
import { setState, type Theme } from './store';

/** The window takes the theme at once, and keeps it for now when it could not be stored. */
export function chooseTheme(theme: Theme): void {
  setState({ theme });
  host()
    .themeSet({ appearance: theme })
    .catch(() => undefined);
}
