/*
 * Runs one formatDocument call with the arguments in workerData and posts back its files.
 */
import { parentPort, workerData } from "node:worker_threads";
import { formatDocument } from "./formats.ts";

const result = await formatDocument(...(workerData as Parameters<typeof formatDocument>));
// oxlint-disable-next-line unicorn/require-post-message-target-origin
parentPort?.postMessage(result);
