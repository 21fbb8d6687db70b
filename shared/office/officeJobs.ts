import path from "node:path";
import { runThreadJob } from "@corvane/node/threadJob.ts";
import type { OfficeJobs } from "./officeJobs.thread.ts";

/** The documents whose text is read without an office program, by extension. */
export const READABLE: readonly string[] = [
  ".pdf",
  ".docx",
  ".pptx",
  ".xlsx",
  ".doc",
  ".rtf",
  ".xls",
  ".ods",
  ".odt",
  ".odp",
];

/** The thread lies beside this file, in the sources as in the build. */
const THREAD = new URL(
  `./officeJobs.thread${path.extname(new URL(import.meta.url).pathname)}`,
  import.meta.url,
);

/** Runs one job on an untrusted document in a thread of its own. */
export const runOfficeJob = <Name extends keyof OfficeJobs>(
  name: Name,
  values: Parameters<OfficeJobs[Name]>,
  signal?: AbortSignal,
): Promise<Awaited<ReturnType<OfficeJobs[Name]>>> => runThreadJob(THREAD, { name, values }, signal);
