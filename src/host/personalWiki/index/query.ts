/*
 * Answers one query against the tables of a wiki index and completes the reply to a full result. A
 * query is checked first, may then wait for a running scan, and is handed to one handler by its
 * kind. Each handler returns just the fields that it knows, and the last step lays them over
 * defaults and adds the index's status. Listings and the graph read the index's tables, while a
 * single entry is read from disk and takes only its backlink count from the index. Apart from the
 * wait, all of it runs synchronously, so no other message of the thread comes between two
 * statements of one answer.
 */
import { accessSync, constants, lstatSync, statSync } from "node:fs";
import path from "node:path";
import type { SQLInputValue } from "node:sqlite";
import { setTimeout as sleep } from "node:timers/promises";
import { nameMatchRank } from "@corvane/localization/index.ts";
import { isSupportedLocale } from "@corvane/localization/locales.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { personalWikiMediaType } from "../../../shared/personalWiki/mediaTypes.ts";
import { nameOfWikiPath, parentOfWikiPath, stemOfWikiName } from "@corvane/client-sdk/personalWiki/paths.ts";
import {
  PERSONAL_WIKI_PAGE_SIZES,
  type PersonalWikiEntry,
  type PersonalWikiEntryKind,
  type PersonalWikiIndexQuery,
  type PersonalWikiIndexResult,
} from "../../../shared/personalWiki/wikiIndex.ts";
import { hasCode } from "../../files/durable.ts";
import { keyOf, linkTexts } from "./names.ts";
import { entryKind, requireIndexPath, type PersonalWikiIndex } from "./personalWikiIndex.ts";

const QUERY_INVALID = "DESKTOP_PERSONAL_WIKI_INDEX_QUERY_INVALID";
const KINDS = ["entries", "entry", "resolve", "graph", "status", "pause", "resume", "refresh"] as const;
const POLL_INTERVAL_MS = 25;
const MAX_GRAPH_NODES = 1000;
const MAX_GRAPH_EDGES = 5000;
/**
 * Must name every column that `toEntry` takes from a row; the media type isn't among them, as it
 * is worked out from name and kind.
 */
const COLUMNS = "path, parentPath, name, kind, size, modifiedAt";

type Answer = Partial<PersonalWikiIndexResult>;

const mediaTypeOf = (name: string, kind: PersonalWikiEntryKind) =>
  kind === "DIRECTORY"
    ? "inode/directory"
    : kind === "MARKDOWN"
      ? "text/markdown"
      : personalWikiMediaType(name);

function toEntry(row: Record<string, unknown>): PersonalWikiEntry {
  const { path: entryPath, parentPath, name, kind, size, modifiedAt } = row as unknown as PersonalWikiEntry;
  return { kind, mediaType: mediaTypeOf(name, kind), modifiedAt, name, parentPath, path: entryPath, size };
}

/**
 * Runs before anything touches the disk or the tables. Defaults stand in for absent fields, so a
 * query with only a `kind` passes.
 */
function checkQuery(index: PersonalWikiIndex, query: PersonalWikiIndexQuery): void {
  if (index.closed) throw new Error("DESKTOP_PERSONAL_WIKI_INDEX_CLOSED");
  requireIndexPath(query.path ?? "");
  const { kind, search = "", target = "", page = 1, pageSize = 10, locale = "zh-CN" } = query;
  const { scopedToDirectory, waitForReady, directoriesOnly } = query;
  const isListing = kind === "entries";
  // The two flags are refused outside listings even when they are `false`, as only `undefined`
  // skips their check. `scopedToDirectory` and `directoriesOnly` exclude each other, and
  // `waitForReady` needs one of them to be exactly `true`.
  const isValid =
    isOneOf(kind, KINDS) &&
    search.length <= 512 &&
    target.length <= 4096 &&
    Number.isSafeInteger(page) &&
    page >= 1 &&
    (PERSONAL_WIKI_PAGE_SIZES as readonly number[]).includes(pageSize) &&
    isSupportedLocale(locale) &&
    (scopedToDirectory === undefined ||
      (typeof scopedToDirectory === "boolean" && isListing && !directoriesOnly)) &&
    (waitForReady === undefined ||
      (typeof waitForReady === "boolean" && isListing && (directoriesOnly || scopedToDirectory) === true));
  if (!isValid) throw new Error(QUERY_INVALID);
}

