/*
 * Shows what applying an assistant's response would do to a graph and hands the user's decision to
 * callbacks; it applies nothing itself. The plan's steps are matched to node ids, and through
 * those to the node as it is and as it would be, whose configs are then compared setting by
 * setting. Bindings still required get a choice here if there is something to choose from, or else
 * a sentence that names their nodes. The graph, the staleness and the progress all come in as
 * props, so the parent has to keep the two node lists and the response in step.
 */
import { settingLabel } from "@corvane/client-sdk/orchestrations/components/texts.ts";
import type {
  BindingSlot,
  OrchestrationBuildResponse,
} from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import { identifyPlanNodes } from "@corvane/client-sdk/orchestrations/assistant/generation.ts";
import {
  componentDisplayLabel,
  formatDiffValue,
} from "@corvane/client-sdk/orchestrations/assistant/replies.ts";
import { withMaskedSecrets } from "@corvane/client-sdk/orchestrations/configurationSecrets.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationResources } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import { diffLines } from "@corvane/client-sdk/toolCalls/fileChanges.ts";
import { useMemo } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { ChangedLines } from "../../permissions/ChangedLines.tsx";
import { componentIcon } from "../componentIcons.ts";
import { listValueDifferences } from "../editor/validation/valueDifferences.ts";

interface ProposalProps {
  readonly response: OrchestrationBuildResponse;
  readonly resources: Partial<OrchestrationResources> | undefined;
  /** Of the graph as it is. */
  readonly formerNodes: readonly OrchestrationNode[];
  /** Of the graph as it would be. */
  readonly nodes: readonly OrchestrationNode[];
  /**
   * Blocks accepting and offers onAdapt instead; changing and discarding stay possible.
   */
  readonly isStale: boolean;
  readonly isApplying: boolean;
  readonly onShow: (nodeId: string) => void;
  readonly onBind: (slot: BindingSlot, value: string) => void;
  readonly onAccept: () => void;
  readonly onChange: () => void;
  readonly onDiscard: () => void;
  readonly onAdapt: () => void;
}

type Choices = readonly { readonly value: string; readonly label: string }[];

/** What an open place can be filled with here; the others are filled in the node's own settings. */
function choicesFor({ resource }: BindingSlot, resources: ProposalProps["resources"]): Choices | undefined {
  // The default covers resources that are undefined or lack this list: the choices are then empty,
  // not undefined, and Proposal treats both alike.
  const named = (items: readonly { readonly id: string; readonly name: string }[] = []) =>
    items.map(({ id, name }) => ({ value: id, label: name }));
  const choices: Partial<Record<NonNullable<BindingSlot["resource"]>, Choices>> = {
    agent: named(resources?.agents),
    "digital-employee": named(resources?.digitalEmployees),
    squad: named(resources?.squads),
    member: named(resources?.members),
  };
  // Undefined for a slot without a resource and for a resource that is not among the four above.
  return resource && choices[resource];
}

/**
 * Needs an entry for each action a plan node can have. The dot is hidden from screen readers, so
 * the translated action beside it has to carry the meaning.
 */
const marks = {
  ADD: "border border-dashed border-accent-ink",
  CHANGE: "bg-accent-ink",
  REMOVE: "bg-muted",
} as const;

/** All that changes; of a text with many lines, those that do. */
function Difference({ before, after }: { readonly before: string; readonly after: string }) {
  // Runs before the return for one-line values because a hook may not be called conditionally; the
  // memo spares the comparison on renders where both texts are the same.
  const lines = useMemo(() => diffLines(before, after), [before, after]);
  // A line break in either text is enough for the line view. "Old 0" against "New 0" has none and
  // is shown whole, once as deleted and once as inserted.
  if (/\n/.test(before + after)) return <ChangedLines lines={lines} />;
  return (
    <>
      <del className="line-clamp-2 text-muted">{before}</del>
      <ins className="block no-underline">{after}</ins>
    </>
  );
}

