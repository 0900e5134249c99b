/** The person reads what the agent wrote. Only notes of the application, should it repeat one, are not for them. */
export const cleanAssistantText = (text: string): string => text.replace(/<harness_note>[\s\S]*?(?:<\/harness_note>|$)/g, '');
