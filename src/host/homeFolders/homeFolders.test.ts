/*
 * Runs the connections and the scanner on real folders, with spies for the system check, the
 * consent and the scan. Each test gets its own set from the shared setup and can change the
 * consent or make a port fail halfway. Records lie on disk while the consent is held in memory, so
 * a test can alter one without the other. The last two tests call the scanner directly.
 */
import { mkdir, rename, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import type { TodayFolderConsent } from "@corvane/client-sdk/homeFolders/consent.ts";
import { expect, test, vi } from "vitest";
import { DesktopHomeFolderConnections } from "../../main/homeFolders/connections.ts";
import type { ScanHomeFolder } from "../../main/homeFolders/ports.ts";
import { ann, bob, testDesktop } from "../workbench/files/testing/desktop.ts";
import { createWorkbenchFiles } from "../workbench/files/workbenchFiles.ts";
import { scanFixedFolder } from "./folderScan.ts";
import { HomeFolderRecords } from "./recordStore.ts";

/**
 * Carries the code as a property too, as Node's file system errors do, and as the message, which
 * toThrow matches.
 */
const refused = (code: string) => Object.assign(new Error(code), { code });

async function setUp({ macOS = false } = {}) {
  const { at, cwd, write, shell, dialogs } = await testDesktop();
  const { directories } = createWorkbenchFiles(shell).workbench;
  const expectedPaths = { desktop: at("Desktop"), documents: at("Documents"), downloads: at("Downloads") };
  await Promise.all(Object.values(expectedPaths).map((folder) => mkdir(folder)));
  const records = new HomeFolderRecords(at("records"), expectedPaths, at());
  const system = {
    macOS,
    verifyFixedDirectory: vi.fn(async (_path: string) => undefined),
    openFilesAndFoldersSettings: vi.fn(async () => undefined),
  };
  // The holder lets a test swap the consent at any moment, and the next load sees it. The extra
  // note shows whether a grant keeps fields it doesn't deal with.
  const consent: { current: TodayFolderConsent } = { current: { state: "pending", kinds: [], note: "kept" } };
  const consents = {
    load: vi.fn(async () => consent.current),
    save: vi.fn(async (_owner: unknown, value: TodayFolderConsent) => (consent.current = value)),
  };
  // Wraps the real scanner, so scans do real work until a test puts its own implementation in.
  const scan = vi.fn<ScanHomeFolder>(scanFixedFolder);
  const ports = { records, directories, expectedPaths, system, consents, scan };
  const folders = new DesktopHomeFolderConnections(ports);
  return { at, cwd, write, dialogs, directories, records, system, consent, consents, scan, folders };
}

test("granted folders are listed without their bookmarks, and two grants at once keep both", async () => {
  const { folders, at, consent, records } = await setUp();
  const documents = { kind: "documents", path: at("Documents") };
  const other = { kind: "other", scope: "already-accessible" };
  // Both grants start before either has finished. If each read the old state and then saved, the
  // later save would drop the other's folder.
  const [first, second] = await Promise.all([folders.grant(ann, "documents"), folders.grant(ann, "other")]);
  expect([first, second]).toEqual([[documents], [documents, other]]);
  expect(consent.current).toEqual({ state: "configured", kinds: ["documents", "other"], note: "kept" });

  const recorded = await records.load(ann);
  // The bookmark is stored in the record but is absent from what grant returned above.
  expect(recorded).toEqual([{ ...documents, bookmark: expect.stringMatching(/^home-fixed:/) }, other]);
  // Granting another folder must leave the existing entry as it was, bookmark included.
  await folders.grant(ann, "desktop");
  expect((await records.load(ann))[0]).toEqual(recorded[0]);
  expect(await folders.revoke(ann, "documents")).toEqual([other, { kind: "desktop", path: at("Desktop") }]);
});

test("an older record's approval for the workbench ends, also before the member has chosen", async () => {
  const { folders, at, cwd, records, directories } = await setUp();
  // The older form of an "other" entry has a path and a bookmark of its own, where the present one
  // has only a scope.
  const old = { kind: "other", path: cwd, bookmark: "selection:old" } as const;
  await records.save(ann, [old]);
  directories.approve(old, ann);
  expect(await folders.list(ann)).toEqual([]);
  expect(directories.approvedRoots(ann)).toEqual([]);
  // Listing ends the approval but doesn't touch the record; the grant below replaces it.
  expect(await records.load(ann)).toEqual([old]);

  await folders.grant(ann, "other");
  expect(await records.load(ann)).toEqual([{ kind: "other", scope: "already-accessible" }]);
  // "other" names no folder itself. Its roots come from the workbench's approvals: with none it is
  // reported as skipped, and one approved folder gives one root.
  expect(await folders.inventory(ann)).toMatchObject({ roots: [], otherSkipped: true });
  directories.approve({ path: at("Downloads"), bookmark: "selection:new" }, ann);
  expect(await folders.inventory(ann)).toMatchObject({ roots: [{ kind: "other" }], otherSkipped: false });
});

test("a folder that the system refuses is not granted, and macOS shows where to allow it", async () => {
  const { folders, system, consents } = await setUp({ macOS: true });
  await folders.grant(ann, "other");
  // "other" has no fixed folder that could be checked.
  expect(system.verifyFixedDirectory).not.toHaveBeenCalled();
  // Forgets the save made by the first grant, so that the last check sees only the refused
  // attempts.
  consents.save.mockClear();

  system.verifyFixedDirectory.mockRejectedValue(refused("EPERM"));
  await expect(folders.grant(ann, "desktop")).rejects.toThrow("HOME_FOLDER_SYSTEM_DENIED");
  const both = { state: "configured", kinds: ["other", "desktop"] };
  await expect(folders.configure(ann, both)).rejects.toThrow("HOME_FOLDER_SYSTEM_DENIED");
  // One opening for the refused grant and one for the refused configure.
  expect(system.openFilesAndFoldersSettings).toHaveBeenCalledTimes(2);
  // A missing folder is no matter of permission, so its error comes through under its own code.
  system.verifyFixedDirectory.mockRejectedValue(refused("ENOENT"));
  await expect(folders.grant(ann, "desktop")).rejects.toThrow("ENOENT");
  expect(consents.save).not.toHaveBeenCalled();
});

test("a folder revoked during the scan is left out, and nothing is listed without the consent", async () => {
  const { folders, at, scan, consent, consents } = await setUp();
  await folders.grant(ann, "documents");
  await folders.grant(ann, "downloads");
  // Withdraws documents while the scan is running, when the folders to scan have already been
  // picked. The result must therefore follow the consent as it stands after the scan.
  scan.mockImplementation(async (root, purpose) => {
    consent.current = { state: "configured", kinds: ["downloads"] };
    return scanFixedFolder(root, purpose);
  });
  expect((await folders.inventory(ann)).roots.map(({ kind }) => kind)).toEqual(["downloads"]);
  // A connected folder that has gone missing fails the inventory instead of showing up as empty.
  await rename(at("Downloads"), at("moved"));
  await expect(folders.inventory(ann)).rejects.toThrow("ENOENT");
  consents.load.mockRejectedValue(new Error("offline"));
  await expect(folders.list(ann)).rejects.toThrow("offline");
});

test("a brief may name files of connected folders, and never quotes them", async () => {
  const { folders } = await setUp();
  await folders.grant(ann, "downloads");
  await folders.verifyBriefFiles(ann, [{ folder: "downloads" }]);
  // The first names a folder that isn't connected; the second names a connected one but brings
  // text along.
  for (const file of [{ folder: "documents" }, { folder: "downloads", content: "text" }]) {
    await expect(folders.verifyBriefFiles(ann, [file])).rejects.toThrow("HOME_FOLDER_CONTENT_SCOPE_DENIED");
  }
});

test.each([
  ["no list", {}],
  ["a kind twice", [1, 2].map(() => ({ kind: "other", scope: "already-accessible" }))],
  ["a folder that has moved", [{ kind: "documents", path: "/elsewhere", bookmark: "home-fixed:1" }]],
  ["the whole disk", [{ kind: "other", path: "/", bookmark: "selection:1" }]],
])("a record with %s is refused, for its owner only", async (_what, content) => {
  const { folders, records } = await setUp();
  await folders.grant(ann, "other");
  // Overwrites a valid record, so the refusal can come only from the new content.
  await writeFile(records.file(ann), JSON.stringify(content));
  await expect(folders.list(ann)).rejects.toThrow("HOME_FOLDER_RECORD_INVALID");
  // The consent spy ignores who asks, so bob has an entry although only ann was granted one.
  expect(await folders.list(bob)).toHaveLength(1);
});

test("a scan looks two levels deep, past hidden entries and links, and puts documents first", async () => {
  const { at, write } = await setUp();
  const root = at("Documents");
  // Ten icons, the plan and three reports make 14 files; Accounts and Accounts/2026 make two
  // folders. The hidden file isn't counted, and deep.pdf lies one level too far down.
  await Promise.all(
    [
      ...Array.from({ length: 10 }, (_, index) => `icon-${index}.png`),
      ".hidden.pdf",
      "Accounts/plan.xlsx",
      "Accounts/2026/deep.pdf",
      ...[1, 2, 3].map((month) => `Accounts/report-2026-0${month}.pdf`),
    ].map((name) => write(`Documents/${name}`)),
  );
  await symlink(at(), path.join(root, "link"));
  const scanned = await scanFixedFolder({ kind: "documents", path: root }, "brief");
  expect(scanned).toMatchObject({ fileCount: 14, directoryCount: 2, truncated: false });
  expect(scanned).not.toHaveProperty("profileSample");
  // Sorted because the files are written together, which leaves the order of the four documents
  // among themselves open. Icons fill the other four of the eight places.
  expect(
    scanned.recent
      .map(({ relativePath }) => relativePath)
      .slice(0, 4)
      .sort(),
  ).toEqual([
    "Accounts/plan.xlsx",
    "Accounts/report-2026-01.pdf",
    "Accounts/report-2026-02.pdf",
    "Accounts/report-2026-03.pdf",
  ]);
  expect(scanned.recent).toHaveLength(8);
  expect(scanned.recurringSeries).toEqual([
    {
      folder: "documents",
      pattern: "Accounts/report-{month}.pdf",
      months: ["2026-01", "2026-02", "2026-03"],
    },
  ]);
  // The same link, now given as the root: it is not followed, so nothing behind it is listed.
  const link = await scanFixedFolder({ kind: "documents", path: path.join(root, "link") }, "brief");
  expect(link).toMatchObject({ fileCount: 0, recent: [] });
});

test("a scan of a huge folder stops early, and its sample shows every kind of file", async () => {
  const { at, write } = await setUp();
  const names = Array.from({ length: 500 }, (_, index) => `note-${index}.md`);
  await Promise.all(names.map((name) => write(`Downloads/${name}`)));
  const huge = await scanFixedFolder({ kind: "downloads", path: at("Downloads") }, "profile");
  // The 500 notes exceed the cap of 400 entries, so the walk ends there.
  expect(huge).toMatchObject({ fileCount: 400, truncated: true });
  // A set drops repeats, so 24 means that the sample holds that many different files.
  expect(new Set(huge.profileSample?.map(({ name }) => name)).size).toBe(24);

  // With the Work folder these are 66 entries, well under the cap, so every file can be sampled.
  // The 60 notes alone could fill all 24 places, yet the five files after them must appear.
  const mixed = [...names.slice(0, 60), "a.zip", "b.log", "dump.sql", "Work/note.md", "Work/odd.bin"];
  await Promise.all(mixed.map((name) => write(`Desktop/${name}`)));
  const { profileSample } = await scanFixedFolder({ kind: "desktop", path: at("Desktop") }, "profile");
  const paths = profileSample?.map(({ relativePath }) => relativePath) ?? [];
  expect(paths).toHaveLength(24);
  expect(paths).toEqual(expect.arrayContaining(mixed.slice(60)));
});
