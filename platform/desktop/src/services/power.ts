// Power events of the system. An unknown idle time counts as none.
import { EventEmitter } from 'node:events';

let idleSeconds = () => 0;
export function setIdleSeconds(seconds: number): void {
  idleSeconds = () => seconds;
}

export const powerMonitor = Object.assign(new EventEmitter(), { getSystemIdleTime: () => idleSeconds() });
