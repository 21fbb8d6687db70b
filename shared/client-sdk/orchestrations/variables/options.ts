import type { Translate } from "@corvane/localization/translator.ts";
import { isFilledText, isOneOf, isRecord, isString, valueAt } from "../../validation/values.ts";
import { graphOutputSchema, outputName } from "../flow/schemas.ts";
import { LOOP_VARIABLES } from "../flow/loops.ts";
import type { GraphNode, OrchestrationGraph } from "../graph.ts";
import { graphStructure } from "../graphStructure.ts";
import { findReferredName, referableNames } from "../fieldNames.ts";
import { nodeName } from "../nodeNames.ts";
import { declaredOutputSchema, nodePorts } from "../ports.ts";
import { approves, workBefore } from "../stepRoles.ts";
import { parseUpstreamReferenceTemplate } from "../references.ts";
import { listIn, readSaidPath, saidData } from "../saidData.ts";
import { sampleValueFromJsonSchema } from "../samples/samples.ts";
import { inferSchemaFromSample, type OrchestrationValueSchema, type ValueType } from "../valueSchemas.ts";
import { canonicalVariableReference, localizeVariableLabel, type VariableLabels } from "./labels.ts";

/** A value that a field can refer to. */
export interface VariableOption extends VariableLabels {
  /** The reference as texts hold it, with its braces. */
  readonly value: string;
  /** The node that it comes from, by its display name. */
  readonly group: string;
  readonly chipPrefix: string;
  readonly chipLabel: string;
  readonly technicalLabel: string;
  readonly sourceNodeId?: string;
  readonly componentKey?: string;
  /** In the user's language. */
  readonly type: string;
  readonly rawType: ValueType;
}

/** Deeper values are typed by hand. */
const MAX_PATH_LENGTH = 4;
const MAX_FIELDS_PER_NODE = 100;

interface OutputField {
  readonly path: readonly string[];
  /** As whoever named the field has written it. */
  readonly name: string;
  readonly type: ValueType;
  /** Somebody named the field themselves. */
  readonly isNamed: boolean;
}

function fieldsBelow(
  path: readonly string[],
  name: string,
  schema: OrchestrationValueSchema,
  isNamed: boolean,
): OutputField[] {
  const { type = "any", properties } = schema;
  const inner =
    path.length < MAX_PATH_LENGTH && properties && type === "object"
      ? referableNames(Object.keys(properties))
      : [];
  return [
    { path, name, type, isNamed },
    ...inner.flatMap(({ name: field, segment }) =>
      fieldsBelow([...path, segment], field, properties?.[field] ?? {}, true),
    ),
  ];
}

/** What nodes gave in a run. */
type Samples = ReadonlyMap<string, { readonly outputs: unknown }>;

const shapeOf = (value: unknown) => inferSchemaFromSample(saidData(value) ?? value);

/** What was declared, or else the shape of what a run has given. */
function knownSchema(declared: OrchestrationValueSchema, seen: unknown): OrchestrationValueSchema {
  const { type = "any", properties } = declared;
  const isOpen = type === "any" || (type === "object" && !properties);
  return isOpen && seen !== undefined && seen !== null ? shapeOf(seen) : declared;
}

/** What other nodes can refer to, in the order of its outputs. */
const nodeOutputFields = (node: GraphNode, graph: OrchestrationGraph, outputs?: unknown): OutputField[] =>
  nodePorts(node)
    // A hidden "out" only repeats another output, for edges that name no port.
    .outputs.filter(({ name, types, hidden }) => !types.includes("Tool") && !(hidden && name === "out"))
    .flatMap(({ name }) => {
      const schema = knownSchema(graphOutputSchema(node, name, graph), valueAt(outputs, name));
      return fieldsBelow([name], name, schema, false);
    })
    .slice(0, MAX_FIELDS_PER_NODE);

const typeName = (type: ValueType, t: Translate) => t(`orchestration.schemaEditor.type.${type}`);

