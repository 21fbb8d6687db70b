/*
 * Checks that a running application goes on working when a newer build appears beside the one it
 * was started from. The build is made between the start and the first use of the pages, a second
 * window and a conversation, so these are opened with the newer build already there.
 */
import { execFile } from "node:child_process";
import { existsSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { newestBuild } from "../scripts/builds.mjs";
import { nextWindow } from "./support/application.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder } from "./support/workbench.ts";

test("an application that was started before a build opens pages, windows and conversations", async () => {
  using provider = await startScriptedProvider(() => "It still works.");
  await using app = await startSignedInApplication();
  await connectProvider(app, provider);

  const own = newestBuild();
  // Without `.sources` the present build isn't taken as current, so `prepare` makes another.
  rmSync(path.join(own, ".sources"));
  const build = `import("./scripts/prepare.mjs").then(({ prepare }) => prepare())`;
  // The import's path is resolved against the working directory, which therefore has to be the
  // folder above the tests.
  await promisify(execFile)(process.execPath, ["-e", build], { cwd: path.join(import.meta.dirname, "..") });
  expect(newestBuild()).not.toBe(own);
  // The running application still needs the files of its own build, so a newer one mustn't remove
  // them.
  expect(existsSync(own)).toBe(true);

  for (const route of ["/wiki", "/members", "/settings?tab=general"]) {
    await app.open(route);
    expect(await app.page.locator(".page-error-state").count()).toBe(0);
  }
  const note = path.join(app.instance.folder, "Note.md");
  writeFileSync(note, "# Note");
  // Listening begins before the start, so the window can't open unnoticed.
  const opening = nextWindow(app.page, "external-markdown");
  app.instance.start(note);
  await (await opening).getByRole("textbox", { name: "Note" }).waitFor();

  const { run, history, untilState } = await openWorkbenchFolder(app);
  const { id } = await run("Does it work?");
  await untilState(id, "completed");
  expect(JSON.stringify(await history(id))).toContain("It still works.");
});
