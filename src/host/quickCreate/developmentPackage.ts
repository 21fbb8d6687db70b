/*
 * Starts one worker thread for each package and turns its single message into files for scanning.
 */
import { once } from "node:events";
import path from "node:path";
import { Worker } from "node:worker_threads";
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import type { DecodedPackage } from "./developmentPackage.thread.ts";

/**
 * Taking over this module's own extension finds the thread both as TypeScript source and as built
 * JavaScript.
 */
const THREAD = new URL(
  `./developmentPackage.thread${path.extname(new URL(import.meta.url).pathname)}`,
  import.meta.url,
);

/** Decoding takes several times the package's size, so the thread ends with its job. */
export async function readScanFiles(packageFile: string): Promise<DesensitizationFile[]> {
  // An error thrown in the thread rejects this wait.
  const [decoded] = await once(new Worker(THREAD, { workerData: packageFile }), "message");
  const { joined, files } = decoded as DecodedPackage;
  // The files are views into one shared buffer, not copies.
  return files.map(({ start, end, ...file }) => ({ ...file, bytes: joined.subarray(start, end) }));
}
