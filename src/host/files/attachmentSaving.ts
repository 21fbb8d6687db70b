import { randomUUID } from "node:crypto";
import { rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import type { DesktopShell, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { hasCode } from "./durable.ts";

const PATH_UNAVAILABLE = "DESKTOP_ATTACHMENT_SAVE_PATH_UNAVAILABLE";

/** Replaces a file of the user's only by a complete one, and leaves nothing behind when that fails. */
export async function saveThroughTemporaryFile(
  target: string,
  write: (temporary: string) => Promise<void>,
): Promise<void> {
  const temporary = path.join(path.dirname(target), `.corvane-download-${randomUUID()}`);
  try {
    await write(temporary);
    await moveWhenFree(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

export function desktopAttachmentSaveError(error: unknown): Error {
  if (error instanceof Error && error.message.startsWith("DESKTOP_ATTACHMENT_")) return error;
  if (hasCode(error, "EACCES", "EPERM")) return new Error("DESKTOP_ATTACHMENT_SAVE_PERMISSION_DENIED");
  if (hasCode(error, "ENOSPC")) return new Error("DESKTOP_ATTACHMENT_SAVE_NO_SPACE");
  if (hasCode(error, "ENOENT", "ENOTDIR", "EISDIR")) return new Error(PATH_UNAVAILABLE);
  return new Error("DESKTOP_ATTACHMENT_DOWNLOAD_FAILED");
}

export interface SaveAttachmentOptions {
  /** Opens the saved file, which must then be named as HTML. */
  readonly openHtml?: boolean;
  /** The dialog's parent. */
  readonly owner?: ShellWindow | undefined;
}

/** Asks the user for a place and streams the response's body there; false when the user cancels. */
export async function saveDesktopAttachment(
  { dialogs, opener }: Pick<DesktopShell, "dialogs" | "opener">,
  filename: string,
  { body }: Response,
  { openHtml = false, owner }: SaveAttachmentOptions = {},
): Promise<boolean> {
  try {
    const target = await dialogs.save({
      defaultPath: filename,
      parent: owner?.destroyed ? undefined : owner,
    });
    if (!target) return false;
    if (!body) throw new Error("DESKTOP_ATTACHMENT_DOWNLOAD_UNAVAILABLE");
    if (openHtml && !/\.html?$/i.test(target)) throw new Error(PATH_UNAVAILABLE);
    await saveThroughTemporaryFile(target, (temporary) =>
      writeFile(temporary, body, { mode: 0o600, flag: "wx", flush: true }),
    );
    if (openHtml) {
      await opener.openPath(target).catch(() => {
        throw new Error("DESKTOP_ATTACHMENT_DOWNLOAD_FAILED");
      });
    }
    return true;
  } catch (error) {
    throw desktopAttachmentSaveError(error);
  } finally {
    // A body that nobody reads would keep its connection open.
    void body?.cancel().catch(() => undefined);
  }
}

/** What services that download files get: both resolve to false when the user cancels. */
export const createAttachmentSavePort = (host: Pick<DesktopHost, "shell" | "mainWindow">) => ({
  save: (filename: string, content: Response) =>
    saveDesktopAttachment(host.shell, filename, content, { owner: host.mainWindow }),
  openHtml: (filename: string, content: Response) =>
    saveDesktopAttachment(host.shell, filename, content, { owner: host.mainWindow, openHtml: true }),
});
