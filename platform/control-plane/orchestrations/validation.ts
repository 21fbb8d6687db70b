/*
 * Collects what stops a graph from being published, as structured errors or as text in a chosen
 * language. graphErrors joins two sources: steps whose component is restricted, and the errors of
 * the general graph check, which is told what inputs the called orchestrations ask for.
 * validateGraph turns the result into sentences and caps them, while publishing uses graphErrors
 * directly and without the cap.
 */
import type { EditableGraph } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import { callInputs } from "@corvane/client-sdk/orchestrations/entryInput.ts";
import {
  calledOrchestrations,
  validateOrchestrationGraph,
} from "@corvane/client-sdk/orchestrations/graphValidation.ts";
import type { OrchestrationValidation } from "@corvane/client-sdk/orchestrations/records.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { ControlPlane } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { componentPolicyTable, loadGraph, orchestrationTable } from "./store.ts";

const MAX_ERRORS = 200;
const MAX_ERROR_LENGTH = 2000;

/** The components that an administrator has taken out of use. */
export const restrictedComponents = (plane: ControlPlane, scope: WorkspaceScope): Set<string> =>
  new Set(
    componentPolicyTable
      .list(plane, scope, { where: { availability: ["DISABLED", "HIDDEN"] } })
      .map(({ id }) => id),
  );

/** What the orchestrations that the graph's steps call ask of them now. */
const calledInputs = (plane: ControlPlane, scope: WorkspaceScope, { nodes }: EditableGraph) =>
  new Map(
    [...calledOrchestrations(nodes)].flatMap((id) => {
      // An orchestration that can't be found or has no active version gets no entry in the map.
      // The inputs come from the published snapshot, so edits not yet in use don't affect the
      // callers.
      const { activeVersion } = orchestrationTable.find(plane, scope, id) ?? {};
      return activeVersion
        ? [[id, callInputs(loadGraph(plane, activeVersion.snapshotId).nodes)] as const]
        : [];
    }),
  );

/** What keeps the graph from being published. Warnings don't. */
export function graphErrors(
  plane: ControlPlane,
  scope: WorkspaceScope & { readonly locale: Locale },
  graph: EditableGraph,
  called = calledInputs(plane, scope, graph),
) {
  const translate = createTranslator(scope.locale);
  const restricted = restrictedComponents(plane, scope);
  const byId = new Map(graph.nodes.map((node) => [node.id, node]));
  // The path is set to undefined to give these the same shape as the errors they are joined with.
  const unavailable = graph.nodes
    .filter(({ componentKey }) => restricted.has(componentKey))
    .map(({ id }) => ({ code: "COMPONENT_UNAVAILABLE" as const, nodeId: id, path: undefined }));
  const errors = validateOrchestrationGraph(graph, called).filter(({ severity }) => severity === "error");
  return [...unavailable, ...errors].map(({ code, nodeId, path }) => {
    // A problem of the graph as a whole has no node id, and then the node's name and component
    // stay undefined.
    const node = nodeId === undefined ? undefined : byId.get(nodeId);
    return present({
      code,
      path,
      nodeId,
      componentKey: node?.componentKey,
      nodeName: node && nodeName(node, graph.nodes, translate),
    });
  });
}

export function validateGraph(
  plane: ControlPlane,
  scope: WorkspaceScope,
  {
    version,
    graph,
    locale,
  }: { readonly version: number; readonly graph: EditableGraph; readonly locale: Locale },
): OrchestrationValidation {
  const translate = createTranslator(locale);
  // The given locale is put into the scope, because graphErrors names the nodes in the scope's
  // language.
  const errors = graphErrors(plane, { ...scope, locale }, graph)
    .slice(0, MAX_ERRORS)
    .map(({ code, nodeName }) => {
      const problem = translate(`orchestration.problem.${code}`);
      // A step called "Search" gives "Search: " followed by the problem; without a name, the
      // problem stands alone.
      return (nodeName === undefined ? problem : `${nodeName}: ${problem}`).slice(0, MAX_ERROR_LENGTH);
    });
  // Cutting the list can't empty it, so valid still holds for a graph with more errors than the
  // cap.
  return { valid: errors.length === 0, definitionVersion: version, errors };
}
