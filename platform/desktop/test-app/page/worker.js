/*
 * Posts one message, the imported word and the status of fetching that module, such as `hello
 * 200`.
 */
import { greeting } from './greeting.js';

const answer = await fetch('/greeting.js');
postMessage(`${greeting} ${answer.status}`);
