/*
 * Checks which links count as downloads in a workspace, and that clicking one saves the file
 * through the host without the page's own handlers seeing the click.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import {
  desktopAttachmentDownloadTarget,
  installDesktopAttachmentDownloads,
  type AttachmentSaver,
} from "./downloads.ts";

const FILE = "0190a1b2-0000-7000-8000-000000000001";
/**
 * The name decodes to `../../plan.pdf`, of which only "plan.pdf" may reach the save dialog.
 */
const LINK = `cvn-file://content/w1/${FILE}?name=..%2F..%2Fplan.pdf`;

// Each case breaks one rule: inline display, a comment id that is no UUID, a fragment, another
// workspace, a user name, a broken percent escape, and a relative path.
test.each([
  `${LINK}&inline=1`,
  `${LINK}&commentId=7`,
  `${LINK}#top`,
  LINK.replace("w1", "w2"),
  LINK.replace("content", "user@content"),
  LINK.replace(FILE, "%E0"),
  "/projects",
])("%s is no download link", (href) => {
  expect(desktopAttachmentDownloadTarget(href, "w1")).toBeUndefined();
});

test("a double click inside a link saves once, under a plain name, and hides the click from the page", async () => {
  document.body.innerHTML = `<a href="${LINK}"><b>plan</b></a>`;
  const saveAttachment = vi.fn<AttachmentSaver["saveAttachment"]>(async () => true);
  // Settled by the installed callbacks, so a failed save rejects it and fails the test.
  const saved = Promise.withResolvers<void>();
  const reachedPage = vi.fn<() => void>();
  document.querySelector("a")?.addEventListener("click", reachedPage);
  onTestFinished(
    installDesktopAttachmentDownloads(document, { saveAttachment }, "w1", saved.resolve, saved.reject),
  );
  // Both clicks are dispatched synchronously, before the first save can settle, so the second one
  // meets a save that is still running.
  document.querySelector("b")?.click();
  document.querySelector("b")?.click();
  await saved.promise;
  expect(saveAttachment.mock.calls).toEqual([["w1", FILE, "plan.pdf", undefined]]);
  expect(reachedPage).not.toHaveBeenCalled();
});