/**
 * A folder without a row counts as not listed, just like one whose row isn't complete yet.
 */
const isListed = (index: PersonalWikiIndex, folder: string) =>
  index.get("SELECT complete FROM directories WHERE path = ?", folder)?.["complete"] === 1;

/** Agents get a reason for a folder that they can't list, and never an empty one that was not read yet. */
function checkDirectory(index: PersonalWikiIndex, folder: string): void {
  const denied = "WIKI_LIST_ACCESS_DENIED";
  try {
    const directory = index.resolve(folder);
    // `lstatSync` looks at the link itself, where `statSync` below would follow it. The root is
    // exempt, so a wiki may itself be reached through a link.
    const isLink = folder !== "" && lstatSync(path.join(index.root, folder)).isSymbolicLink();
    if (index.isIgnored(folder) || isLink) throw new Error(denied);
    if (!statSync(directory).isDirectory()) throw new Error("WIKI_LIST_NOT_DIRECTORY");
    accessSync(directory, constants.R_OK);
  } catch (failure) {
    // `ENOTDIR` arises when a part before the last is a file, so the folder can't exist there. The
    // errors thrown in the `try` block carry no such code and leave through the last `throw`
    // unchanged.
    if (hasCode(failure, "ENOENT", "ENOTDIR")) throw new Error("WIKI_LIST_DIRECTORY_MISSING");
    const isDenied =
      hasCode(failure, "EACCES", "EPERM") || (failure as Error).message === "PATH_SCOPE_DENIED";
    throw isDenied ? new Error(denied) : failure;
  }
  // Happens before `queryIndex` starts to poll `isScanning`, so the request to read the folder is
  // already made when the wait begins.
  if (!isListed(index, folder)) index.enqueue(folder);
}

/** Whoever types a note's name sees that note first: notes before other files, and folders last. */
const SEARCHED_KINDS: readonly PersonalWikiEntryKind[] = ["MARKDOWN", "FILE", "DIRECTORY"];

/**
 * The few columns that ranking needs; `list` fetches the full rows later, for one page only.
 */
interface Found {
  readonly path: string;
  readonly kind: PersonalWikiEntryKind;
  readonly pathKey: string;
  readonly stem: string;
}

/** The whole name comes first, then its beginning, then what stands within it, and last what only a folder has. */
function byPlace(found: readonly Found[], search: string): readonly Found[] {
  // A query may name folders, too.
  const depth = search.split("/").length;
  // Compares as many trailing path parts as the search has: for "a/b", the key "x/a/b.md" is
  // ranked as "a/b.md". The kind adds 0 to 2 to three times the rank, so it decides only between
  // equal ranks: a folder of rank 0 scores 2, a note of rank 1 scores 3. A file whose stem alone
  // is the whole search moves up from rank 1 to 0.
  const rankOf = ({ kind, pathKey, stem }: Found): number => {
    const name = depth === 1 ? nameOfWikiPath(pathKey) : pathKey.split("/").slice(-depth).join("/");
    const isWhole = kind !== "DIRECTORY" && nameMatchRank(stem, nameOfWikiPath(search)) === 0;
    const rank = nameMatchRank(name, search);
    return 3 * (rank === 1 && isWhole ? 0 : rank) + SEARCHED_KINDS.indexOf(kind);
  };
  // Grouping keeps the order of the SQL rows within each score, so only the scores need sorting
  // and equal matches stay sorted by name.
  const groups = Map.groupBy(found, rankOf);
  return [...groups.keys()].toSorted((one, other) => one - other).flatMap((rank) => groups.get(rank) ?? []);
}

