/**
 * The application's own folder, which lies in a chat's when somebody opens their whole home folder. What it keeps there, such
 * as keys and what the person allowed, is closed to the agent; the rest is made for chats.
 */
export const OWN_FOLDER = '.agent-vantle';
const CLOSED = /[\\/]\.agent-vantle(?:$|[\\/](?!(?:attachments|tools|models|agents-home|logs)(?:$|[\\/])))/i;

/** For real paths: links followed. */
export const isClosed = (path: string): boolean => CLOSED.test(path);
