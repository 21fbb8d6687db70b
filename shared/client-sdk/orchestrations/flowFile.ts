/*
 * Turns the loosely typed JSON of a flow file into the nodes, edges, viewport and variables of a
 * graph. `importFlowJson` first brings three shapes of node and two namings of edge ends into one
 * intermediate form. `graphOfFlow` then settles the final ids and rewrites nodes, groups and edges
 * through one map from old ids to new ones. That map has to be complete before anything is
 * rewritten, since an edge or a group may name a node anywhere in the list. Ids, positions and
 * handles of the wrong type fall back to empty text, 0 or a default instead of raising an error.
 */
import { findComponent, orchestrationComponents } from "./components/registry.ts";
import { readFlowTemplateField } from "./flowTemplateField.ts";
import type {
  OrchestrationEdge,
  OrchestrationNode,
  OrchestrationPoint,
  OrchestrationViewport,
} from "./graph.ts";
import {
  isFilledText,
  isRecord,
  isString,
  isUuid,
  recordsIn,
  valueAt,
  type ValueRecord,
} from "../validation/values.ts";

interface FlowNode {
  readonly id: string;
  readonly position: OrchestrationPoint;
  readonly data: { readonly config: ValueRecord; readonly nodeType: string };
}

interface FlowEdge {
  readonly id: string;
  readonly source: string;
  readonly target: string;
  readonly sourceHandle?: string;
  readonly targetHandle?: string;
}

export interface FlowVariable {
  readonly name: string;
  readonly value: string;
  readonly description: string;
  readonly is_secret: boolean;
}

export interface ImportedFlow {
  readonly nodes: readonly FlowNode[];
  readonly edges: readonly FlowEdge[];
  /** The names of nodes that no component here can stand for. */
  readonly unsupported: readonly string[];
  readonly variables: readonly FlowVariable[];
}

/**
 * A missing value, or one that isn't a record, becomes an empty record, so callers can destructure
 * the result without a check of their own.
 */
const recordAt = (value: unknown, ...path: readonly string[]): ValueRecord => {
  const found = valueAt(value, ...path);
  return isRecord(found) ? found : {};
};
const recordsAt = (value: unknown, key: string): ValueRecord[] => {
  const found = valueAt(value, key);
  return recordsIn(found);
};
/**
 * The order of the arguments is the order of preference, and empty text stands for "none of them".
 */
const textOf = (...values: readonly unknown[]): string => values.find(isFilledText) ?? "";
const numberOf = (value: unknown) => (typeof value === "number" ? value : 0);

/** The component that a class name of a flow file stands for. */
const componentKeyOfClass = (className: unknown): string | undefined =>
  orchestrationComponents.find(({ name }) => name === className)?.key;

/** A field of a form holds its value beside how it is shown. */
const templateValues = (template: ValueRecord): ValueRecord =>
  Object.fromEntries(
    Object.entries(template).flatMap(([name, field]) => {
      // An entry without a `value` is dropped, while one whose value is null is kept: `{ a: {
      // value: null }, b: {} }` gives `{ a: null }`.
      const input = isRecord(field) ? readFlowTemplateField(name, field) : undefined;
      return input && "value" in input ? [[name, input.value]] : [];
    }),
  );

/** The settings as the canvas keeps them, or as an older file or a form has them. */
function configurationOf(node: ValueRecord): ValueRecord {
  const data = recordAt(node, "data");
  // The shapes are tried in turn and the first match wins, so a node with both `data.config` and
  // `componentKey` keeps just `data.config`.
  if (isRecord(data["config"])) return data["config"];
  if (isString(node["componentKey"])) {
    const { componentKey, groupId, frozen, minimized } = node;
    // The node's own members come last and so replace entries of the same names in `config`, even
    // where they are undefined.
    return { ...recordAt(node, "config"), component_key: componentKey, group_id: groupId, frozen, minimized };
  }
  const className = textOf(data["type"], valueAt(data, "node", "class_name"));
  return { component: { class_name: className }, fields: templateValues(recordAt(data, "node", "template")) };
}

const isSupported = ({ config, nodeType }: FlowNode["data"]) => {
  const key = config["component_key"];
  // A filled key decides alone: if it's unknown, a known class name doesn't make the node
  // supported.
  if (isFilledText(key)) return findComponent(key) !== undefined;
  return componentKeyOfClass(valueAt(config, "component", "class_name")) !== undefined || nodeType === "note";
};

const nameOf = (node: ValueRecord, { config }: FlowNode["data"]) =>
  textOf(
    config["label"],
    valueAt(node, "data", "node", "display_name"),
    valueAt(config, "component", "display_name"),
    valueAt(config, "component", "class_name"),
    config["component_key"],
    node["id"],
  );

