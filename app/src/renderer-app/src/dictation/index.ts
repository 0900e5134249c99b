export { DictationButton, type DictationHandle } from './dictation-button';
export { withSpoken } from './spoken-words';
