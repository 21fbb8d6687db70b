/*
 * Tests saving through the dialog with real files and a stubbed dialog and opener. Each test looks
 * at both the result and what is left on disk or of the stream, since a failed save must leave the
 * user's file and folder as they were.
 */
import { readdir, readFile } from "node:fs/promises";
import { expect, test, vi } from "vitest";
import { expectMode } from "../testing/fileMode.ts";
import { testDesktop } from "../workbench/files/testing/desktop.ts";
import { createAttachmentSavePort } from "./attachmentSaving.ts";

async function setUp() {
  const desktop = await testDesktop();
  return { ...desktop, ...createAttachmentSavePort({ shell: desktop.shell, mainWindow: undefined }) };
}

test("a download replaces the chosen file only when it is complete", async () => {
  const { save, dialogs, cwd, write } = await setUp();
  const target = await write("task/a.md", "old");
  dialogs.save.mockResolvedValue(target);
  // The message holds the path, so the expected error also shows that it isn't passed on.
  const full = Object.assign(new Error(target), { code: "ENOSPC" });
  // The first chunk arrives and the next read fails, which breaks the download halfway.
  const broken = new ReadableStream({
    start: (controller) => controller.enqueue(Buffer.from("half")),
    pull: (controller) => controller.error(full),
  });
  await expect(save("a.md", new Response(broken))).rejects.toThrow("DESKTOP_ATTACHMENT_SAVE_NO_SPACE");
  expect([await readdir(cwd), await readFile(target, "utf8")]).toEqual([["a.md"], "old"]);

  expect(await save("a.md", new Response("new"))).toBe(true);
  expect(await readFile(target, "utf8")).toBe("new");
  expectMode(target, 0o600);
});

test("a cancelled save ends the download", async () => {
  const { save } = await setUp();
  const cancel = vi.fn();
  // The dialog is given no target here, which counts as cancelling.
  expect(await save("a.md", new Response(new ReadableStream({ cancel })))).toBe(false);
  expect(cancel).toHaveBeenCalled();
});

test("a page is opened only when it is saved as one", async () => {
  const { openHtml, dialogs, opener, cwd, at } = await setUp();
  // The first name isn't HTML and the second lies in a folder that doesn't exist; both give the
  // same error.
  for (const target of ["task/a.command", "missing/a.html"]) {
    dialogs.save.mockResolvedValue(at(target));
    await expect(openHtml("a.html", new Response("x"))).rejects.toThrow(
      "DESKTOP_ATTACHMENT_SAVE_PATH_UNAVAILABLE",
    );
  }
  dialogs.save.mockResolvedValue(at("task/a.HTM"));
  await openHtml("a.html", new Response("x"));
  // One file and one opening show that the refused attempts did neither.
  expect([await readdir(cwd), opener.openPath.mock.calls]).toEqual([["a.HTM"], [[at("task/a.HTM")]]]);
});
