import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import {
  approvalActionLabel,
  summarizeApprovalToolTarget,
} from "@corvane/client-sdk/executions/approvalTexts.ts";
import { executionToolKind } from "@corvane/client-sdk/executions/toolCalls.ts";
import ShieldQuestionMark from "lucide-react/icons/shield-question-mark";
import { useId, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Textarea } from "../components/forms/Input.tsx";
import { useFormat, useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { ExecutionDetailBlock } from "./ExecutionDetailBlock.tsx";

const REAUTHORIZATION_REQUIRED = "LOCAL_CAPABILITY_AUTHORIZATION_REQUIRED";
const MIN_REASON_LENGTH = 2;
const MAX_REASON_LENGTH = 500;

export const APPROVAL_STATUS_KEYS = {
  APPROVED: "work.approval.approved",
  DENIED: "work.approval.denied",
  REVISION_REQUESTED: "work.approval.revisionSent",
  EXPIRED: "work.approval.expired",
} as const;

/** The local runtime names its tool as the action. */
const TOOL_ACTIONS: Readonly<Record<string, string>> = {
  COMMAND: "TOOL",
  WRITE_FILES: "FILESYSTEM",
  WEB: "NETWORK",
  BROWSER: "NETWORK",
};

type Decision = "APPROVED" | "DENIED" | "REVISION_REQUESTED";
type Scope = "ONCE" | "TASK";

interface ExecutionApprovalCardProps {
  readonly request: {
    readonly approvalId: string;
    readonly action: string;
    readonly target: string;
    readonly reason?: string | undefined;
    readonly expiresAt?: string | undefined;
    readonly viewerCanRespond?: boolean | undefined;
    readonly reviewedBy?: "ADMINISTRATOR" | undefined;
  };
  readonly approve?: ((approvalId: string, scope: Scope) => Promise<unknown>) | undefined;
  readonly deny?: ((approvalId: string, reason: string, mode?: "REVISION") => Promise<unknown>) | undefined;
  readonly reauthorizeApproval?: ((approvalId: string) => Promise<unknown>) | undefined;
  readonly onResolved?: (approvalId: string, status: Decision) => void;
}

/** Give it the approval's id as its `key`. It never takes the focus: a key meant for a comment must not approve. */
export function ExecutionApprovalCard({
  request,
  approve,
  deny,
  reauthorizeApproval,
  onResolved,
}: ExecutionApprovalCardProps) {
  const [t, format, locale] = [useTranslate(), useFormat(), useLocale()];
  const titleId = useId();
  const { approvalId, action, target, expiresAt, viewerCanRespond = true } = request;
  const waiting = request.reviewedBy
    ? "work.approval.waitingForAdministrator"
    : "work.approval.waitingForRequester";
  const [decided, setDecided] = useState<Decision>();
  const [busy, setBusy] = useState<Scope | "form" | "reauthorize">();
  const [mode, setMode] = useState<"deny" | "revise">();
  const [reason, setReason] = useState("");
  const [attempted, setAttempted] = useState(false);
  const [locked, setLocked] = useState(false);

  async function perform(
    work: typeof busy,
    operation: () => Promise<unknown>,
    explain?: () => string | undefined,
  ) {
    setBusy(work);
    try {
      await operation();
      return true;
    } catch (failure) {
      const explained = failureText(failure) === REAUTHORIZATION_REQUIRED ? explain?.() : undefined;
      productToast.error(explained ?? t("work.approval.actionFailed"));
      return false;
    } finally {
      setBusy(undefined);
    }
  }

  function resolve(status: Decision) {
    setDecided(status);
    onResolved?.(approvalId, status);
    productToast.success(t(APPROVAL_STATUS_KEYS[status]));
  }

  async function approveFor(scope: Scope) {
    if (!approve || busy) return;
    const explain = () => {
      setLocked(reauthorizeApproval !== undefined);
      return t(`work.approval.${reauthorizeApproval ? "reauthorizeRequired" : "localCapabilityExpired"}`);
    };
    if (await perform(scope, () => approve(approvalId, scope), explain)) resolve("APPROVED");
  }

  const isReasonTooShort = reason.trim().length < MIN_REASON_LENGTH;
  async function submitReason() {
    setAttempted(true);
    if (!deny || busy || isReasonTooShort) return;
    const revises = mode === "revise";
    const send = () =>
      revises ? deny(approvalId, reason.trim(), "REVISION") : deny(approvalId, reason.trim());
    const explain = () => (revises ? t("work.approval.revisionAuthorizationExpired") : undefined);
    if (await perform("form", send, explain)) resolve(revises ? "REVISION_REQUESTED" : "DENIED");
  }

  async function reauthorize() {
    if (reauthorizeApproval && (await perform("reauthorize", () => reauthorizeApproval(approvalId))))
      setLocked(false);
  }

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
          onEnter={() => void submitReason()}
        />
      </Field>
      <div className="flex justify-end gap-2">
        <Button disabled={busy !== undefined} onClick={() => setMode(undefined)}>
          {t("common.cancel")}
        </Button>
        <Button
          tone={mode === "deny" ? "danger" : "primary"}
          busy={busy === "form"}
          onClick={() => void submitReason()}
        >
          {t(`work.approval.${mode}`)}
        </Button>
      </div>
    </div>
  );
  const buttons = (
    <div className="flex flex-wrap justify-end gap-2">
      {deny &&
        (["deny", "revise"] as const).map((each) => (
          <Button key={each} tone="ghost" disabled={busy !== undefined} onClick={() => setMode(each)}>
            {t(`work.approval.${each}`)}
          </Button>
        ))}
      {locked ? (
        <Button tone="primary" busy={busy === "reauthorize"} onClick={() => void reauthorize()}>
          {t("work.approval.reauthorize")}
        </Button>
      ) : (
        approve && (
          <>
            <Button busy={busy === "TASK"} onClick={() => void approveFor("TASK")}>
              {t("work.approval.task")}
            </Button>
            <Button tone="primary" busy={busy === "ONCE"} onClick={() => void approveFor("ONCE")}>
              {t("work.approval.once")}
            </Button>
          </>
        )
      )}
    </div>
  );
  const summary = summarizeApprovalToolTarget(target, locale);
  return (
    <section
      data-slot="execution-approval"
      aria-labelledby={titleId}
      className="flex flex-col gap-2.5 rounded-lg border border-warning-ink/40 bg-surface p-3 animate-appear"
    >
      <div className="flex flex-wrap items-center gap-2">
        <ShieldQuestionMark aria-hidden="true" className="size-4.5 shrink-0 text-warning-ink" />
        <h3 id={titleId} className="font-medium">
          {t("work.approval.title")}
        </h3>
        <Badge>{approvalActionLabel(TOOL_ACTIONS[executionToolKind(action)] ?? action, t)}</Badge>
        {expiresAt && !decided && (
          <span className="ml-auto text-xs text-muted">
            {t("work.approval.expires", { time: format.time(expiresAt) })}
          </span>
        )}
      </div>
      {summary && <p>{summary}</p>}
      {request.reason && <p className="text-sm text-muted">{request.reason}</p>}
      <ExecutionDetailBlock body={target} />
      {decided || !viewerCanRespond ? (
        <p className="text-sm text-muted">{t(decided ? APPROVAL_STATUS_KEYS[decided] : waiting)}</p>
      ) : (
        (reasonForm ?? buttons)
      )}
    </section>
  );
}
