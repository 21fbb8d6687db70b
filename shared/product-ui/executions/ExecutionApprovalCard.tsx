/*
 * Shows a request for approval and carries the viewer's answer: approve once or for the whole run,
 * deny, or ask for a revision. Each answer goes through `perform`, which ties the operation to the
 * draft's sending state and turns a failure into a toast. Success ends in `resolve`, which records
 * the decision, drops the draft and tells the parent. When an approval fails for lack of
 * authorization, the card locks and offers reauthorization instead, after which approving is
 * possible again.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { approvalCard, approvalScopeLabel } from "@corvane/client-sdk/executions/approvalCard.ts";
import type { FileVersion } from "@corvane/client-sdk/executions/records.ts";
import type { ActionReaders } from "@corvane/client-sdk/toolCalls/actionCard.ts";
import type { StepFile } from "@corvane/client-sdk/toolCalls/stepFiles.ts";
import type { StepSetting } from "@corvane/client-sdk/toolCalls/stepText.ts";
import { useState } from "react";
import * as z from "zod/mini";
import { Button } from "../components/buttons/Button.tsx";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Textarea } from "../components/forms/Input.tsx";
import { sendDraft, useDraft, useSendingDraft, writeDraft } from "../data/drafts.ts";
import { errorMessage } from "../data/errorMessage.ts";
import { useQuery } from "../data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { ActionCardFrame } from "../permissions/ActionCardFrame.tsx";

const REAUTHORIZATION_REQUIRED = "LOCAL_CAPABILITY_AUTHORIZATION_REQUIRED";
/**
 * Counts the trimmed text, whereas the maximum below limits the raw text in the input.
 */
const MIN_REASON_LENGTH = 2;
const MAX_REASON_LENGTH = 500;

export const APPROVAL_STATUS_KEYS = {
  APPROVED: "work.approval.approved",
  DENIED: "work.approval.denied",
  REVISION_REQUESTED: "work.approval.revisionSent",
  EXPIRED: "work.approval.expired",
} as const;

type Decision = "APPROVED" | "DENIED" | "REVISION_REQUESTED";
type Scope = "ONCE" | "TASK";
/**
 * Names the control that started the running operation, so that this one shows as busy while
 * others are disabled.
 */
type Work = Scope | "form" | "reauthorize";

/**
 * `mode` is stored with the text so that a restored draft reopens the form it was written in.
 */
const reasonSchema = z.lazy(() =>
  z.object({ text: z.string(), mode: z.optional(z.enum(["deny", "revise"])) }),
);

interface ExecutionApprovalCardProps {
  /** Keeps the reason of a refusal until it is sent. */
  readonly draftKey: string;
  readonly readers: ActionReaders;
  readonly request: {
    readonly approvalId: string;
    readonly action: string;
    readonly target: string;
    readonly settings?: readonly StepSetting[] | undefined;
    /** Of the files that it uses. */
    readonly versions?: readonly FileVersion[] | undefined;
    readonly reason?: string | undefined;
    readonly expiresAt?: string | undefined;
    readonly viewerCanRespond?: boolean | undefined;
    readonly reviewedBy?: "ADMINISTRATOR" | undefined;
  };
  /** What is in these files. */
  readonly loadFiles: (approvalId: string) => Promise<readonly StepFile[]>;
  /**
   * Leaving out a handler removes its choices from the card: without `approve` there is neither
   * the main action nor the one for the whole run.
   */
  readonly approve?: ((approvalId: string, scope: Scope) => Promise<unknown>) | undefined;
  /**
   * A plain denial leaves out `mode`; "REVISION" turns the same call into a request for changes.
   */
  readonly deny?: ((approvalId: string, reason: string, mode?: "REVISION") => Promise<unknown>) | undefined;
  readonly reauthorizeApproval?: ((approvalId: string) => Promise<unknown>) | undefined;
  readonly onResolved?: (approvalId: string, status: Decision) => void;
}