/** Each of them as later nodes refer to it. */
export function nodeVariableOptions(
  node: GraphNode,
  graph: OrchestrationGraph,
  t: Translate,
  outputs?: unknown,
): VariableOption[] {
  const name = nodeName(node, graph.nodes, t);
  // It may be what a model has said of the letter.
  const approved = approves(node)
    ? workBefore(graph, node.id).map((source) => nodeName(source, graph.nodes, t))
    : [];
  return nodeOutputFields(node, graph, outputs).map(({ path, name: field, type, isNamed }) => {
    const reference = `${node.id}.${path.join(".")}`;
    const own = isNamed ? field : outputName(field, t);
    const label = field === "approved" ? [own, ...approved].join(" · ") : own;
    return {
      value: `{{${reference}}}`,
      group: name,
      chipPrefix: name,
      label: [...path.slice(0, -1).map((part) => outputName(part, t)), label].join(" › "),
      chipLabel: label,
      technicalLabel: reference,
      sourceNodeId: node.id,
      componentKey: node.componentKey,
      type: typeName(type, t),
      rawType: type,
    };
  });
}

const plainOption = (
  reference: string,
  group: string,
  label: string,
  rawType: ValueType,
  t: Translate,
): VariableOption => ({
  value: `{{${reference}}}`,
  group,
  chipPrefix: group,
  label,
  chipLabel: label,
  technicalLabel: reference,
  type: typeName(rawType, t),
  rawType,
});

/** The fields of the elements that a loop goes through. */
function itemFields(loop: GraphNode, graph: OrchestrationGraph, samples?: Samples): OutputField[] {
  const reference = parseUpstreamReferenceTemplate(loop.config["collection"]);
  const source = graph.nodes.find(({ id }) => id === reference?.sourceNodeId);
  if (!reference || !source) return [];
  const [port = "", ...path] = reference.path;
  const seen = readSaidPath(samples?.get(source.id)?.outputs, reference.path);
  const list = listIn(
    seen ?? readSaidPath(sampleValueFromJsonSchema(graphOutputSchema(source, port, graph)), path),
  );
  const [item] = Array.isArray(list) ? (list as readonly unknown[]) : [];
  return fieldsBelow(["item"], "", shapeOf(item), true).slice(1, MAX_FIELDS_PER_NODE);
}

/** Variables of the loop whose iteration a node belongs to, or of the loop itself. */
function loopOptions(
  loop: GraphNode,
  graph: OrchestrationGraph,
  t: Translate,
  samples?: Samples,
): VariableOption[] {
  const group = nodeName(loop, graph.nodes, t);
  const state = loop.config["initial_state"];
  const fields = itemFields(loop, graph, samples).map(({ path, name, type }) => ({
    ...plainOption(`loop.${path.join(".")}`, group, name, type, t),
    label: [t("orchestration.loop.variable.item"), ...path.slice(1, -1), name].join(" › "),
  }));
  return [
    ...LOOP_VARIABLES.flatMap((name) => {
      const type = name === "index" ? "number" : "any";
      const option = plainOption(`loop.${name}`, group, name, type, t);
      return [localizeVariableLabel(`loop.${name}`, option, t), ...(name === "item" ? fields : [])];
    }),
    ...referableNames(Object.keys(isRecord(state) ? state : {})).map(({ name, segment }) =>
      plainOption(`loop.state.${segment}`, group, name, "any", t),
    ),
  ];
}

/** Columns that a query gave, as fields of its result. */
export function sqlOutputFields({ componentKey }: Pick<GraphNode, "componentKey">, sample: unknown) {
  if (componentKey !== "native.sql-database" || !isRecord(sample)) return [];
  const listed = Array.isArray(sample["columns"]) ? sample["columns"].filter(isFilledText) : [];
  const rowsIn = (value: unknown) =>
    Array.isArray(value) ? (value as readonly unknown[]).find(isRecord) : undefined;
  const out = isRecord(sample["out"]) ? sample["out"]["rows"] : undefined;
  const columns = listed.length > 0 ? listed : Object.keys(rowsIn(sample["result"]) ?? rowsIn(out) ?? {});
  return referableNames(columns).map(({ name, segment }) => ({
    name: `result[].${segment}`,
    label: name,
    types: ["Data"],
  }));
}

