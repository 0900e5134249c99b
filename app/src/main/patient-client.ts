/** The HTTP client whose patience can be set, in a module of its own: loading it takes a while, which the first window needs not wait for. */
export { Agent, fetch } from 'undici';
