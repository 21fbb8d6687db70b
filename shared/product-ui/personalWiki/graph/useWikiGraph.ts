/*
 * Loads a wiki's link graph and holds on to the object it last handed out for as long as a newer
 * answer draws the same picture. Callers key their memos and layouts on that object, so a new
 * revision without changed links costs them nothing.
 */
import { useState } from "react";
import { useQuery } from "../../data/useQuery.ts";
import type { OpenWiki } from "../context.ts";
import type { PersonalWikiGraphEdge, PersonalWikiGraphNode, PersonalWikiIndexResult } from "../types.ts";

export type WikiLinkGraph = Pick<PersonalWikiIndexResult, "graphNodes" | "graphEdges" | "graphTruncated">;

/**
 * Compares by id, so the order of the items doesn't matter. Equal lengths rule out an item that
 * has vanished; the lookup finds those that are new or changed in one of the given fields.
 */
function hasSame<Item extends { readonly id: string }>(
  shown: readonly Item[],
  next: readonly Item[],
  ...fields: readonly (keyof Item)[]
): boolean {
  const known = new Map(shown.map((item) => [item.id, item]));
  return (
    shown.length === next.length &&
    next.every((item) => {
      const other = known.get(item.id);
      return other !== undefined && fields.every((field) => other[field] === item[field]);
    })
  );
}

/** Whether nothing that is drawn has changed, so that the picture may stay. */
export const sameWikiGraph = (shown: WikiLinkGraph, next: WikiLinkGraph): boolean =>
  shown.graphTruncated === next.graphTruncated &&
  hasSame<PersonalWikiGraphNode>(shown.graphNodes, next.graphNodes, "kind", "label", "linkCount") &&
  hasSame<PersonalWikiGraphEdge>(shown.graphEdges, next.graphEdges, "sourceNodeId", "targetNodeId");

/** The links around a note; in a small wiki all of them. Keeps its identity until something changes. */
export function useWikiGraph(
  { repositoryId, revision, query }: OpenWiki,
  path: string | undefined,
  enabled: boolean,
) {
  const loaded = useQuery({
    key: ["personalWiki", repositoryId, "graph", path, revision],
    enabled,
    keepPrevious: true,
    load: () => query({ kind: "graph", ...(path !== undefined && { path }) }),
  });
  const [shown, setShown] = useState<WikiLinkGraph>();
  const next = loaded.data;
  // Setting state while rendering makes React render again at once, before children see the old
  // graph. It ends because the next pass finds both objects identical.
  if (next && next !== shown && !(shown && sameWikiGraph(shown, next))) setShown(next);
  // Loading and error details come from the latest query, while the data is the held graph, which
  // may be older.
  return { ...loaded, data: shown };
}
