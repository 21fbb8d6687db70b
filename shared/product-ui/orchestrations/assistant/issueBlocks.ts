/*
 * Joins two lists of what is still to be set up: the gaps that bindingBlocks finds in the nodes,
 * and the issues that the server reports. An issue that a gap already tells for the same setting
 * is left out; each other one becomes a block worded with its node and setting, as far as these
 * are known.
 */
import { settingLabel } from "@corvane/client-sdk/orchestrations/components/texts.ts";
import type { AssistantIssue } from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import type { ReplyBlock } from "@corvane/client-sdk/orchestrations/assistant/clarifications.ts";
import { bindingBlocks, locateAssistantIssue } from "@corvane/client-sdk/orchestrations/assistant/replies.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { Translate } from "@corvane/localization/translator.ts";

/** What the nodes still lack, with what only the server can know or what concerns their connections. */
export function checkedBlocks(
  nodes: readonly OrchestrationNode[],
  issues: readonly AssistantIssue[],
  t: Translate,
  locale: Locale,
): ReplyBlock[] {
  const lacking = bindingBlocks(nodes, [], t);
  const found = issues.flatMap((issue, index): ReplyBlock[] => {
    const { nodeId, path } = locateAssistantIssue(issue);
    const node = nodes.find(({ id }) => id === nodeId);
    const field = node && path;
    const isSaid = lacking.some(
      (block) =>
        block.kind === "PENDING" && block.nodeId === nodeId && field && block.fields?.includes(field),
    );
    if (isSaid) return [];
    const problem = t(`orchestration.problem.${issue.code}`);
    const about = [
      ...(node ? [nodeName(node, nodes, t)] : []),
      ...(node && field ? [settingLabel(t, locale, node.componentKey, field)] : []),
    ];
    // Wraps from the inside out: for a node Mail and its setting Subject, the problem is put under
    // Subject first and the result under Mail.
    const text = about.reduceRight(
      (rest, setting) => t("orchestration.problems.setting", { setting, problem: rest }),
      problem,
    );
    const fields = field ? [field] : [];
    return [{ id: `configuration.issue.${index}`, kind: "PENDING", nodeId: node?.id, fields, text }];
  });
  const wrong = new Set(found.map(({ nodeId }) => nodeId));
  // A node with an issue of its own must not also appear in a block that says nothing is pending.
  return [...lacking.filter(({ kind, nodeId }) => kind === "PENDING" || !wrong.has(nodeId)), ...found];
}
