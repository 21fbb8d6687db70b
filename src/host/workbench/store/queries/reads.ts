import type { SessionFolder } from "../folder.ts";
import { list } from "./listing.ts";
import { loadSummary } from "../index/summaries.ts";
import { loadWorkingSession } from "./workingSession.ts";

/**
 * What the store answers from its index, by the name of the store's operation. Each gets the open folder
 * and the operation's own arguments, and answers with plain data.
 */
export const reads = {
  list,
  loadSummary,
  loadWorkingSession,
} satisfies Record<string, (folder: SessionFolder, ...values: never[]) => unknown>;

export type Reads = typeof reads;
