import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { joinUserTexts, type SaidText } from "@corvane/client-sdk/text/namedAddresses.ts";
import { withoutPaths } from "@corvane/client-sdk/text/namedPaths.ts";
import { isStartedByPerson, type NodeContext } from "../component.ts";
import { isStartersGraph } from "../toolCalls.ts";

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

/**
 * What people have typed for a step: its own settings, and what the run was started with. All else may be an agent's.
 * Whoever else has drawn the flow names no folders of its starter's computer.
 */
export function typedTextOf(context: NodeContext, settings: readonly unknown[]): string {
  const drawn = [...settings.map((setting) => valueText(setting)), context.savedText()];
  const isOwn = isStartersGraph(context.plane, context.run);
  return joinUserTexts([
    ...drawn.map((text) => ({ text: "", userText: isOwn ? text : withoutPaths(text) })),
    ...startTextsOf(context),
  ]);
}