/** What becomes of a node's settings: an address, say, that a text from elsewhere has talked the model into. */
function Differences({
  before,
  after,
}: {
  readonly before: OrchestrationNode;
  readonly after: OrchestrationNode;
}) {
  const t = useTranslate();
  const locale = useLocale();
  // The former node goes through withMaskedSecrets first, so the old values on show come from its
  // result and not from the raw config. A label can be a path; the heading uses just the part
  // before the first dot or bracket, so messages[3].content would be headed by the label of
  // messages.
  const differences = listValueDifferences(withMaskedSecrets(before).config, after.config);
  return (
    <dl className="mb-2 space-y-1 pl-7.5 text-sm">
      {differences.map(({ label, current, compared }) => (
        <div key={label}>
          <dt className="text-muted">
            {settingLabel(t, locale, after.componentKey, /^[^.[]*/.exec(label)?.[0] ?? label)}
          </dt>
          <dd className="wrap-anywhere">
            <Difference
              before={formatDiffValue(current, t, locale)}
              after={formatDiffValue(compared, t, locale)}
            />
          </dd>
        </div>
      ))}
    </dl>
  );
}

/** The changes that the canvas shows, with what the user can do about them. */
export function Proposal({
  response,
  resources,
  formerNodes,
  nodes,
  isStale,
  isApplying,
  onShow,
  onBind,
  onAccept,
  onChange,
  onDiscard,
  onAdapt,
}: ProposalProps) {
  const t = useTranslate();
  const { plan, requiredBindings, status } = response;
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const identified = identifyPlanNodes(response);
  // Walks the plan and the identified nodes side by side. Both must be in the same order, but the
  // plan may hold steps that were not identified: with steps A, B, C and identified A, C, step B
  // meets C at the head, gets undefined, and leaves C for the next step. The shift uses the list
  // up, so nothing below may read it.
  const nodeIds = plan.nodes.map(({ action, label, existingNodeId }) => {
    const [next] = identified;
    const isNext = next?.action === action && next.label === label && next.existingNodeId === existingNodeId;
    return isNext ? identified.shift()?.nodeId : undefined;
  });
  const isPlan = status === "PLAN_REVIEW";
  // A slot whose node is not in the later graph is dropped, so neither a field nor a name is shown
  // for it.
  const open = requiredBindings.flatMap((slot) => {
    const node = byId.get(slot.nodeId);
    const choices = choicesFor(slot, resources);
    return node ? [{ slot, node, choices }] : [];
  });
  // Exactly the slots that get no Combobox below, as their choices are undefined or empty. That
  // includes slots whose resources have not arrived, which turn into a field once they have.
  const elsewhere = open.filter(({ choices }) => !choices?.length);
  return (
    <div className="space-y-3">
      {!isPlan && (
        <ul className="-mx-1.5">
          {plan.nodes.map((node, index) => {
            const nodeId = nodeIds[index];
            // False for other actions, undefined if the former graph lacks the node. Differences
            // are drawn only when both versions exist, so added and removed steps show their row
            // alone.
            const before = node.action === "CHANGE" && formerNodes.find(({ id }) => id === nodeId);
            const after = nodeId === undefined ? undefined : byId.get(nodeId);
            return (
              // Two steps may have the same name.
              // oxlint-disable-next-line react/no-array-index-key
              <li key={index}>
                <button
                  type="button"
                  disabled={nodeId === undefined}
                  className="flex min-h-8 w-full items-center gap-2 rounded-md px-1.5 text-left enabled:hover:bg-fill"
                  onClick={() => nodeId !== undefined && onShow(nodeId)}
                >
                  {decorativeIcon(componentIcon(node.componentKey), "size-3.5 text-muted")}
                  <span
                    className={cn(
                      "min-w-0 grow truncate",
                      node.action === "REMOVE" && "text-muted line-through",
                    )}
                  >
                    {node.label || componentDisplayLabel(node.componentKey, t)}
                  </span>
                  <span className="flex items-center gap-1.5 text-sm text-muted">
                    <span aria-hidden="true" className={cn("size-2 rounded-full", marks[node.action])} />
                    {t(`orchestration.build.${node.action}`)}
                  </span>
                </button>
                {before && after && <Differences before={before} after={after} />}
              </li>
            );
          })}
        </ul>
      )}
      {open.map(
        ({ slot, node, choices }) =>
          choices &&
          choices.length > 0 && (
            <Field
              key={slot.slotId}
              label={t("orchestration.build.choose", { name: nodeName(node, nodes, t) })}
            >
              <Combobox
                value={valueText(node.config[slot.path])}
                choices={choices}
                onValueChange={(value) => onBind(slot, value)}
              />
            </Field>
          ),
      )}
      {elsewhere.length > 0 && (
        <p className="text-sm text-muted">
          {t("orchestration.build.setUpLater", {
            names: [...new Set(elsewhere.map(({ node }) => nodeName(node, nodes, t)))].join(
              t("orchestration.build.separator"),
            ),
          })}
        </p>
      )}
      {isStale && (
        <Alert
          tone="warning"
          action={
            <Button size="compact" onClick={onAdapt}>
              {t("orchestration.build.adapt")}
            </Button>
          }
        >
          {t("orchestration.build.stale")}
        </Alert>
      )}
      <div className="flex flex-wrap gap-2">
        <Button tone="primary" busy={isApplying} disabled={isStale} onClick={onAccept}>
          {t(isPlan ? "orchestration.build.acceptPlan" : "orchestration.build.apply")}
        </Button>
        <Button disabled={isApplying} onClick={onChange}>
          {t("orchestration.build.change")}
        </Button>
        <Button tone="ghost" disabled={isApplying} onClick={onDiscard}>
          {t("orchestration.build.discard")}
        </Button>
      </div>
    </div>
  );
}
