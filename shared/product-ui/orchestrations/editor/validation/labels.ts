/*
 * Turns nodes, ports and import records into the short texts that the editor shows for them. A
 * connection's name is built from its source's name, the label of the port it leaves by, if it has
 * one, and its target's name.
 */
import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { componentDescriptionKey } from "@corvane/client-sdk/orchestrations/components/texts.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import { nodePorts } from "@corvane/client-sdk/orchestrations/ports.ts";
import { isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization/translator.ts";

type LabelledNode = Pick<OrchestrationNode, "componentKey" | "config">;

export function orchestrationComponentDescription(componentKey: string, t?: Translate): string {
  const component = findComponent(componentKey);
  // An unknown component gets the default description when there is a translator. Without one, the
  // caller receives the message key of a known component, or the component key itself.
  const key = component ? componentDescriptionKey(component) : "orchestration.component.defaultDescription";
  if (t) return t(key);
  return component ? key : componentKey;
}

/** What an edge from the port means; nothing when it only goes on. */
export function orchestrationConnectionLabel(
  node: LabelledNode,
  sourcePort: string,
  t: Translate,
): string | undefined {
  // Decided before the branches are looked up, so this port has its label whether or not the node
  // lists it as a branch.
  if (sourcePort === "error") return t("orchestration.connection.errorBranch");
  const branch = nodePorts(node).branches.find(({ name }) => name === sourcePort);
  if (!branch) return undefined;
  // A label set on the branch wins over the fixed texts below. A branch without one that matches
  // no case, such as "false", reads as "otherwise".
  if (branch.label) return branch.label;
  switch (sourcePort) {
    case "approved":
      return t("orchestration.variableLabel.approved");
    case "rejected":
      return t("orchestration.variableLabel.rejected");
    case "true":
      return t("orchestration.connection.true");
    default:
      return t("orchestration.connection.otherwise");
  }
}

/** Names an edge by what it connects. */
export function connectionName(
  source: OrchestrationNode,
  sourcePort: string,
  target: OrchestrationNode,
  nodes: readonly OrchestrationNode[],
  t: Translate,
): string {
  // With a label "Yes", a source named "Check" is shown as "Check · Yes"; without a label it is
  // just "Check".
  const way = orchestrationConnectionLabel(source, sourcePort, t);
  const from = nodeName(source, nodes, t);
  return t("orchestration.connections.name", {
    source: way === undefined ? from : `${from} · ${way}`,
    target: nodeName(target, nodes, t),
  });
}

export interface ImportedNodeBadge {
  readonly status: "matched" | "unsupported";
  readonly label: string;
  readonly tone: "success" | "warning";
  readonly originalType: string;
  readonly hasOriginalNode: boolean;
}

/** Where a node came from a flow file: whether it has a counterpart here. */
export function importedNodeMatchBadge({ lfx_import: origin }: ValueRecord): ImportedNodeBadge | undefined {
  if (!isRecord(origin)) return undefined;
  const { status, original_type: type, original_node: node } = origin;
  // Any other status gives no badge, which leaves exactly two outcomes for the choices below.
  if (status !== "matched" && status !== "unsupported") return undefined;
  const isMatched = status === "matched";
  return {
    status,
    label: isMatched ? "Matched import" : "Unsupported import",
    tone: isMatched ? "success" : "warning",
    originalType: isString(type) ? type : "Imported component",
    hasOriginalNode: isRecord(node),
  };
}
