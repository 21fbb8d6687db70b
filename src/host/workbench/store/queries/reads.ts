import type { SessionFolder } from "../folder.ts";
import { loadSummary } from "../index/summaries.ts";
import { historyPage } from "./historyPage.ts";
import { list } from "./listing.ts";
import { memoryTranscriptPage } from "./memoryTranscript.ts";
import { findLocalProjectSelection } from "./projectSelection.ts";
import { search } from "./search.ts";
import { conversationsWithTerms } from "../search/terms.ts";
import { listWorkbenchPage } from "./sessionPage.ts";
import { usageEntriesPage, usageSessionsPage } from "./usageEntries.ts";
import { loadOutputs, loadWorkingSession } from "./workingSession.ts";

/**
 * The store's index queries, by the name of the store's operation. Each gets the open folder
 * and the operation's own arguments, and returns plain data.
 */
export const reads = {
  conversationsWithTerms,
  findLocalProjectSelection,
  historyPage,
  list,
  listWorkbenchPage,
  loadOutputs,
  loadSummary,
  loadWorkingSession,
  memoryTranscriptPage,
  search,
  usageEntriesPage,
  usageSessionsPage,
} satisfies Record<string, (folder: SessionFolder, ...values: never[]) => unknown>;

export type Reads = typeof reads;
