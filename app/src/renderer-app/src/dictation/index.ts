export { DictationButton } from './dictation-button';
export { withSpoken } from './spoken-words';
