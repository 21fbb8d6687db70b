/*
 * Runs the external opener against real files in a temporary folder, with a shell whose actions
 * are mocks, and checks which action an address ends in. The files are made once while the module
 * loads and are shared by the tests, which do not change them. A test makes its own opener, so
 * calls from one case do not count in another.
 */
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll, expect, test, vi } from "vitest";
import { createExternalOpener } from "./externalOpener.ts";

/**
 * The opener resolves links before it hands a path on, so the folder is resolved too; otherwise
 * the expected paths would differ where the temporary folder itself lies behind a link.
 */
const folder = await realpath(await mkdtemp(path.join(tmpdir(), "corvane-opener-")));
afterAll(() => rm(folder, { recursive: true }));
await mkdir(path.join(folder, "reports"));
await mkdir(path.join(folder, "Tool.app"));
// The capitals in plan.PDF check that the extension is compared in lower case.
for (const name of ["plan.PDF", "run.sh", "script"]) await writeFile(path.join(folder, name), "");
// The name looks like a document but leads to run.sh, so the opener has to reveal run.sh instead
// of opening notes.txt.
await symlink(path.join(folder, "run.sh"), path.join(folder, "notes.txt"));

function createOpener(platform = process.platform) {
  const opener = {
    openUrl: vi.fn(async () => undefined),
    openPath: vi.fn(async () => undefined),
    revealPath: vi.fn(async () => undefined),
    trashPath: vi.fn(async () => undefined),
  };
  // The platform decides how a file address is turned into a path, so the Windows cases run on
  // other systems too.
  const external = createExternalOpener(opener, platform);
  return { ...opener, open: (url: string) => external.open(url) };
}

test.each([
  ["openPath", "reports", "reports"],
  ["openPath", "plan.PDF", "plan.PDF"],
  ["revealPath", "run.sh", "run.sh"],
  ["revealPath", "script", "script"],
  ["revealPath", "Tool.app", "Tool.app"],
  ["revealPath", "notes.txt", "run.sh"],
] as const)("%s is what a link to %s does, with %s", async (action, name, file) => {
  const opener = createOpener();
  await opener.open(pathToFileURL(path.join(folder, name)).href);
  expect(opener[action]).toHaveBeenCalledExactlyOnceWith(path.join(folder, file));
  expect(opener.openUrl).not.toHaveBeenCalled();
});

test.each([
  ["linux", "file://server/share/plan.pdf"],
  ["win32", "file://server/share/plan.pdf"],
  ["win32", "file:////server/share/plan.pdf"],
  ["win32", "file:///%5C%5Cserver/share/plan.pdf"],
] as const)("on %s nothing opens %s", async (platform, url) => {
  const opener = createOpener(platform);
  await expect(opener.open(url)).rejects.toThrow();
  expect([opener.openUrl, opener.openPath, opener.revealPath].flatMap(({ mock }) => mock.calls)).toEqual([]);
});

test("web pages go to the browser", async () => {
  const opener = createOpener();
  await opener.open("https://example.com/plan.pdf");
  expect(opener.openUrl).toHaveBeenCalledExactlyOnceWith("https://example.com/plan.pdf");
});
