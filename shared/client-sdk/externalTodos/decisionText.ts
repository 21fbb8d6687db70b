import type { Translate } from "@corvane/localization";
import { visibleText } from "../text/visibleText.ts";

const MAX_TITLE = 80;

/** The whole title stands beside the question. */
export function shortTitle(title: string): string {
  const visible = visibleText(title);
  return visible.length > MAX_TITLE ? `${visible.slice(0, MAX_TITLE).toWellFormed()}…` : visible;
}

/** Asks for a decision in the product's words. The applicant's only name what it is about. */
export const decisionQuestion = (
  t: Translate,
  {
    title,
    amount,
    action = t("externalTodos.action.SUBMIT"),
  }: {
    readonly title: string;
    readonly amount?: string | undefined;
    readonly action?: string;
  },
): string =>
  amount
    ? t("homeAction.decideAmount", { action, title: shortTitle(title), amount })
    : t("homeAction.decide", { action, title: shortTitle(title) });
