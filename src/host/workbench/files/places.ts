import path from "node:path";
import { currentWorkbenchAccess, workbenchOwnerDirectory } from "../../../main/identity/ownerAccess.ts";
import { relativeSlashPath } from "../../files/containment.ts";
import { isFileName } from "../../files/fileNames.ts";

/** The area of a working directory that holds the workbench's own files. */
export const HIDDEN_AREA = ".corvane-agentic";

/** Where attachments are staged: each owner has a partition of their own. */
export function workbenchAttachmentRoot(cwd: string): string {
  const root = path.join(cwd, HIDDEN_AREA, "attachments");
  const owner = currentWorkbenchAccess()?.owner;
  return owner ? workbenchOwnerDirectory(root, owner) : root;
}

const DELIVERY = /^\.corvane-agentic\/deliveries\/(?:[0-9a-f-]{36}|[0-9a-f]{64})\/[^/]+$/i;

export const isDelivery = (relativePath: string): boolean => DELIVERY.test(relativePath);

/** Whether a file is the copy of something that an agent handed over in this task's folder. */
export const isWorkbenchDeliveryPath = (root: string, file: string): boolean =>
  isDelivery(relativeSlashPath(root, file));

/** Whether the folder was made for one conversation: those lie side by side in one place. */
export function isManagedConversationDirectory(root: string, directory: string): boolean {
  const name = path.relative(root, directory);
  return name !== "" && !name.startsWith("..") && !path.isAbsolute(name) && !name.includes(path.sep);
}

/** The name under which a file is attached. */
export function requireWorkbenchAttachmentName(value: string): string {
  const name = value.trim();
  if (name !== "" && name.length <= 255 && isFileName(name)) return name;
  throw new Error("WORKBENCH_ATTACHMENT_UNAVAILABLE");
}
