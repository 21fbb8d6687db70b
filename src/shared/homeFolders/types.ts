import type { FixedFolderKind, HomeFolderKind } from "@corvane/client-sdk/homeFolders/consent.ts";
import type { RecurringFileSeries } from "@corvane/client-sdk/todayHome/briefFiles.ts";

export {
  HOME_FOLDER_KINDS,
  isHomeFolderKind,
  type FixedFolderKind,
  type HomeFolderKind,
} from "@corvane/client-sdk/homeFolders/consent.ts";

/** What the listed names are for: the daily brief, or the member's interest profile. */
export const FOLDER_PURPOSES = ["brief", "profile"] as const;
export type FolderPurpose = (typeof FOLDER_PURPOSES)[number];

/** A connected folder as pages see it. "other" stands for all that the workbench may already use. */
export type VisibleFolderConnection =
  | { readonly kind: FixedFolderKind; readonly path: string }
  | { readonly kind: "other"; readonly scope: "already-accessible" };

export interface HomeFolderFileMetadata {
  readonly name: string;
  /** Below the folder, with "/" on every platform. */
  readonly relativePath: string;
  readonly modifiedAt: string;
  readonly size: number;
}

export interface HomeFolderRootInventory {
  readonly kind: HomeFolderKind;
  readonly fileCount: number;
  readonly directoryCount: number;
  /** Documents first, then the newest. */
  readonly recent: readonly HomeFolderFileMetadata[];
  readonly profileSample?: readonly HomeFolderFileMetadata[];
  readonly recurringSeries: readonly RecurringFileSeries[];
  /** The folder holds more than was looked at. */
  readonly truncated: boolean;
}

export interface HomeFolderInventory {
  readonly scannedAt: string;
  readonly roots: readonly HomeFolderRootInventory[];
  /** "other" is connected, but the workbench may use no folder yet. */
  readonly otherSkipped: boolean;
}
