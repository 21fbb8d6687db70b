/*
 * Takes a shallow inventory of one home folder: counts, a few relevant files, monthly series and,
 * for a profile, a sample. The root is walked first and yields the subfolders that are walked
 * after it. Both levels share one counter of visited entries, so the cap holds for the scan as a
 * whole. Files found along the way are collected in lists, and the series and the sample are
 * worked out once the walk is over.
 */
import type { Stats } from "node:fs";
import { lstat, opendir } from "node:fs/promises";
import path from "node:path";
import {
  isTodayBriefDocumentFile,
  summarizeTodayBriefMonthlyFiles,
  type NamedFile,
} from "@corvane/client-sdk/todayHome/briefFiles.ts";
import { knownEntry, type FolderEntry } from "@corvane/node/folderEntries.ts";
import type { HomeFolderRoot } from "../../main/homeFolders/ports.ts";
import type {
  FolderPurpose,
  HomeFolderFileMetadata,
  HomeFolderRootInventory,
} from "../../shared/homeFolders/types.ts";
import { sampleProfileFileMetadata } from "./profileSample.ts";

const MAX_VISITED = 400;
const MAX_RECENT = 8;
const MAX_NAME_LENGTH = 160;
const MAX_PATH_LENGTH = 320;

/**
 * A number, so that the comparison can subtract: 1 - 0 puts a document ahead of an icon whatever
 * their dates, and 0 leaves it to the dates.
 */
const isDocument = ({ name }: HomeFolderFileMetadata) => Number(isTodayBriefDocumentFile(name));

/** Documents first: a batch of freshly downloaded icons must not push them out. */
const byRelevance = (one: HomeFolderFileMetadata, other: HomeFolderFileMetadata) =>
  isDocument(other) - isDocument(one) || Date.parse(other.modifiedAt) - Date.parse(one.modifiedAt);

const describe = (name: string, relativePath: string, { mtimeMs, size }: Stats): HomeFolderFileMetadata => ({
  name: name.slice(0, MAX_NAME_LENGTH),
  relativePath: relativePath.slice(0, MAX_PATH_LENGTH),
  modifiedAt: new Date(mtimeMs).toISOString(),
  size,
});

const isListed = (entry: FolderEntry) => !entry.name.startsWith(".") && !entry.isSymbolicLink();

/**
 * Looks at the names, times and sizes in a folder and in the folders directly below it, and opens no file.
 * Folders are read entry by entry, so that a huge one costs no more than a small one.
 */
export async function scanFixedFolder(
  { kind, path: root }: HomeFolderRoot,
  purpose: FolderPurpose,
): Promise<HomeFolderRootInventory> {
  const named: NamedFile[] = [];
  const candidates: HomeFolderFileMetadata[] = [];
  const subfolders: string[] = [];
  let recent: HomeFolderFileMetadata[] = [];
  let visited = 0;
  let fileCount = 0;
  let directoryCount = 0;

  async function visitFile(name: string, relativePath: string): Promise<void> {
    // A file can vanish between the listing and this call. It is then left out of the lists,
    // though already counted.
    const status = await lstat(path.join(root, relativePath)).catch(() => undefined);
    if (!status?.isFile()) return;
    const file = describe(name, relativePath, status);
    named.push({ name, relativePath });
    recent = [...recent, file].sort(byRelevance).slice(0, MAX_RECENT);
    // Cut paths could make one file of two.
    if (relativePath.length <= MAX_PATH_LENGTH) candidates.push(file);
  }

  async function visitFolder(folder: string): Promise<void> {
    const location = path.join(root, folder);
    // lstat doesn't follow links, so a root that is itself a link gives an empty inventory.
    if (!(await lstat(location)).isDirectory()) return;
    for await (const listed of await opendir(location)) {
      if (visited === MAX_VISITED) return;
      const entry = await knownEntry(location, listed);
      if (!isListed(entry)) continue;
      visited++;
      const relativePath = folder ? `${folder}/${entry.name}` : entry.name;
      if (entry.isDirectory()) {
        directoryCount++;
        // Folders below the second level are counted but never entered.
        if (!folder) subfolders.push(relativePath);
      } else if (entry.isFile()) {
        fileCount++;
        await visitFile(entry.name, relativePath);
      }
    }
  }

  // A root that can't be read fails the scan, while a failing subfolder only ends its own part and
  // keeps what it has added.
  await visitFolder("");
  for (const folder of subfolders) {
    if (visited === MAX_VISITED) break;
    await visitFolder(folder).catch(() => undefined);
  }
  return {
    kind,
    fileCount,
    directoryCount,
    recent,
    ...(purpose === "profile" && { profileSample: sampleProfileFileMetadata(candidates) }),
    recurringSeries: summarizeTodayBriefMonthlyFiles(named, kind),
    truncated: visited === MAX_VISITED,
  };
}
