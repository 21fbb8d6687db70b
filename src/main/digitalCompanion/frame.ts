import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import type { CompanionMemoryState } from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { DigitalCompanionSnapshot } from "../../shared/digitalCompanion/types.ts";
import type { WorkbenchDirectoryRequest } from "../../shared/workbench/inputs.ts";
import type { CompanionPorts, CompanionScope, DigitalCompanionWindowPort } from "./ports.ts";
import type { StoredDigitalCompanion } from "./record.ts";

/** The record after it was synchronised, with the memory's state in the control plane at that moment. */
export interface SynchronizedCompanion {
  readonly record: StoredDigitalCompanion;
  readonly policy: CompanionMemoryState;
}

/** Without the memory's state, topics can't be told from outdated ones and stay out of prompts. */
export type RecalledCompanion = Pick<SynchronizedCompanion, "record"> & Partial<SynchronizedCompanion>;

/**
 * What every group of the companion's operations works with. All changes of the record go through
 * `mutate`, one after the other for each account; inside it, none of the functions that wait for the same
 * queue may be called (`load`, `loadSynchronized`, `mutate`).
 */
export interface CompanionFrame extends Required<CompanionPorts> {
  /** Who is signed in, and that the workspace is theirs. */
  scope(workspaceId: string): Promise<CompanionScope>;
  /** The record on this computer, made if there is none. */
  load(scope: CompanionScope): Promise<StoredDigitalCompanion>;
  /** Fails while the control plane can't be reached. */
  loadSynchronized(scope: CompanionScope): Promise<SynchronizedCompanion>;
  /**
   * Returns the changed record, or the same one to change nothing. Changed facts go to the control plane
   * first. `preserve` keeps facts from lapsing in the same step.
   */
  mutate(
    scope: CompanionScope,
    change: (record: StoredDigitalCompanion) => StoredDigitalCompanion | Promise<StoredDigitalCompanion>,
    preserve?: boolean,
  ): Promise<StoredDigitalCompanion>;
  /** The facts that prompts may contain. */
  recallableFacts(scope: CompanionScope, record: StoredDigitalCompanion): Promise<DigitalCompanionMemory[]>;
  /** Synchronises the facts and the files in which recall searches. */
  refreshMemoryFiles(scope: CompanionScope): Promise<void>;
  snapshot(scope: CompanionScope, record: StoredDigitalCompanion): DigitalCompanionSnapshot;
  /** Shows it to every window and returns it. */
  publish(snapshot: DigitalCompanionSnapshot): DigitalCompanionSnapshot;
  /** The companion's directory, approved for this scope. */
  attachmentRequest(scope: CompanionScope): Promise<WorkbenchDirectoryRequest>;
  /** Sessions whose finished turns the companion learns from, with the scope that they were used in. */
  readonly knownSessions: Map<string, CompanionScope>;
  windows(): DigitalCompanionWindowPort | undefined;
  /** Shows or hides the companion as its profile says; never fails. */
  reconcileWindows(): Promise<void>;
}

/**
 * Learns from finished turns. It never fails its caller, nor holds it up for long: neither a refusal nor a slow
 * model may lock the member out.
 */
export interface CompanionLearning {
  learnFrom(scope: CompanionScope, session: StoredWorkbenchSession): Promise<void>;
}

export interface RecallOptions {
  /** The conversation that goes on with the query, if it isn't a new one. */
  readonly sessionId?: string | undefined;
  readonly maxCharacters?: number;
}

/** Builds the trusted context of a conversation. */
export interface CompanionRecall {
  /** Begins to read what the context will need, while the member's record is being synchronised. */
  prepare(scope: CompanionScope): void;
  /** The persona with what is remembered about the query. */
  runtimeContext(
    scope: CompanionScope,
    companion: RecalledCompanion,
    query: string,
    options?: RecallOptions,
  ): Promise<string>;
  /** The persona alone, for when nothing can be confirmed. */
  personaContext(scope: CompanionScope, record: StoredDigitalCompanion): string;
}
