/** Stands before each number of an outline; whoever puts several frames together replaces it by the frame's own sign. */
export const REF = '\u0001';

/** Has the page itself press what the event is sent to. */
export const PRESS = 'agent-vantle-press';
