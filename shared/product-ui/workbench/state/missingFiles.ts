/** Files that have to be chosen again: what redaction needs of them is kept only for a while, and over no restart. */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { pickFiles, pickFolderFiles } from "../../attachments/pickFiles.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import type { StagedAttachment } from "../types.ts";
import { withoutFiles } from "./drafts.ts";
import { redactionOf } from "./redaction.ts";
import type { Screen } from "./screen.ts";
import { attachFiles } from "./workingDirectory.ts";

const MISSING = new Set<string | undefined>([
  "WORKBENCH_ATTACHMENT_RESELECT_REQUIRED",
  "WORKBENCH_ATTACHMENT_SCOPE_DENIED",
  "WORKBENCH_ATTACHMENT_UNAVAILABLE",
]);
export const isMissingFile = (error: unknown): boolean => MISSING.has(failureCode(error));

/** Marks a draft's files that could not be sent. It asks the user nothing. */
export async function markMissingFiles(screen: Screen, key: string): Promise<void> {
  const { missingAttachments, resolveProjectDirectory } = screen.actions;
  const place = screen.session(key)?.directory ?? screen.state.directory;
  const ids = screen.draft(key).attachments.map(({ id }) => id);
  if (!missingAttachments || ids.length === 0 || !place) return;
  const directory = place.authorizationId === "" ? await resolveProjectDirectory?.(place) : place;
  if (!directory) return;
  const { enabled, contextId } = redactionOf(screen, key);
  const missing = await missingAttachments(directory, ids, enabled, contextId);
  const { attachments } = screen.draft(key);
  if (attachments.every(({ id, isMissing = false }) => isMissing === missing.includes(id))) return;
  screen.changeDraft(key, {
    attachments: attachments.map((each) => ({ ...each, isMissing: missing.includes(each.id) })),
  });
}

/** Tells the user which file keeps the draft from being sent, if one does. */
export function refusesMissingFile({ t }: Screen, attachments: readonly StagedAttachment[]): boolean {
  const missing = attachments.find(({ isMissing }) => isMissing);
  if (missing) productToast.warning(t("desktop.workbench.attachments.missing", { name: missing.name }));
  return missing !== undefined;
}

/** The new choice takes the place of the missing files, of which several come from one folder. */
export async function chooseAgain(
  screen: Screen,
  key: string,
  missing: readonly StagedAttachment[],
): Promise<void> {
  const isFolder = missing.some(({ relativePath }) => relativePath !== undefined);
  const files = await (isFolder
    ? pickFolderFiles(screen.t)
    : pickFiles({ multiple: false, needsPaths: true }));
  if (!files?.length) return;
  const known = new Set(screen.draft(key).attachments.map(({ id }) => id));
  await attachFiles(screen, files);
  const { attachments } = screen.draft(key);
  // Where the new choice was refused, the message still lacks its file.
  if (attachments.every(({ id }) => known.has(id))) return;
  screen.changeDraft(key, { attachments: withoutFiles(attachments, missing) });
}
