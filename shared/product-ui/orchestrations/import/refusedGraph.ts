/*
 * Finds a sentence that tells the user why a graph is refused. The whole command is tried first;
 * only if that fails is each node tried alone, as if it were being added, and the first one
 * refused is named. An unsafe field name in its configuration gets a message of its own.
 */
import { graphCommand } from "@corvane/client-sdk/orchestrations/commandRules.ts";
import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { componentNameKey } from "@corvane/client-sdk/orchestrations/components/texts.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { isUnsafeKey } from "@corvane/client-sdk/results/presentation.ts";
import { isFilledText, isRecord, isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";

/**
 * `graphCommand` may refuse by answering undefined or by throwing; both count as a refusal here.
 */
const isAccepted = (command: unknown): boolean => {
  try {
    return graphCommand(command) !== undefined;
  } catch {
    return false;
  }
};

/** A name, at any depth, that no stored record may have. */
function unsafeName(value: unknown): string | undefined {
  if (!Array.isArray(value) && !isRecord(value)) return undefined;
  for (const [key, entry] of Object.entries(value)) {
    // Array indexes aren't names, so only an array's entries are searched. The search goes depth
    // first and stops at the first hit.
    const found = !Array.isArray(value) && isUnsafeKey(key) ? key : unsafeName(entry);
    if (found !== undefined) return found;
  }
  return undefined;
}

function nodeName(node: unknown, place: number, t: Translate): string {
  const label = valueAt(node, "config", "label");
  if (isFilledText(label)) return label;
  const key = valueAt(node, "componentKey");
  const component = isString(key) ? findComponent(key) : undefined;
  // Places count from zero, so the first node without a label or known component is called "1".
  return component ? t(componentNameKey(component)) : `${place + 1}`;
}

/** Says which part of a graph can't be stored; undefined when all can. */
export function refusedGraphMessage(
  command: Extract<OrchestrationGraphCommand, { readonly type: "REPLACE_GRAPH" }>,
  t: Translate,
): string | undefined {
  if (isAccepted(command)) return undefined;
  for (const [place, node] of command.nodes.entries()) {
    if (isAccepted({ type: "ADD_NODE", node })) continue;
    const name = unsafeName(valueAt(node, "config"));
    const params = { node: nodeName(node, place, t) };
    return name === undefined
      ? t("orchestration.import.nodeInvalid", params)
      : t("orchestration.import.fieldNameInvalid", { ...params, name });
  }
  // Each node passes alone, so the cause lies in the rest of the command or in how its parts
  // combine.
  return t("orchestration.import.graphInvalid");
}
