import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { joinUserTexts, type SaidText } from "@corvane/client-sdk/text/namedAddresses.ts";
import { isStartedByPerson, type NodeContext } from "../component.ts";

/** What of a run's input its starter has typed. The input of a run that no person has started may be anybody's. */
function startTextsOf({
  run,
  values,
  userText,
}: Pick<NodeContext, "run" | "values" | "userText">): SaidText[] {
  const { input, about: _about, ...others } = values;
  const given = userText === undefined ? [input, ...Object.values(others)] : Object.values(others);
  return [
    { text: "", userText: userText ?? "" },
    ...(isStartedByPerson(run) ? given.map((value) => ({ text: valueText(value) })) : []),
  ];
}

/** For a run that goes on from this one with the same input. */
export const typedAtStart = (start: Parameters<typeof startTextsOf>[0]): string =>
  joinUserTexts(startTextsOf(start));

/** What people have typed for a step: its own settings, and what the run was started with. All else may be an agent's. */
export const typedTextOf = (context: NodeContext, settings: readonly unknown[]): string =>
  joinUserTexts([
    ...settings.map((setting) => ({ text: "", userText: valueText(setting) })),
    { text: "", userText: context.savedText() },
    ...startTextsOf(context),
  ]);
