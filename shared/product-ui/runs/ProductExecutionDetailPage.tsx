/*
 * Shows one run in full, with its commands in the header and its notices, figures, task, log and
 * files below. The header reads detail.data directly and stands outside AsyncView, so it is there
 * before the run has loaded; Content is rendered with the loaded data only. Changes go through
 * control, either by the shared command button or by the cancel dialog, and both invalidate the
 * RUNS key. The page itself loads nothing: the query, the pending input and the navigation come
 * from its props.
 */
import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { isBudgetReason } from "@corvane/client-sdk/executions/records.ts";
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import { MAX_CANCEL_REASON_LENGTH, type ExecutionDetail } from "@corvane/client-sdk/runs/runs.ts";
import CircleStop from "lucide-react/icons/circle-stop";
import Clock from "lucide-react/icons/clock";
import Coins from "lucide-react/icons/coins";
import MessageSquare from "lucide-react/icons/message-square";
import Wrench from "lucide-react/icons/wrench";
import { useState, type ReactNode } from "react";
import { AgentAvatar } from "../agents/AgentAvatar.tsx";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { AttachmentDownloadLink } from "../components/files/AttachmentDownloadLink.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Textarea } from "../components/forms/Input.tsx";
import { useMemberNames } from "../components/identity/memberDirectory.ts";
import { Page, PageBody, PageHeader } from "../components/layout/Page.tsx";
import { Section } from "../components/layout/Section.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useMutation } from "../data/useMutation.ts";
import type { AsyncState } from "../data/useQuery.ts";
import { ExecutionLog } from "../executions/ExecutionLog.tsx";
import { ExecutionMetricTile } from "../executions/ExecutionMetricTile.tsx";
import { QueueNotice } from "../executions/QueueNotice.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { RunCommandButton, RUNS, type RunControl } from "./RunCommandButton.tsx";
import { runDuration, RunStateBadge } from "./runFacts.tsx";

interface ProductExecutionDetailPageProps {
  readonly detail: AsyncState<ExecutionDetail>;
  /**
   * Without it, neither the command button nor the cancel button is shown.
   */
  readonly control: RunControl | undefined;
  /** The approval or question that the execution is waiting for. */
  readonly pendingInput: ReactNode;
  /**
   * Handed down to the link of each file, which calls for the address itself.
   */
  readonly downloadUrl: (file: FileRecord) => string;
  readonly onOpenWorkItem: (workItemId: string) => void;
  readonly onBack: () => void;
}

/**
 * Opens a dialog that demands a reason before it cancels. The submit button stays disabled while
 * the reason is blank, so \"  \" is not enough, but what is sent is the text as typed, with its
 * outer spaces.
 */
function CancelButton({ onCancel }: { readonly onCancel: (reason: string) => Promise<void> }) {
  const t = useTranslate();
  // Also tells whether the dialog is open: undefined is closed, and \"\" is open with nothing
  // typed yet. A test for truth instead of undefined would keep the dialog from opening.
  const [reason, setReason] = useState<string>();
  // The error is shown in the dialog, by errorText, where the user can try again.
  const cancellation = useMutation(onCancel, {
    invalidates: [[RUNS]],
    inlineError: true,
    successMessage: t("runs.cancelled"),
    // Closes on success only, so a failed try keeps the dialog and the typed reason.
    onSuccess: () => setReason(undefined),
  });
  return (
    <>
      <Button icon={CircleStop} onClick={() => setReason("")}>
        {t("runs.cancel")}
      </Button>
      {reason !== undefined && (
        <FormDialog
          dangerous
          title={t("runs.cancel")}
          description={t("runs.cancelHint")}
          submitLabel={t("runs.cancel")}
          submitDisabled={reason.trim() === ""}
          busy={cancellation.isPending}
          error={cancellation.errorText}
          onSubmit={() => cancellation.mutate(reason)}
          onClose={() => setReason(undefined)}
        >
          <Field label={t("runs.reason")}>
            <Textarea maxLength={MAX_CANCEL_REASON_LENGTH} value={reason} onValueChange={setReason} />
          </Field>
        </FormDialog>
      )}
    </>
  );
}

/**
 * Gets the whole loaded detail spread into its props, so execution, messages and files are present
 * here and need no checks for loading.
 */
