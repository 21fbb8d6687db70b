import { isUuid } from "../validation/values.ts";
import { isDesktopRemoteWorkbenchDirectory, type WorkbenchDirectory } from "./directory.ts";

export interface AttachmentRecord {
  readonly id: string;
  readonly name: string;
  readonly relativePath?: string | undefined;
  readonly path?: string | undefined;
}

const isRemote = ({ path }: AttachmentRecord, directory: WorkbenchDirectory | undefined) =>
  (directory !== undefined && isDesktopRemoteWorkbenchDirectory(directory)) ||
  /^\/workspace\/sessions\/[\da-f-]{36}$/.test(directory?.path ?? "") ||
  path?.replaceAll("\\", "/").startsWith("/home/gem/workspace/");

const PLATFORM_COPIES = ".corvane-orchestration/attachments/";

export const platformCopyPath = ({ id, name }: Pick<AttachmentRecord, "id" | "name">): string =>
  `${PLATFORM_COPIES}${id}/${name}`;

/** Whether the platform serves the file under this path, whatever the conversation's directory holds. */
export const isPlatformCopyPath = (path: string): boolean =>
  path.replaceAll("\\", "/").startsWith(PLATFORM_COPIES);

/** The path under which a message's attachment is read. */
export function messageAttachmentPath(
  attachment: AttachmentRecord,
  directory: WorkbenchDirectory | undefined,
): string {
  const { id, name, relativePath, path } = attachment;
  const controlled = `.corvane-agentic/attachments/${id}/${relativePath ?? name}`;
  if (path !== undefined && isPlatformCopyPath(path) && isUuid(id)) return path;
  return isUuid(id) && isRemote(attachment, directory) ? controlled : (path ?? controlled);
}

export type AttachmentGroup<Attachment> =
  | { readonly kind: "file"; readonly key: string; readonly attachment: Attachment }
  | {
      readonly kind: "folder";
      readonly key: string;
      readonly name: string;
      readonly attachments: readonly Attachment[];
    };

const folderOf = ({ relativePath }: AttachmentRecord) => /^([^/]+)\//.exec(relativePath ?? "")?.[1];

export function groupAttachmentsByFolder<Attachment extends AttachmentRecord>(
  attachments: readonly Attachment[],
): AttachmentGroup<Attachment>[] {
  const groups = Map.groupBy(attachments, (attachment) => folderOf(attachment) ?? attachment);
  return Array.from(groups, ([owner, members]) =>
    typeof owner === "string"
      ? { kind: "folder", key: `folder:${owner}`, name: owner, attachments: members }
      : { kind: "file", key: `file:${owner.id}`, attachment: owner },
  );
}
