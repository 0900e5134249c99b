export class Tray {
  constructor(..._args: unknown[]) {
    throw new Error('tray unavailable');
  }
}
