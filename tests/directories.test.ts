/*
 * Picks a project folder in the running application and checks that the grant outlives a restart
 * but doesn't carry over to another workspace.
 */
import { mkdtemp } from "node:fs/promises";
import path from "node:path";
import { expect } from "vitest";
import type { DirectorySelection } from "../src/shared/directories/types.ts";
import { confirmFilePicker, nextFilePicker } from "./support/application.ts";
import { journey } from "./support/journey.ts";

journey("a project folder chosen in the picker stays granted in its workspace only", async ({ app }) => {
  const folder = await mkdtemp(path.join(app.instance.folder, "project-"));
  // Not awaited yet: the picker has to be expected before the call that opens it, and that call
  // settles after the confirmation.
  const opened = nextFilePicker(app.page);
  const picked = app.invoke<DirectorySelection>("directories.pickProject", folder);
  await confirmFilePicker(await opened);
  const selection = await picked;
  expect(selection).toEqual({ path: folder, bookmark: expect.stringMatching(/^selection:/) });

  await app.restart();
  expect(await app.invoke("directories.resolveProject", folder)).toEqual(selection);
  // Answered without confirming a picker, since the folder is already granted.
  expect(await app.invoke("directories.pick", folder)).toEqual(selection);
  await app.enterNewWorkspace();
  expect(await app.invoke("directories.resolveProject", folder)).toBeNull();

  const managed = await app.invoke<DirectorySelection>("directories.createManaged");
  expect(path.dirname(managed.path)).toBe(path.join(app.instance.folder, "Corvane"));
});