function columnOptions(
  source: GraphNode,
  sample: unknown,
  { nodes }: OrchestrationGraph,
  t: Translate,
): VariableOption[] {
  const group = nodeName(source, nodes, t);
  return sqlOutputFields(source, sample)
    .slice(0, MAX_FIELDS_PER_NODE)
    .map(({ name, label }) => ({
      ...plainOption(`${source.id}.${name}`, group, `${outputName("result", t)} › ${label}`, "array", t),
      chipLabel: label,
      sourceNodeId: source.id,
      componentKey: source.componentKey,
    }));
}

/**
 * Everything that the node's fields can refer to: loop variables, then what earlier nodes give, nearest first.
 * `samples` holds what nodes gave in a run, from which a query's columns are known.
 */
export function promptVariableOptions(
  graph: OrchestrationGraph,
  node: GraphNode,
  t: Translate,
  samples?: Samples,
): VariableOption[] {
  const structure = graphStructure(graph);
  const loop = node.componentKey === "native.loop" ? node : structure.loopsOf(node)[0];
  const upstream = structure.upstreamOf(node);
  const offered = new Map<string, VariableOption>();
  const options = [
    ...(loop ? loopOptions(loop, graph, t, samples) : []),
    ...graph.nodes
      .filter(({ id }) => upstream.has(id) && id !== node.id)
      .reverse()
      .flatMap((source) => [
        ...nodeVariableOptions(source, graph, t, samples?.get(source.id)?.outputs),
        ...columnOptions(source, samples?.get(source.id)?.outputs, graph, t),
      ]),
  ];
  for (const option of options) if (!offered.has(option.value)) offered.set(option.value, option);
  return [...offered.values()];
}

/** What a run knows by itself, under "sys". Dates and times are those of whoever has started it. */
const SYSTEM_VARIABLES = ["date", "time", "user_name", "run_id"] as const;

export const systemVariableOptions = (t: Translate): VariableOption[] =>
  SYSTEM_VARIABLES.map((name) =>
    plainOption(
      `sys.${name}`,
      t("orchestration.variables.system"),
      t(`orchestration.variables.system.${name}`),
      "string",
      t,
    ),
  );

export interface VariableDescription {
  readonly group: string;
  readonly chipPrefix: string;
  readonly label: string;
  readonly componentKey?: string | undefined;
  /** The node is gone, so the reference leads nowhere. */
  readonly isBroken?: boolean;
}

/** How a reference shows in a text, without listing all that could be referred to. */
export function describeVariable(
  name: string,
  nodes: readonly GraphNode[],
  t: Translate,
): VariableDescription | undefined {
  const reference = canonicalVariableReference(name);
  const [first, id, , ...path] = reference.split(".");
  if (first === "loop" && id) {
    const label = t("orchestration.loop.title");
    const option = localizeVariableLabel(reference, { label: reference.split(".").at(-1) ?? "" }, t);
    return { group: label, chipPrefix: label, label: option.label };
  }
  if (first === "workspace" && id) {
    const group = t("orchestration.variables.workspace");
    return { group, chipPrefix: "", label: id };
  }
  if (first === "sys" && isOneOf(id, SYSTEM_VARIABLES)) {
    const group = t("orchestration.variables.system");
    return { group, chipPrefix: "", label: t(`orchestration.variables.system.${id}`) };
  }
  if (first !== "upstream" || !id) return undefined;
  const source = nodes.find((node) => node.id.toLowerCase() === id);
  const group = source ? nodeName(source, nodes, t) : t("orchestration.variables.missingNode");
  const [port = "", field, ...deeper] = path;
  const fields = source && field && deeper.length === 0 ? declaredOutputSchema(source, port).properties : {};
  const last = path.at(-1) ?? "";
  const fieldName = findReferredName(Object.keys(fields ?? {}), last) ?? last;
  // A step's main result is best known by the step's own name.
  const isMain = path.length === 1 && (last === "out" || last === "text");
  return {
    group,
    chipPrefix: isMain ? "" : group,
    label: isMain ? group : path.length > 1 ? fieldName : outputName(last, t),
    componentKey: source?.componentKey,
    ...(!source && { isBroken: true }),
  };
}

export const isVariableText = (value: unknown): value is string => isString(value) && value.includes("{{");
