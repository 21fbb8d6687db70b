/*
 * Answers wiki queries in memory from a complete snapshot, in the shape of an index result. The
 * kind of query selects how entries are found; paging and the remaining fields are then the same
 * for each kind. The graph is passed on whole, and the index counts as ready with every entry
 * processed.
 */
import type { Locale } from "@corvane/localization";
import { nameMatchesQuery } from "@corvane/localization/nameSearch.ts";
import { wikiEntryTitle } from "../entries.ts";
import type { PersonalWikiIndexResult, PersonalWikiLocalSnapshot, PersonalWikiQuery } from "../types.ts";
import { findEmbeddedFileTarget, findMarkdownLinkTarget, resolveRelativeEntryLink } from "./entryLinks.ts";
import { buildWikiEntryTree, type WikiEntryTreeNode } from "./entryTree.ts";

/**
 * Follows the one child whose path leads to the wanted one. The slash in the prefix keeps `ab/x`
 * from descending into `a`.
 */
function findNode(node: WikiEntryTreeNode, path: string): WikiEntryTreeNode | undefined {
  if (node.path === path) return node;
  const next = node.children.find((child) => path === child.path || path.startsWith(`${child.path}/`));
  return next && findNode(next, path);
}

/** Answers what an index would from a repository that came whole. */
export function querySnapshot(
  { entries, graphNodes, graphEdges }: PersonalWikiLocalSnapshot,
  {
    kind,
    path = "",
    target,
    search = "",
    directoriesOnly = false,
    page = 1,
    pageSize = 10,
  }: PersonalWikiQuery,
  locale: Locale,
): PersonalWikiIndexResult {
  function find() {
    if (kind === "entry") return entries.filter((entry) => entry.path === path);
    // The strict relative reading goes first, so an exact path wins over a note or file that
    // merely shares the name.
    const resolve = (link: string) =>
      resolveRelativeEntryLink(entries, link, path) ??
      findMarkdownLinkTarget(entries, link, path) ??
      findEmbeddedFileTarget(entries, link, path);
    // Gives a list of one entry, or an empty one when nothing is found.
    if (kind === "resolve") return [resolve(target ?? "") ?? []].flat();
    if (kind !== "entries") return [];
    if (target !== undefined)
      return entries
        .filter(
          (entry) =>
            entry.kind !== "DIRECTORY" && nameMatchesQuery(entry.path.toLowerCase(), target.toLowerCase()),
        )
        .map((entry) => {
          // Offers the shortest text that leads back to this very entry. With `a/Plan.md` listed
          // before `b/Plan.md` and a source at the root, `Plan` finds the first, so the second
          // gets its full path as link. If neither text leads back, the entry goes without a link.
          const link = [wikiEntryTitle(entry), entry.path].find((text) => resolve(text) === entry);
          return link === undefined ? entry : { ...entry, link };
        });
    const query = search.trim().toLowerCase();
    // Plain browsing lists only the direct children of the folder, in tree order; an unknown
    // folder gives an empty list. A search, or a request for folders only, covers the whole
    // repository instead and ignores the path.
    if (query === "" && !directoriesOnly)
      return (findNode(buildWikiEntryTree(entries, locale), path)?.children ?? []).flatMap(
        ({ entry }) => entry ?? [],
      );
    return entries.filter(
      (entry) =>
        (!directoriesOnly || entry.kind === "DIRECTORY") && nameMatchesQuery(entry.path.toLowerCase(), query),
    );
  }
  // Pages count from 1: page 2 with a size of 10 takes the entries at indexes 10 to 19. The total
  // is taken before the cut, and a page past the end is empty.
  const found = find();
  return {
    entries: found.slice((page - 1) * pageSize, page * pageSize),
    page,
    pageSize,
    total: found.length,
    complete: true,
    index: { state: "READY", discovered: entries.length, processed: entries.length, skipped: 0, revision: 0 },
    graphNodes,
    graphEdges,
    graphTruncated: false,
    backlinkCount: graphEdges.filter(({ targetNodeId }) => targetNodeId === path).length,
  };
}
