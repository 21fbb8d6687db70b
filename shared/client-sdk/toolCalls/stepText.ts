import type { Locale, Translate } from "@corvane/localization";
import { readJsonRecord } from "../text/embeddedJson.ts";
import { actionCardText, actionEntriesText, type ActionEntry } from "./actionCard.ts";
import { readAlikeSteps, withAlikeSteps } from "./alikeSteps.ts";
import type { ToolCallHeader } from "./names.ts";
import { NAMED_CONTENTS, readStepFiles, type StepFile } from "./stepFiles.ts";
import { toolCallCard } from "./toolCallCard.ts";

/** How a command runs, such as for how long it is waited for. */
export interface StepSetting {
  readonly label: string;
  readonly value: string;
}

export interface StepText {
  readonly target: string;
  readonly settings: readonly StepSetting[];
  readonly files: readonly StepFile[];
}

const isSetting = (entry: ActionEntry): entry is ActionEntry & { readonly kind: "field" } =>
  entry.kind === "field";

function withoutContents(given: unknown) {
  const { [NAMED_CONTENTS]: contents, ...input } = readJsonRecord(given) ?? {};
  return { input: contents === undefined ? given : input, files: readStepFiles(contents) };
}

/**
 * What a step will do, for those who get no card of its own. A command stands alone, as it will be run: what it says
 * belongs to it, its settings come beside it, and so do the files that any step uses.
 */
export function stepText(call: ToolCallHeader, t: Translate, locale: Locale): StepText {
  const alike = readAlikeSteps(call.input);
  const parts =
    alike.length > 0 ? alike.map((step) => withoutContents(step.input)) : [withoutContents(call.input)];
  const files = parts.flatMap((part) => part.files);
  const steps = alike.map((step, index) => ({ ...step, input: parts[index]?.input }));
  const input = alike.length > 0 ? withAlikeSteps(steps) : parts[0]?.input;
  const card = toolCallCard({ ...call, input }, t, locale);
  // The step's action says that it is a command.
  if (call.kind !== "execute") return { target: actionCardText(card), settings: [], files };
  const { context = [], entries } = card;
  if (!entries.some(({ kind }) => kind === "command"))
    return { target: actionEntriesText(entries), settings: [], files };
  return {
    files,
    target: actionEntriesText(entries.filter((entry) => !isSetting(entry))),
    settings: [
      ...context.map((value) => ({ label: t("toolPermission.field.reach"), value })),
      ...entries.filter(isSetting).map(({ label, value }) => ({ label, value })),
    ],
  };
}
