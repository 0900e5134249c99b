export class Notification {
  static isSupported = () => false;

  constructor(..._args: unknown[]) {
    throw new Error('Notifications are not available in this desktop layer.');
  }
}
