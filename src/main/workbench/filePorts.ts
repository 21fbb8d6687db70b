import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import type {
  StagedWorkbenchAttachment,
  WorkbenchByteFile,
  WorkbenchFileContent,
  WorkbenchNativeFile,
  WorkbenchResourcePreview,
} from "../../shared/workbench/files.ts";
import type { WorkbenchMessageAttachment } from "@corvane/client-sdk/workbench/history.ts";
import type { PromptAttachment } from "../agentRuntime/agentSession.ts";
import type { AcpResourceLink } from "../agentRuntime/sessionUpdate.ts";

/** In both ports, `cwd` is a working directory that the caller has just authorised. */

export interface ResolvedWorkbenchAttachment extends PromptAttachment {
  /** Relative to the working directory. */
  readonly path: string;
}

export type StoredPromptAttachment = Pick<
  WorkbenchMessageAttachment,
  "id" | "name" | "mediaType" | "size" | "relativePath"
>;

/** The user has saved their own file anew since. */
export interface OutdatedAttachment {
  readonly name: string;
  /** The new version lies in the working directory, and files aren't redacted: agents read it there as it is. */
  readonly isInFolder: boolean;
}

export interface GivenCopy {
  readonly name: string;
  readonly path: string;
  /** No agent has been given it so far. */
  readonly isNew: boolean;
  /** What an agent in the cloud has sent, of which the user has this copy. */
  readonly sentSha256?: string | undefined;
}

export interface WorkbenchAttachmentPort {
  /** Empty when the user cancels. */
  pick(cwd: string, desensitizationEnabled?: boolean): Promise<StagedWorkbenchAttachment[]>;
  stage(
    cwd: string,
    files: readonly WorkbenchByteFile[],
    desensitizationEnabled?: boolean,
  ): Promise<StagedWorkbenchAttachment[]>;
  stageNative(
    cwd: string,
    file: WorkbenchNativeFile,
    desensitizationEnabled?: boolean,
  ): Promise<StagedWorkbenchAttachment[]>;
  /** Removes the copies of attachments that were never sent, or whose conversation is deleted with them. */
  discard(cwd: string, ids: readonly string[]): Promise<void>;
  /** Those that `resolve` would refuse: their originals are no longer held, or their copies are gone. */
  missing(cwd: string, ids: readonly string[], desensitizationEnabled?: boolean): Promise<string[]>;
  /** Prepares the attachments again under the redaction policy now in force, and verifies their copies. */
  resolve(
    cwd: string,
    ids: readonly string[],
    desensitizationEnabled?: boolean,
  ): Promise<ResolvedWorkbenchAttachment[]>;
  /** Which of them are outdated, unless this reader has been told. */
  outdated(
    cwd: string,
    attachments: readonly GivenCopy[],
    reader: string,
    desensitizationEnabled?: boolean,
  ): Promise<readonly OutdatedAttachment[]>;
  /** Admits the attachments of a stored prompt again, so that they can be resolved. */
  restore(cwd: string, attachments: readonly StoredPromptAttachment[]): Promise<void>;
}

export interface WorkbenchShareRead {
  /** Reads the file lazily. */
  readonly blob: Blob;
  readonly name: string;
  readonly mediaType: string;
  readonly sha256: () => Promise<string>;
  /** Runs an upload of the blob while the directory is accessible. */
  readonly withAccess: <Result>(operation: () => Promise<Result>) => Promise<Result>;
}

/** A `path` is relative to the working directory, absolute, or a `file:` URL. */
export interface WorkbenchResourcePort {
  openDirectory(cwd: string, bookmark: string): Promise<void>;
  exists(cwd: string, bookmark: string, path: string): Promise<boolean>;
  /** The absolute real path. */
  resolve(cwd: string, bookmark: string, path: string): Promise<string>;
  readForShare(cwd: string, bookmark: string, path: string): Promise<WorkbenchShareRead>;
  /** Another text after each change of the file. */
  version(cwd: string, bookmark: string, path: string): Promise<string>;
  readForKnowledge(cwd: string, bookmark: string, path: string): Promise<WorkbenchFileContent>;
  mirrorDelegatedToolPreviews(cwd: string, bookmark: string, toolCall: AcpToolCall): Promise<AcpToolCall>;
  /** Undefined for a link that leads to no file in the working directory. */
  resolveAttachment(
    cwd: string,
    bookmark: string,
    link: Pick<AcpResourceLink, "uri" | "sourceUri" | "cloudFile">,
  ): Promise<WorkbenchMessageAttachment | undefined>;
  /** The file in the working directory that an attachment or a delivery was copied from, relative to it. */
  resolveAttachmentSourcePath(cwd: string, bookmark: string, path: string): Promise<string | undefined>;
  /** A web URL opens in the system's browser. */
  open(cwd: string, bookmark: string, path: string): Promise<void>;
  copy(cwd: string, bookmark: string, path: string): Promise<void>;
  reveal(cwd: string, bookmark: string, path: string): Promise<void>;
  preview(
    workspaceId: string,
    cwd: string,
    bookmark: string,
    path: string,
    /** Without the platform's viewer, which would get the file. */
    staysHere?: boolean,
  ): Promise<WorkbenchResourcePreview>;
  /** False when the user cancels. */
  save(cwd: string, bookmark: string, path: string): Promise<boolean>;
}
