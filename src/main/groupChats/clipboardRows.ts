import type { Lazy } from "../../shared/async/lazy.ts";
import {
  groupChatClipboardRequests,
  type WorkMessageCopy,
  type WorkMessageCopyResult,
} from "../../shared/groupChats/clipboardRequests.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requestRows } from "../requestRows.ts";

/** Puts a message with its files on the system's clipboard. */
export interface WorkMessageClipboard {
  write(workspaceId: string, copy: WorkMessageCopy): Promise<WorkMessageCopyResult>;
}

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly workMessageClipboard?: Lazy<WorkMessageClipboard>;
  }
}

function requireClipboard({ workMessageClipboard }: DesktopShellDependencies) {
  if (!workMessageClipboard) throw new Error("WORK_MESSAGE_CLIPBOARD_UNAVAILABLE");
  return workMessageClipboard;
}

export const groupChatClipboardRows = requestRows(groupChatClipboardRequests, requireClipboard, {
  copyMessage: "write",
});
