/*
 * Gathers the problems of a graph into one list of translated issues. Each node is first checked
 * for what its schema can't tell, then the structure of the whole graph is validated, and a
 * structural finding about a model already reported as missing is dropped. A separate function
 * checks a single node's configuration against its schema and gives its issues ids of the same
 * form as structural ones that have a path.
 */
import { settingLabel } from "@corvane/client-sdk/orchestrations/components/texts.ts";
import {
  findComponent,
  findComponentSchema,
} from "@corvane/client-sdk/orchestrations/components/registry.ts";
import {
  canonicalOrchestrationConfiguration,
  effectiveConfiguration,
  isMissingValue,
  validateOrchestrationConfiguration,
} from "@corvane/client-sdk/orchestrations/configuration.ts";
import type { OrchestrationDefinition, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import {
  validateOrchestrationGraph,
  type CalledInputs,
  type GraphIssue,
} from "@corvane/client-sdk/orchestrations/graphValidation.ts";
import { isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { defaultLocale } from "@corvane/localization/locales.ts";
import type { Translate } from "@corvane/localization/translator.ts";

export interface NodeIssue {
  /** Unique in its graph. */
  readonly id: string;
  readonly severity: "error" | "warning";
  /** None when it concerns the whole graph. */
  readonly nodeId: string | undefined;
  readonly edgeId?: string | undefined;
  /** The configuration field. */
  readonly fieldPath?: string;
  readonly code: string;
  readonly message: string;
}

export interface NodeValidationContext {
  /** Undefined while they load: then nothing is missed. */
  readonly squads?: readonly { readonly id: string }[] | undefined;
  /** Of the orchestrations that steps call. */
  readonly called?: CalledInputs | undefined;
}

/**
 * Just these parts are read, so a node can be checked without its position.
 */
type CheckedNode = Pick<OrchestrationNode, "id" | "componentKey" | "config">;

/** An empty row, as new nodes have it, configures nothing. */
const hasOutputVariable = ({ output_variables: variables }: ValueRecord) =>
  Array.isArray(variables) &&
  variables.some((variable) => isRecord(variable) && !isMissingValue(variable["value"]));

/** What a node lacks that its configuration's schema can't know. */
export function validateOrchestrationCanvasNode(
  { id: nodeId, componentKey, config }: CheckedNode,
  { squads }: NodeValidationContext,
  t: Translate,
): NodeIssue[] {
  const component = findComponent(componentKey);
  // The checks below read this rather than the raw configuration, except where they ask which
  // fields the component has.
  const effective = effectiveConfiguration(componentKey, config);
  const error = (code: string, message: string): NodeIssue => ({
    id: `${nodeId}:${code}`,
    severity: "error",
    nodeId,
    code,
    message,
  });
  const issues: NodeIssue[] = [];
  // Stands before the return for decorations, so it applies to them too. An unknown component
  // fails the first condition and gets no issue.
  if (component?.fields["outputMode"] && effective["outputMode"] === "json" && !hasOutputVariable(effective))
    issues.push(error("missing-output-variable", t("orchestration.validation.missingOutputVariable")));
  if (!component || component.role === "decoration") return issues;
  // Either field is enough: the issue arises only when the component has a `modelId` field and
  // both values are missing.
  if (
    component.fields["modelId"] &&
    isMissingValue(effective["modelId"]) &&
    isMissingValue(effective["model"])
  )
    issues.push(error("missing-llm-model", t("orchestration.validation.missingLlmModel")));
  // Anything but a string counts as no squad, and so does a blank one. While `squads` is undefined
  // nothing is reported, but an empty list makes every chosen squad unknown.
  const squadId = isString(effective["squad_id"]) ? effective["squad_id"].trim() : "";
  if (componentKey === "native.squad" && squadId && squads && !squads.some(({ id }) => id === squadId))
    issues.push(error("unknown-squad", t("orchestration.validation.unknownSquad")));
  return issues;
}

/** These have rows that their canonical form would complete. */
const CHECKED_AS_STORED = new Set(["native.loop", "native.http-request"]);

export function validateOrchestrationNodeConfiguration(
  { id: nodeId, componentKey, config }: CheckedNode,
  t: Translate,
  mode: "COMPLETE" | "DRAFT" = "COMPLETE",
): NodeIssue[] {
  // Without a schema there is nothing to check against, so an unknown component yields no issues
  // here.
  if (!findComponentSchema(componentKey)) return [];
  const checked = CHECKED_AS_STORED.has(componentKey)
    ? config
    : canonicalOrchestrationConfiguration(componentKey, config);
  // The path is part of the id, so the same code on two fields of a node gives two ids, as in
  // "n1:configuration:url:CODE" and "n1:configuration:method:CODE".
  return validateOrchestrationConfiguration(componentKey, checked, mode).map(({ path, code, severity }) => ({
    id: `${nodeId}:configuration:${path}:${code}`,
    severity,
    nodeId,
    fieldPath: path,
    code,
    message: t(`orchestration.problem.${code}`),
  }));
}

function portProblem(
  { details, edgeId }: GraphIssue,
  { nodes, edges }: Pick<OrchestrationDefinition, "nodes" | "edges">,
  t: Translate,
): string {
  const edge = edges.find(({ id }) => id === edgeId);
  // Keeps the order source, then target. If the edge isn't found, both ids are undefined and so
  // are both nodes, which leads to the general message below.
  const [source, target] = [edge?.sourceNodeId, edge?.targetNodeId].map((id) =>
    nodes.find((node) => node.id === id),
  );
  if (!details || !source || !target) return t("orchestration.api.portIncompatible");
  return t("orchestration.api.portIncompatibleEdge", {
    source: `${nodeName(source, nodes, t)}.${details["sourcePort"]}`,
    target: `${nodeName(target, nodes, t)}.${details["targetPort"]}`,
    sourceType: details["sourceType"] ?? "",
    targetType: details["targetType"] ?? "",
  });
}

/** Everything that its author should know of a graph, the errors first. */
export function collectGraphIssues(
  graph: Pick<OrchestrationDefinition, "nodes" | "edges">,
  context: NodeValidationContext,
  t: Translate,
): NodeIssue[] {
  const canvas = graph.nodes.flatMap((node) => validateOrchestrationCanvasNode(node, context, t));
  // Ids of the nodes whose missing model is already reported, used to leave out the structural
  // findings on their `modelId`.
  const withoutModel = new Set(
    canvas.flatMap(({ code, nodeId }) => (code === "missing-llm-model" ? [nodeId] : [])),
  );
  const components = new Map(graph.nodes.map(({ id, componentKey }) => [id, componentKey]));
  // Prefers the field named in the details, then the label of the path's setting. With neither,
  // the problem stands alone; otherwise the sentence names the setting too.
  const sentence = ({ code, nodeId = "", path, details }: GraphIssue) => {
    const problem = t(`orchestration.problem.${code}`);
    const setting =
      details?.["field"] ??
      (path === undefined ? undefined : settingLabel(t, defaultLocale, components.get(nodeId) ?? "", path));
    return setting === undefined ? problem : t("orchestration.problems.setting", { setting, problem });
  };
  const structural = validateOrchestrationGraph(graph, context.called)
    // Said already, in better words.
    .filter(({ nodeId, path }) => path !== "modelId" || !withoutModel.has(nodeId))
    .map((issue, index): NodeIssue => {
      const { code, nodeId, edgeId, severity, path } = issue;
      // Without a path, one node may have several findings of the same code, so the index tells
      // them apart: "n1:CODE:0" and "n1:CODE:1". It counts after the filter, so such an id can
      // change when another issue goes away.
      return {
        id: path === undefined ? `${nodeId}:${code}:${index}` : `${nodeId}:configuration:${path}:${code}`,
        severity,
        nodeId,
        edgeId,
        code,
        ...(path !== undefined && { fieldPath: path }),
        message: code === "PORT_INCOMPATIBLE" ? portProblem(issue, graph, t) : sentence(issue),
      };
    });
  const all = [...canvas, ...structural];
  // Two passes keep the order within each severity: node checks first, then structural findings.
  return [
    ...all.filter(({ severity }) => severity === "error"),
    ...all.filter(({ severity }) => severity === "warning"),
  ];
}
