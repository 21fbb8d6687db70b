/*
 * Chooses a limited set of files to represent a folder, working only on metadata. Candidates are
 * split by the first category that matches their name, then by top-level subfolder, and the slots
 * are dealt out one at a time as quotas on those groups. Only when the dealing is over does each
 * quota become actual files, through offsets into the group's newest-first list.
 */
import {
  isTodayBriefDocumentFile,
  TODAY_BRIEF_PROFILE_FILES_PER_FOLDER,
  todayProfileSourceOffsets,
} from "@corvane/client-sdk/todayHome/briefFiles.ts";
import type { HomeFolderFileMetadata } from "../../shared/homeFolders/types.ts";

/**
 * The first match wins, so the order matters: "other" accepts every name and has to stay last.
 */
const CATEGORIES: readonly (readonly [category: string, test: (name: string) => boolean])[] = [
  ["sql", (name) => /\.sql$/i.test(name)],
  ["shortcut", (name) => /\.(?:lnk|url|webloc|desktop)$/i.test(name)],
  ["log", (name) => /\.(?:log|out|err)$/i.test(name)],
  ["archive", (name) => /\.(?:zip|tar|t?gz|7z|rar|bz2|xz)$/i.test(name)],
  ["document", isTodayBriefDocumentFile],
  ["other", () => true],
];

const compare = (one: string, other: string) => (one < other ? -1 : Number(one > other));

/**
 * Equal times fall back to the path, which keeps the result independent of input order. So does an
 * unreadable date, because NaN is falsy.
 */
const byAge = (one: HomeFolderFileMetadata, other: HomeFolderFileMetadata) =>
  Date.parse(other.modifiedAt) - Date.parse(one.modifiedAt) || compare(one.relativePath, other.relativePath);

/** The files of one category and subfolder, newest first, and how many of them are taken. */
interface Group {
  readonly files: readonly HomeFolderFileMetadata[];
  quota: number;
}

/**
 * "a/b/c.txt" gives "a". For "c.txt" the index is -1, clamped to 0, so files directly in the
 * folder share one group.
 */
const topFolder = ({ relativePath }: HomeFolderFileMetadata) =>
  relativePath.slice(0, Math.max(0, relativePath.indexOf("/")));

function groupsOf(files: readonly HomeFolderFileMetadata[]): Group[] {
  // The sorts work in place on arrays that the grouping has just made, so the caller's list keeps
  // its order.
  return [...Map.groupBy(files, topFolder)]
    .sort(([one], [other]) => compare(one, other))
    .map(([, members]) => ({ files: members.sort(byAge), quota: 0 }));
}

/** A selection that shows the folder's variety: the slots go round the categories, and in each round its subfolders. */
export function sampleProfileFileMetadata(
  candidates: readonly HomeFolderFileMetadata[],
): HomeFolderFileMetadata[] {
  const byCategory = Map.groupBy(candidates, ({ name }) => CATEGORIES.find(([, test]) => test(name))?.[0]);
  const buckets = CATEGORIES.flatMap(([category]) => {
    const files = byCategory.get(category);
    return files ? { groups: groupsOf(files), next: 0 } : [];
  });

  let slots = Math.min(TODAY_BRIEF_PROFILE_FILES_PER_FOLDER, candidates.length);
  // This ends because slots never exceed the candidates and each candidate sits in some group:
  // while a slot is left, a group has room.
  while (slots > 0) {
    for (const bucket of buckets) {
      const { groups, next } = bucket;
      // With groups A, B, C and next at 1, the order tried is B, C, A; groups already taken in
      // full are passed over.
      const inTurn = [...groups.slice(next), ...groups.slice(0, next)];
      const group = inTurn.find(({ files, quota }) => quota < files.length);
      if (!group || slots === 0) continue;
      group.quota++;
      slots--;
      bucket.next = (groups.indexOf(group) + 1) % groups.length;
    }
  }
  return buckets.flatMap(({ groups }) =>
    groups.flatMap(({ files, quota }) =>
      todayProfileSourceOffsets(files.length, quota).flatMap((offset) => files[offset] ?? []),
    ),
  );
}