/**
 * With a `target`, the caller is writing a link: `path` is then the note being edited, the target
 * is the search text, and folders are left out. Otherwise `path` is the folder to list.
 */
function list(index: PersonalWikiIndex, query: PersonalWikiIndexQuery): Answer {
  const { path: source = "", directoriesOnly = false, scopedToDirectory = false, pageSize = 10 } = query;
  const isLinking = query.target !== undefined;
  const folder = isLinking ? parentOfWikiPath(source) : source;
  const search = keyOf((query.target ?? query.search ?? "").trim());
  // A search covers the whole wiki unless it is scoped, and so does a request for folders only.
  // Without either, just the direct children of one folder are listed.
  const isOneFolder = scopedToDirectory || (search === "" && !directoriesOnly);
  if (isOneFolder && !index.get("SELECT 1 FROM directories WHERE path = ?", folder)) index.enqueue(folder);

  // At least one condition is always added: if it isn't one folder, there is a search or
  // `directoriesOnly`. The values must be pushed in the order of their question marks.
  const conditions: string[] = [];
  const values: SQLInputValue[] = [];
  if (directoriesOnly) conditions.push("kind = 'DIRECTORY'");
  if (isLinking) conditions.push("kind <> 'DIRECTORY'");
  if (isOneFolder) {
    conditions.push("parentPath = ?");
    values.push(folder);
  }
  if (search !== "") {
    conditions.push(`wiki_matches(${scopedToDirectory ? "nameKey" : "pathKey"}, ?)`);
    values.push(search);
  }
  const from = `FROM entries WHERE ${conditions.join(" AND ")}`;
  // The comparison yields 0 for folders, which puts them first; `path` settles equal names, so
  // pages don't overlap. For a search, `byPlace` then regroups the rows.
  const order = "ORDER BY kind <> 'DIRECTORY', nameKey, path";
  // Clamps to the last page: 23 entries at 10 a page make 3 pages, so page 9 becomes 3. No entries
  // still give page 1.
  const pageOf = (total: number) => Math.min(query.page ?? 1, Math.max(1, Math.ceil(total / pageSize)));
  const complete = isOneFolder ? isListed(index, folder) : index.status().state === "READY";
  // Offers the first text that leads back to this very entry when resolved from the source note;
  // if none does, the entry goes out without a link.
  const withLink = (entry: PersonalWikiEntry): PersonalWikiEntry => {
    const link =
      isLinking && linkTexts(entry.path, source).find((text) => leadsTo(index, text, source, entry));
    return link ? { ...entry, link } : entry;
  };

  if (search !== "") {
    // Matching is what takes the time, so each name is matched once for both the number and the page.
    const all = index.all(`SELECT path, kind, pathKey, stem ${from} ${order}`, ...values);
    const found = byPlace(all as unknown as Found[], search);
    const page = pageOf(found.length);
    const rows = found
      .slice((page - 1) * pageSize, page * pageSize)
      .map((row) => index.get(`SELECT ${COLUMNS} FROM entries WHERE path = ?`, row.path));
    const entries = rows.map((row) => withLink(toEntry(row ?? {})));
    return { entries, total: found.length, page, complete };
  }
  const total = index.get(`SELECT count(*) AS total ${from}`, ...values)?.["total"] as number;
  const page = pageOf(total);
  const rows = index.all(
    `SELECT ${COLUMNS} ${from} ${order} LIMIT ? OFFSET ?`,
    ...values,
    pageSize,
    (page - 1) * pageSize,
  );
  return { entries: rows.map((row) => withLink(toEntry(row))), total, page, complete };
}

const leadsTo = (index: PersonalWikiIndex, link: string, source: string, entry: PersonalWikiEntry) =>
  index.resolveLink(link, source) === entry.path;

