/*
 * Shows the join policy setting and, below it, an alert for incoming edges that can be mended. The
 * repair plan is worked out anew on every render from the graph, the node and the ports picked so
 * far, so the picks are the only state kept here. Each pick feeds the next plan, and once no item
 * is pending the button hands the planned commands to the inspector in a single run.
 */
import { planJoinRepair, type JoinRepairItem } from "@corvane/client-sdk/orchestrations/flow/joins.ts";
import { outputName } from "@corvane/client-sdk/orchestrations/flow/schemas.ts";
import type { GraphNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { nodePorts } from "@corvane/client-sdk/orchestrations/ports.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import type { Translate } from "@corvane/localization/translator.ts";
import { useState } from "react";
import { Button } from "../../../components/buttons/Button.tsx";
import { Alert } from "../../../components/feedback/Alert.tsx";
import { Badge } from "../../../components/feedback/Badge.tsx";
import { productToast } from "../../../components/feedback/ProductToaster.tsx";
import { Select } from "../../../components/forms/Select.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { Setting } from "../fields/Setting.tsx";

/**
 * The port's own label wins, and an empty one counts as none because of the ||. Without a label,
 * "true" and "false" get their translated words and other ports go to outputName.
 */
function portName(source: GraphNode, port: string, t: Translate): string {
  const label = nodePorts(source).branches.find(({ name }) => name === port)?.label;
  if (port === "true" || port === "false") return label || t(`orchestration.value.${port}`);
  return label || outputName(port, t);
}

function JoinRepairStatusLabel({ status }: Pick<JoinRepairItem, "status">) {
  const t = useTranslate();
  return (
    <Badge tone={status === "pending" ? "warning" : "success"} data-repair-status={status}>
      {t(`orchestration.join.repair.${status}`)}
    </Badge>
  );
}

/** Mends the join's incoming edges in one step of the history. */
function JoinRepair() {
  const t = useTranslate();
  const { graph, node, run, disabled } = useInspector();
  // Edge id to picked port. An edge that is missing here has had no pick since the last repair.
  const [choices, setChoices] = useState<ReadonlyMap<string, string>>(new Map());
  const { items, commands } = planJoinRepair(graph, node.id, choices);
  // Both lists must be empty before the alert goes away, as commands without items still leave
  // something to apply.
  if (items.length === 0 && commands.length === 0) return null;
  function applyJoinRepair() {
    run(commands);
    // Old picks are dropped so that they can't steer a later plan for the same edges.
    setChoices(new Map());
    productToast.success(t("orchestration.join.repair.applied"));
  }
  return (
    <Alert tone="warning" title={t("orchestration.join.repair.title")}>
      <ul className="my-2 grid gap-2">
        {items.map(({ edgeId, sourceNodeId, status, ports }) => {
          // If the graph has no such node, the row shows no name and the select falls back to the
          // raw port names.
          const source = graph.nodes.find(({ id }) => id === sourceNodeId);
          return (
            <li key={edgeId} className="grid gap-1">
              <span className="flex items-center justify-between gap-2">
                <span className="truncate">{source && nodeName(source, graph.nodes, t)}</span>
                <JoinRepairStatusLabel status={status} />
              </span>
              {ports.length > 1 && (
                <Select
                  aria-label={t("orchestration.join.repair.pending")}
                  disabled={disabled}
                  value={choices.get(edgeId)}
                  choices={ports.map((value) => ({
                    value,
                    label: source ? portName(source, value, t) : value,
                  }))}
                  onValueChange={(port) => setChoices(new Map([...choices, [edgeId, port]]))}
                />
              )}
            </li>
          );
        })}
      </ul>
      <Button
        size="compact"
        disabled={disabled || items.some(({ status }) => status === "pending")}
        onClick={applyJoinRepair}
      >
        {t("orchestration.join.repair.apply")}
      </Button>
    </Alert>
  );
}

export const JoinPanel = () => (
  <>
    <Setting field="join_policy" />
    <JoinRepair />
  </>
);
