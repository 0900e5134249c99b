// What the services must know of this desktop before the application is told that it is ready.
import { isControlled, startControl } from '../control/start';

export function startServices(): void {
  if (isControlled()) startControl();
}
