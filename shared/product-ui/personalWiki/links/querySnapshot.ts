import type { Locale } from "@corvane/localization";
import { nameMatchesQuery } from "@corvane/localization/nameSearch.ts";
import type { PersonalWikiIndexResult, PersonalWikiLocalSnapshot, PersonalWikiQuery } from "../types.ts";
import { findEmbeddedFileTarget, findMarkdownLinkTarget, resolveRelativeEntryLink } from "./entryLinks.ts";
import { buildWikiEntryTree, type WikiEntryTreeNode } from "./entryTree.ts";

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
    target = "",
    search = "",
    directoriesOnly = false,
    page = 1,
    pageSize = 10,
  }: PersonalWikiQuery,
  locale: Locale,
): PersonalWikiIndexResult {
  function find() {
    if (kind === "entry") return entries.filter((entry) => entry.path === path);
    if (kind === "resolve") {
      const found =
        resolveRelativeEntryLink(entries, target, path) ??
        findMarkdownLinkTarget(entries, target, path) ??
        findEmbeddedFileTarget(entries, target, path);
      return found ? [found] : [];
    }
    if (kind !== "entries") return [];
    const query = search.trim().toLowerCase();
    if (query === "" && !directoriesOnly)
      return (findNode(buildWikiEntryTree(entries, locale), path)?.children ?? []).flatMap(
        ({ entry }) => entry ?? [],
      );
    return entries.filter(
      (entry) =>
        (!directoriesOnly || entry.kind === "DIRECTORY") && nameMatchesQuery(entry.path.toLowerCase(), query),
    );
  }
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
