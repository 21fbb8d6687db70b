/*
 * Works out the shape of the values that nodes put out, by following the graph backwards.
 * `graphOutputSchema` is the hub: plain nodes answer with what they declare, while joins and loops
 * look at their sources and come back to it. A set of visited ids goes along on the way and ends
 * cycles. On top of this, other functions add titles for display, describe sample values, and
 * check whether a reference names something that exists.
 */
import type { MessageKey, Translate } from "@corvane/localization/translator.ts";
import { isFilledText, isRecord, isString, ownValue, type ValueRecord } from "../../validation/values.ts";
import type { GraphEdge, GraphNode, OrchestrationGraph } from "../graph.ts";
import { declaredOutputSchema, nodePorts } from "../ports.ts";
import { parseUpstreamReferenceTemplate, type UpstreamReference } from "../references.ts";
import {
  inferSchemaFromSample,
  mergeOrchestrationSchemas,
  type OrchestrationValueSchema,
} from "../valueSchemas.ts";

/** What outputs hold where it follows from the graph. A cycle ends in "any". */
const ANY: OrchestrationValueSchema = { type: "any" };

/**
 * Ids of the joins and loops on the current way back through the graph. The set is copied, not
 * changed, so one branch doesn't block another that passes the same node.
 */
type Visited = ReadonlySet<string>;
const NONE: Visited = new Set();

/** The part of a schema that a path leads to; undefined when there is none. */
export function schemaAtPath(
  schema: OrchestrationValueSchema,
  path: readonly string[],
): OrchestrationValueSchema | undefined {
  let part: OrchestrationValueSchema | undefined = schema;
  for (const segment of path) {
    // Nothing is known inside "any", so the rest of the path is accepted. A schema without a type
    // counts as "any".
    if (!part || (part.type ?? "any") === "any") return part;
    // A list takes just digits as a segment: for a list of { name }, "0.name" leads to the name
    // and "first.name" to nothing. Lists without `items` and objects without `properties` lead to
    // "any", but a name missing from known properties is undefined.
    if (part.type === "array") part = /^\d+$/.test(segment) ? (part.items ?? ANY) : undefined;
    else if (part.type !== "object") return undefined;
    else if (part.properties) part = ownValue(part.properties, segment);
    else part = ANY;
  }
  return part;
}

export function graphOutputSchema(
  node: GraphNode,
  port: string,
  graph: OrchestrationGraph,
  visited: Visited = NONE,
): OrchestrationValueSchema {
  const { nodes, edges } = graph;
  if (node.componentKey === "native.join") return joinOutputSchema(node, port, nodes, edges, visited);
  if (node.componentKey === "native.loop") return loopOutputSchema(node, port, nodes, edges, visited);
  return declaredOutputSchema(node, port);
}

function carriedSchema(
  edge: GraphEdge,
  graph: OrchestrationGraph,
  visited: Visited,
): OrchestrationValueSchema {
  const source = graph.nodes.find(({ id }) => id === edge.sourceNodeId);
  if (!source) return ANY;
  // The conversion to text decides the type, so the source path no longer matters.
  if (edge.mapping?.["transform"] === "STRING") return { type: "string" };
  const schema = graphOutputSchema(source, edge.sourcePort, graph, visited);
  const path = edge.mapping?.["sourcePath"];
  // A path that leads nowhere becomes "any" here, so the join still lists the branch.
  return isFilledText(path) ? (schemaAtPath(schema, path.split(".")) ?? ANY) : schema;
}

export function joinPolicy({ config }: Pick<GraphNode, "config">): string {
  // A null `join_policy` falls through to `policy`. Other values that aren't text are written as
  // JSON, so that callers can compare a string.
  const policy = config["join_policy"] ?? config["policy"] ?? "ALL_COMPLETED";
  return isString(policy) ? policy : JSON.stringify(policy);
}

export function joinOutputSchema(
  join: GraphNode,
  port: string,
  nodes: readonly GraphNode[],
  edges: readonly GraphEdge[],
  visited: Visited = NONE,
): OrchestrationValueSchema {
  if (visited.has(join.id) || (port !== "data" && port !== "source")) return ANY;
  const isAny = joinPolicy(join).startsWith("ANY_");
  const source = declaredOutputSchema(join, "source");
  // When one branch is enough there is one source, so its declared schema is used without a record
  // around it.
  if (port === "source" && isAny) return source;
  // Added before the edges are followed; otherwise a join in a cycle would call itself for ever.
  const seen = new Set([...visited, join.id]);
  const schemas = edges
    .filter(({ targetNodeId }) => targetNodeId === join.id)
    .map((edge) => ({
      id: edge.sourceNodeId,
      schema: port === "source" ? source : carriedSchema(edge, { nodes, edges }, seen),
    }));
  // For branches 1 and 2, an ANY_ policy merges both schemas into one, and other policies give {
  // 1: …, 2: … }. Two edges from the same node share a key, and the later one counts.
  return isAny
    ? mergeOrchestrationSchemas(schemas.map(({ schema }) => schema))
    : { type: "object", properties: Object.fromEntries(schemas.map(({ id, schema }) => [id, schema])) };
}

