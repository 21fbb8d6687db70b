/*
 * Checks the rules for paths, names and media types with inputs that just pass and others that
 * miss by one detail. The access to a folder is checked with a fake that logs when it begins and
 * ends.
 */
import { expect, test } from "vitest";
import { createDirectoryAccess } from "./directoryAccess.ts";
import {
  isManagedConversationDirectory,
  isWorkbenchDeliveryPath,
  requireWorkbenchAttachmentName,
} from "./places.ts";
import { isWorkbenchTextPreviewMediaType } from "@corvane/client-sdk/files/previewMediaTypes.ts";

test.each([
  [" Text/Markdown; charset=utf-8 ", true],
  ["application/json;charset=utf-8", true],
  ["application/json ; charset=utf-8", false],
  ["application/pdf", false],
])("%o is shown as text: %s", (mediaType, isString) => {
  expect(isWorkbenchTextPreviewMediaType(mediaType)).toBe(isString);
});

test("files that agents hand over lie in one place of a task's folder", () => {
  // The capital D shows that letter case does not matter here.
  const delivery = `/task/.corvane-agentic/Deliveries/${crypto.randomUUID()}`;
  expect(isWorkbenchDeliveryPath("/task", `${delivery}/a.md`)).toBe(true);
  // Each path breaks one rule: a level too deep, an id of 35 characters instead of 36, and no file
  // name.
  for (const file of [`${delivery}/b/a.md`, `${delivery.slice(0, -1)}/a.md`, `${delivery}/`]) {
    expect(isWorkbenchDeliveryPath("/task", file)).toBe(false);
  }
  expect(isWorkbenchDeliveryPath("/other", `${delivery}/a.md`)).toBe(false);
});

test("conversations' own folders lie side by side", () => {
  // The third is the root itself, and the last shares its first letters without lying inside:
  // relative to the root it is "../rootless".
  const directories = ["/root/one", "/root/x/../two", "/root", "/root/one/deeper", "/", "/rootless"];
  expect(directories.filter((directory) => isManagedConversationDirectory("/root", directory))).toEqual([
    "/root/one",
    "/root/x/../two",
  ]);
});

test("an attachment has a name that is a file's and nothing more", () => {
  expect(requireWorkbenchAttachmentName(" 报告 1.md ")).toBe("报告 1.md");
  // The last name is one character over the limit of 255.
  for (const name of [" ", "..", "a/b", "a\\b", "a\tb", "a".repeat(256)]) {
    expect(() => requireWorkbenchAttachmentName(name)).toThrow("WORKBENCH_ATTACHMENT_UNAVAILABLE");
  }
});

test("a folder is open as long as an operation needs it", async () => {
  const log: string[] = [];
  const withAccess = createDirectoryAccess("darwin", (bookmark) => {
    log.push(`open ${bookmark}`);
    return () => void log.push("closed");
  });
  // It throws before there is a promise, and the access must end all the same.
  const fail = () => {
    log.push("work");
    throw new Error("FAILED");
  };
  await expect(withAccess("Ym9va21hcms=", fail)).rejects.toThrow("FAILED");
  // A bookmark of the product's own kind starts nothing, which is why the log below holds a single
  // opening.
  expect(await withAccess(`managed:${crypto.randomUUID()}`, () => 1)).toBe(1);
  expect(log).toEqual(["open Ym9va21hcms=", "work", "closed"]);
});
