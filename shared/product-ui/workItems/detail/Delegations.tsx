/*
 * Lists the delegations of a work item page by page, each as a card with its state, result, files
 * and the decisions that are open to the user. Accepting is sent at once, while rework and
 * cancelling first ask for a text in a dialog. A card that belongs to a plan can open a sheet with
 * all delegations of that plan, drawn with the same card. List and sheet keep their data under a
 * common key, which a decision invalidates, and both also reload when the scope reports changed
 * delegations.
 */
import { workCollaborationErrorKey } from "@corvane/client-sdk/workItems/errorKeys.ts";
import {
  parseDelegationArtifacts,
  resultTextWithoutFiles,
} from "@corvane/client-sdk/workItems/delegationArtifacts.ts";
import type { WorkDelegation } from "@corvane/client-sdk/workItems/delegations.ts";
import { workbenchAttachmentMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { useState } from "react";
import { ActorAvatar } from "../../actors/ActorAvatar.tsx";
import { Button } from "../../components/buttons/Button.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge, type BadgeTone } from "../../components/feedback/Badge.tsx";
import { Field, FieldMessage } from "../../components/forms/Field.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { NumberedPagination } from "../../components/lists/NumberedPagination.tsx";
import { DecidedTextContext } from "../../components/text/decidedText.ts";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { errorMessage } from "../../data/errorMessage.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { ResultValueView } from "../../executions/ResultValueView.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { DetailSection } from "./DetailSection.tsx";
import { useWorkItemPorts } from "./ports.ts";
import { useDetailScope } from "./scope.ts";

/**
 * Also the limit for showing the pagination: 10 delegations fit without it, and 11 make two pages.
 */
const PAGE_SIZE = 10;

/**
 * Typed over the whole set of states, so a new state fails the type check until it has a tone.
 */
const TONES: Readonly<Record<WorkDelegation["status"], BadgeTone>> = {
  RUNNING: "accent",
  SUBMITTED: "warning",
  FAILED: "danger",
  ACCEPTED: "success",
  CANCELLED: "neutral",
};

type Action = WorkDelegation["allowedActions"][number];

/**
 * The common beginning of the keys for the list and for a plan, which add the paging or the plan
 * id.
 */
const delegationsKey = (workItemId: string) => ["workItems", "delegations", workItemId] as const;

/**
 * Decisions follow `allowedActions`, not the status, so what a user may do is settled by the data.
 * Each card has its own mutation and dialog, so an error or a busy button stays with the
 * delegation it concerns.
 */
function DelegationCard({
  delegation,
  onOpenPlan,
}: {
  readonly delegation: WorkDelegation;
  /**
   * Left out inside the plan's own sheet, where a link to the same plan would lead nowhere new.
   */
  readonly onOpenPlan?: (planId: string) => void;
}) {
  const t = useTranslate();
  const { delegations, FileCards, onOpenWorkItemDetail } = useWorkItemPorts();
  const {
    id,
    workItemId,
    childWorkItemId,
    planId,
    delegateId,
    delegateName,
    delegateType,
    status,
    task,
    reason,
    reworkCount,
  } = delegation;
  // The action whose dialog is open. ACCEPT is excluded because it needs no text from the user.
  const [asked, setAsked] = useState<Exclude<Action, "ACCEPT">>();
  const [text, setText] = useState("");
  // Clears the text too, so that an instruction begun for rework doesn't turn up as the reason for
  // cancelling.
  const close = () => {
    setAsked(undefined);
    setText("");
  };
  // Sends the version of the delegation as shown, so the decision refers to the state that the
  // user saw. Accepting passes a fixed, translated reason, while the other two pass the typed
  // text.
  const decide = useMutation(
    (action: Action) =>
      action === "ACCEPT"
        ? delegations.accept(id, delegation.version, t("work.delegation.acceptReason"))
        : delegations[action === "REWORK" ? "rework" : "cancel"](id, delegation.version, text),
    {
      invalidates: [delegationsKey(workItemId)],
      // Known collaboration failures have their own messages; others go through the general lookup
      // with a fallback. The text appears in the dialog while one is open, otherwise beside the
      // buttons.
      errors(failure) {
        const key = workCollaborationErrorKey(failure);
        return key ? t(key) : errorMessage(failure, { fallback: "work.notice.operationFailed" }, t);
      },
      inlineError: true,
      onSuccess: close,
    },
  );
  // Files are read out of the delivery text; without a delivery, an empty text is parsed. The same
  // list is used below to take the files out of the result summary, so that they aren't shown
  // twice.
  const artifacts = parseDelegationArtifacts(delegation.delivery ?? "");
  // The result is shown while it awaits a decision or after a failure. Files follow another rule:
  // they appear for SUBMITTED and stay for ACCEPTED, but not for FAILED.
  const showsResult = status === "SUBMITTED" || status === "FAILED";
  // An accepted delegation shows no reason, and a cancelled one shows it without the rework count.
  // Files are opened under the child work item when there is one, otherwise under the delegating
  // item. The buttons keep the order cancel, rework, accept, whatever the order in
  // `allowedActions`.
  return (
    <li data-slot="delegation" className="grid grid-cols-1 gap-2 rounded-lg border border-line px-3 py-2.5">
      <div className="flex items-center gap-2">
        <ActorAvatar actor={{ id: delegateId, type: delegateType, name: delegateName }} />
        <span className="shrink-0 font-medium">{delegateName}</span>
        <span title={task} className="grow truncate text-sm text-muted">
          {childWorkItemId ? (
            <TextButton className="font-normal" onClick={() => onOpenWorkItemDetail(childWorkItemId)}>
              {task}
            </TextButton>
          ) : (
            task
          )}
        </span>
        {planId && onOpenPlan && (
          <TextButton className="shrink-0 text-sm" onClick={() => onOpenPlan(planId)}>
            {t("work.delegation.plan")}
          </TextButton>
        )}
        <Badge dot tone={TONES[status]}>
          {t(`work.delegation.status.${status}`)}
        </Badge>
      </div>
      {status !== "ACCEPTED" && reason && (
        <p className="text-sm text-muted">
          {status !== "CANCELLED" && `${t("work.delegation.reworkCount", { count: reworkCount })} · `}
          {reason}
        </p>
      )}
      {showsResult && (
        <DecidedTextContext value={delegation.allowedActions.includes("ACCEPT")}>
          <ResultValueView value={resultTextWithoutFiles(delegation.resultSummary ?? "", artifacts)} />
        </DecidedTextContext>
      )}
      {(status === "SUBMITTED" || status === "ACCEPTED") && artifacts.length > 0 && (
        <FileCards
          workItemId={childWorkItemId ?? workItemId}
          files={artifacts.map((file) => ({
            ...file,
            mediaType: workbenchAttachmentMediaType(file.fileName),
          }))}
        />
      )}
      {delegation.allowedActions.length > 0 && (
        <div className="flex flex-wrap items-center gap-2">
          <FieldMessage invalid className="grow">
            {!asked && decide.errorText}
          </FieldMessage>
          {(["CANCEL", "REWORK", "ACCEPT"] as const)
            .filter((action) => delegation.allowedActions.includes(action))
            .map((action) => (
              <Button
                key={action}
                size="compact"
                tone={action === "ACCEPT" ? "primary" : action === "CANCEL" ? "ghost" : "secondary"}
                busy={decide.pendingInputs.includes(action)}
                onClick={() => (action === "ACCEPT" ? decide.mutate(action) : setAsked(action))}
              >
                {t(`work.delegation.${action}`)}
              </Button>
            ))}
        </div>
      )}
      {asked && (
        <FormDialog
          title={t(`work.delegation.${asked}`)}
          description={`${delegateName} · ${task}`}
          submitLabel={t(`work.delegation.${asked}`)}
          submitDisabled={text.trim() === ""}
          dangerous={asked === "CANCEL"}
          busy={decide.isPending}
          error={decide.errorText}
          onSubmit={() => decide.mutate(asked)}
          onClose={close}
        >
          <Field label={t(`work.delegation.${asked === "REWORK" ? "instruction" : "cancelReason"}`)}>
            <Textarea maxLength={asked === "REWORK" ? 4000 : 500} value={text} onValueChange={setText} />
          </Field>
        </FormDialog>
      )}
    </li>
  );
}

/**
 * Loads the plan only once the sheet is open. A decision made on a card in here invalidates the
 * key of the work item, the same one as for a decision in the list.
 */
function PlanSheet({ planId, onClose }: { readonly planId: string; readonly onClose: () => void }) {
  const t = useTranslate();
  const { delegations } = useWorkItemPorts();
  const { workItemId, collaboration } = useDetailScope();
  // The title needs no data, so the sheet can open at once; the squad's name follows when the plan
  // has loaded.
  const plan = useQuery({
    key: [...delegationsKey(workItemId), planId],
    load: () => delegations.loadPlan(planId),
    invalidateOn: [collaboration.onDelegationsChanged],
  });
  return (
    <Sheet
      size="large"
      title={t("work.delegation.plan")}
      description={plan.data?.squadName}
      onClose={onClose}
    >
      <AsyncView query={plan}>
        {(loaded) => (
          <ul className="grid grid-cols-1 gap-2">
            {loaded.delegations.map((each) => (
              <DelegationCard key={each.id} delegation={each} />
            ))}
          </ul>
        )}
      </AsyncView>
    </Sheet>
  );
}

/** Work that was handed to agents, and waits for a person to accept it or to send it back. */
export function Delegations() {
  const t = useTranslate();
  const { delegations } = useWorkItemPorts();
  const { workItemId, collaboration } = useDetailScope();
  // Kept as one object because it is part of the query key, is spread into the pagination and is
  // replaced whole when the page changes.
  const [paging, setPaging] = useState({ page: 1, pageSize: PAGE_SIZE });
  // The sheet is open for as long as this is set.
  const [planId, setPlanId] = useState<string>();
  // Each page has its own key. `keepPrevious` leaves the old page in view while the next one
  // loads, so the section doesn't vanish at the check below.
  const found = useQuery({
    key: [...delegationsKey(workItemId), paging],
    load: () => delegations.page(paging.page, paging.pageSize),
    invalidateOn: [collaboration.onDelegationsChanged],
    keepPrevious: true,
  });
  // Without delegations, and during the first load, the section is left out. An error still gets
  // through, so that `AsyncView` can show it.
  if (!found.data?.total && !found.error) return undefined;
  return (
    <DetailSection title={t("work.delegation.title")} meta={found.data?.total}>
      <AsyncView query={found}>
        {({ items, total }) => (
          <>
            <ul className="grid grid-cols-1 gap-2">
              {items.map((each) => (
                <DelegationCard key={each.id} delegation={each} onOpenPlan={setPlanId} />
              ))}
            </ul>
            {total > PAGE_SIZE && <NumberedPagination {...paging} total={total} onChange={setPaging} />}
          </>
        )}
      </AsyncView>
      {planId && <PlanSheet planId={planId} onClose={() => setPlanId(undefined)} />}
    </DetailSection>
  );
}
