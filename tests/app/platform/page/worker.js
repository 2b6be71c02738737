/*
 * Answers each message with the imported text and the number of bytes received.
 */
import { answer } from './worker-answer.js';
addEventListener('message', ({ data }) => postMessage([answer, data.byteLength]));
