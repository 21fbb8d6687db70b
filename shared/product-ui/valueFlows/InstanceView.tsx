/*
 * Shows one running or finished value flow: its stages in a line, the content of the selected
 * stage, and the data it was started with. The instance is loaded by id, while names, operations
 * and bindings come from the published flow; the two are matched by stage and operation ids. Only
 * the current stage of an active instance can be worked on, by completing operations and then
 * advancing with optional evidence. Both writes send the instance's version and, if they fail,
 * look at the server's state before reporting an error.
 */
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { valueFlowInstanceTitle } from "@corvane/client-sdk/valueFlows/launchInputs.ts";
import type {
  PublishedValueFlow,
  ValueFlowInstance,
  ValueFlowOperation,
} from "@corvane/client-sdk/valueFlows/records.ts";
import ArrowRight from "lucide-react/icons/arrow-right";
import Check from "lucide-react/icons/check";
import CircleCheck from "lucide-react/icons/circle-check";
import CircleDashed from "lucide-react/icons/circle-dashed";
import Download from "lucide-react/icons/download";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { cn } from "../components/cn.ts";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { CompletionStatusBadge } from "../components/feedback/CompletionStatusBadge.tsx";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Textarea } from "../components/forms/Input.tsx";
import { DescriptionItem, DescriptionItems, DescriptionList } from "../components/layout/DescriptionList.tsx";
import { PageBody } from "../components/layout/Page.tsx";
import { Section } from "../components/layout/Section.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import { useDraftMutation } from "../data/useDraftMutation.ts";
import { useMutation } from "../data/useMutation.ts";
import { useQuery } from "../data/useQuery.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { loadErrors, useNotices, useValueFlows, VALUE_FLOWS } from "./context.ts";
import { useEntryDraft } from "./entryDraft.ts";
import { MetricNameInput } from "./MetricNameInput.tsx";

interface InstanceProps {
  readonly instance: ValueFlowInstance;
  readonly flow: PublishedValueFlow;
}

function StageLine({
  flow: { stages },
  instance: { currentStageIndex, status },
  shown,
  onShow,
}: InstanceProps & { readonly shown: number; readonly onShow: (index: number) => void }) {
  const t = useTranslate();
  return (
    <ol aria-label={t("valueFlow.stages")} className="flex shrink-0 items-center gap-2 overflow-x-auto py-1">
      {stages.map(({ id, name }, index) => {
        // With four stages and current index 1, stage 0 is done, 1 is current, and 2 and 3 are
        // still to come. Once the status is COMPLETED all four count as done, including the one
        // the index still points to.
        const isDone = index < currentStageIndex || status === "COMPLETED";
        // Current is where the work stands, shown apart from the stage being looked at:
        // aria-current marks the first, aria-pressed the second, and they can be different stages.
        const isCurrent = index === currentStageIndex && !isDone;
        return (
          <li key={id} className="flex min-w-fit grow items-center gap-2 last:grow-0">
            <button
              type="button"
              aria-current={isCurrent ? "step" : undefined}
              aria-pressed={index === shown}
              className="flex max-w-48 items-center gap-2 rounded-md px-2 py-1 hover:bg-fill aria-pressed:bg-fill focus-visible:-outline-offset-2"
              onClick={() => onShow(index)}
            >
              <span
                className={cn(
                  "grid size-5 shrink-0 place-items-center rounded-full text-xs tabular-nums",
                  isDone && "bg-success-soft text-success-ink",
                  isCurrent && "bg-accent text-on-accent",
                  !isDone && !isCurrent && "bg-fill-strong text-muted",
                )}
              >
                {isDone ? <Check aria-hidden="true" className="size-3" /> : index + 1}
              </span>
              <span className={cn("truncate", isCurrent ? "font-medium" : "text-muted")}>{name}</span>
            </button>
            {index < stages.length - 1 && <span aria-hidden="true" className="h-px min-w-4 grow bg-line" />}
          </li>
        );
      })}
    </ol>
  );
}

/** A failure may only mean that the response was lost. */
async function unlessArrived(write: Promise<unknown>, hasArrived: () => Promise<boolean>): Promise<void> {
  // Takes a write that is already under way, so nothing is sent a second time here. If it fails,
  // hasArrived tells from fresh data whether it took effect, in which case the failure is
  // swallowed.
  try {
    await write;
  } catch (failure) {
    // If the check fails too, that counts as not arrived. What is thrown is the first failure, so
    // the user sees why the write failed and not why the check did.
    if (!(await hasArrived().catch(() => false))) throw failure;
  }
}

