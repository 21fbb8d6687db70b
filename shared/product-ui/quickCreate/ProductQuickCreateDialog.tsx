/*
 * Collects a new work item, written by hand or meant for an agent, and submits it. The draft
 * belongs to the caller: edits go out through onDraftChange and come back as props, and each
 * render derives from them the plan that the checks and the submission use. useSubmission carries
 * out the plan and reports its progress or a problem, during which the fields are locked. A
 * finished item is then opened, or the dialog closes, or the draft is emptied for the next one.
 */
import { userTextOf } from "@corvane/client-sdk/text/namedAddresses.ts";
import type { ActorOption } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import {
  areWorkersKnown,
  type QuickCreateCandidates,
  type QuickCreateCategory,
} from "@corvane/client-sdk/quickCreate/candidates.ts";
import { QUICK_CREATE_MODES } from "@corvane/client-sdk/quickCreate/records.ts";
import { acceptanceCriteriaOf, isWithinAcceptanceLimit } from "@corvane/client-sdk/quickCreate/request.ts";
import { isAttachableSize } from "@corvane/client-sdk/workItems/attachments.ts";
import CircleDashed from "lucide-react/icons/circle-dashed";
import Paperclip from "lucide-react/icons/paperclip";
import SlidersHorizontal from "lucide-react/icons/sliders-horizontal";
import { useEffect, useLayoutEffect, useRef, useState, type ComponentProps } from "react";
import { flushSync } from "react-dom";
import { ActorAvatar } from "../actors/ActorAvatar.tsx";
import { ActorPicker } from "../actors/ActorPicker.tsx";
import type { ActorSource } from "../actors/selection.ts";
import { isCopyingFiles } from "../attachments/copying.ts";
import { pickFiles } from "../attachments/pickFiles.ts";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import { Input } from "../components/forms/Input.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import {
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../components/overlays/Dialog.tsx";
import { FileDropZone } from "../composer/FileDropZone.tsx";
import { MessageEditor, type MessageEditorHandle } from "../composer/MessageEditor.tsx";
import { DesensitizationToggle } from "../desensitization/DesensitizationToggle.tsx";
import { useStableCallback } from "../data/useStableCallback.ts";
import type { Wording } from "../i18n/useShownText.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import type { QuickCreatePreset } from "../quickActions/quickCreateRequests.ts";
import { EntryAttachments, entryFileKey } from "../workAttachments/EntryAttachments.tsx";
import { useCloudPreparation, type CloudPreparationPort } from "../workItems/cloudPreparation.ts";
import {
  FieldButton,
  WorkPriorityPicker,
  WorkProjectPicker,
  WorkStatusPicker,
} from "../workItems/fields/pickers.tsx";
import { WorkDatePicker } from "../workItems/fields/WorkDatePicker.tsx";
import { LocalExecutionAlert, type LocalExecution } from "./LocalExecutionAlert.tsx";
import { inMode, newDraft, planCreation, type QuickCreateDraft, type QuickCreatePlan } from "./draft.ts";
import { ACCEPTANCE_FIELD, QuickCreateOptions } from "./QuickCreateOptions.tsx";
import { draftTitleField } from "./draftTitleField.ts";
import { useSubmission, type CreatedItem, type QuickCreatePort } from "./useSubmission.ts";

/**
 * One shared function, because write() recognizes this problem by comparing with it. A function
 * written in place would be a new one each time and not equal.
 */
const requirementRequired: Wording = (t) => t("quickActions.requirementRequired");

/**
 * Agent mode lists these before the members in the assignee picker, manual mode after them.
 */
const WORKER_TYPES = ["AGENT", "DIGITAL_EMPLOYEE", "SQUAD", "ORCHESTRATION"] as const;

/** Whether this computer can run an agent now. */
interface ProductQuickCreateDialogProps {
  readonly draft: QuickCreateDraft;
  /**
   * Gets only the keys that change. To clear a field, its key must be there with the value
   * undefined.
   */
  readonly onDraftChange: (change: Partial<QuickCreateDraft>) => void;
  /** Until the user chooses. */
  readonly defaultAssignees: readonly ActorOption[];
  readonly parent: QuickCreatePreset["parent"];
  readonly candidates: QuickCreateCandidates;
  /**
   * Called once for each failed category, so a retry leaves alone those that have loaded.
   */
  readonly onRetryCandidates: (category: QuickCreateCategory) => void;
  readonly onCreateAgent: () => void;
  readonly actors: ActorSource;
  readonly port: QuickCreatePort;
  readonly localExecution: LocalExecution;
  readonly cloudAvailable: boolean;
  readonly cloudPreparation: CloudPreparationPort;
  /**
   * The context id is `draft:` followed by the draft's redaction id, the same text that the
   * attachments are given.
   */
  readonly saveRedaction: (contextId: string, enabled: boolean) => Promise<unknown>;
  readonly sendBehavior: ComponentProps<typeof MessageEditor>["sendBehavior"];
  /** The item has all that it was given. */
  readonly onCompleted: (item: CreatedItem, plan: QuickCreatePlan) => void;
  /**
   * Used for an item that waits for its repository, and by the button of a problem that names an
   * item.
   */
  readonly onOpenWorkItem: (workItemId: string) => void;
  readonly onClose: () => void;
}

