import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import type { Locale } from "@corvane/localization";
import type { DirectoryAuthorizer } from "../directories/authorizer.ts";
import type { DesktopWorkbench } from "../workbench/desktopWorkbench.ts";
import type { UnaskedWorkbenchRequest } from "../workbench/ports.ts";

/**
 * "queued" holds messages whose turn has not begun, "bindings" one record for each message that has had one,
 * "active" names those whose end has not been delivered yet, and "files" the copies that a room's folder has of files.
 */
export type JournalKind = "queued" | "bindings" | "active" | "files";

export interface MessageWorkbenchFiles {
  read(kind: JournalKind, name: string): Promise<unknown>;
  write(kind: JournalKind, name: string, value: unknown): Promise<void>;
  remove(kind: JournalKind, name: string): Promise<void>;
  list(kind: JournalKind): Promise<readonly string[]>;
  /** The room's own folder, created when it is missing. */
  roomDirectory(digest: string): Promise<string>;
  /**
   * A file that the agent made in the folder; undefined for one that is gone or empty. Throws
   * "WORKBENCH_RESOURCE_SCOPE_DENIED" for one that lies elsewhere.
   */
  readReplyFile(directory: string, path: string): Promise<Uint8Array | undefined>;
}

/** A file as its sender gave it. It stays on this computer. */
export interface KeptAttachment {
  readonly fileName: string;
  readonly mediaType: string;
  readonly base64: string;
}

/** What rooms and messaging services need alike. */
export interface MessageWorkbenchSetup {
  readonly host: Pick<
    DesktopWorkbench,
    | "subscribeChanges"
    | "subscribeHistoryDeltas"
    | "getSession"
    | "history"
    | "pendingPermissions"
    | "recover"
    | "stop"
    | "resolvePermission"
    | "memoryOffers"
    | "answerMemoryOffer"
    | "pickAttachments"
    | "stageAttachments"
    | "discardAttachments"
    | "missingAttachments"
    | "previewResource"
    | "saveResource"
    | "openResource"
  > & {
    createSession(request: UnaskedWorkbenchRequest): ReturnType<DesktopWorkbench["createSession"]>;
  };
  readonly directories: Pick<DirectoryAuthorizer, "approve">;
  /** Whether the owner is signed in and works in this workspace; only then can their sessions be used. */
  readonly isCurrent: (owner: WorkbenchOwnerScope) => Promise<boolean>;
  /** Throws "WORKBENCH_MODEL_CONFIGURATION_REQUIRED" when the workspace offers none. */
  readonly resolveModel: (
    workspaceId: string,
    previous: WorkbenchModelSelection | undefined,
  ) => Promise<WorkbenchModelSelection>;
  /** The user's. */
  readonly locale: () => Promise<Locale>;
  readonly report: (code: string, failure: unknown) => void;
}
