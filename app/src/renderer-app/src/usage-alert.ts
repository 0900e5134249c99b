/** One allowance notice shows in one chat: where it appeared first. */
export function usageAlertVisible(alert: { seenIn?: string } | null | undefined, chatId: string | null | undefined, large: boolean): boolean {
  if (!alert || large) return false;
  return !alert.seenIn || alert.seenIn === chatId;
}
