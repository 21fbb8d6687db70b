import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type {
  WorkbenchHistoryPage,
  WorkbenchHistoryPageRequest,
} from "../../shared/workbench/historyPages.ts";
import type { WorkbenchOutputSnapshot } from "../../shared/workbench/outputs.ts";
import type { WorkbenchSearchResult } from "../../shared/workbench/search.ts";
import type { StoredWorkbenchSession } from "../../shared/workbench/sessions.ts";

/** The page may be another than the one asked for: the last when that lay beyond it. */
export interface WorkbenchSessionPage {
  /** Without their histories and outputs, like every list of conversations. */
  readonly items: readonly StoredWorkbenchSession[];
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
}

/** A project directory that its owner chose with the system's picker, and the grant that came of it. */
export interface LocalProjectSelection {
  readonly path: string;
  readonly bookmark: string;
}

/**
 * Where conversations are kept. Once a save or a delete resolves, it holds whatever happens then: to the
 * process, to the system, or to the power, as far as the disk keeps what it was told to flush.
 */
export interface WorkbenchSessionStore {
  load(sessionId: string): Promise<StoredWorkbenchSession | null>;
  /** Without history and outputs. */
  loadSummary?(sessionId: string): Promise<StoredWorkbenchSession | null>;
  /** With the newest entries only, as many as the limit says; saving it keeps the older ones. */
  loadWorkingSession?(sessionId: string, limit?: number): Promise<StoredWorkbenchSession | null>;
  /** Finds what changed by comparing objects, so a record and its entries are never changed in place. */
  save(session: StoredWorkbenchSession): Promise<void>;
  delete?(sessionId: string): Promise<void>;
  /** Newest first. */
  list(workspaceId: string, owner?: WorkbenchOwnerScope): Promise<StoredWorkbenchSession[]>;
  listWorkbenchPage?(
    workspaceId: string,
    page: number,
    pageSize: number,
    owner?: WorkbenchOwnerScope,
    sessionIds?: readonly string[],
    query?: string,
  ): Promise<WorkbenchSessionPage>;
  search?(workspaceId: string, query: string): Promise<readonly WorkbenchSearchResult[]>;
  loadOutputs?(sessionId: string): Promise<WorkbenchOutputSnapshot | undefined>;
  historyPage?(sessionId: string, request?: WorkbenchHistoryPageRequest): Promise<WorkbenchHistoryPage>;
  findLocalProjectSelection?(
    owner: WorkbenchOwnerScope,
    directory: string,
    legacyRoot?: string,
  ): Promise<LocalProjectSelection | null>;
  /** Takes over what older releases kept without an owner. */
  claimLegacy?(owner: WorkbenchOwnerScope): Promise<void>;
}
