export { VoiceCall } from './voice-call';