function CompleteOperationDialog({
  instance: { id, version },
  operation,
  onClose,
}: {
  readonly instance: ValueFlowInstance;
  readonly operation: ValueFlowOperation;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const { api } = useValueFlows();
  // The draft is kept per instance and operation, so notes for two operations do not mix.
  const { draftKey, value: note, change, clear } = useEntryDraft(id, operation.id);
  // Recognises our own completion by operation and note together. An entry with another note was
  // written by someone else and must not pass as our success. The note is trimmed exactly as it is
  // when sent, or the comparison would fail on a trailing space.
  const isOwnEntry = (entry: ValueFlowInstance["operationLog"][number]) =>
    entry.operationId === operation.id && entry.note === trimText(note);
  const send = useDraftMutation(
    draftKey,
    () =>
      unlessArrived(api.completeOperation(id, version, operation.id, trimText(note)), async () =>
        (await api.getInstance(id)).operationLog.some(isOwnEntry),
      ),
    {
      ...useNotices("valueFlow.notice.operationCompleted", "valueFlow.notice.operationFailed"),
      inlineError: true,
      // The draft is cleared only once the completion went through, so a failed attempt does not
      // cost the user the note.
      onSuccess() {
        clear();
        onClose();
      },
    },
  );
  // A note is mandatory: the button stays disabled while the field holds only blanks.
  return (
    <FormDialog
      busy={send.isPending}
      error={send.errorText}
      onSubmit={send.mutate}
      onClose={onClose}
      title={operation.name}
      submitLabel={t("valueFlow.operation.complete")}
      submitDisabled={note.trim() === ""}
    >
      <Field label={t("valueFlow.operation.note")}>
        <Textarea
          autoFocus
          autoGrow
          maxLength={2000}
          value={note}
          onValueChange={(value) => change({ value })}
        />
      </Field>
    </FormDialog>
  );
}

function Operations({
  instance,
  operations,
  editable,
}: {
  readonly instance: ValueFlowInstance;
  readonly operations: readonly ValueFlowOperation[];
  /**
   * True only for the current stage of an active instance. Otherwise the list shows what was done
   * without offering completion.
   */
  readonly editable: boolean;
}) {
  const t = useTranslate();
  // The operation whose dialog is open; undefined closes it.
  const [completing, setCompleting] = useState<ValueFlowOperation>();
  // Indexes the log by operation for the lookups below. If an operation were logged twice, the
  // later entry in the log would be shown.
  const entries = new Map(instance.operationLog.map((entry) => [entry.operationId, entry]));
  return (
    <Section title={t("valueFlow.operations")}>
      <ul className="divide-y divide-line rounded-lg border border-line">
        {operations.map((operation) => {
          // The presence of an entry drives the whole row: with one it shows the check mark, note
          // and time; without one, the dashed circle and, if editable, the button.
          const entry = entries.get(operation.id);
          const Mark = entry ? CircleCheck : CircleDashed;
          return (
            <li key={operation.id} className="flex items-start gap-2.5 px-3 py-1.5">
              <Mark
                aria-hidden="true"
                className={cn("mt-1.5 size-4 shrink-0", entry ? "text-success-ink" : "text-muted")}
              />
              <div className="min-w-0 grow">
                <p className="flex min-h-7 items-center gap-2">
                  <span className="min-w-0 wrap-anywhere">{operation.name}</span>
                  {!operation.required && <Badge>{t("valueFlow.operation.optional")}</Badge>}
                </p>
                {entry && (
                  <p className="text-sm wrap-anywhere whitespace-pre-wrap text-muted">{entry.note}</p>
                )}
              </div>
              {entry && (
                <RelativeTime value={entry.completedAt} className="mt-1 shrink-0 text-sm text-muted" />
              )}
              {!entry && editable && (
                <Button
                  size="compact"
                  aria-label={`${t("valueFlow.operation.complete")}: ${operation.name}`}
                  onClick={() => setCompleting(operation)}
                >
                  {t("valueFlow.operation.complete")}
                </Button>
              )}
            </li>
          );
        })}
      </ul>
      {completing && (
        <CompleteOperationDialog
          instance={instance}
          operation={completing}
          onClose={() => setCompleting(undefined)}
        />
      )}
    </Section>
  );
}

/**
 * Collects the evidence for the current stage and moves the instance on. Evidence is one pair of
 * name and value, which may be left empty unless the stage requires it.
 */
function NextStage({ instance: { id, version, currentStageIndex, operationLog }, flow }: InstanceProps) {
  const t = useTranslate();
  const { api } = useValueFlows();
  // The stage index is part of the draft's identity, so text typed for one stage does not turn up
  // in the next.
  const { draftKey, key, value, change, clear } = useEntryDraft(id, currentStageIndex);
  const stage = flow.stages[currentStageIndex];
  const completed = new Set(operationLog.map(({ operationId }) => operationId));
  // Only required operations of this stage hold it up. If A and B are required and C is optional,
  // a log with A alone still blocks, while A and B together suffice.
  const isBlocked = flow.operations.some(
    (operation) => operation.stageId === stage?.id && operation.required && !completed.has(operation.id),
  );
  // Looks at the value alone, which is enough for the button: a value without a name is caught on
  // submit by the pair check.
  const isMissingEvidence = stage?.completionEvidenceRequired === true && value.trim() === "";
  const advance = useDraftMutation(
    draftKey,
    async () => {
      const [name, text] = [key.trim(), value.trim()];
      // Both or neither must be given. "weight" with "12" passes, and so do two empty fields,
      // which send {}; "weight" without a value throws before any request is made.
      if ((name === "") !== (text === "")) throw new Error("VALUE_FLOW_EVIDENCE_PAIR_REQUIRED");
      await unlessArrived(api.advance(id, version, name === "" ? {} : { [name]: text }), async () => {
        const latest = await api.getInstance(id);
        // From index 1, a latest index of 2 shows that the stage is over. The status is checked as
        // well, so finishing the last stage is recognised even if the index does not grow.
        const isOver = latest.currentStageIndex > currentStageIndex || latest.status === "COMPLETED";
        const entries = latest.completionEvidence.filter(({ stageId }) => stageId === stage?.id);
        // Someone else may have advanced the stage, so being over is not proof when evidence was
        // entered: our pair has to be among the stage's entries. Without evidence there is nothing
        // to lose, and being over is enough.
        return isOver && (name === "" || entries.some(({ evidence }) => evidence[name] === text));
      });
    },
    { ...useNotices("valueFlow.notice.advanced", "valueFlow.notice.advanceFailed"), onSuccess: clear },
  );
  // Changes only the button's icon and text. Finishing sends the same advance call as moving to
  // the next stage.
  const isLast = currentStageIndex === flow.stages.length - 1;
  return (
    <Section
      title={t("valueFlow.evidence")}
      description={stage?.completionEvidenceRequired && t("valueFlow.stage.needsEvidence")}
    >
      <div className="grid grid-cols-[1fr_2fr] gap-x-3">
        <Field label={t("valueFlow.evidence.key")}>
          <MetricNameInput
            readOnly={advance.isPending}
            metrics={flow.metrics}
            value={key}
            onValueChange={(next) => change({ key: next })}
          />
        </Field>
        <Field label={t("valueFlow.evidence.value")}>
          <Textarea
            readOnly={advance.isPending}
            autoGrow
            rows={1}
            className="min-h-8 py-1"
            maxLength={2000}
            value={value}
            onValueChange={(next) => change({ value: next })}
          />
        </Field>
      </div>
      <div className="flex items-center justify-end gap-3">
        {isBlocked && <span className="text-sm text-muted">{t("valueFlow.stage.blocked")}</span>}
        <Button
          tone="primary"
          icon={isLast ? Check : ArrowRight}
          busy={advance.isPending}
          disabled={isBlocked || isMissingEvidence}
          onClick={() => advance.mutate()}
        >
          {t(isLast ? "valueFlow.stage.finish" : "valueFlow.stage.next")}
        </Button>
      </div>
    </Section>
  );
}

function Stage({ instance, flow, index }: InstanceProps & { readonly index: number }) {
  const t = useTranslate();
  const stage = flow.stages[index];
  // An index outside the flow's stages renders nothing.
  if (!stage) return undefined;
  // Bindings, operations and submissions all carry a stageId, so one test filters all three lists.
  const belongs = ({ stageId }: { readonly stageId: string }) => stageId === stage.id;
  const bindings = flow.bindings.filter(belongs);
  const operations = flow.operations.filter(belongs);
  const submissions = instance.completionEvidence.filter(belongs);
  // The status matters too, because a completed instance still has a current index and would
  // otherwise offer its stage for editing.
  const isCurrent = instance.status === "ACTIVE" && index === instance.currentStageIndex;
  return (
    <>
      {bindings.length > 0 && (
        <DescriptionList className="shrink-0">
          {bindings.map(({ key, value }, position) => (
            <DescriptionItem key={position} label={key}>
              <span className="wrap-anywhere whitespace-pre-wrap">{value}</span>
            </DescriptionItem>
          ))}
        </DescriptionList>
      )}
      {operations.length > 0 && (
        <Operations instance={instance} operations={operations} editable={isCurrent} />
      )}
      {submissions.length > 0 && (
        <Section title={t("valueFlow.evidence")}>
          <DescriptionList>
            {submissions.map(({ id, evidence }) => (
              <DescriptionItems key={id} values={evidence} />
            ))}
          </DescriptionList>
        </Section>
      )}
      {isCurrent && <NextStage instance={instance} flow={flow} />}
    </>
  );
}

/** What it was started with, and when. */
function Basics({ instance: { inputs, startedAt, completedAt } }: Pick<InstanceProps, "instance">) {
  const [t, format] = [useTranslate(), useFormat()];
  // The title is taken out so that it does not appear in the list again, as the heading is built
  // from the same inputs. The key gets a translated label, and whatever remains is listed under
  // its own input names.
  const { businessObjectTitle: _title, businessObjectKey: key, ...others } = inputs;
  return (
    <Section title={t("valueFlow.editor.step.basic")}>
      <DescriptionList>
        {key !== undefined && <DescriptionItems values={{ [t("valueFlow.launch.key")]: key }} />}
        <DescriptionItems values={others} />
        <DescriptionItem label={t("valueFlow.startedAt")}>{format.dateTime(startedAt)}</DescriptionItem>
        {completedAt && (
          <DescriptionItem label={t("valueFlow.completedAt")}>{format.dateTime(completedAt)}</DescriptionItem>
        )}
      </DescriptionList>
    </Section>
  );
}

function Instance({ instance, flow }: InstanceProps) {
  const t = useTranslate();
  const { api } = useValueFlows();
  // Until a stage is picked the state is undefined, and the default follows the instance's current
  // stage. After a click the chosen index stays, even when the data reloads.
  const [shown = instance.currentStageIndex, setShown] = useState<number>();
  // Only the error texts are taken from the notices. The success message depends on the result, so
  // it is shown by hand below.
  const { errors } = useNotices("valueFlow.notice.evidenceExported", "valueFlow.notice.evidenceExportFailed");
  const save = useMutation(() => api.exportEvidence(instance.id), {
    errors,
    // The export can end without a file being saved and without failing; then no success message
    // appears.
    onSuccess: (isSaved) => isSaved && productToast.success(t("valueFlow.notice.evidenceExported")),
  });
  // The flow's name is repeated below the heading only when the title differs from it. Further
  // down, the stage is keyed by its index, so switching stages discards an open completion dialog
  // along with the old stage.
  const title = valueFlowInstanceTitle(instance.inputs, flow.name);
  return (
    <PageBody narrow>
      <div className="flex shrink-0 items-start gap-3">
        <div className="min-w-0 grow">
          <div className="flex min-h-8 items-center gap-2">
            <h2 className="truncate text-lg font-semibold">{title}</h2>
            <CompletionStatusBadge
              status={instance.status}
              label={t(`valueFlow.status.${instance.status}`)}
            />
          </div>
          {title !== flow.name && <p className="truncate text-sm text-muted">{flow.name}</p>}
        </div>
        <Button icon={Download} busy={save.isPending} onClick={() => save.mutate()}>
          {t("valueFlow.evidence.save")}
        </Button>
      </div>
      <StageLine instance={instance} flow={flow} shown={shown} onShow={setShown} />
      <Stage key={shown} instance={instance} flow={flow} index={shown} />
      <Basics instance={instance} />
    </PageBody>
  );
}

/**
 * Loads the instance and leaves waiting and failure to AsyncView. The key on the current stage
 * index remounts the view whenever the instance advances, which drops a stage picked earlier:
 * someone who finishes stage 1 is taken to stage 2 instead of staying on the old one.
 */
export function InstanceView({ id, flow }: { readonly id: string; readonly flow: PublishedValueFlow }) {
  const { api } = useValueFlows();
  const query = useQuery({ key: [VALUE_FLOWS, "instance", id], load: () => api.getInstance(id) });
  return (
    <AsyncView query={query} errors={loadErrors}>
      {(instance) => <Instance key={instance.currentStageIndex} instance={instance} flow={flow} />}
    </AsyncView>
  );
}
