/*
 * Renders one block per judgment in the order given and keeps no state of its own. A judgment
 * whose requirementId is INFLUENCE goes to Attempts, with its reason cut into lines; the others
 * show the translated result, the requirement's text and muted notes where they apply.
 */
import { INFLUENCE, type RequirementJudgment } from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { Attempts } from "../../permissions/Attempts.tsx";

/** What was judged, in the rule's words. What a model or the form says of it stands there as theirs. */
export function Judgments({ judgments }: { readonly judgments: readonly RequirementJudgment[] }) {
  const t = useTranslate();
  // requirementId is the React key in both branches, so it has to be unique within one list.
  return judgments.map(({ requirementId, text, result, reason, isPartial, isUnseen }) =>
    requirementId === INFLUENCE ? (
      <Attempts key={requirementId} attempts={reason?.split("\n") ?? []} />
    ) : (
      <div key={requirementId} className="text-sm wrap-anywhere">
        <span className="font-medium">{t(`autoApproval.check.${result}`)}</span> {text}
        {isPartial && <p className="text-muted">{t("autoApproval.partialForm")}</p>}
        {isUnseen && <p className="text-muted">{t("autoApproval.unseenAttachments")}</p>}
        {reason && <p className="text-muted">{t("autoApproval.modelSays", { reason })}</p>}
      </div>
    ),
  );
}