function Content({
  execution,
  messages,
  files,
  downloadUrl,
  pendingInput,
}: ExecutionDetail & Pick<ProductExecutionDetailPageProps, "downloadUrl" | "pendingInput">) {
  const t = useTranslate();
  const format = useFormat();
  const { state, usage, failureSafeMessage, cancelReason } = execution;
  // Undefined until the run has both started and finished, so a running one shows a dash in its
  // tile rather than a time that stands still.
  const duration = runDuration(execution);
  // Each entry is icon, label and finished text. Tokens are input and output together: 1200 and
  // 300 count as 1500 before they are shortened. The labels serve as React keys and must differ
  // from each other.
  const metrics = [
    [Clock, t("runs.duration"), duration === undefined ? "—" : format.duration(duration)],
    [MessageSquare, t("runs.modelCalls"), format.number(usage.modelCalls)],
    [Wrench, t("runs.toolCalls"), format.number(usage.toolCalls)],
    [Coins, t("runs.tokens"), format.compactNumber(usage.inputTokens + usage.outputTokens)],
  ] as const;
  // The system cancels with a code, people with a sentence.
  const said = cancelReason && !/^[A-Z]+(?:_[A-Z]+)+$/.test(cancelReason) ? cancelReason : undefined;
  // A spent budget comes first, since its code would otherwise be hidden like the rest. For other
  // reasons, \"LEASE_LOST\" has the form of a code and shows no notice, while \"Wrong branch\" is
  // shown as written; so is \"STOP\", as a code needs an underscore. An empty reason shows
  // nothing.
  const reason = isBudgetReason(cancelReason) ? t("runs.budgetSpent") : said;
  // The log counts as live in the state RUNNING only. The pending input stands right below it, so
  // that the question follows the messages that led to it, and the files come last.
  return (
    <>
      <QueueNotice execution={execution} />
      {failureSafeMessage && <Alert>{failureSafeMessage}</Alert>}
      {reason && (
        <Alert tone="info" title={t("runs.reason")}>
          {reason}
        </Alert>
      )}
      <div className="grid grid-cols-2 gap-2 min-[1100px]:grid-cols-4">
        {metrics.map(([icon, label, value]) => (
          <ExecutionMetricTile key={label} icon={icon} label={label} value={value} />
        ))}
      </div>
      <Section title={t("runs.task")}>
        <p className="wrap-break-word whitespace-pre-wrap">{execution.taskBrief}</p>
      </Section>
      <Section title={t("runs.log")}>
        {messages.length > 0 ? (
          <ExecutionLog
            messages={messages}
            live={state === "RUNNING"}
            files={files}
            omissions={execution.omissions}
            showFinalResponse
          />
        ) : (
          <p className="text-muted">{t("runs.noMessages")}</p>
        )}
      </Section>
      {pendingInput}
      {files.length > 0 && (
        <Section title={t("runs.files")}>
          <div className="flex flex-wrap gap-2">
            {files.map((file) => (
              <AttachmentDownloadLink
                key={file.id}
                attachment={file}
                attachmentDownloadLabel={visibleFileName(file.fileName)}
                attachmentUrl={downloadUrl}
              />
            ))}
          </div>
        </Section>
      )}
    </>
  );
}

export function ProductExecutionDetailPage(props: ProductExecutionDetailPageProps) {
  const { detail, control, pendingInput, downloadUrl, onOpenWorkItem, onBack } = props;
  const t = useTranslate();
  const format = useFormat();
  const nameOf = useMemberNames();
  // Undefined until the detail has loaded. Until then the header has a general title and no
  // description, avatar, badge or commands.
  const run = detail.data?.execution;
  // May be missing even on a loaded run; then there is no button to open the work item.
  const workItemId = run?.workItemId;
  // Empty parts of the description are filtered out before joining, so a missing one leaves no
  // stray separator. The commands need a control and a run without finishedAt; a finished one
  // keeps just the link to its work item.
  return (
    <Page>
      <PageHeader
        title={run?.workerName ?? t("nav.runs")}
        description={
          run &&
          [
            nameOf(run.requesterId, t("permissions.formerMember")),
            format.dateTime(run.createdAt),
            plainModelName(run.model ?? ""),
          ]
            .filter(Boolean)
            .join(" · ")
        }
        leading={
          run && (
            <AgentAvatar
              size="large"
              agent={{ id: run.workerId, name: run.workerName, workerKind: run.workerKind }}
            />
          )
        }
        meta={run && <RunStateBadge run={run} />}
        onBack={onBack}
        actions={
          <>
            {workItemId && (
              <Button onClick={() => onOpenWorkItem(workItemId)}>{t("runs.openWorkItem")}</Button>
            )}
            {run && control && !run.finishedAt && (
              <>
                <RunCommandButton run={run} control={control} />
                <CancelButton onCancel={(reason) => control.cancelExecution(run.id, reason)} />
              </>
            )}
          </>
        }
      />
      <PageBody narrow>
        <AsyncView query={detail} errors={{ fallback: "runs.detail.loadFailed" }}>
          {(loaded) => <Content {...loaded} downloadUrl={downloadUrl} pendingInput={pendingInput} />}
        </AsyncView>
      </PageBody>
    </Page>
  );
}