export function ProductQuickCreateDialog(props: ProductQuickCreateDialogProps) {
  const { draft, onDraftChange: change, parent, candidates, actors, localExecution, onClose } = props;
  const [t, format] = [useTranslate(), useFormat()];
  const [showsOptions, setShowsOptions] = useState(false);
  const [keepsOpen, setKeepsOpen] = useState(false);
  const editor = useRef<MessageEditorHandle>(null);
  const titleField = useRef<HTMLInputElement>(null);
  const submitButton = useRef<HTMLButtonElement>(null);
  // Undefined means that the user hasn't chosen yet. An empty list is a choice of nobody, and `??`
  // keeps it from bringing the defaults back.
  const assignees = draft.assignees ?? props.defaultAssignees;
  // Derived on each render, so the checks, the label of the submit button and the submission work
  // from the same plan.
  const plan = planCreation(draft, assignees, parent?.id);
  const isManual = draft.mode === "manual";
  // The title field is rendered in manual mode only. In agent mode its ref is null and the focus
  // goes to the editor.
  const focusFirstField = () => (titleField.current ?? editor.current)?.focus();
  // The creation key is all that the request can name its sandbox by.
  const cloud = useCloudPreparation(
    props.cloudPreparation,
    plan.input.executionLocationOverride === "CLOUD_SANDBOX",
    draft.creationKey,
  );

  const { submit, isPending, progress, problem, setProblem } = useSubmission(props.port, {
    // Takes nothing but the key from a fresh draft; what the user has written stays.
    onKeyUsed: () => change({ creationKey: newDraft(draft.mode).creationKey }),
    onDone(item, done) {
      props.onCompleted(item, done);
      // This comes before the keepsOpen check, so such an item is opened even if the user wants to
      // go on creating. The cloud preparation isn't marked as used in this case.
      if (done.waitsForRepository) return props.onOpenWorkItem(item.id);
      cloud.markUsed();
      if (!keepsOpen) return onClose();
      // Only what belongs to the one item is emptied. Mode, assignees, status, priority, project
      // and due date aren't part of the change and carry over to the next item.
      const { creationKey, title, text, acceptanceCriteria, files } = newDraft(draft.mode);
      change({
        creationKey,
        title,
        text,
        userText: undefined,
        titleUserText: undefined,
        criteriaUserText: undefined,
        isQuoted: undefined,
        descriptionKind: undefined,
        acceptanceCriteria,
        files,
      });
      // The fields are locked until the submission has ended.
      requestAnimationFrame(focusFirstField);
    },
  });
  // Sending locks the fields and with that takes the focus away, from where not even Escape is heard.
  const hasFailed = problem !== undefined && !isPending;
  // Progress can outlast a failed attempt. It then tells a submission that got under way from one
  // that failed before it had any.
  const isStarted = progress !== undefined;
  useEffect(() => {
    if (!hasFailed) return;
    // With progress the fields stay inert and can't take the focus, so it goes to the submit
    // button, which then offers a retry. Without progress the fields are open again, and the text
    // is where the user can go on.
    if (isStarted) submitButton.current?.focus();
    else (titleField.current ?? editor.current)?.focus();
  }, [hasFailed, isStarted]);
  // What is meant for an agent stays undone without one, unless that was chosen.
  const lacksWorker = draft.mode === "agent" && !draft.assignees && assignees.length === 0;
  // The button that creates one goes with the notice, and takes the focus with it.
  useLayoutEffect(() => {
    // When a focused element is removed, the focus falls back to the body or an enclosing
    // container, which contains the submit button. A text field doesn't contain it, so someone who
    // is typing there isn't interrupted.
    const isFocusLost = document.activeElement?.contains(submitButton.current);
    if (!lacksWorker && isFocusLost) (titleField.current ?? editor.current)?.focus();
  }, [lacksWorker]);
  // Decides what the notice about a missing worker offers: a retry for these categories if there
  // are any, otherwise creating an agent.
  const failedWorkers = (["agents", "squads"] as const).filter(
    (category) => candidates.categoryStates[category]?.status === "error",
  );
  // This computer matters only if the plan starts an agent, doesn't wait for a repository and
  // names no other place to run. "checking" counts as unable too, so the submit button stays
  // disabled until the state is "available".
  const cannotRun =
    plan.startsAgent &&
    !plan.waitsForRepository &&
    !plan.input.executionLocationOverride &&
    localExecution.state !== "available";
  const isBlocked = cannotRun || lacksWorker;

  /** What is written answers the complaint that nothing was. */
  function write(typed: Partial<QuickCreateDraft>): void {
    change(typed);
    if (problem?.message === requirementRequired) setProblem(undefined);
  }

  function trySubmit(): void {
    // The disabled button isn't enough, since the key combination and the editor's own submit come
    // here without it. Nothing is sent either while files are still being copied.
    if (isPending || isBlocked || isCopyingFiles()) return;
    // Checked before the text, so if both are wrong the complaint is about the criteria first.
    if (!isWithinAcceptanceLimit(acceptanceCriteriaOf(plan.input.acceptanceCriteria ?? []))) {
      setProblem({ message: (t) => t("work.notice.acceptanceLimitExceeded") });
      // The criteria field exists only while the options are shown. flushSync renders them right
      // away; with a normal state update the lookup on the next line would find nothing if they
      // had been closed.
      flushSync(() => setShowsOptions(true));
      document.getElementsByName(ACCEPTANCE_FIELD)[0]?.focus();
    } else if ((isManual ? draft.title : draft.text).trim() === "") {
      // Manual mode needs a title and agent mode a prompt; spaces alone don't count. A manual item
      // may have an empty description.
      setProblem({ message: requirementRequired });
      focusFirstField();
    } else submit(plan);
  }

  const addFiles = useStableCallback((picked: readonly File[] | null): void => {
    // Files of an unfit size are left out and the others still added: if one of three is refused,
    // two are attached and the problem tells of the size. Null adds no files.
    const accepted = picked?.filter(({ size }) => isAttachableSize(size)) ?? [];
    // Clears an earlier problem, of whatever kind, when no file was refused.
    setProblem(
      accepted.length < (picked?.length ?? 0)
        ? { message: (t) => t("work.attachments.sizeInvalid") }
        : undefined,
    );
    // The Map drops files with the same key. A file that is added again keeps its earlier place in
    // the list, but the newer File object replaces the old one.
    change({
      files: [...new Map([...draft.files, ...accepted].map((file) => [entryFileKey(file), file])).values()],
    });
  });

  // Progress left by a failed attempt keeps the fields locked between attempts too, so a retry
  // isn't mixed with new edits.
  const isLocked = isPending || progress !== undefined;
  const [firstAssignee] = assignees;
  // While the workers are still unknown, having none may just mean that they are loading. The
  // notice that offers to create an agent waits until this is false.
  const isLoadingWorkers = lacksWorker && !areWorkersKnown(candidates);
  // `||` is needed here, not `??`, so that an empty text for no names also leads to the fallback
  // wording.
  const assigneeNames =
    format.list(assignees.map(({ name }) => name)) ||
    t(lacksWorker ? "common.select" : "workItems.field.unassigned");
  // As a constant it keeps its narrowed type inside the click handler below, which TypeScript
  // wouldn't grant to a property of `problem`.
  const { workItemId: problemItemId } = problem ?? {};

  // The dialog can't be closed while a submission is pending, and a click outside doesn't close it
  // at any time. The fields are made inert rather than removed when locked, so what was written
  // stays visible.
  return (
    <Dialog open onOpenChange={() => isPending || onClose()}>
      <DialogContent
        size="large"
        aria-describedby={undefined}
        className="mt-[10vh] max-h-[84vh]"
        onInteractOutside={(event) => event.preventDefault()}
        onOpenAutoFocus={(event) => {
          // The dialog would otherwise focus its first focusable element instead of the field to
          // write in.
          event.preventDefault();
          focusFirstField();
        }}
      >
        <FileDropZone
          className="flex min-h-0 flex-col"
          onFiles={
            isLocked
              ? undefined
              : (dropped) =>
                  void dropped.then(addFiles, () =>
                    setProblem({ message: (t) => t("work.attachments.uploadFailed") }),
                  )
          }
        >
          <form
            className="flex min-h-0 flex-col"
            onSubmit={(event) => {
              // Keeps the browser from sending the form itself, which would load a new page.
              event.preventDefault();
              trySubmit();
            }}
            onKeyDown={(event) => {
              // React events bubble through the component tree, so keys pressed in a popover that
              // is rendered elsewhere in the page arrive here too; contains() asks the real DOM
              // and rules those out. An event that was already handled, for instance by the
              // editor, must not submit a second time.
              const isOwn = event.currentTarget.contains(event.target as Node) && !event.defaultPrevented;
              // Enter alone is left to the focused element; only with Meta or Control does it
              // submit from any field of the form.
              if (!isOwn || event.key !== "Enter" || !(event.metaKey || event.ctrlKey)) return;
              event.preventDefault();
              trySubmit();
            }}
          >
            <DialogHeader className="flex items-center gap-3 pt-4">
              <DialogTitle className="shrink-0">{t("quickActions.createTitle")}</DialogTitle>
              <span className="min-w-0 grow truncate text-sm text-muted">
                {parent &&
                  t("quickActions.childOf", {
                    name: [parent.identifier, parent.title].filter(Boolean).join(" "),
                  })}
              </span>
              <SegmentedControl
                aria-label={t("quickActions.mode.label")}
                choices={QUICK_CREATE_MODES.map((value) => ({
                  value,
                  label: t(`quickActions.mode.${value}`),
                }))}
                value={draft.mode}
                disabled={isLocked}
                onValueChange={(mode) => change(inMode(mode, draft))}
              />
            </DialogHeader>

            <div
              inert={isLocked}
              className="grid min-h-0 grid-cols-1 gap-3 overflow-y-auto px-6 py-1 inert:opacity-60"
            >
              <div data-guide="create-prompt" className="grid grid-cols-1 gap-1">
                {isManual && (
                  <Input
                    ref={titleField}
                    aria-label={t("workItems.field.title")}
                    placeholder={t("workItems.field.title")}
                    className="border-0 bg-transparent p-0 text-lg font-medium outline-none placeholder:text-muted"
                    {...draftTitleField(draft, write)}
                  />
                )}
                <MessageEditor
                  ref={editor}
                  label={t(isManual ? "common.description" : "quickActions.prompt")}
                  placeholder={t(
                    isManual ? "quickActions.descriptionPlaceholder" : "quickActions.promptPlaceholder",
                  )}
                  className={isManual ? "min-h-20" : "min-h-28"}
                  value={draft.text}
                  userText={draft.userText ?? userTextOf(draft)}
                  callsWhoIsPasted
                  onValueChange={(text, userText) => write({ text, userText })}
                  onPasteFiles={addFiles}
                  {...(!isManual && { sendBehavior: props.sendBehavior, onSubmit: trySubmit })}
                />
              </div>
              <EntryAttachments
                redactionContextId={draft.redactionId && `draft:${draft.redactionId}`}
                files={draft.files}
                onRemove={(file) => change({ files: draft.files.filter((each) => each !== file) })}
              />
              <div className="flex flex-wrap items-center gap-1.5">
                <ActorPicker
                  {...actors}
                  // One agent replaces another; a task for people often has several.
                  multiple={isManual}
                  keepOpenOnMoreConfirm={isManual}
                  label={t("workItems.field.assignee")}
                  clearLabel={t("workItems.field.unassigned")}
                  categories={isManual ? ["MEMBER", ...WORKER_TYPES] : [...WORKER_TYPES, "MEMBER"]}
                  selected={assignees}
                  onChange={(chosen) => change({ assignees: chosen })}
                  isUndecided={lacksWorker}
                  onCreateAgent={props.onCreateAgent}
                  trigger={
                    <FieldButton
                      variant="pill"
                      data-guide="create-assignee"
                      aria-label={`${t("workItems.field.assignee")}: ${assigneeNames}`}
                      className="max-w-64"
                    >
                      {firstAssignee ? (
                        <ActorAvatar actor={firstAssignee} />
                      ) : (
                        <CircleDashed aria-hidden="true" className="size-4 text-muted" />
                      )}
                      <span className="truncate">
                        {lacksWorker ? t("workItems.field.assignee") : assigneeNames}
                      </span>
                    </FieldButton>
                  }
                />
                <WorkStatusPicker
                  variant="pill"
                  value={draft.status}
                  onValueChange={(status) => change({ status })}
                />
                <WorkPriorityPicker
                  variant="pill"
                  value={draft.priority}
                  onValueChange={(priority) => change({ priority })}
                />
                <WorkProjectPicker
                  variant="pill"
                  projects={candidates.projects}
                  currentName={
                    parent?.projectName ?? (draft.projectId ? t("workItems.field.project") : undefined)
                  }
                  clearable={!parent?.projectName}
                  value={draft.projectId}
                  onValueChange={(projectId) => change({ projectId })}
                  buttonProps={{ className: "max-w-56" }}
                />
                <WorkDatePicker
                  variant="pill"
                  label={t("workItems.field.dueDate")}
                  value={draft.dueDate || undefined}
                  onChange={(dueDate) => change({ dueDate })}
                />
                <Button
                  size="compact"
                  tone="ghost"
                  icon={SlidersHorizontal}
                  aria-expanded={showsOptions}
                  className="font-normal aria-expanded:bg-fill"
                  onClick={() => setShowsOptions(!showsOptions)}
                >
                  {t("quickActions.moreOptions")}
                </Button>
              </div>
              {showsOptions && (
                <QuickCreateOptions
                  draft={draft}
                  assignees={assignees}
                  actors={actors}
                  startsAgent={plan.startsAgent}
                  cloudAvailable={props.cloudAvailable}
                  onChange={change}
                />
              )}
            </div>

            <div className="grid shrink-0 gap-2 px-6 pt-2 text-sm empty:hidden">
              {/* What is asked of an agent, or was said among a few, looks private here. */}
              {!draft.projectId && !parent && (!isManual || plan.startsAgent || draft.isQuoted) && (
                <p className="text-muted">{t("quickActions.readers")}</p>
              )}
              {candidates.categoryStates.projects?.status === "error" && (
                <Alert
                  tone="warning"
                  action={
                    <Button size="compact" onClick={() => props.onRetryCandidates("projects")}>
                      {t("common.retry")}
                    </Button>
                  }
                >
                  {t("quickActions.projectsFailed")}
                </Alert>
              )}
              {lacksWorker && !isLoadingWorkers && (
                <Alert
                  tone={failedWorkers.length > 0 ? "warning" : "info"}
                  action={
                    failedWorkers.length > 0 ? (
                      <Button size="compact" onClick={() => failedWorkers.forEach(props.onRetryCandidates)}>
                        {t("common.retry")}
                      </Button>
                    ) : (
                      <Button size="compact" onClick={props.onCreateAgent}>
                        {t("agents.create.title")}
                      </Button>
                    )
                  }
                >
                  {t(failedWorkers.length > 0 ? "quickActions.agentsFailed" : "quickActions.noAgents")}
                </Alert>
              )}
              {cannotRun && localExecution.state === "unavailable" && (
                <LocalExecutionAlert localExecution={localExecution} />
              )}
              {problem && (
                <Alert
                  action={
                    problemItemId && (
                      <Button size="compact" onClick={() => props.onOpenWorkItem(problemItemId)}>
                        {t("quickActions.openTask")}
                      </Button>
                    )
                  }
                >
                  {problem.message(t)}
                </Alert>
              )}
            </div>

            <DialogFooter className="mt-3 flex-nowrap gap-3 border-t border-line py-3 pl-4">
              <IconButton
                icon={Paperclip}
                label={t("work.attachments.add")}
                disabled={isLocked}
                onClick={() => void pickFiles().then(addFiles)}
              />
              <DesensitizationToggle
                enabled={draft.redactionId !== undefined}
                disabled={isLocked}
                onChange={async (enabled) => {
                  // Each time it is turned on the draft gets a new id, and turning it off drops
                  // the id. Whether the draft has one is what the toggle shows.
                  const redactionId = enabled ? crypto.randomUUID() : undefined;
                  // Saved before the draft gets the id, so that the draft doesn't name a context
                  // whose setting isn't stored yet. If saving fails, the next line isn't reached
                  // and the draft stays as it was.
                  if (redactionId) await props.saveRedaction(`draft:${redactionId}`, true);
                  change({ redactionId });
                }}
              />
              <span role="status" className="min-w-0 grow truncate text-sm text-muted">
                {isPending && progress?.remainingFiles[0]
                  ? t("quickActions.uploading", { name: progress.remainingFiles[0].name })
                  : isLoadingWorkers
                    ? t("common.loading")
                    : cannotRun &&
                      localExecution.state === "checking" &&
                      t("work.execution.identity.checking")}
              </span>
              <Checkbox checked={keepsOpen} onCheckedChange={setKeepsOpen} className="shrink-0 text-sm">
                {t("quickActions.continueCreating")}
              </Checkbox>
              <Button ref={submitButton} type="submit" tone="primary" busy={isPending} disabled={isBlocked}>
                {t(
                  progress && !isPending
                    ? "common.retry"
                    : (plan.startsAgent || lacksWorker) && !plan.waitsForRepository
                      ? "quickActions.createAndStart"
                      : "common.create",
                )}
              </Button>
            </DialogFooter>
          </form>
        </FileDropZone>
      </DialogContent>
    </Dialog>
  );
}