/** Reads the graph of a flow file, whose nodes and edges stand in it or in its `data`. */
export function importFlowJson(value: ValueRecord): ImportedFlow {
  // `flow` is `value` itself unless `data.nodes` is an array; the variables below depend on this
  // identity.
  const flow = Array.isArray(valueAt(value, "data", "nodes")) ? recordAt(value, "data") : value;
  const unsupported: string[] = [];
  const nodes = recordsAt(flow, "nodes").flatMap((node): FlowNode[] => {
    const data = {
      config: configurationOf(node),
      nodeType: textOf(valueAt(node, "data", "nodeType"), node["type"]),
    };
    // An unsupported node is listed by name and still imported. This happens before the id is
    // looked at, so a node without an id can be listed here and yet be missing from `nodes`.
    if (!isSupported(data)) unsupported.push(nameOf(node, data));
    const id = textOf(node["id"]);
    const { x, y } = recordAt(node, "position");
    return id === "" ? [] : [{ id, position: { x: numberOf(x), y: numberOf(y) }, data }];
  });
  const edges = recordsAt(flow, "edges").map((edge): FlowEdge => {
    // Empty handles are left out of the edge, because the defaults in `importedEdge` replace
    // undefined but not empty text.
    const sourceHandle = textOf(edge["sourceHandle"], edge["sourcePort"]);
    const targetHandle = textOf(edge["targetHandle"], edge["targetPort"]);
    return {
      id: textOf(edge["id"]),
      source: textOf(edge["source"], edge["sourceNodeId"]),
      target: textOf(edge["target"], edge["targetNodeId"]),
      ...(sourceHandle && { sourceHandle }),
      ...(targetHandle && { targetHandle }),
    };
  });
  // Variables may stand beside `data` as well as in it. Where `flow` is `value`, both reads would
  // find the same list, so the second is skipped. A name found in both places appears twice.
  const variables = [
    ...recordsAt(value, "variables"),
    ...(flow === value ? [] : recordsAt(flow, "variables")),
  ];
  return {
    nodes,
    edges,
    unsupported,
    variables: variables.flatMap((variable) => {
      const { name, value: stored, description } = variable;
      if (!isFilledText(name)) return [];
      // Text stays as it is and other values become JSON: 5 gives "5", null gives "null", and a
      // missing value gives empty text.
      const text = isString(stored) ? stored : stored === undefined ? "" : JSON.stringify(stored);
      // Whatever a file says of a secret, its value isn't taken over.
      const isSecret = variable["is_secret"] !== false && variable["is_secret"] !== undefined;
      return [{ name: name.trim(), value: text, description: textOf(description), is_secret: isSecret }];
    }),
  };
}

/**
 * Each call makes a new UUID for an id that isn't one, so an id that others refer to must pass
 * through here once and be looked up afterwards.
 */
const finalId = (id: string) => (isUuid(id) ? id : crypto.randomUUID());

/** These belong to the node itself, not to its settings. */
const NODE_MEMBERS = new Set(["component_key", "group_id", "fields", "frozen", "minimized"]);

function importedNode({ id, position, data }: FlowNode, ids: ReadonlyMap<string, string>): OrchestrationNode {
  const { config, nodeType } = data;
  const { component_key: key, group_id: group, fields } = config;
  // A group that isn't among the imported nodes gives undefined, and the node then stands outside
  // any group.
  const groupId = isString(group) ? ids.get(group) : undefined;
  const className = valueAt(config, "component", "class_name");
  // In the merge below, settings follow `fields` and win: `{ fields: { a: 1 }, a: 2 }` ends as `a:
  // 2`. `component` isn't held back, so it stays in the node's config.
  const settings = Object.entries(config).filter(([name]) => !NODE_MEMBERS.has(name));
  // A filled key passes even if no component has it; a class without a component gives empty text,
  // unless the node is a note.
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
  // An edge is dropped when either end isn't among the imported nodes.
  if (sourceNodeId === undefined || targetNodeId === undefined) return [];
  // Handles may carry a prefix for the kind of port: "output:text" becomes "text" and "loop:item"
  // becomes "item".
  const sourcePort = sourceHandle.replace(/^output:/, "");
  const targetPort = targetHandle.replace(/^(?:input|loop):/, "");
  return [{ id: finalId(id), sourceNodeId, sourcePort, targetNodeId, targetPort }];
}

export interface FlowGraph extends Pick<ImportedFlow, "unsupported" | "variables"> {
  readonly nodes: readonly OrchestrationNode[];
  readonly edges: readonly OrchestrationEdge[];
  readonly viewport: OrchestrationViewport;
}

/** A flow file as one of our graphs. Nothing of it has been checked yet. */
export function graphOfFlow(value: ValueRecord): FlowGraph {
  const { nodes, edges, unsupported, variables } = importFlowJson(value);
  // Nodes that share an id share one entry, and so get the same new id.
  const ids = new Map(nodes.map(({ id }) => [id, finalId(id)]));
  // Read from the outermost object even where the nodes stand in `data`; each missing number has
  // its own default, so `{ zoom: 2 }` keeps x and y at 0.
  const viewport = isRecord(value["viewport"]) ? value["viewport"] : {};
  const numberAt = (key: string, fallback: number) =>
    typeof viewport[key] === "number" ? viewport[key] : fallback;
  return {
    nodes: nodes.map((node) => importedNode(node, ids)),
    edges: edges.flatMap((edge) => importedEdge(edge, ids)),
    viewport: { x: numberAt("x", 0), y: numberAt("y", 0), zoom: numberAt("zoom", 1) },
    unsupported,
    variables,
  };
}
