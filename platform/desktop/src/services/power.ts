// Power events of the system. None are heard yet; an unknown idle time counts as none.
import { EventEmitter } from 'node:events';

export const powerMonitor = Object.assign(new EventEmitter(), { getSystemIdleTime: () => 0 });
