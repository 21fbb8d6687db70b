/*
 * Covers the three outcomes of resolving attachments: no paths, as many files as paths, and too
 * few files.
 */
import { expect, test, vi } from "vitest";
import { resolveWorkMessageAttachments } from "./workMessageSends.ts";

test("a message goes out with all of its files or not at all", async () => {
  const message = { recipient: "Ann", content: "Both files are attached." };
  const file = { id: "1", name: "a.pdf" };
  // Gives one file whatever it is asked for, so one path succeeds and two paths fail on the count.
  const upload = vi.fn(async () => [file]);
  expect(await resolveWorkMessageAttachments(message, upload)).toEqual({ ...message, attachments: [] });
  expect(upload).not.toHaveBeenCalled();
  const one = { ...message, attachmentPaths: ["a.pdf"] };
  expect(await resolveWorkMessageAttachments(one, upload)).toEqual({ ...message, attachments: [file] });
  const both = { ...message, attachmentPaths: ["a.pdf", "b.pdf"] };
  await expect(resolveWorkMessageAttachments(both, upload)).rejects.toThrow(
    "WORK_MESSAGE_ATTACHMENT_UPLOAD_UNAVAILABLE",
  );
});