/**
 * Counts warnings on the folder itself and its direct children. For "a", the path "a/b.md" counts,
 * but "a/b/c.md" doesn't, as a slash remains after the prefix. Comparing with `substr` keeps "%"
 * and "_" in names literal, which `LIKE` would not.
 */
function skippedIn(index: PersonalWikiIndex, folder: string): number {
  const prefix = folder === "" ? "" : `${folder}/`;
  const row = index.get(
    `SELECT count(*) AS count FROM warnings WHERE code <> 'DOCUMENT_TOO_LARGE' AND
      (path = ?1 OR (substr(path, 1, length(?2)) = ?2 AND instr(substr(path, length(?2) + 1), '/') = 0))`,
    folder,
    prefix,
  );
  return row?.["count"] as number;
}

/** As it is on disk now, whatever the index knows. */
function readEntry(index: PersonalWikiIndex, entryPath: string): PersonalWikiEntry | undefined {
  try {
    // Called only for the error it may throw, which the `catch` below turns into "no entry".
    index.resolve(entryPath);
    // A symbolic link is neither file nor directory to `lstatSync`, so it yields no entry.
    const status = lstatSync(path.join(index.root, entryPath));
    if (index.isIgnored(entryPath) || (!status.isFile() && !status.isDirectory())) return undefined;
    const name = nameOfWikiPath(entryPath);
    return toEntry({
      path: entryPath,
      parentPath: parentOfWikiPath(entryPath),
      name,
      kind: entryKind(name, status),
      size: status.size,
      modifiedAt: status.mtime.toISOString(),
    });
  } catch {
    return undefined;
  }
}

/**
 * The backlink count comes from the index even if the entry is gone from disk. A note that links
 * here three times counts once, and links to itself don't count.
 */
function lookUp(index: PersonalWikiIndex, entryPath: string): Answer {
  const entry = readEntry(index, entryPath);
  const links = index.get(
    "SELECT count(DISTINCT source) AS count FROM links WHERE target = ?1 AND source <> ?1",
    entryPath,
  );
  return { entries: entry ? [entry] : [], total: entry ? 1 : 0, backlinkCount: links?.["count"] as number };
}

/**
 * A target that resolves to a path without a row in `entries` gives an empty result, not an error.
 */
function resolveTarget(index: PersonalWikiIndex, { path: source = "", target = "" }: PersonalWikiIndexQuery) {
  const found = index.resolveLink(target, source);
  const rows = found === undefined ? [] : index.all(`SELECT ${COLUMNS} FROM entries WHERE path = ?`, found);
  return { entries: rows.map(toEntry), total: rows.length };
}

