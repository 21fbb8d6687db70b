import type { EditableGraph } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import type { ActivePublishedVersion } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { recordTable, type StoredRecord, type WorkspaceScope } from "../storage/records.ts";
import { openSecret, sealSecret } from "../storage/sealedSecrets.ts";

/**
 * The records hold what lists show. Graphs lie beside them, so that no list reads one, and sealed: their
 * configurations hold passwords.
 */

const MAX_GRAPH_LENGTH = 8_000_000;

export interface OrchestrationFields {
  readonly name: string;
  readonly description: string;
  /** Name and description, folded. */
  readonly searchText: string;
  readonly nodeCount: number;
  readonly entryComponentKeys: readonly string[];
  /** As the graph names them. */
  readonly models?: readonly string[];
  /** The record's version that last changed the graph. */
  readonly graphVersion: number;
  readonly publishedGraphVersion: number | null;
  readonly publications: number;
  readonly activeVersion: ActivePublishedVersion | null;
  readonly enabled: boolean;
  readonly deletedAt: string | null;
  readonly createdBy: string;
  readonly updatedBy: string;
  /** The system template that this is the workspace's own form of. */
  readonly systemTemplateId: string | null;
}

export type StoredOrchestration = StoredRecord<OrchestrationFields>;

export const DEFINITION_NOT_FOUND = "ORCHESTRATION_DEFINITION_NOT_FOUND";
export const VERSION_CONFLICT = "ORCHESTRATION_VERSION_CONFLICT";

export const orchestrationTable = recordTable<OrchestrationFields>({
  name: "orchestrations",
  aggregateType: "orchestration_definition",
  notFoundCode: DEFINITION_NOT_FOUND,
  conflictCode: VERSION_CONFLICT,
  event: ({ id, updatedBy }) => ({ payload: { orchestrationId: id, updatedBy } }),
});

/** A version's graph has the version's own id. */
export const versionTable = recordTable<{
  readonly orchestrationId: string;
  readonly number: number;
  readonly definitionVersion: number;
  readonly graphVersion: number;
  readonly name: string;
  readonly searchText: string;
  readonly nodeCount: number;
  readonly publishedBy: string;
  /** As the graph names them. */
  readonly models?: readonly string[];
}>({
  name: "orchestration_versions",
  aggregateType: "orchestration_version",
  notFoundCode: "ORCHESTRATION_VERSION_NOT_FOUND",
  event: ({ orchestrationId }) => ({ payload: { orchestrationId } }),
});

export interface TemplateFields {
  readonly name: string;
  readonly description: string;
  readonly category: string;
  readonly searchText: string;
  readonly visibleToWorkspace: boolean;
  /** Names the template's graph; changes with it. */
  readonly templateVersionId: string;
  readonly nodeCount: number;
  readonly definitionId: string;
  readonly definitionVersion: number;
  readonly createdBy: string;
  readonly publishedBy: string;
  /** Stands in the place of this system template. */
  readonly systemTemplateId: string | null;
}

export const templateTable = recordTable<TemplateFields>({
  name: "orchestration_templates",
  aggregateType: "orchestration_template",
  notFoundCode: "ORCHESTRATION_TEMPLATE_NOT_FOUND",
  conflictCode: "ORCHESTRATION_TEMPLATE_VERSION_CONFLICT",
});

export const componentPolicyTable = recordTable<{
  readonly availability: "AVAILABLE" | "DISABLED" | "HIDDEN";
  readonly reason: string;
  readonly updatedBy: string;
}>({
  name: "orchestration_component_policies",
  aggregateType: "orchestration_component_policy",
  notFoundCode: "ORCHESTRATION_COMPONENT_POLICY_NOT_FOUND",
});

