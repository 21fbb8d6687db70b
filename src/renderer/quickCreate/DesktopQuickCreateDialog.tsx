/*
 * Runs the quick-create dialog on the desktop: it keeps the draft, offers assignees and carries
 * out the creation through a port. The draft starts from storage or from the preset, and changes
 * to it are written back until it is sent. On submit the port's prepare may ask an orchestration's
 * questions, create makes the item, and finalizeAssignment hands it to a deferred assignee once
 * its files have ids. The answers travel between those three steps in the entry ref. After
 * completion the selection is remembered and a toast links to the item.
 */
import type { QuickCreateInput } from "@corvane/client-sdk/quickCreate/records.ts";
import type { ActorOption } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import { areWorkersKnown } from "@corvane/client-sdk/quickCreate/candidates.ts";
import { createdWorkItemNotice } from "@corvane/client-sdk/workItems/createdNotice.ts";
import { productMyWorkHref } from "@corvane/client-sdk/workItems/myWorkHref.ts";
import { keepFiles, readKeptFiles } from "@corvane/product-ui/attachments/keptFiles.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useMemberNames } from "@corvane/product-ui/components/identity/memberDirectory.ts";
import { readDraft, writeDraft } from "@corvane/product-ui/data/drafts.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { QuickCreatePreset } from "@corvane/product-ui/quickActions/quickCreateRequests.ts";
import {
  newDraft,
  planWithFiles,
  quickCreateDraftSchema,
  type QuickCreateDraft,
  type QuickCreatePlan,
} from "@corvane/product-ui/quickCreate/draft.ts";
import { ProductQuickCreateDialog } from "@corvane/product-ui/quickCreate/ProductQuickCreateDialog.tsx";
import type { CreatedItem, QuickCreatePort } from "@corvane/product-ui/quickCreate/useSubmission.ts";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { DesktopEntryAttachmentPreviewProvider } from "../attachments/DesktopEntryAttachmentPreviewProvider.tsx";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useDesktopSendBehavior } from "../productSettings/sendBehavior.ts";
import { useSaveRedaction } from "../desensitization/useSaveRedaction.ts";
import { pageRoute, RouteContext, useNavigation } from "../shell/context.ts";
import { notifyDesktopWorkItemsChanged } from "../workItems/changedEvent.ts";
import { cloudPreparationPort } from "../workItems/cloudPreparationPort.ts";
import {
  askOrchestrationEntry,
  entryWithFileIds,
  filesOfEntry,
  type OrchestrationEntry,
} from "./orchestrationEntry.ts";
import {
  readRememberedSelection,
  rememberSelection,
  type RememberedSelection,
} from "./rememberedSelection.ts";
import { useActorSource } from "./useActorSource.ts";
import { useDraftAttachments } from "./useDraftAttachments.ts";
import { useLocalExecution } from "./useLocalExecution.ts";
import { useQuickCreateCandidates } from "./useQuickCreateCandidates.ts";

/**
 * The import sits inside the loader, so the agent form isn't part of this dialog's own code.
 */
const WorkerCreation = lazyScreen(
  async () => (await import("../agents/WorkerCreation.tsx")).WorkerCreation,
  null,
);

interface DesktopQuickCreateDialogProps {
  readonly preset: QuickCreatePreset;
  readonly onClose: () => void;
}

/**
 * Turns a preset into a first draft, with the defaults of newDraft for what the preset leaves out.
 */
function draftOf(preset: QuickCreatePreset, remembered: RememberedSelection): QuickCreateDraft {
  // A worker or prompt wins over a title or member, and the last used mode decides only when none
  // is given. { title: "Plan" } gives "manual", { title: "Plan", prompt: "Sum" } gives "agent"; an
  // explicit preset.mode overrides both.
  const implied =
    preset.worker || preset.prompt ? "agent" : preset.title || preset.memberId ? "manual" : remembered.mode;
  const draft = newDraft(preset.mode ?? implied);
  const {
    title = "",
    prompt,
    description = "",
    status = draft.status,
    projectId = "",
    dueDate = "",
    files = draft.files,
  } = preset;
  // A preset title or description counts as quoted text. Unless a prompt comes with it, userText
  // is then emptied, so that the text isn't taken for the user's own words.
  const isQuoted = title !== "" || description !== "";
  const descriptionKind = prompt === undefined ? preset.descriptionKind : undefined;
  return {
    ...draft,
    title,
    text: prompt ?? description,
    userText: prompt === undefined && isQuoted ? "" : preset.userText,
    titleUserText: isQuoted ? "" : undefined,
    isQuoted,
    descriptionKind,
    status,
    projectId,
    dueDate,
    files,
  };
}

