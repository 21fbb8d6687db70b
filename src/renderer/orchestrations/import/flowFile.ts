/*
 * Turns the loosely typed JSON of a flow file into nodes, edges and variables of a fixed shape.
 * Nothing here throws over a missing or mistyped member: small readers replace it with an empty
 * record, list or text, or with 0. Each node's settings are first brought into one form, from
 * which it is then decided whether a component exists for it. Nodes without one are kept in the
 * result and also named in `unsupported`, so the caller decides what to do about them.
 */
import {
  findComponent,
  orchestrationComponents,
} from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type { OrchestrationPoint } from "@corvane/client-sdk/orchestrations/graph.ts";
import {
  isFilledText,
  isRecord,
  isString,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";

export interface FlowNode {
  readonly id: string;
  readonly position: OrchestrationPoint;
  /**
   * `config` has one of two forms: with a `component_key`, or with a `component` that has a
   * `class_name`. `nodeType` matters for notes, which need neither.
   */
  readonly data: { readonly config: ValueRecord; readonly nodeType: string };
}

export interface FlowEdge {
  readonly id: string;
  readonly source: string;
  readonly target: string;
  /**
   * Missing rather than empty when the file names no port, so that a reader's default can apply.
   */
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
 * Gives an empty record for anything else, so callers can read members of the result without a
 * check.
 */
const recordAt = (value: unknown, ...path: readonly string[]): ValueRecord => {
  const found = valueAt(value, ...path);
  return isRecord(found) ? found : {};
};
/**
 * Entries that aren't records are dropped, not replaced.
 */
const recordsAt = (value: unknown, key: string): ValueRecord[] => {
  const found = valueAt(value, key);
  return Array.isArray(found) ? found.filter(isRecord) : [];
};
/**
 * The first filled text wins, so the order of the arguments is the order of preference.
 */
const textOf = (...values: readonly unknown[]): string => values.find(isFilledText) ?? "";
const numberOf = (value: unknown) => (typeof value === "number" ? value : 0);

/** The component that a class name of a flow file stands for. */
export const componentKeyOfClass = (className: unknown): string | undefined =>
  orchestrationComponents.find(({ name }) => name === className)?.key;

/** A field of a form holds its value beside how it is shown. */
const templateValues = (template: ValueRecord): ValueRecord =>
  Object.fromEntries(
    Object.entries(template).flatMap(([name, field]) =>
      isRecord(field) && "value" in field ? [[name, field["value"]]] : [],
    ),
  );

/** The settings as the canvas keeps them, or as an older file or a form has them. */
function configurationOf(node: ValueRecord): ValueRecord {
  // Three forms are tried in turn: `data.config` is taken as it is; a `componentKey` on the node
  // marks the flat form; what remains is read as a form template.
  const data = recordAt(node, "data");
  if (isRecord(data["config"])) return data["config"];
  if (isString(node["componentKey"])) {
    const { componentKey, groupId, frozen, minimized } = node;
    // The node's own members come last and replace those of the same name in its `config`.
    return { ...recordAt(node, "config"), component_key: componentKey, group_id: groupId, frozen, minimized };
  }
  const className = textOf(data["type"], valueAt(data, "node", "class_name"));
  // A template field `{ value: 5, show: true }` named `limit` becomes `limit: 5`; fields without a
  // `value` are left out.
  return { component: { class_name: className }, fields: templateValues(recordAt(data, "node", "template")) };
}

/**
 * A filled key decides alone: if it is unknown, a known class name doesn't rescue the node.
 */
const isSupported = ({ config, nodeType }: FlowNode["data"]) => {
  const key = config["component_key"];
  if (isFilledText(key)) return findComponent(key) !== undefined;
  return componentKeyOfClass(valueAt(config, "component", "class_name")) !== undefined || nodeType === "note";
};

/**
 * For the message to the user, hence from the most readable name down to the bare id.
 */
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
  // Only an array at `data.nodes` makes `data` the graph; otherwise the file itself is read as
  // one.
  const flow = Array.isArray(valueAt(value, "data", "nodes")) ? recordAt(value, "data") : value;
  const unsupported: string[] = [];
  const nodes = recordsAt(flow, "nodes").flatMap((node): FlowNode[] => {
    const data = {
      config: configurationOf(node),
      nodeType: textOf(valueAt(node, "data", "nodeType"), node["type"]),
    };
    // Comes before the check of the id, so an unsupported node is reported even if it has none.
    if (!isSupported(data)) unsupported.push(nameOf(node, data));
    const id = textOf(node["id"]);
    const { x, y } = recordAt(node, "position");
    // Without an id no edge could refer to the node, so it is left out. A coordinate that isn't a
    // number becomes 0.
    return id === "" ? [] : [{ id, position: { x: numberOf(x), y: numberOf(y) }, data }];
  });
  const edges = recordsAt(flow, "edges").map((edge): FlowEdge => {
    // Both names of each member are understood; the first one wins if both are filled.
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
  // If the file itself is the graph, its variables are already in the first list and would
  // otherwise be there twice.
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
      // Other values become their JSON text: the number 5 turns into "5", and null into "null".
      const text = isString(stored) ? stored : stored === undefined ? "" : JSON.stringify(stored);
      // Whatever a file says of a secret, its value isn't taken over.
      const isSecret = variable["is_secret"] !== false && variable["is_secret"] !== undefined;
      return [{ name: name.trim(), value: text, description: textOf(description), is_secret: isSecret }];
    }),
  };
}
