import type { Locale, Translate } from "@corvane/localization";
import { actionCardText, actionEntriesText, type ActionCard, type ActionEntry } from "./actionCard.ts";
import type { ToolCallHeader } from "./names.ts";
import { toolCallCard } from "./toolCallCard.ts";

/** How a command runs, such as for how long it is waited for. */
export interface StepSetting {
  readonly label: string;
  readonly value: string;
}

export interface StepText {
  readonly target: string;
  readonly settings: readonly StepSetting[];
}

const isSetting = (entry: ActionEntry): entry is ActionEntry & { readonly kind: "field" } =>
  entry.kind === "field";

/**
 * All that a step will do, for rules and for those who get no card of its own. A command stands alone, as it will be
 * run: what it says belongs to it, and its settings come beside it.
 */
export function stepText(call: ToolCallHeader, t: Translate, locale: Locale): StepText {
  const card: ActionCard = toolCallCard(call, t, locale);
  // The step's action says that it is a command.
  if (call.kind !== "execute") return { target: actionCardText(card), settings: [] };
  const { entries } = card;
  if (!entries.some(({ kind }) => kind === "command"))
    return { target: actionEntriesText(entries), settings: [] };
  return {
    target: actionEntriesText(entries.filter((entry) => !isSetting(entry))),
    settings: entries.filter(isSetting).map(({ label, value }) => ({ label, value })),
  };
}