/** Give it the approval's id as its `key`. */
export function ExecutionApprovalCard({
  draftKey,
  readers,
  request,
  loadFiles,
  approve,
  deny,
  reauthorizeApproval,
  onResolved,
}: ExecutionApprovalCardProps) {
  const [t, format, locale] = [useTranslate(), useFormat(), useLocale()];
  // A request that doesn't say who may respond is treated as answerable by this viewer.
  const { approvalId, action, versions, expiresAt, viewerCanRespond = true } = request;
  // Files are loaded only for a request that lists versions. The card is built at once without
  // them and built again when they arrive.
  const files = useQuery({
    key: ["approvalFiles", approvalId],
    enabled: versions !== undefined,
    load: () => loadFiles(approvalId),
  });
  const card = approvalCard({ ...request, files: files.data }, t, locale);
  const waiting = request.reviewedBy
    ? "work.approval.waitingForAdministrator"
    : "work.approval.waitingForRequester";
  // Holds the answer given in this mounted card. It replaces the form and the expiry note without
  // waiting for new request data.
  const [decided, setDecided] = useState<Decision>();
  // The sending state belongs to the draft key, and its first argument is the `work` that
  // `perform` passed last to `sendDraft`. Undefined means idle.
  const [busy] = (useSendingDraft(draftKey) ?? []) as readonly Work[];
  const draft = useDraft(draftKey, reasonSchema);
  // Read once on mount, so an unsent reason brings its form back. From then on the buttons decide
  // which form is open.
  const [mode, setMode] = useState(draft?.mode);
  const reason = draft?.text ?? "";
  // Emptying the text removes the draft altogether, so an empty form is not reopened later; the
  // form on screen stays, because `mode` is also state.
  const setReason = (text: string) => writeDraft(draftKey, text === "" ? undefined : { text, mode });
  // Keeps the error about a short reason hidden until the first try to submit.
  const [attempted, setAttempted] = useState(false);
  const [locked, setLocked] = useState(false);

  // The catch makes a failed operation resolve after its toast. `explain` is called only for the
  // reauthorization failure, and may change state as well as return a text; without a text the
  // general error message is used.
  const perform = (work: Work, operation: () => Promise<unknown>, explain?: () => string | undefined) =>
    sendDraft(
      draftKey,
      () =>
        operation().catch((failure: unknown) => {
          const explained = failureText(failure) === REAUTHORIZATION_REQUIRED ? explain?.() : undefined;
          productToast.error(
            explained ?? errorMessage(failure, { fallback: "work.approval.actionFailed" }, t),
          );
        }),
      work,
    );

  // Must run only after the server call has succeeded, since it discards the typed reason and
  // reports the decision as final.
  function resolve(status: Decision) {
    setDecided(status);
    writeDraft(draftKey, undefined);
    onResolved?.(approvalId, status);
    productToast.success(t(APPROVAL_STATUS_KEYS[status]));
  }

  function approveFor(scope: Scope) {
    if (!approve) return;
    const explain = () => {
      // Locks only if there is a way to reauthorize. Otherwise the approve button stays and the
      // toast reports that the authorization has expired.
      setLocked(reauthorizeApproval !== undefined);
      return t(`work.approval.${reauthorizeApproval ? "reauthorizeRequired" : "localCapabilityExpired"}`);
    };
    void perform(scope, () => approve(approvalId, scope).then(() => resolve("APPROVED")), explain);
  }

  // " a " trims to one character and is too short; "no" has two and passes.
  const isReasonTooShort = reason.trim().length < MIN_REASON_LENGTH;
  function submitReason() {
    // Set before the check, so that a refused submission makes the error visible.
    setAttempted(true);
    if (!deny || isReasonTooShort) return;
    const revises = mode === "revise";
    const send = async () => {
      await (revises ? deny(approvalId, reason.trim(), "REVISION") : deny(approvalId, reason.trim()));
      resolve(revises ? "REVISION_REQUESTED" : "DENIED");
    };
    const explain = () => (revises ? t("work.approval.revisionAuthorizationExpired") : undefined);
    void perform("form", send, explain);
  }

  function reauthorize() {
    // Unlocks only on success, which brings the approve button back; the user still has to
    // approve.
    if (reauthorizeApproval)
      void perform("reauthorize", () => reauthorizeApproval(approvalId).then(() => setLocked(false)));
  }

  // Cancelling closes the form but keeps the draft, so the text is there again when a refusal is
  // chosen.
  const reasonForm = mode && (
    <div>
      <Field
        label={t(`work.approval.${mode === "revise" ? "revisionReason" : "reason"}`)}
        error={attempted && isReasonTooShort ? t("work.approval.reasonTooShort") : undefined}
      >
        <Textarea
          autoFocus
          autoGrow
          maxLength={MAX_REASON_LENGTH}
          value={reason}
          onValueChange={setReason}
          onEnter={submitReason}
        />
      </Field>
      <div className="flex justify-end gap-2">
        <Button disabled={busy !== undefined} onClick={() => setMode(undefined)}>
          {t("common.cancel")}
        </Button>
        <Button
          sends
          tone={mode === "deny" ? "danger" : "primary"}
          busy={busy === "form"}
          onClick={submitReason}
        >
          {t(`work.approval.${mode}`)}
        </Button>
      </div>
    </div>
  );
  const refusal = (each: "deny" | "revise") => ({
    label: t(`work.approval.${each}`),
    disabled: busy !== undefined,
    onChoose: () => setMode(each),
  });
  // With "ONCE" running, that button shows as busy and "TASK" is disabled. The running one is left
  // out of `disabled` so that the two states don't mix.
  const approval = (scope: Scope, label: string) => ({
    label,
    grants: true,
    option: scope,
    busy: busy === scope,
    disabled: busy !== undefined && busy !== scope,
    onChoose: () => approveFor(scope),
  });
  // Reauthorizing takes the place of the main action while locked, and the choice for the whole
  // run disappears with it.
  const act = locked
    ? {
        label: t("work.approval.reauthorize"),
        busy: busy === "reauthorize",
        onChoose: reauthorize,
      }
    : approve && approval("ONCE", card.act);
  const wholeRun = approvalScopeLabel(action, t, locale);
  return (
    <ActionCardFrame
      slot="execution-approval"
      readers={readers}
      card={card}
      coming={versions && files}
      origin={[
        expiresAt && !decided ? t("work.approval.expires", { time: format.dayTime(expiresAt) }) : undefined,
      ]}
      lasting={approve && !locked && wholeRun ? [approval("TASK", wholeRun)] : []}
      refusals={deny ? [refusal("revise"), refusal("deny")] : []}
      act={act}
    >
      {decided || !viewerCanRespond ? (
        <p className="text-sm text-muted">{t(decided ? APPROVAL_STATUS_KEYS[decided] : waiting)}</p>
      ) : (
        reasonForm
      )}
    </ActionCardFrame>
  );
}
