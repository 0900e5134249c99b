export { Dock } from './dock';
