import type { WorkflowActionOption } from "@corvane/client-sdk/externalTodos/workflow.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";

/** The platform's own words where it gives them: it may offer one action under two names. */
export function useActionLabel() {
  const t = useTranslate();
  return ({ name, action }: Pick<WorkflowActionOption, "name" | "action">): string =>
    name?.trim() || t(`externalTodos.action.${action}`);
}
