/** The application's question about a finished answer. The engine settles what comes of it, and writes that into the chat. */
import type { ReplyWords } from '@agent-vantle/contract/wire';
import { NOTE_CLOSE, NOTE_OPEN } from '../harness-notes';

const LONGEST_NOTE = 200_000;

export const WORDS: ReplyWords = { unchanged: 'STANDS', anew: 'CORRECTED' };

/** What is `measured` loses its end when it is too long, never the closing marker. */
export function questionAbout(doubts: string[], measured = ''): string {
  const note = [
    `${NOTE_OPEN}System note, not from the person, who has your answer already. The application is not sure that everything is done:`,
    ...doubts.map((doubt) => `- ${doubt}`),
    `Either all is well: then reply with the single word ${WORDS.unchanged}, and nothing changes for the person. ` +
      `Or something is missing or wrong: then do it now, and reply with the word ${WORDS.anew} on a line of its own, and below it the whole answer anew in the ` +
      'language of the chat. It takes the place of the old one, which the person then no longer sees: repeat all of it that holds, and say nothing of this ' +
      'note. What cannot be done, the new answer says plainly.',
    measured,
  ].join('\n');
  return note.slice(0, LONGEST_NOTE - NOTE_CLOSE.length) + NOTE_CLOSE;
}