export const orchestrationMigrations = {
  "create-orchestrations": orchestrationTable.createTable(),
  "create-orchestration-versions": versionTable.createTable(),
  "index-orchestration-versions": versionTable.createIndex("orchestrationId"),
  "create-orchestration-templates": templateTable.createTable(),
  "create-orchestration-component-policies": componentPolicyTable.createTable(),
  "create-orchestration-graphs": `
    CREATE TABLE orchestration_graphs (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
      content TEXT NOT NULL
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX orchestration_graphs_of_workspace ON orchestration_graphs (workspace_id)`,
  // In the order of the lists.
  "index-orchestrations-by-change": `
    CREATE INDEX orchestrations_by_change ON orchestrations (workspace_id, ifnull(data ->> '$.updatedAt', ''))`,
  "create-orchestration-history": `
    CREATE TABLE orchestration_history (
      orchestration_id TEXT NOT NULL,
      position INTEGER NOT NULL,
      workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
      content TEXT NOT NULL,
      PRIMARY KEY (orchestration_id, position)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX orchestration_history_of_workspace ON orchestration_history (workspace_id)`,
  // Nobody's where it is unknown.
  "add-actors-to-orchestration-history": `
    ALTER TABLE orchestration_history ADD actor_id TEXT;
    CREATE INDEX orchestration_history_actors ON orchestration_history (orchestration_id, position, actor_id)`,
  /** Who is alone in a workspace has done all of it. */
  "fill-actors-of-orchestration-history"({ sql }: ControlPlane) {
    // A new database has no memberships yet.
    if (!sql.get`SELECT 1 FROM orchestration_history LIMIT 1`) return;
    sql.run`UPDATE orchestration_history SET actor_id = member.actor_id
      FROM (SELECT workspace_id, min(actor_id) AS actor_id FROM memberships
        GROUP BY workspace_id HAVING count(*) = 1) AS member
      WHERE orchestration_history.actor_id IS NULL AND member.workspace_id = orchestration_history.workspace_id`;
  },
  "add-undone-to-orchestration-history": `
    ALTER TABLE orchestration_history ADD undone INTEGER NOT NULL DEFAULT 0;
    UPDATE orchestration_history SET undone = 1 WHERE position > (
      SELECT data ->> '$.historyPosition' FROM orchestrations WHERE id = orchestration_id);
    DROP INDEX orchestration_history_actors;
    CREATE INDEX orchestration_history_steps
      ON orchestration_history (orchestration_id, actor_id, undone, position)`,
};

const EMPTY_GRAPH: EditableGraph = {
  nodes: [],
  edges: [],
  selectedNodeIds: [],
  viewport: { x: 0, y: 0, zoom: 1 },
};

interface OpenGraph {
  readonly content: string;
  readonly graph: EditableGraph;
}

const MAX_OPEN_GRAPHS = 4;
/** The graphs that are being edited, each with the stored text that it was read from or written as. */
const openGraphs = new WeakMap<ControlPlane, Map<string, OpenGraph>>();

function keepOpen(plane: ControlPlane, id: string, open: OpenGraph): void {
  const graphs = openGraphs.get(plane) ?? new Map<string, OpenGraph>();
  openGraphs.set(plane, graphs);
  graphs.delete(id);
  graphs.set(id, open);
  for (const [oldest] of graphs) if (graphs.size > MAX_OPEN_GRAPHS) graphs.delete(oldest);
}

/** `id` is that of an orchestration, a published version, a template's version or a copy buffer. */
export function loadGraph(plane: ControlPlane, id: string): EditableGraph {
  const row = plane.sql.get`SELECT content FROM orchestration_graphs WHERE id = ${id}`;
  if (!row) return EMPTY_GRAPH;
  const content = String(row["content"]);
  const known = openGraphs.get(plane)?.get(id);
  // A transaction that was undone has left another text behind.
  if (known?.content === content) return known.graph;
  const graph = JSON.parse(openSecret(plane, id, content)) as EditableGraph;
  keepOpen(plane, id, { content, graph });
  return graph;
}

/** An edit leaves most of a graph as it is. */
const texts = new WeakMap<object, string>();

function textOf(item: object): string {
  const known = texts.get(item);
  if (known !== undefined) return known;
  const text = JSON.stringify(item);
  texts.set(item, text);
  return text;
}

const listText = (items: readonly object[]) => `[${items.map(textOf).join(",")}]`;

export function saveGraph(
  plane: ControlPlane,
  { workspaceId }: WorkspaceScope,
  id: string,
  graph: EditableGraph,
): void {
  const { nodes, edges, selectedNodeIds, viewport } = graph;
  const rest = JSON.stringify({ selectedNodeIds, viewport });
  const text = `{"nodes":${listText(nodes)},"edges":${listText(edges)},${rest.slice(1)}`;
  if (text.length > MAX_GRAPH_LENGTH) throw new ApiError(413, "ORCHESTRATION_GRAPH_TOO_LARGE");
  const content = sealSecret(plane, id, text);
  plane.sql.run`INSERT INTO orchestration_graphs VALUES (${id}, ${workspaceId}, ${content})
    ON CONFLICT (id) DO UPDATE SET content = excluded.content`;
  keepOpen(plane, id, { content, graph: { nodes, edges, selectedNodeIds, viewport } });
}

export function deleteGraph({ sql }: ControlPlane, id: string): void {
  sql.run`DELETE FROM orchestration_graphs WHERE id = ${id}`;
}