function graph(index: PersonalWikiIndex, focus: string): Answer {
  const files = "kind <> 'DIRECTORY'";
  const directories = index.get("SELECT count(*) AS count FROM entries WHERE kind = 'DIRECTORY'")?.["count"];
  const all = index.get("SELECT count(*) AS count FROM entries")?.["count"];
  const total = (all as number) - (directories as number);
  // The focus matters only above 1000 files: then just that note and its direct neighbours, in
  // both directions, are taken. Sorting by `path <> ?1` puts the focus first, so the limit can't
  // cut it off.
  const rows =
    total > MAX_GRAPH_NODES && focus !== ""
      ? index.all(
          `SELECT ${COLUMNS} FROM entries WHERE ${files} AND path IN (
            SELECT ?1 UNION SELECT source FROM links WHERE target = ?1
            UNION SELECT target FROM links WHERE source = ?1 AND target IS NOT NULL)
            ORDER BY path <> ?1, path LIMIT ?2`,
          focus,
          MAX_GRAPH_NODES,
        )
      : index.all(`SELECT ${COLUMNS} FROM entries WHERE ${files} ORDER BY path LIMIT ?`, MAX_GRAPH_NODES);
  const entries = rows.map(toEntry);
  // The paths travel as one JSON parameter instead of up to 1000 separate ones. Both ends must be
  // among the chosen nodes, which also drops links without a target.
  const edges = index.all(
    `WITH nodes (path) AS MATERIALIZED (SELECT value FROM json_each(?1))
      SELECT DISTINCT source, target FROM nodes JOIN links ON source = nodes.path
      WHERE target IN (SELECT path FROM nodes) AND source <> target ORDER BY source, target LIMIT ?2`,
    JSON.stringify(entries.map((entry) => entry.path)),
    MAX_GRAPH_EDGES,
  );
  // Counts links in the whole index, so a node may show more than the edges drawn. A link to
  // itself is counted once, on the source side.
  const linkCount = (entryPath: string) =>
    index.get(
      `SELECT (SELECT count(*) FROM links WHERE source = ?1)
        + (SELECT count(*) FROM links WHERE target = ?1 AND source <> ?1) AS count`,
      entryPath,
    )?.["count"] as number;
  // Exactly 5000 edges already count as truncated, because the limit hides whether there were
  // more. The NUL in an edge's id can't occur in a path, so two pairs never share an id.
  return {
    entries,
    total,
    graphNodes: entries.map(({ path: id, kind, name }) => ({
      id,
      kind,
      label: stemOfWikiName(name),
      linkCount: linkCount(id),
      path: id,
    })),
    graphEdges: edges.map(({ source, target }) => ({
      id: `${source as string}\0${target as string}`,
      sourceNodeId: source as string,
      targetNodeId: target as string,
    })),
    graphTruncated: total > entries.length || edges.length >= MAX_GRAPH_EDGES,
  };
}

/**
 * Pausing, resuming and refreshing act on the index and then fall through to an empty answer, as
 * "status" does; the caller gets the defaults and the status.
 */
function answer(index: PersonalWikiIndex, query: PersonalWikiIndexQuery): Answer {
  const { kind, path: entryPath = "" } = query;
  if (kind === "pause" || kind === "resume") index.setPaused(kind === "pause");
  // The second argument tells a missing path from an empty one, which `entryPath` alone no longer
  // can.
  if (kind === "refresh") index.refresh(entryPath, query.path === undefined);
  if (kind === "entries") return list(index, query);
  if (kind === "entry") return lookUp(index, entryPath);
  if (kind === "resolve") return resolveTarget(index, query);
  return kind === "graph" ? graph(index, entryPath) : {};
}

export async function queryIndex(
  index: PersonalWikiIndex,
  query: PersonalWikiIndexQuery,
  signal: AbortSignal,
): Promise<PersonalWikiIndexResult> {
  checkQuery(index, query);
  const { path: folder = "", scopedToDirectory, waitForReady, page = 1, pageSize = 10 } = query;
  if (scopedToDirectory) checkDirectory(index, folder);
  // An abort makes the sleep reject, which ends the wait at once.
  while (waitForReady && index.isScanning) await sleep(POLL_INTERVAL_MS, undefined, { signal });
  signal.throwIfAborted();
  // Checked again because the index may have been closed during the wait.
  if (index.closed) throw new Error("DESKTOP_PERSONAL_WIKI_INDEX_CLOSED");
  const found = answer(index, query);
  // Read after the answer, so that a pause, resume or refresh made by this query can show in its
  // own reply.
  const status = index.status();
  // `found` comes after the defaults and replaces them, such as the requested page by the clamped
  // one. Without `scopedToDirectory`, the last spread adds nothing.
  return {
    entries: [],
    page,
    pageSize,
    total: 0,
    complete: status.state === "READY",
    index: status,
    graphNodes: [],
    graphEdges: [],
    graphTruncated: false,
    backlinkCount: 0,
    ...found,
    ...(scopedToDirectory && { listingSkipped: skippedIn(index, folder) }),
  };
}