export function DesktopQuickCreateDialog({ preset, onClose }: DesktopQuickCreateDialogProps) {
  const t = useTranslate();
  const { quickCreate, workItems, workbench, productSettings } = useBridge();
  const { id: workspaceId, slug } = useWorkspace();
  // Account and workspace together, so that drafts and the remembered selection aren't shared
  // between them.
  const scope = `${useAccount().actorId}:${workspaceId}`;
  const { navigate } = useNavigation();
  const memberName = useMemberNames();
  // Read once per opening; a selection remembered later doesn't alter the defaults of this dialog.
  const [remembered] = useState(() => readRememberedSelection(scope));
  // Each way to open the dialog has a draft of its own, which is kept until it is sent.
  const draftKey = `quick-create:${scope}:${JSON.stringify(preset)}`;
  const [draft, setDraft] = useState(
    () => readDraft(draftKey, quickCreateDraftSchema) ?? draftOf(preset, remembered),
  );
  // The very object the dialog began with. The effect below compares by identity, so just opening
  // the dialog stores nothing.
  const [opened] = useState(draft);
  // Creation key of the draft that was sent. Later changes to that same draft must not bring it
  // back into storage.
  const sentKey = useRef<string>(undefined);
  // False until the stored files have been read. Before that the draft may still have an empty
  // list, and writing it would wipe the stored files.
  const areFilesRead = useRef(false);
  const keep = useCallback(
    (kept: QuickCreateDraft | undefined) => {
      writeDraft(draftKey, kept);
      if (areFilesRead.current) void keepFiles(draftKey, kept?.files ?? []);
    },
    [draftKey],
  );
  useEffect(() => {
    if (draft === opened) return;
    const hasContent = draft.title !== "" || draft.text !== "" || draft.files.length > 0;
    // A draft that has been emptied or sent is removed rather than stored.
    keep(hasContent && sentKey.current !== draft.creationKey ? draft : undefined);
  }, [keep, draft, opened]);
  // After a restart, they come a moment later than the text.
  useEffect(() => {
    // Files already in the draft win over the stored ones. The flag is set first, so the draft
    // change that follows can write files again.
    void readKeptFiles(draftKey).then((files) => {
      areFilesRead.current = true;
      setDraft((current) =>
        current.files.length > 0 || files.length === 0 ? current : { ...current, files },
      );
    });
  }, [draftKey]);

  const { candidates, refresh } = useQuickCreateCandidates();
  // While true, the agent form is shown beside the dialog under a route context for "/agents", not
  // the route the user is on.
  const [isCreatingAgent, setIsCreatingAgent] = useState(false);
  // The form reports only an id, so the agents are loaded again to find the full option. If it
  // isn't among them, the assignees stay as they were.
  async function assignNewAgent(id: string): Promise<void> {
    const { agents } = await refresh("agents");
    const agent = agents.find((each) => each.id === id);
    if (agent) setDraft((current) => ({ ...current, assignees: [agent] }));
  }
  // Only a true answer enables the cloud option; while loading or after a failure it counts as
  // unavailable.
  const cloud = useQuery({
    key: ["workbench", "cloudSandboxAvailable"],
    load: () => workbench.cloudSandboxAvailable(workspaceId),
  });
  const cloudPreparation = useMemo(
    () => cloudPreparationPort(workbench, workspaceId),
    [workbench, workspaceId],
  );

  // A preset worker comes first, then a preset member. Otherwise agent mode suggests somebody, but
  // only once the workers are known.
  function defaultAssignees(): ActorOption[] {
    const { worker, memberId } = preset;
    if (worker) return [worker];
    if (memberId)
      return [{ type: "MEMBER", id: memberId, name: memberName(memberId, t("actorPicker.type.MEMBER")) }];
    if (draft.mode !== "agent" || !areWorkersKnown(candidates)) return [];
    const workers = [...candidates.agents, ...candidates.squads];
    // With agents A and B and a remembered id that is neither, the choice falls on A. With no
    // workers at all nobody is suggested.
    const chosen = workers.find(({ id }) => id === remembered.workerId) ?? workers[0];
    return chosen ? [chosen] : [];
  }

  const entry = useRef<OrchestrationEntry>(undefined);
  /** Asks what an orchestration wants to know, once for the same task. */
  async function askEntry(flowId: string, { prompt, title, description }: QuickCreateInput) {
    // A task without a prompt is described by its title and description, parted by a blank line;
    // an empty one is left out, so "Plan" alone stays "Plan".
    const text = prompt || [title, description].filter(Boolean).join("\n\n");
    const known = entry.current?.input;
    // An answer is reused only for the same orchestration and the same text, so a retry doesn't
    // ask again. If the user gave up, nothing is stored and the next try asks anew.
    if (known?.orchestrationId !== flowId || known.input !== text)
      entry.current = await askOrchestrationEntry(flowId, text);
    return entry.current;
  }

  const { uploadedId, ...attachments } = useDraftAttachments();
  const port: QuickCreatePort = {
    // Returning undefined stops the submission before anything is created, which is what happens
    // when the user leaves the questions unanswered.
    async prepare(plan) {
      const flow = plan.input.assignees?.find(({ type }) => type === "ORCHESTRATION");
      if (!flow || !plan.startsAgent || plan.waitsForRepository) {
        // Clears an answer from an earlier try, which create would otherwise send with a plan that
        // no longer needs it.
        entry.current = undefined;
        return plan;
      }
      const given = await askEntry(flow.id, plan.input);
      // Files given in the form join the plan's files and are uploaded with them.
      return given && planWithFiles(plan, filesOfEntry(given), flow);
    },
    // With a deferred assignee the answer is held back, because its file fields need ids that
    // exist only after the upload.
    create: ({ input }) =>
      quickCreate.create(workspaceId, {
        ...input,
        orchestrationEntryInput: input.deferAssignee ? undefined : entry.current?.input,
      }),
    attachments,
    // The answer goes along only if it belongs to this assignee. Its file fields are then filled
    // with the ids of the uploaded files.
    finalizeAssignment: (
      { id, version },
      assignee,
      { conversationExecution, executionLocationOverride, idempotencyKey = "" },
    ) =>
      quickCreate.finalizeAssignment(
        workspaceId,
        id,
        version,
        assignee,
        entry.current?.input.orchestrationId === assignee.id
          ? entryWithFileIds(entry.current, uploadedId)
          : undefined,
        conversationExecution,
        executionLocationOverride,
        idempotencyKey,
      ),
    onCreated({ id }) {
      // Set before the draft is removed, so the effect that stores drafts treats this one as sent
      // from here on.
      sentKey.current = draft.creationKey;
      keep(undefined);
      preset.onCreated?.(id);
      notifyDesktopWorkItemsChanged({
        workspaceSlug: slug,
        createdWorkItemId: id,
        parentId: preset.parent?.id,
      });
    },
  };

  const openItem = (id: string) => void navigate(productMyWorkHref(slug, "all", id));
  async function announce(
    { id, identifier }: CreatedItem,
    { input, startsAgent }: QuickCreatePlan,
  ): Promise<void> {
    // The worker is replaced only if an agent was started; a manual item leaves the earlier choice
    // in place.
    rememberSelection(scope, {
      mode: input.mode,
      workerId: startsAgent ? input.workerId : remembered.workerId,
    });
    const { message, tone } = await createdWorkItemNotice(
      id,
      identifier,
      () => workItems.loadExecutionActivity(workspaceId, id),
      t,
    );
    productToast[tone](message, { action: { label: t("common.open"), onClick: () => openItem(id) } });
  }

  return (
    <DesktopEntryAttachmentPreviewProvider>
      <ProductQuickCreateDialog
        draft={draft}
        onDraftChange={(change) => setDraft((current) => ({ ...current, ...change }))}
        defaultAssignees={defaultAssignees()}
        parent={preset.parent}
        candidates={candidates}
        onRetryCandidates={(category) => void refresh(category)}
        onCreateAgent={() => setIsCreatingAgent(true)}
        actors={useActorSource()}
        port={port}
        localExecution={useLocalExecution()}
        cloudAvailable={cloud.data === true}
        cloudPreparation={cloudPreparation}
        saveRedaction={useSaveRedaction()}
        sendBehavior={useDesktopSendBehavior(productSettings, workspaceId)}
        onCompleted={(item, plan) => void announce(item, plan)}
        onOpenWorkItem={(id) => {
          onClose();
          openItem(id);
        }}
        onClose={onClose}
      />
      {isCreatingAgent && (
        <RouteContext value={pageRoute("/agents", "", true)}>
          <WorkerCreation
            kind="AGENT"
            onCreated={(id) => void assignNewAgent(id)}
            onClose={() => setIsCreatingAgent(false)}
          />
        </RouteContext>
      )}
    </DesktopEntryAttachmentPreviewProvider>
  );
}
