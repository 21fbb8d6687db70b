/*
 * Runs the start step on a test desktop and saves through both ports, with a mock for the save
 * dialog. Each run goes through a cancelled dialog, an existing file that is replaced and a folder
 * that does not exist, in this order on one host.
 */
import { chmod, readdir, readFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { expectMode } from "../testing/fileMode.ts";
import { DesktopHost } from "../lifecycle/host.ts";
import { fakeWindow } from "../testing/fakeShell.ts";
import { testDesktop } from "../workbench/files/testing/desktop.ts";
import { companionMemoryExport, textExports, valueFlowEvidenceExport } from "./textExports.ts";

test.each([
  ["JSON", "json", valueFlowEvidenceExport],
  ["Markdown", "md", companionMemoryExport],
])("a %s export goes where the user chooses, as a private file", async (name, extension, token) => {
  const { shell, dialogs, cwd, at, write } = await testDesktop();
  Object.assign(shell.application.paths, { documents: cwd });
  const host = new DesktopHost({ shell, identity: {} as never, environment: {}, platform: "linux" });
  await textExports.run(host);
  const save = () => host.use(token).save({ content: "记忆", suggestedFileName: "../export" });

  host.mainWindow = fakeWindow();
  expect(await save()).toBe(false);
  // Of `../export` only the last part reaches the dialog, so the suggestion stays in the documents
  // folder.
  expect(dialogs.save).toHaveBeenLastCalledWith({
    defaultPath: at("task/export"),
    filters: [{ name, extensions: [extension] }],
    parent: host.mainWindow,
  });
  expect(await readdir(cwd)).toEqual([]);

  // A window that is destroyed but still set must not become the dialog's parent.
  host.mainWindow.destroy();
  // The old text is longer and its mode wider, so a write in place would show in the mode.
  const target = await write("task/chosen", "a longer old text");
  await chmod(target, 0o644);
  dialogs.save.mockResolvedValue(target);
  expect(await save()).toBe(true);
  expect(dialogs.save.mock.lastCall?.[0].parent).toBeUndefined();
  expect(await readFile(target, "utf8")).toBe("记忆");
  expectMode(target, 0o600);

  // A missing folder is a failure and must not look like a cancelled dialog.
  dialogs.save.mockResolvedValue(at("missing/chosen"));
  await expect(save()).rejects.toMatchObject({ code: "ENOENT" });
});
