/** The thread that makes one page into text. */
import { parentPort, workerData } from 'node:worker_threads';
import { pageText } from './page-text';

parentPort!.postMessage(pageText(workerData.html, workerData.address));
