/*
 * Turns the chunks of a knowledge source into a graph and reads it back. The document is the root,
 * headings hang below it as sections, and emphasised terms hang from the section they occur in.
 * One build shares a map of nodes and a set of edges, which prevent duplicates and hold the size
 * within the limits.
 */
import type {
  KnowledgeGraph,
  KnowledgeGraphEdge,
  KnowledgeGraphNode,
  KnowledgePassage,
} from "@corvane/client-sdk/agents/knowledge.ts";
import { newId } from "../../ids.ts";
import type { ControlPlane } from "../../module.ts";
import type { Source } from "./store.ts";

/**
 * Counts sections and terms; the document node is inserted outside the map and comes on top.
 */
const MAX_NODES = 300;
const MAX_EDGES = 1000;

/** Bold text, titles in book brackets and terms in corner brackets. */
const TERM = /\*\*([^*\n]{2,60})\*\*|《([^》\n]{2,60})》|「([^」\n]{2,60})」/g;

/** Stores the source's outline, and the terms that its sections emphasise as candidates for review. */
export function buildGraph({ sql }: ControlPlane, source: Source, chunks: readonly KnowledgePassage[]): void {
  const nodes = new Map<string, string>();
  const edges = new Set<string>();

  function insert(kind: "node" | "edge", data: object, isCandidate: boolean): string {
    const id = newId();
    // The statement names no columns, so the values must follow the table's column order.
    sql.run`INSERT INTO knowledge_graph VALUES (${id}, ${kind}, ${JSON.stringify(data)},
      ${isCandidate ? "CANDIDATE" : "ACTIVE"}, 1, ${source.workspaceId}, ${source.id})`;
    return id;
  }

  function link(sourceNodeId: string, key: string, label: string, type: "SECTION" | "TERM"): string {
    const isTerm = type === "TERM";
    // A new node also needs room for an edge, or it would be stored with nothing leading to it.
    if (!nodes.has(key) && nodes.size < MAX_NODES && edges.size < MAX_EDGES) {
      nodes.set(key, insert("node", { label, type }, isTerm));
    }
    const targetNodeId = nodes.get(key);
    // Once the limit is reached, the parent stands in, so that deeper headings and terms attach to
    // the nearest stored section.
    if (targetNodeId === undefined) return sourceNodeId;
    if (!edges.has(sourceNodeId + targetNodeId) && edges.size < MAX_EDGES) {
      edges.add(sourceNodeId + targetNodeId);
      insert("edge", { sourceNodeId, targetNodeId, predicate: isTerm ? "mentions" : "contains" }, isTerm);
    }
    return targetNodeId;
  }

  const document = insert("node", { label: source.displayName, type: "DOCUMENT" }, false);
  for (const { headingPath, content } of chunks) {
    // The parent's id is part of the key, so "Setup" under two chapters makes two sections. Terms
    // are keyed by their lower-case text alone and shared by the whole document, with the first
    // spelling as label.
    const section = headingPath.reduce(
      (parent, title) => link(parent, parent + title, title, "SECTION"),
      document,
    );
    for (const [, bold, title, quoted] of content.matchAll(TERM)) {
      const term = (bold ?? title ?? quoted ?? "").trim();
      if (term !== "") link(section, term.toLowerCase(), term, "TERM");
    }
  }
}

/**
 * Row order is the order of insertion, so the document comes first. The columns are spread last
 * and win over equal names in the data.
 */
export function graphOf({ sql }: ControlPlane, source: Source): KnowledgeGraph {
  const elements = (kind: string): unknown[] =>
    sql.all`SELECT id, data, status, version FROM knowledge_graph
      WHERE source_id = ${source.id} AND kind = ${kind} ORDER BY rowid`.map(({ data, ...columns }) => ({
      ...(JSON.parse(data as string) as object),
      ...columns,
    }));
  return { nodes: elements("node") as KnowledgeGraphNode[], edges: elements("edge") as KnowledgeGraphEdge[] };
}
