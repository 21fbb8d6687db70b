import type { Translate } from "@corvane/localization";
import type { Formatter } from "@corvane/localization/intl.ts";
import { omissionTexts, type Omission } from "../results/omissions.ts";
import { nodeName, type NamedNode } from "./nodeNames.ts";

/** What the results of a run's steps lack, each with the step's name. */
export const stepOmissionTexts = (
  omissions: readonly Omission[],
  nodes: readonly NamedNode[],
  t: Translate,
  format: Pick<Formatter, "list">,
): string[] =>
  [...Map.groupBy(omissions, ({ nodeId }) => nodeId)].flatMap(([nodeId, own]) => {
    const node = nodes.find(({ id }) => id === nodeId);
    const texts = omissionTexts(own, t, format);
    if (!node) return texts;
    const step = nodeName(node, nodes, t);
    return texts.map((reason) => t("orchestration.runNotification.step", { step, reason }));
  });
