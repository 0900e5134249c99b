export { DictationButton } from './dictation-button';
