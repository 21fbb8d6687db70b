import path from "node:path";
import type { MeetingExportFile, MeetingExportKind } from "@corvane/client-sdk/meetings/records.ts";
import { runThreadJob } from "@corvane/node/threadJob.ts";
import type { DocumentBlock } from "./content.ts";

/** In a thread, since reading the system's fonts can take seconds, for which every request would wait. */
export const writeDocument = (
  kind: MeetingExportKind,
  name: string,
  blocks: readonly DocumentBlock[],
): Promise<MeetingExportFile[]> =>
  runThreadJob(new URL(`./formats.thread${path.extname(import.meta.filename)}`, import.meta.url), [
    kind,
    name,
    blocks,
  ]);
