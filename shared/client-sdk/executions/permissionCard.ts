import type { Locale, Translate } from "@corvane/localization";
import type { ActionCard } from "../toolCalls/actionCard.ts";
import { resourceDisplayName } from "../toolCalls/labels.ts";
import type { ToolCallHeader } from "../toolCalls/names.ts";
import { toolCallCard } from "../toolCalls/toolCallCard.ts";
import { isString, valueAt } from "../validation/values.ts";
import type { AgentPermissionRequest } from "../workbench/agent.ts";
import type { WorkbenchDirectoryBinding, WorkbenchExecutionLocation } from "../workbench/sessions.ts";
import { approvalCard } from "./approvalCard.ts";

type Asked = Pick<AgentPermissionRequest, "card" | "step"> & {
  readonly toolCall: ToolCallHeader;
  readonly actor?: { readonly name: string };
};

/** What a permission's card shows, wherever it is asked for. */
export const permissionCard = ({ card, step, toolCall }: Asked, t: Translate, locale: Locale): ActionCard =>
  card ?? (step ? approvalCard(step, t, locale) : toolCallCard(toolCall, t, locale));

/** The question then has the whole path. */
const ELSEWHERE = /^(?:[/\\~]|[a-z]:|\.\.)/i;

export interface PermissionPlace {
  readonly executionLocation: WorkbenchExecutionLocation;
  readonly directory: string;
  readonly directoryBinding: WorkbenchDirectoryBinding;
}

/** Where commands run and files change. A delegate may have a folder of its own. */
export function permissionPlace(
  { actor, card, toolCall }: Asked,
  { executionLocation, directory, directoryBinding }: PermissionPlace,
  t: Translate,
): readonly string[] {
  if (actor || card || !["execute", "edit", "delete", "move"].includes(toolCall.kind)) return [];
  const path = valueAt(toolCall.input, "path");
  const isElsewhere = isString(path) && ELSEWHERE.test(path);
  const folder = directoryBinding === "project" && !isElsewhere ? [resourceDisplayName(directory, t)] : [];
  return [t(`desktop.workbench.execution.${executionLocation}`), ...folder];
}