/**
 * The path's first segment is the output port; the others lead into its value.
 */
function referencedSchema(
  { sourceNodeId, path: [port = "", ...path] }: UpstreamReference,
  graph: OrchestrationGraph,
  visited: Visited,
): OrchestrationValueSchema {
  const source = graph.nodes.find(({ id }) => id === sourceNodeId);
  return (source && schemaAtPath(graphOutputSchema(source, port, graph, visited), path)) ?? ANY;
}

/** What a text with references, or a value that holds some, becomes in a run. */
function templateSchema(
  value: unknown,
  graph: OrchestrationGraph,
  visited: Visited,
): OrchestrationValueSchema {
  if (isString(value)) {
    const reference = parseUpstreamReferenceTemplate(value);
    // A text that is nothing but an upstream reference takes on the type of what it names.
    if (reference) return referencedSchema(reference, graph, visited);
    // Another lone placeholder, such as "{{loop.item}}", can hold anything. With text around it,
    // as in "No. {{loop.index}}", the result is text.
    return /^\{\{[^{}]*\}\}$/.test(value.trim()) ? ANY : { type: "string" };
  }
  if (!isRecord(value)) return inferSchemaFromSample(value);
  const properties = Object.entries(value).map(
    ([name, inner]) => [name, templateSchema(inner, graph, visited)] as const,
  );
  return { type: "object", properties: Object.fromEntries(properties) };
}

/** What one iteration gives, by the loop's own mapping or by the node that ends an iteration. */
export function loopResultMapping(loop: GraphNode, { nodes, edges }: OrchestrationGraph): unknown {
  const mapping = loop.config["result_mapping"];
  // An empty mapping counts as none, and the end node decides.
  if (isRecord(mapping) && Object.keys(mapping).length > 0) return mapping;
  const exit = nodes.find(({ id }) => id === loop.config["exit_node_id"]);
  const variables = exit?.config["output_variables"];
  if (Array.isArray(variables) && variables.length > 0)
    return Object.fromEntries(
      variables.filter(isRecord).map(({ name, value }) => [isString(name) ? name : "", value ?? ""]),
    );
  // Without variables the end node passes on what reaches it, which is clear for exactly one edge.
  // Edges from an "error" port aren't counted.
  const [edge, ...others] = edges.filter(
    ({ targetNodeId, sourcePort }) => exit && targetNodeId === exit.id && sourcePort !== "error",
  );
  // Written as a template so that `templateSchema` can treat it like a reference that a user
  // typed.
  return edge && others.length === 0
    ? `{{upstream.${edge.sourceNodeId}.outputs.${edge.sourcePort || "out"}}}`
    : undefined;
}

function iterationSchema(
  loop: GraphNode,
  graph: OrchestrationGraph,
  visited: Visited,
): OrchestrationValueSchema {
  // A mapping can refer, directly or through other nodes, to this loop's own output.
  if (visited.has(loop.id)) return ANY;
  const mapping = loopResultMapping(loop, graph);
  return mapping === undefined ? ANY : templateSchema(mapping, graph, new Set([...visited, loop.id]));
}

export function loopOutputSchema(
  loop: GraphNode,
  port: string,
  nodes: readonly GraphNode[],
  edges: readonly GraphEdge[],
  visited: Visited = NONE,
): OrchestrationValueSchema {
  const { result_mode: mode = "LEGACY", loop_mode: loopMode, loop_migration: migration } = loop.config;
  // LEGACY, which a missing mode means too, keeps the declared shape.
  if (mode !== "AUTO" && mode !== "ALL" && mode !== "LAST") return declaredOutputSchema(loop, port);
  if (!["last", "items", "out"].includes(port)) return declaredOutputSchema(loop, port);
  const item = iterationSchema(loop, { nodes, edges }, visited);
  // A migrated loop may have become a condition, so the mode that it had before decides.
  const sourceMode = (isRecord(migration) ? migration["source_mode"] : loopMode) ?? "COLLECTION";
  // "items" is a list and "last" a single item in all three modes. "out" is a list for ALL, and
  // for AUTO when the loop went through a collection.
  const isList =
    port === "items" ||
    (port === "out" && (mode === "ALL" || (mode === "AUTO" && sourceMode === "COLLECTION")));
  return isList ? { type: "array", items: item } : item;
}

