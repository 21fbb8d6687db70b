import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import type { CompanionMemoryRequest } from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type {
  CompanionChatWindowState,
  DigitalCompanionPreviewRequest,
} from "../../shared/digitalCompanion/types.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import type {
  PersonalPreferences,
  PersonalPreferencesInput,
} from "../../shared/productSettings/personalPreferences.ts";
import type { DirectoryAuthorizer } from "../directories/authorizer.ts";
import type { LocalIdentity, LocalScope } from "../identity/localScope.ts";
import type { DesktopWorkbench } from "../workbench/desktopWorkbench.ts";
import type { CompanionMemoryEvaluator } from "./memory/evaluator.ts";
import type { StoredDigitalCompanion } from "./record.ts";

/** Whose companion a call is about. Pages name only the workspace. */
export type CompanionScope = LocalScope;

/** A text about the member that rests on several facts, as the recall finds it. */
export interface CompanionDocument {
  /** A topic, or an entry of the profile. */
  readonly layer: "L3" | "L4";
  readonly id: string;
  readonly title: string;
  readonly body: string;
  readonly version: string | number;
  readonly sourceFactIds: readonly string[];
}

/** Facts and documents with the text that is on disk, and which of them match the query. */
export interface CompanionMarkdown {
  readonly facts: readonly DigitalCompanionMemory[];
  readonly documents: readonly CompanionDocument[];
  readonly exactIds: readonly string[];
  readonly documentHits: readonly string[];
}

/** The companion's files on this computer, each member's apart. */
export interface DigitalCompanionStore {
  /** Nothing when there is no record yet. A damaged one fails and stays as it is. */
  load(scope: WorkbenchOwnerScope): Promise<StoredDigitalCompanion | undefined>;
  save(scope: WorkbenchOwnerScope, record: StoredDigitalCompanion): Promise<void>;
  /** Brings the mirror of the workspace's facts up to date, and searches it unless the query is blank. */
  readMarkdown(
    scope: WorkbenchOwnerScope,
    query: string,
    facts: readonly DigitalCompanionMemory[],
    documents: readonly CompanionDocument[],
    retained?: readonly DigitalCompanionMemory[],
  ): Promise<CompanionMarkdown>;
  searchTranscript<Row extends { readonly body: string }>(
    scope: WorkbenchOwnerScope,
    query: string,
    rows: readonly Row[],
  ): Promise<readonly Row[]>;
  /** The directory in which the companion's conversations work; created, with its real path. */
  prepareRuntimeDirectory(scope: WorkbenchOwnerScope): Promise<string>;
  runtimeDirectory(scope: WorkbenchOwnerScope): string;
}

export interface TodayCompanionMemories {
  /** The facts as JSON text. */
  readonly memories: string;
  readonly version: number;
}

export interface TodayCompanionFactDelta {
  /** Each fact's revision by its id, in the order of the list, as JSON text. */
  readonly manifest: string;
  /** The facts that the caller doesn't know in that revision, as JSON text. */
  readonly changed: string;
  readonly version: number;
}

/** The member's settings and memory in the control plane. */
export interface CompanionPreferencesPort {
  getPersonalPreferences(workspaceId: string): Promise<PersonalPreferences>;
  updatePersonalPreferences(
    workspaceId: string,
    input: PersonalPreferencesInput,
  ): Promise<PersonalPreferences>;
  getTodayCompanionMemories(workspaceId: string, expectedActorId?: string): Promise<TodayCompanionMemories>;
  updateTodayCompanionMemories(
    workspaceId: string,
    memories: string,
    version: number,
    expectedActorId?: string,
  ): Promise<TodayCompanionMemories>;
  syncTodayCompanionFacts(
    workspaceId: string,
    expectedActorId: string,
    known: string,
  ): Promise<TodayCompanionFactDelta>;
  companionMemoryRequest(
    workspaceId: string,
    expectedActorId: string,
    request: CompanionMemoryRequest,
  ): Promise<unknown>;
  /** The facts with an edit that waits for the connection. */
  pendingCompanionMemoryFactIds(workspaceId: string, expectedActorId: string): Promise<readonly string[]>;
}

/** The companion's three windows. */
export interface DigitalCompanionWindowPort {
  reconcile(state: DesktopAuthState): Promise<void>;
  openChat(workspaceId: string): Promise<void>;
  chatWindowState(): CompanionChatWindowState;
  minimizeChatWindow(): void;
  toggleChatMaximize(): CompanionChatWindowState;
  openApplication(route?: string): void;
  openPreview(workspaceId: string, request: DigitalCompanionPreviewRequest): Promise<void>;
  closePreview(): void;
  closeChat(): void;
  movePet(workspaceId: string, position: { readonly x: number; readonly y: number }): void;
}

export interface MemoryFileSelection {
  readonly fileName: string;
  read(): Promise<string>;
}

export interface MemoryFilePort {
  /** False when the user cancels. */
  save(file: { readonly content: string; readonly suggestedFileName: string }): Promise<boolean>;
  pick?(): Promise<MemoryFileSelection | undefined>;
  reportSelection?(event: unknown): void;
}

/** What the host gives the companion. The workbench is loaded when it is first needed. */
export interface CompanionPorts {
  readonly identity: LocalIdentity;
  readonly workbench: () => Promise<{
    readonly workbench: DesktopWorkbench;
    readonly directories: Pick<DirectoryAuthorizer, "approve">;
  }>;
  readonly store: DigitalCompanionStore;
  readonly preferences: CompanionPreferencesPort;
  readonly files: MemoryFilePort;
  /** For a control plane that doesn't learn by itself. */
  readonly evaluator: CompanionMemoryEvaluator;
  /** For messages that the host sends by itself. */
  readonly defaultModel?: (workspaceId: string) => Promise<WorkbenchModelSelection | undefined>;
  /** Conversations that are open may still hold what prompts have recalled. */
  readonly onForgotten?: (factIds: readonly string[]) => void;
  /** For background work, whose failures reach nobody else. */
  readonly reportFailure: (code: string, failure: unknown) => void;
  /** Whether the control plane hasn't answered lately. What is stored here then doesn't wait for it. */
  readonly isSilent?: () => boolean;
  readonly now?: () => Date;
  readonly createId?: () => string;
}
