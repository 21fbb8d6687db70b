import type { TodayFolderConsent } from "@corvane/client-sdk/homeFolders/consent.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type {
  FixedFolderKind,
  FolderPurpose,
  HomeFolderKind,
  HomeFolderRootInventory,
} from "../../shared/homeFolders/types.ts";

/** Where the system keeps the three folders. */
export type FixedFolderPaths = Readonly<Record<FixedFolderKind, string>>;

/** A connected folder as this computer records it. Only older records have a path for "other". */
export type HomeFolderConnection =
  | { readonly kind: HomeFolderKind; readonly path: string; readonly bookmark: string }
  | { readonly kind: "other"; readonly scope: "already-accessible" };

export interface HomeFolderRecordStore {
  /** An unreadable record fails; it is never repaired. */
  load(owner: WorkbenchOwnerScope): Promise<readonly HomeFolderConnection[]>;
  save(owner: WorkbenchOwnerScope, connections: readonly HomeFolderConnection[]): Promise<void>;
}

export interface HomeFolderSystemAccess {
  readonly macOS: boolean;
  /** Lists the folder once, so that the system asks the user; fails when access is refused. */
  verifyFixedDirectory(path: string): Promise<void>;
  openFilesAndFoldersSettings(): Promise<void>;
}

export interface HomeFolderConsentStore {
  load(owner: WorkbenchOwnerScope): Promise<TodayFolderConsent>;
  save(owner: WorkbenchOwnerScope, consent: TodayFolderConsent): Promise<TodayFolderConsent>;
}

/** What the connections use of the workbench's directory gate. */
export interface WorkbenchApprovals {
  revoke(selection: { readonly bookmark: string }, owner: WorkbenchOwnerScope): void;
  approvedRoots(owner: WorkbenchOwnerScope): readonly string[];
}

export interface HomeFolderRoot {
  readonly kind: HomeFolderKind;
  readonly path: string;
}

export type ScanHomeFolder = (
  root: HomeFolderRoot,
  purpose: FolderPurpose,
) => Promise<HomeFolderRootInventory>;
