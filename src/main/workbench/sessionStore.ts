import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type {
  WorkbenchHistoryPage,
  WorkbenchHistoryPageRequest,
} from "@corvane/client-sdk/workbench/historyPages.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchOutputSnapshot } from "@corvane/client-sdk/workbench/outputs.ts";
import type { WorkbenchSearchResult } from "@corvane/client-sdk/workbench/search.ts";
import type {
  StoredWorkbenchSession,
  WorkbenchDirectoryBinding,
  WorkbenchExecutionLocation,
  WorkbenchSessionPage,
  WorkbenchSessionState,
} from "@corvane/client-sdk/workbench/sessions.ts";

export type { WorkbenchSessionPage };

/** A project directory that its owner chose with the system's picker, and the grant that came of it. */
export interface LocalProjectSelection {
  readonly path: string;
  readonly bookmark: string;
}

/** The local directory that a session is bound to when this desktop takes it over from the cloud. */
export interface RemoteSessionClaim extends LocalProjectSelection {
  readonly binding: WorkbenchDirectoryBinding;
  readonly executionLocation: WorkbenchExecutionLocation;
}

/** A past user message that the digital companion learns from. */
export interface WorkbenchMemorySource {
  readonly sessionId: string;
  readonly sourceSequence: number;
  readonly text: string;
  readonly contentHash: string;
  readonly occurredAt: number;
}

export interface CompanionMemorySourcePage {
  /** Changes with every write to the store. */
  readonly version: string;
  readonly total: number;
  readonly processed: number;
  readonly pending: number;
  readonly failed: number;
  readonly page: number;
  readonly pageSize: number;
  readonly items: readonly WorkbenchMemorySource[];
  readonly errorCode?: string;
}

/** Asks for less than the whole list, which is long. A store may still return more than this names. */
export interface SessionListFilter {
  /** Leaves out what has not changed since, except conversations that another device holds. */
  readonly changedSince?: number | undefined;
  /** Only what this computer holds and has worked on in one of these. */
  readonly directories?: readonly string[];
  /** Only those of these that this computer holds. */
  readonly ids?: readonly string[];
  /** Only what this computer holds in one of these states. */
  readonly states?: readonly WorkbenchSessionState[];
  /** Only what this computer holds of those that run there. */
  readonly executionLocation?: "cloud";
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
  /** A new session is about to get the id of a deleted one. */
  allowAgain?(sessionId: string): void;
  /** Lets go of its files; the next use opens them again. */
  close?(): Promise<void>;
  /** Newest first. */
  list(
    workspaceId: string,
    owner?: WorkbenchOwnerScope,
    filter?: SessionListFilter,
  ): Promise<StoredWorkbenchSession[]>;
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
  /** The entries that usage reports count, without the user's words. */
  usageEntries?(sessionId: string): Promise<StructuredHistoryEntry[]>;
  /** The same for many, with their summaries. What it leaves out has to be read by itself. */
  usageSessions?(workspaceId: string, ids: readonly string[]): Promise<StoredWorkbenchSession[]>;
  findLocalProjectSelection?(
    owner: WorkbenchOwnerScope,
    directory: string,
    legacyRoot?: string,
  ): Promise<LocalProjectSelection | null>;
  /** Takes over what older releases kept without an owner. */
  claimLegacy?(owner: WorkbenchOwnerScope): Promise<void>;

  // Only a store that is synchronised with the cloud has these five.
  /** Fails if another client has taken the session over. Otherwise, the cloud soon has what was saved last. */
  confirmUpload?(sessionId: string): Promise<void>;
  verifySessionOwnership?(
    session: StoredWorkbenchSession,
    options: { readonly reserve: boolean },
  ): Promise<StoredWorkbenchSession>;
  claimRemoteSession?(
    session: StoredWorkbenchSession,
    claim: RemoteSessionClaim,
  ): Promise<StoredWorkbenchSession>;
  releaseCloudSessionReservation?(session: StoredWorkbenchSession): Promise<void>;
  loadLocalResourceSession?(sessionId: string): Promise<StoredWorkbenchSession | null>;

  // What the digital companion recalls and learns from.
  memoryTranscript?(
    workspaceId: string,
    owner: WorkbenchOwnerScope,
    excluded?: ReadonlyMap<string, ReadonlySet<number>>,
    hidden?: ReadonlySet<string>,
    query?: string,
  ): Promise<readonly unknown[]>;
  memorySourcesPage?(
    workspaceId: string,
    page: number,
    pageSize: number,
    owner: WorkbenchOwnerScope,
  ): Promise<CompanionMemorySourcePage>;
  markMemorySource?(
    workspaceId: string,
    source: WorkbenchMemorySource,
    status: "completed" | "failed",
    errorCode: string | undefined,
    owner: WorkbenchOwnerScope,
  ): Promise<void>;
  skipMemorySources?(workspaceId: string, owner: WorkbenchOwnerScope): Promise<void>;
  retryMemorySources?(workspaceId: string, owner: WorkbenchOwnerScope): Promise<void>;
}
