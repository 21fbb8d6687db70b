/*
 * Exercises the directory approvals on a real file tree, with only the open dialog's answers set
 * by the tests. A folder is picked or created for an owner, and the bookmark from that step is
 * then used to authorize paths as that owner. Calling start again over the same shell acts as a
 * restart: what was stored remains, what was held in memory does not. The cases cover links, other
 * owners, deleted or moved folders, and calls that overlap.
 */
import { mkdir, readdir, rename, rm, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { canonicalPath } from "../../main/directories/paths.ts";
import type { LegacyProjectLookup } from "../../main/directories/ports.ts";
import { ann, asOwner, bob, testDesktop } from "../workbench/files/testing/desktop.ts";
import { createWorkbenchFiles } from "../workbench/files/workbenchFiles.ts";
import { ShellDirectoryPort } from "./directoryPort.ts";
import { ProjectDirectoryGrants } from "./projectGrants.ts";

const DENIED = "DIRECTORY_SCOPE_DENIED";
const UNAVAILABLE = "DIRECTORY_UNAVAILABLE";

async function setUp() {
  const desktop = await testDesktop();
  // Each call builds a new set of workbench files over the same desktop; the lookup stands for
  // folders known from old sessions.
  const start = (findLegacyProject?: LegacyProjectLookup) =>
    createWorkbenchFiles(desktop.shell, { findLegacyProject }).workbench.directories;
  // The dialog gives this answer to every pick until it is changed.
  const choose = (directory: string) => desktop.dialogs.open.mockResolvedValue([directory]);
  choose(desktop.cwd);
  return { ...desktop, start, choose, gate: start() };
}

// DENIED marks a path or an owner that the approval does not cover, UNAVAILABLE a covered path
// that cannot be used as a directory.
test("an approval admits its owner to its own tree and to nothing else", async () => {
  const { gate, cwd, at, write } = await setUp();
  const { bookmark } = (await gate.pickAndApprove(ann))!;
  await write("task/sub/file");
  await write("outside/file");
  await symlink(at("outside"), at("task/link"));
  // In canonical form this name would read as "link".
  await mkdir(at("task/x\\..\\link"));
  // Where a backslash is an ordinary character, the target is a single folder name inside the
  // approved tree, so a plain prefix check would let it pass.
  await symlink(at("task/x\\..\\link"), at("task/disguised"));
  const authorize = (target: string, owner = ann) =>
    asOwner(owner, () => gate.authorizeDirectory(target, bookmark));

  // The result is the canonical path, without the trailing slash.
  expect(await authorize(`${cwd}/sub/`)).toBe(canonicalPath(at("task/sub")));
  await expect(authorize(`${cwd}/../outside`)).rejects.toThrow(DENIED);
  await expect(authorize(`${cwd}/link`)).rejects.toThrow(DENIED);
  await expect(authorize(`${cwd}/disguised`)).rejects.toThrow(UNAVAILABLE);
  await expect(authorize(`${cwd}/sub/file`)).rejects.toThrow(UNAVAILABLE);
  await expect(authorize(cwd, bob)).rejects.toThrow(DENIED);
  // Path and bookmark are right, but outside asOwner there is no owner to check them for.
  await expect(gate.authorize(cwd, bookmark)).rejects.toThrow("WORKBENCH_OWNER_REQUIRED");
  expect([gate.approvedRoots(ann), gate.approvedRoots(bob)]).toEqual([[cwd], []]);

  // Deliberately not awaited: the revocation comes while the call is under way, and the approval
  // must still hold when it ends.
  const overtaken = authorize(cwd);
  gate.revoke({ bookmark }, ann);
  await expect(overtaken).rejects.toThrow(DENIED);
});

test("a pick is refused inside the installation, and when it is not the expected folder", async () => {
  const { gate, cwd, at, write, choose } = await setUp();
  await write("app/bin/corvane");
  await symlink(at("app/bin"), at("shortcut"));
  // The link's own path lies outside the installation, so the refusal has to come from where it
  // leads.
  choose(at("shortcut"));
  await expect(gate.pickAndApprove(ann)).rejects.toThrow("DIRECTORY_INSTALLATION_ROOT_DENIED");
  await expect(gate.pickAndApprove(ann, cwd)).rejects.toThrow("DIRECTORY_SELECTION_MISMATCH");
  await expect(gate.pickAndApprove(ann, at("gone"))).rejects.toThrow(UNAVAILABLE);
  // None of the refused picks may leave an approval behind.
  expect(gate.approvedRoots(ann)).toEqual([]);
});

test("an expected folder is picked once by each owner", async () => {
  const { gate, cwd, dialogs } = await setUp();
  const selection = await gate.pickAndApprove(ann, cwd);
  // From here on the dialog acts as if cancelled. Ann's second result can therefore only be her
  // earlier approval, while Bob's null shows that hers does not serve him.
  dialogs.open.mockResolvedValue([]);
  expect(await gate.pickAndApprove(ann, `${cwd}/`)).toEqual(selection);
  expect(await gate.pickAndApprove(bob, cwd)).toBeNull();
});

test("only a deleted managed directory is created again", async () => {
  const { gate, cwd } = await setUp();
  const managed = await gate.createManagedAndApprove(ann);
  const picked = (await gate.pickAndApprove(ann))!;
  // Removes the whole managed root, not just the one directory in it, so a restore has to create
  // both.
  await Promise.all([path.dirname(managed.path), cwd].map((directory) => rm(directory, { recursive: true })));
  await asOwner(ann, async () => {
    // Comes before the restore, while the managed directory is still missing: a folder below it is
    // not created on demand.
    await expect(gate.authorizeDirectory(`${managed.path}/sub`, managed.bookmark)).rejects.toThrow(
      UNAVAILABLE,
    );
    const restore = () => gate.authorizeDirectory(managed.path, managed.bookmark);
    // Both calls must succeed, although createDirectory uses a plain mkdir, which fails for
    // whichever comes second.
    expect(await Promise.all([restore(), restore()])).toEqual([managed.path, managed.path]);
    await expect(gate.authorizeDirectory(cwd, picked.bookmark)).rejects.toThrow(UNAVAILABLE);
  });
});

test("managed directories are named by time or by a checked name", async () => {
  const { gate, at } = await setUp();
  // Months count from 0, so 2 is March. The fixed clock gives both unnamed requests the same
  // timestamp.
  vi.setSystemTime(new Date(2026, 2, 7, 9, 5, 2));
  onTestFinished(() => void vi.useRealTimers());
  // Four requests make three directories: the unnamed ones get one each, the second with the
  // suffix -02, while the two equal names share one.
  await Promise.all(
    [undefined, undefined, "助手", "助手"].map((name) => gate.createManagedAndApprove(ann, name)),
  );
  expect((await readdir(at("Corvane"))).sort()).toEqual([
    "2026-03-07-09-05-02",
    "2026-03-07-09-05-02-02",
    "助手",
  ]);
  // The last name has 65 characters, one more than allowed.
  for (const name of ["", "..", "a/b", "a".repeat(65)]) {
    await expect(gate.createManagedAndApprove(ann, name)).rejects.toThrow("DIRECTORY_MANAGED_NAME_INVALID");
  }
});

test("a link in the place of the managed root is refused, and on Windows avoided", async () => {
  const { shell, at, cwd } = await testDesktop();
  // The link leads to a real directory, so only a check that does not follow links can refuse it.
  await symlink(cwd, at("Corvane"));
  const create = (from: typeof shell) =>
    new ShellDirectoryPort(from, at(), at("data")).createManagedDirectory("a");
  await expect(create(shell)).rejects.toThrow("DIRECTORY_MANAGED_ROOT_INVALID");
  // Only the shell is that of another desktop; home and user data remain in the first tree.
  const recovered = await create((await testDesktop("win32")).shell);
  expect(recovered.path).toBe(at("data/workbench/managed-directories-v1/a"));
});

test("a project's grant outlives a restart, but not the folder's move", async () => {
  const { gate, start, cwd, at } = await setUp();
  const selection = (await gate.pickProject(ann))!;
  // The new instance has not seen the pick, so the selection must come from the stored grant.
  expect(await start().resolveProject(ann, cwd)).toEqual(selection);
  expect(await start().resolveProject(bob, cwd)).toBeNull();

  await rename(cwd, at("moved"));
  // The old path still leads to the same folder, but its real path is now another one, and that
  // ends the grant.
  await symlink(at("moved"), cwd);
  expect(await gate.resolveProject(ann, cwd)).toBeNull();
  // A stored session approves its bookmark again, also before the project list has been restored.
  for (const later of [gate, start()]) {
    // Approving the bookmark again must not bring back access to the moved folder.
    later.approve(selection, ann);
    await expect(asOwner(ann, () => later.authorize(cwd, selection.bookmark))).rejects.toThrow(UNAVAILABLE);
  }
});

test("a new pick replaces the project's approval, unless the owner changed meanwhile", async () => {
  const { gate, cwd } = await setUp();
  const first = (await gate.pickProject(ann))!;
  // Fails as a check of the owner would after an account change; the first approval must survive
  // it.
  const changed = () => Promise.reject(new Error("WORKBENCH_IDENTITY_CHANGED"));
  await expect(gate.pickProject(ann, cwd, changed)).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
  expect(await gate.resolveProject(ann, cwd)).toEqual(first);
  await gate.pickProject(ann, cwd);
  // The second pick got a bookmark of its own, so the first one no longer opens the folder.
  await expect(asOwner(ann, () => gate.authorize(cwd, first.bookmark))).rejects.toThrow(DENIED);
});

test("an old session's folder is adopted, but never over a revoked or damaged grant", async () => {
  const { start, cwd, at } = await setUp();
  const legacy = { path: canonicalPath(cwd), bookmark: "selection:old" };
  const gate = start(async () => legacy);
  expect(await gate.resolveProject(ann, cwd)).toEqual(legacy);
  // Started without a lookup, so the folder is found only if its adoption was stored.
  expect(await start().resolveProject(ann, cwd)).toEqual(legacy);

  await gate.forgetProject(ann, cwd);
  expect(gate.approvedRoots(ann)).toEqual([]);
  // The lookup still offers the folder, but a revocation must outweigh it.
  expect(await gate.resolveProject(ann, cwd)).toBeNull();
  const grants = new ProjectDirectoryGrants(at("data/workbench/project-directory-grants-v1"));
  // Overwrites the stored grant with one whose real root is blank. A damaged grant must not count
  // as a missing one, or the lookup would fill the gap.
  await writeFile(grants.file(ann, cwd), '{"bookmark":"selection:old","realRoot":" "}');
  expect(await gate.resolveProject(ann, cwd)).toBeNull();
});
