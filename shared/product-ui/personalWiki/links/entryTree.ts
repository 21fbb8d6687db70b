/*
 * Builds a folder tree from a flat list of entries in any order. A map from path to node lets each
 * entry find its parent directly, and children are sorted once all nodes are in place.
 */
import type { Locale } from "@corvane/localization";
import type { PersonalWikiEntry } from "../types.ts";

export interface WikiEntryTreeNode {
  readonly name: string;
  readonly path: string;
  readonly entry?: PersonalWikiEntry;
  readonly children: readonly WikiEntryTreeNode[];
}

interface GrowingNode extends WikiEntryTreeNode {
  name: string;
  entry?: PersonalWikiEntry;
  readonly children: GrowingNode[];
}

const depthOf = (path: string) => path.split("/").length;

/** Folders come before files. What has lost its folder stands at the top. */
export function buildWikiEntryTree(entries: readonly PersonalWikiEntry[], locale: Locale): WikiEntryTreeNode {
  const { compare } = new Intl.Collator(locale, { numeric: true });
  const root: GrowingNode = { name: "", path: "", children: [] };
  const nodes = new Map([["", root]]);
  // Shallow paths first, so that a folder's node exists before its contents look for it; otherwise
  // they would land at the top.
  const ordered = entries.toSorted(
    (one, other) => depthOf(one.path) - depthOf(other.path) || compare(one.path, other.path),
  );
  for (const entry of ordered) {
    // A path that comes twice updates its node and isn't attached again.
    const known = nodes.get(entry.path);
    const node = known ?? { name: entry.name, path: entry.path, children: [] };
    Object.assign(node, { name: entry.name, entry });
    nodes.set(entry.path, node);
    if (!known) (nodes.get(entry.parentPath) ?? root).children.push(node);
  }
  // Folders give 0 and files 1, so the difference puts folders first; names decide only between
  // equals, with 2 before 10.
  const isFile = ({ entry }: GrowingNode) => Number(entry?.kind !== "DIRECTORY");
  for (const { children } of nodes.values())
    children.sort((one, other) => isFile(one) - isFile(other) || compare(one.name, other.name));
  return root;
}
