/*
 * Starts a trial run of a worker from a typed prompt and shows its progress. The prompt is kept in
 * the draft store, so it outlasts the sheet; a successful start clears it and hands the run to the
 * parent through onRun. The parent passes it back as run, and TestRun follows it by its attemptId
 * until it ends. The composer stays in the footer throughout, so a further test can be started,
 * which takes the place of the one shown.
 */
import type { AgentRunStart } from "@corvane/client-sdk/agents/activity.ts";
import { MAX_AGENT_PROMPT_LENGTH } from "@corvane/client-sdk/agents/limits.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import { isTerminalExecutionState } from "@corvane/client-sdk/executions/records.ts";
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import { withoutGaps } from "@corvane/client-sdk/text/ownText.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import CircleStop from "lucide-react/icons/circle-stop";
import FlaskConical from "lucide-react/icons/flask-conical";
import Play from "lucide-react/icons/play";
import * as z from "zod/mini";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { writtenField } from "../../components/forms/whoWrote.ts";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useDraft, writeDraft } from "../../data/drafts.ts";
import { ExecutionStateBadge } from "../../executions/ExecutionStateBadge.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useAgentsScreen } from "../context.ts";
import { WORKER_ERRORS } from "../errors.ts";
import { useWrite } from "../writes.ts";
import { RunLog, useRunProgress } from "./RunLog.tsx";

/** Kept by the worker's page, so that closing the sheet doesn't lose it. */
export type WorkerTest = AgentRunStart & { readonly prompt: string };

/**
 * A stored draft is read through this schema. Both fields are needed: writtenField edits the pair,
 * and withoutGaps gets it whole when the test starts.
 */
const promptSchema = z.object({ text: z.string(), userText: z.string() });
const NO_PROMPT = { text: "", userText: "" };

function TestRun({ run }: { readonly run: WorkerTest }) {
  const t = useTranslate();
  const { api, openExecution } = useAgentsScreen();
  const { attemptId, model, skillCount, mcpCount } = run;
  // No version is passed, since each snapshot from loadTest brings its own state. RunSheet needs
  // one because its state comes from the table.
  const progress = useRunProgress(attemptId, (afterSeq) => api.loadTest(attemptId, afterSeq));
  const cancel = useWrite(() => api.cancelTest(attemptId), {
    errors: { fallback: "agents.test.cancelFailed" },
    successMessage: t("agents.test.cancelled"),
  });
  // Until the first snapshot arrives, the state returned by the start call decides the badge and
  // the button.
  const state = progress.data?.state ?? run.state;
  // The auto bottom margin takes up the free space, so a short run sits at the top of the reversed
  // column instead of at its bottom. The button offers to cancel until the state is terminal, then
  // opens the execution.
  return (
    <div className="mb-auto grid gap-3 *:min-w-0">
      <p className="max-w-4/5 justify-self-end rounded-lg bg-fill px-3 py-2 whitespace-pre-wrap">
        {run.prompt}
      </p>
      <RunLog progress={progress} />
      <div className="flex min-h-7 items-center gap-3">
        <ExecutionStateBadge
          state={state}
          waitsForModel={progress.data?.waitsForModel}
          awaySince={progress.data?.awaySince}
          omissions={progress.data?.omissions}
        />
        <span className="mr-auto truncate text-sm text-muted">
          {t("agents.test.setup", {
            model: plainModelName(model) || t("agents.model.default"),
            skills: skillCount,
            servers: mcpCount,
          })}
        </span>
        {isTerminalExecutionState(state) ? (
          <Button size="compact" onClick={() => openExecution(attemptId)}>
            {t("agents.runs.openExecution")}
          </Button>
        ) : (
          <Button size="compact" icon={CircleStop} busy={cancel.isPending} onClick={() => cancel.mutate()}>
            {t("agents.test.cancel")}
          </Button>
        )}
      </div>
    </div>
  );
}

interface TestSheetProps {
  readonly worker: Agent;
  /**
   * Shows a warning above the prompt: the start call sends only the worker's id and version, so
   * edits still in the form take no part in the test.
   */
  readonly hasUnsavedChanges: boolean;
  readonly run: WorkerTest | undefined;
  /**
   * The parent must keep the run and pass it back, as the sheet holds no copy.
   */
  readonly onRun: (run: WorkerTest) => void;
  readonly onClose: () => void;
}

export function TestSheet({ worker, hasUnsavedChanges, run, onRun, onClose }: TestSheetProps) {
  const t = useTranslate();
  const { api, draftPrefix } = useAgentsScreen();
  // One draft for each worker, so a prompt written for one does not turn up in the sheet of
  // another.
  const promptKey = `${draftPrefix}:${worker.id}:test`;
  const written = useDraft(promptKey, promptSchema) ?? NO_PROMPT;
  // The trimmed text is what gets checked, sent and shown with the run. The field keeps the
  // untrimmed text, so a space typed between two words is not taken away.
  const prompt = trimText(written.text);
  const start = useWrite(() => api.startTest(worker.id, worker.version, prompt, withoutGaps(written)), {
    errors: { ...WORKER_ERRORS, fallback: "agents.test.startFailed" },
    inlineError: true,
    // The start result has no prompt, so it is added here for TestRun to show. The field is
    // read-only while the call is pending, which keeps the user from typing text that clearing the
    // draft would lose.
    onSuccess(started) {
      writeDraft(promptKey, undefined);
      onRun({ ...started, prompt });
    },
  });
  // Enter gets here without passing the disabled button, so the empty prompt must be checked
  // again.
  const submit = () => prompt !== "" && start.mutate();
  // Emptying the field removes the draft instead of storing an empty one, and NO_PROMPT then
  // stands in for it.
  const composer = (
    <div className="grid w-full gap-2">
      {hasUnsavedChanges && <Alert tone="warning">{t("agents.test.unsaved")}</Alert>}
      <FormError text={start.errorText} />
      <div className="flex items-end gap-2">
        <Textarea
          autoFocus
          autoGrow
          aria-label={t("agents.test.prompt")}
          placeholder={t("agents.test.prompt")}
          className="min-h-16"
          readOnly={start.isPending}
          maxLength={MAX_AGENT_PROMPT_LENGTH}
          {...writtenField(written, (next) => writeDraft(promptKey, next.text === "" ? undefined : next))}
          onEnter={submit}
        />
        <Button tone="primary" icon={Play} busy={start.isPending} disabled={prompt === ""} onClick={submit}>
          {t("agents.test.start")}
        </Button>
      </div>
    </div>
  );
  return (
    // A reversed column stays scrolled to its end while the log grows.
    <Sheet
      size="large"
      title={t("agents.test.title", { name: worker.name })}
      footer={composer}
      bodyClassName="flex flex-col-reverse"
      onClose={onClose}
    >
      {run ? (
        <TestRun key={run.attemptId} run={run} />
      ) : (
        <EmptyState
          icon={FlaskConical}
          title={t("agents.test.empty")}
          description={t("executionLocation.requesterRuntimeOnlyDescription")}
        />
      )}
    </Sheet>
  );
}
