import path from "node:path";
import { isFileName } from "../../files/fileNames.ts";

const DELIVERY = /^\.corvane-agentic\/deliveries\/(?:[0-9a-f-]{36}|[0-9a-f]{64})\/[^/]+$/i;

/** Whether a file is the copy of something that an agent handed over in this task's folder. */
export const isWorkbenchDeliveryPath = (root: string, file: string): boolean =>
  DELIVERY.test(path.relative(root, file).replaceAll(path.sep, "/"));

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
