import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { DirectorySelection } from "../../shared/directories/types.ts";

export interface DirectoryInspection {
  readonly exists: boolean;
  readonly directory: boolean;
  readonly readable: boolean;
  readonly writable: boolean;
}

export const MANAGED_BOOKMARK = "managed:";

/** Whether the directory was made for a conversation, and not chosen by the user. */
export const isManagedSelection = ({ bookmark }: Pick<DirectorySelection, "bookmark">): boolean =>
  bookmark.startsWith(MANAGED_BOOKMARK);

export interface DirectoryPort {
  /** Null when the user cancels. */
  pickDirectory(defaultPath?: string): Promise<DirectorySelection | null>;
  /** Without a name, a new directory named after the current time. */
  createManagedDirectory?(name?: string): Promise<DirectorySelection>;
  /** Recreates a managed directory that was deleted, and refuses every other one. */
  createDirectory?(path: string, bookmark: string): Promise<void>;
  inspect(path: string): Promise<DirectoryInspection>;
  realPath(path: string): Promise<string>;
  readText(path: string, bookmark: string): Promise<string>;
  withBookmark?<Result>(bookmark: string, operation: () => Promise<Result>): Promise<Result>;
}

export interface ProjectDirectoryGrant {
  readonly bookmark: string;
  /** Where the folder really was when the user picked it. */
  readonly realRoot: string;
}

/** Null records a revocation; undefined means that the folder was never granted. */
export interface ProjectGrantStore {
  load(owner: WorkbenchOwnerScope, pathKey: string): Promise<ProjectDirectoryGrant | null | undefined>;
  save(owner: WorkbenchOwnerScope, pathKey: string, grant: ProjectDirectoryGrant | null): Promise<void>;
}

/** Finds a project folder that an earlier version recorded only in its sessions. */
export type LegacyProjectLookup = (
  owner: WorkbenchOwnerScope,
  path: string,
) => Promise<DirectorySelection | null>;
