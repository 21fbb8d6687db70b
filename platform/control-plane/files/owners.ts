import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";

type FileRule = (caller: WorkspaceCaller, file: FileRecord) => boolean;

/** What files can belong to, with the rules for those files. The caller is a member of the file's workspace. */
export interface FileOwnerKind {
  /** The files' `ownerType`, such as "WORK_ITEM". */
  readonly type: string;
  readonly maxBytes: number;
  /** Any when absent. */
  readonly mediaTypes?: readonly string[];
  readonly canRead: FileRule;
  /** By default only the uploader. */
  readonly canDelete?: FileRule;
  /** Runs in the transaction of the commit, and may throw to reject it. */
  readonly onCommit?: (caller: WorkspaceCaller, file: FileRecord) => void;
  /** The same, when a request deletes the file. */
  readonly onDelete?: (caller: WorkspaceCaller, file: FileRecord) => void;
}

/** How a domain refers to files that it doesn't own, as a chat message does to its attachments. */
export interface FileReferences {
  /** Such a file can't be deleted. */
  readonly isInUse: (file: FileRecord) => boolean;
  /** Whether a reference lets the caller read the file. */
  readonly canRead?: FileRule;
}

export const fileOwnerKinds = serviceKey<FileOwnerKind>("file owner kinds");
export const fileReferences = serviceKey<FileReferences>("file references");

export function ownerKind(plane: ControlPlane, type: string): FileOwnerKind {
  const [kind, ...others] = plane.services(fileOwnerKinds).filter((each) => each.type === type);
  if (!kind || others.length > 0) throw new Error(`Exactly one module must provide the file owner ${type}.`);
  return kind;
}

export const isFileInUse = (plane: ControlPlane, file: FileRecord): boolean =>
  plane.services(fileReferences).some(({ isInUse }) => isInUse(file));

export const isUploader: FileRule = ({ actorId }, file) => file.ownerAccountId === actorId;
