/**
 * Turns what the engine sends and stores into the window's records. Nothing here throws on malformed input:
 * missing or ill-typed fields become defaults and long texts are cut.
 */
export { approvalFrom } from './approval';
export { createMapperState, type MapperState, mapFrame } from './events';
export { normaliseDiff, normaliseMessages, normaliseSession } from './messages';
export { keepSteps, todosFromMessages } from './plan';
export { formAnswer, questionFrom } from './questions';
export { createSseParser } from './stream';
export { CUT_INPUT_TEXT } from './tools';
