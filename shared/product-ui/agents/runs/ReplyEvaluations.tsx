/*
 * Shows the criteria for judging a worker's replies, above the evaluations already stored. The
 * criteria are one entry among the worker's parameters, so the text is split off for display and
 * merged back in when the dialog saves through updateWorker. The evaluations come from the caller,
 * and nothing is loaded here. The only local state is whether the dialog is open.
 */
import { REPLY_CRITERIA_PARAMETER, type StoredReplyEvaluation } from "@corvane/client-sdk/agents/activity.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import BadgeCheck from "lucide-react/icons/badge-check";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { may, useAgentsScreen } from "../context.ts";
import { updateWorker } from "../form/draft.ts";
import { TextDialog } from "../TextDialog.tsx";

export function ReplyEvaluations({
  worker,
  evaluations,
}: {
  readonly worker: Agent;
  readonly evaluations: readonly StoredReplyEvaluation[];
}) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  const [isEditing, setEditing] = useState(false);
  // A worker without the entry reads as an empty string, which shows as "none" in muted text and
  // gives the dialog an empty start.
  const { [REPLY_CRITERIA_PARAMETER]: criteria = "", ...others } = worker.parameters;
  // The other parameters are sent along with the edited one, as key and value pairs. Spreading an
  // empty string adds nothing, so clearing the text drops the entry instead of storing it empty:
  // with others { a: "1" } and text "", the list is [["a", "1"]].
  const save = (text: string) =>
    updateWorker(api, worker, {
      parameters: Object.entries({ ...others, ...(text && { [REPLY_CRITERIA_PARAMETER]: text }) }),
    });
  const title = t("digitalEmployees.evaluation.criteria");
  // The purpose and each failed dimension become part of a translation key, so a new value needs
  // its text under digitalEmployees.evaluation. Dimensions also serve as React keys and must not
  // repeat within one evaluation. The dialog is mounted only while editing, so each opening starts
  // from the current criteria.
  return (
    <>
      <Section
        title={title}
        description={t("digitalEmployees.evaluation.hint")}
        actions={
          may(worker, "UPDATE") && (
            <Button size="compact" onClick={() => setEditing(true)}>
              {t("common.edit")}
            </Button>
          )
        }
      >
        <p
          className={cn(
            "rounded-lg bg-fill/60 px-4 py-3 whitespace-pre-wrap",
            criteria === "" && "text-muted",
          )}
        >
          {criteria || t("common.none")}
        </p>
      </Section>
      {evaluations.length === 0 ? (
        <EmptyState icon={BadgeCheck} title={t("digitalEmployees.evaluation.empty")} />
      ) : (
        <ul className="divide-y divide-line rounded-lg border border-line">
          {evaluations.map(({ id, passed, purpose, failedDimensions, createdAt }) => (
            <li key={id} className="flex items-center gap-2 px-4 py-2.5">
              <Badge tone={passed ? "success" : "danger"}>
                {t(passed ? "digitalEmployees.evaluation.passed" : "digitalEmployees.evaluation.failed")}
              </Badge>
              <span>{t(`digitalEmployees.evaluation.${purpose}`)}</span>
              {failedDimensions.map((dimension) => (
                <Badge key={dimension}>{t(`digitalEmployees.evaluation.${dimension}`)}</Badge>
              ))}
              <RelativeTime value={createdAt} className="ml-auto text-sm text-muted" />
            </li>
          ))}
        </ul>
      )}
      {isEditing && (
        <TextDialog
          mayBeEmpty
          title={title}
          label={title}
          initialText={criteria}
          maxLength={4000}
          successMessage={t("agents.notice.updated")}
          onSave={save}
          onClose={() => setEditing(false)}
        />
      )}
    </>
  );
}