/** Names of outputs and common fields, in the user's language. */
export const OUTPUT_NAME_PREFIX = "orchestration.output.";
export function outputName(name: string, t: Translate): string {
  const key = OUTPUT_NAME_PREFIX + name;
  // The translator gives the key back when it has no text for it; the raw name is shown then.
  const text = t(key as MessageKey);
  return text === key ? name : text;
}

/**
 * A title that the schema brings along wins over the translated one, since it is spread later.
 * Nested properties and items are treated the same way.
 */
const withTitles = (schema: OrchestrationValueSchema, t: Translate): OrchestrationValueSchema => ({
  ...schema,
  ...(schema.properties && {
    properties: Object.fromEntries(
      Object.entries(schema.properties).map(([name, property]) => [
        name,
        { title: outputName(name, t), ...withTitles(property, t) },
      ]),
    ),
  }),
  ...(schema.items && { items: withTitles(schema.items, t) }),
});

export const loopResultSchema = (
  loop: GraphNode,
  graph: OrchestrationGraph,
  t: Translate,
  visited: Visited = NONE,
): OrchestrationValueSchema => withTitles(iterationSchema(loop, graph, visited), t);

/** What the end of an iteration offers to the fields that are worked out after it. */
export function endNodeLoopResultSchema(
  graph: OrchestrationGraph,
  selectedNodeIds: readonly string[],
  t: Translate,
): OrchestrationValueSchema {
  const end = graph.nodes.find(
    ({ id, componentKey }) => selectedNodeIds.includes(id) && componentKey === "native.end",
  );
  if (!end) return {};
  const isLoopOfEnd = ({ componentKey, config }: GraphNode) =>
    componentKey === "native.loop" && config["exit_node_id"] === end.id;
  // An end node that no loop names gets a loop made up for it, so that its own variables or its
  // incoming edge still give a schema.
  const loop = graph.nodes.find(isLoopOfEnd) ?? {
    id: `presentation:${end.id}`,
    componentKey: "native.loop",
    config: { exit_node_id: end.id },
  };
  const schema = loopResultSchema(loop, graph, t);
  // `out` and `result` come last, so they replace variables of the same name. Both hold the whole
  // result, even when it isn't an object.
  return {
    ...schema,
    properties: {
      ...schema.properties,
      out: { ...schema, title: outputName("out", t) },
      result: { ...schema, title: t("orchestration.loop.variable.result") },
    },
  };
}

/** Of a value that a run gave, with the names under which it shows. */
export function sampleValueSchema(
  sample: unknown,
  t: Translate,
  rawTitles = true,
  path: readonly unknown[] = [],
): OrchestrationValueSchema {
  if (typeof sample !== "object" || sample === null) return inferSchemaFromSample(sample);
  // `path` holds just the objects around this one. A value inside itself ends here, while one that
  // appears twice side by side is described twice.
  if (path.includes(sample)) return {};
  const inner = (value: unknown) => sampleValueSchema(value, t, rawTitles, [...path, sample]);
  // The first element speaks for the whole list; an empty list says nothing about its items.
  if (Array.isArray(sample))
    return { type: "array", ...(sample.length > 0 && { items: inner(sample[0] as unknown) }) };
  const properties = Object.entries(sample as ValueRecord).map(([name, value]) => [
    name,
    { ...inner(value), title: rawTitles ? name : outputName(name, t) },
  ]);
  return { type: "object", properties: Object.fromEntries(properties) as ValueRecord as never };
}

/** Whether a reference at a node names a value that an earlier node has. */
export function upstreamReferenceResolves(
  graph: OrchestrationGraph,
  reference: UpstreamReference | undefined,
  nodeId: string,
): boolean {
  const source = reference && graph.nodes.find(({ id }) => id === reference.sourceNodeId);
  if (!source) return false;
  // Walks back from the node over incoming edges. A node isn't its own ancestor unless a cycle
  // leads back to it.
  const incoming = Map.groupBy(graph.edges, ({ targetNodeId }) => targetNodeId);
  const ancestors = new Set<string>();
  const pending = [nodeId];
  for (let id = pending.pop(); id !== undefined; id = pending.pop())
    for (const { sourceNodeId } of incoming.get(id) ?? []) {
      // Without this check a cycle would keep the walk going for ever.
      if (ancestors.has(sourceNodeId)) continue;
      ancestors.add(sourceNodeId);
      pending.push(sourceNodeId);
    }
  // The source must come earlier, have the port, and have something at the path. Below "any" each
  // path passes, as nothing speaks against it.
  const [port = "", ...path] = reference.path;
  return (
    ancestors.has(source.id) &&
    nodePorts(source).outputs.some(({ name }) => name === port) &&
    schemaAtPath(graphOutputSchema(source, port, graph), path) !== undefined
  );
}
