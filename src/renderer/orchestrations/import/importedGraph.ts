/*
 * Turns a chosen file into one command that replaces the whole graph, together with the variables
 * it brings. A file with `nodes` and `edges` arrays at its top level is passed on nearly as it is;
 * every other record goes through the flow reader and is rebuilt node by node. On that second
 * path, ids are settled first in one map, which nodes, groups and edges then share.
 */
import type { OrchestrationEdge, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import {
  isFilledText,
  isRecord,
  isString,
  isUuid,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";
import {
  componentKeyOfClass,
  importFlowJson,
  type FlowEdge,
  type FlowNode,
  type FlowVariable,
} from "./flowFile.ts";

/**
 * Inclusive: a file of exactly 2,000,000 bytes is still read.
 */
const MAX_FILE_BYTES = 2_000_000;

type ReplaceGraph = Extract<OrchestrationGraphCommand, { readonly type: "REPLACE_GRAPH" }>;

export interface ImportedGraph {
  readonly command: ReplaceGraph;
  readonly variables: readonly FlowVariable[];
}

/**
 * Gives a new id at each call for anything but a UUID, so a node's result must be stored and
 * looked up, not computed again.
 */
const finalId = (id: string) => (isUuid(id) ? id : crypto.randomUUID());

/** These belong to the node itself, not to its settings. */
const NODE_MEMBERS = new Set(["component_key", "group_id", "fields", "frozen", "minimized"]);

function importedNode({ id, position, data }: FlowNode, ids: ReadonlyMap<string, string>): OrchestrationNode {
  const { config, nodeType } = data;
  const { component_key: key, group_id: group, fields } = config;
  // A group that isn't among the imported nodes is dropped, so the node ends up outside any group.
  const groupId = isString(group) ? ids.get(group) : undefined;
  const className = valueAt(config, "component", "class_name");
  // Spread after `fields` below, so a setting replaces a field of the same name.
  const settings = Object.entries(config).filter(([name]) => !NODE_MEMBERS.has(name));
  return {
    id: ids.get(id) ?? id,
    componentKey: isFilledText(key)
      ? key
      : (componentKeyOfClass(className) ?? (nodeType === "note" ? "native.note" : "")),
    position,
    config: Object.fromEntries([...(isRecord(fields) ? Object.entries(fields) : []), ...settings]),
    ...(groupId !== undefined && { groupId }),
    frozen: config["frozen"] === true,
    minimized: config["minimized"] === true,
  };
}

function importedEdge(edge: FlowEdge, ids: ReadonlyMap<string, string>): OrchestrationEdge[] {
  const { id, source, target, sourceHandle = "out", targetHandle = "in" } = edge;
  const [sourceNodeId, targetNodeId] = [ids.get(source), ids.get(target)];
  // An edge is left out if either end wasn't imported, for instance because that node had no id.
  if (sourceNodeId === undefined || targetNodeId === undefined) return [];
  // Only a leading prefix goes: "output:result" becomes "result", and on the target side
  // "loop:item" becomes "item". Names without one stay as they are.
  const sourcePort = sourceHandle.replace(/^output:/, "");
  const targetPort = targetHandle.replace(/^(?:input|loop):/, "");
  return [{ id: finalId(id), sourceNodeId, sourcePort, targetNodeId, targetPort }];
}

function flowGraph(value: ValueRecord, t: Translate): ImportedGraph {
  const { nodes, edges, unsupported, variables } = importFlowJson(value);
  if (nodes.length === 0) throw new Error(t("orchestration.server.noImportableNodes"));
  // One unsupported node stops the whole import, so the present graph is never replaced by a
  // partial one.
  if (unsupported.length > 0)
    throw new Error(
      t("orchestration.server.unsupportedImportNodes", {
        nodes: unsupported.join(t("orchestration.server.listSeparator")),
      }),
    );
  // Built before any node is converted, since a node may name a group that comes later in the
  // file.
  const ids = new Map(nodes.map(({ id }) => [id, finalId(id)]));
  const viewport = isRecord(value["viewport"]) ? value["viewport"] : {};
  // Each number falls back by itself: a viewport with only `x: 40` gives x 40, y 0 and zoom 1.
  const numberAt = (key: string, fallback: number) =>
    typeof viewport[key] === "number" ? viewport[key] : fallback;
  return {
    command: {
      type: "REPLACE_GRAPH",
      nodes: nodes.map((node) => importedNode(node, ids)),
      edges: edges.flatMap((edge) => importedEdge(edge, ids)),
      viewport: { x: numberAt("x", 0), y: numberAt("y", 0), zoom: numberAt("zoom", 1) },
    },
    variables,
  };
}

/** What a graph file puts in the place of the present graph. Fails with the sentence to show. */
export async function importedGraph(file: unknown, t: Translate): Promise<ImportedGraph> {
  // Checked before the text is read, so that an oversized file is never loaded and parsed.
  if (!(file instanceof Blob) || file.size < 1 || file.size > MAX_FILE_BYTES)
    throw new Error(t("orchestration.server.importFileInvalid"));
  const value: unknown = JSON.parse(await file.text());
  if (!isRecord(value)) throw new Error(t("orchestration.server.invalidImportJson"));
  const { nodes, edges, viewport } = value;
  // Both arrays must be at the top level; with `nodes` alone, the file is still read as a flow.
  if (!Array.isArray(nodes) || !Array.isArray(edges)) return flowGraph(value, t);
  // The host checks each of them.
  const graph = { nodes, edges, viewport: isRecord(viewport) ? viewport : { x: 0, y: 0, zoom: 1 } };
  return { command: { type: "REPLACE_GRAPH", ...graph } as unknown as ReplaceGraph, variables: [] };
}
