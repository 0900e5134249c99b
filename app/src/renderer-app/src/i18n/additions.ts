/** Sentences of the window beside those of `keys.ts`. */

/** Looked up like the others. A catalog may translate them; until it does, they show in English. */
export const ADDED: readonly string[] = [
  '{n} chats could not be deleted from this computer.',
  'Some files could not be restored and stay as they are.',
  'The attachments of that message could not be sent again. Attach them once more.',
  'This is too much text for one message. Save it as a file and attach it.',
  'Your message sends when the engine is back.',
  'Could not reach Agent Vantle.',
  'Could not reach Agent Vantle. Trying again…',
  'Could not reach Agent Vantle. Check your connection, then send your message again.',
  'Waits until you have answered the request above.',
  'This computer has no voice to read with.',
  'There is no space left on the disk. Free some, then try again.',
  'This computer does not allow that here. Choose another folder, or change its permissions.',
  '{n} blank lines',
  '{n} more lines',
  '1 more line',
  'Inspired by {site}',
  'A page in the {style} style',
];

/** Drawn as they stand, in every language. An ellipsis is where a value stands. */
export const FIXED: readonly string[] = [
  'Agent Vantle',
  'All pictures',
  'Download all',
  'Open …',
  'Show all',
  'Show all (',
  'lines)',
  'Skills',
  'Aa',
  'build a landing page',
  '&gt;',
];
