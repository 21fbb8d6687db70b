/*
 * Adapts the workbench's actions to conversations that the companion holds in one directory.
 * `companionPlaceActions` passes on the actions that work unchanged and replaces those that must
 * go through the companion's bridge; `createCompanionActions` adds listing, history, sending and
 * stopping for the chat. Both work on one `known` set of session ids: listing and sending add to
 * it, and the two subscriptions read it to drop news of other sessions. A session's changes
 * therefore reach a listener only once its id is in the set.
 */
import { desensitizationFileBatchLifecycle } from "@corvane/client-sdk/desensitization/fileBatch.ts";
import { validateDesensitizationFiles } from "@corvane/client-sdk/desensitization/files.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { redactCompanionProcessEntry } from "@corvane/product-ui/digitalCompanion/processRedaction.ts";
import type { PreviewTarget } from "@corvane/product-ui/preview/types.ts";
import type {
  LocalWorkbenchSession,
  WorkbenchActions,
  WorkbenchRunRequest,
} from "@corvane/product-ui/workbench/types.ts";
import type {
  CompanionConversationSummary,
  DigitalCompanionPreviewRequest,
  DigitalCompanionSnapshot,
} from "../../../shared/digitalCompanion/types.ts";
import type { ActionContext } from "../../workbench/actions/context.ts";
import { isOwnNotification } from "../../workbench/actions/subscriptions.ts";
import { createWorkbenchActions } from "../../workbench/actions/workbenchActions.ts";
import { stageDesktopWorkbenchAttachments } from "../../workbench/attachments/staging.ts";
import { mapHistoryEntry, mapWorkbenchSession, toDirectory } from "../../workbench/mapping.ts";
import { polledOrchestrations } from "./orchestrations.ts";

export const companionDirectory = ({
  runtimeDirectory,
  runtimeDirectoryBookmark,
}: Pick<DigitalCompanionSnapshot, "runtimeDirectory" | "runtimeDirectoryBookmark">): WorkbenchDirectory =>
  toDirectory({ path: runtimeDirectory, bookmark: runtimeDirectoryBookmark }, "conversation");

/**
 * Splits at either kind of slash, so `C:\a\b.md` and `/a/b.md` both give `b.md`. A path that ends
 * in a slash has an empty last segment, and the whole path is then returned instead of an empty
 * name.
 */
const lastSegment = (path: string) => path.split(/[/\\]/).at(-1) || path;

/** What the companion's preview window is asked to show. */
export const companionPreview = (target: PreviewTarget): DigitalCompanionPreviewRequest =>
  "url" in target
    ? { kind: "browser", title: new URL(target.url).host, url: target.url }
    : { kind: "file", name: target.attachment?.name ?? lastSegment(target.path), path: target.path };

/** A conversation of the companion's as the workbench's screen shows sessions. */
export const mapCompanionSummary = (
  { archived: _archived, preview: _preview, ...summary }: CompanionConversationSummary,
  directory: WorkbenchDirectory,
): LocalWorkbenchSession => ({
  ...summary,
  titleStatus: "generated",
  mcpServerIds: summary.mcpServerIds ?? [],
  sessionContext: null,
  executionLocation: "local",
  directory,
});

/**
 * The `known` set is shared by reference and grows: `createCompanionActions` adds ids to the very
 * set it is given. Actions that should hear of the same sessions must be given the same set, not a
 * copy.
 */
export interface CompanionPlace extends ActionContext {
  /**
   * Fixed for the place: picking a directory answers with it, and the chat's sessions are all
   * mapped with it.
   */
  readonly directory: WorkbenchDirectory;
  /** This place's sessions. Those of the companion's other places are none of them. */
  readonly known: Set<string>;
}

export interface CompanionChatContext extends CompanionPlace {
  /** Reads the conversations again, for the list over the chat too. */
  readonly refresh: () => Promise<readonly CompanionConversationSummary[]>;
  /**
   * Called once a send has answered with a session id and before the list is read again, so it
   * runs even when that read fails.
   */
  readonly onSent: (sessionId: string) => void;
}

/** What the companion's conversations share wherever they are held: the workbench's own actions in their directory. */
export function companionPlaceActions(context: CompanionPlace) {
  const { bridge, workspaceId, directory, known } = context;
  const { digitalCompanion, workbench, productSettings } = bridge;
  const own = createWorkbenchActions(context);
  const redacted = context.t("desktop.digitalCompanion.redactedValue");
  // Maps an entry and then redacts it. History and live deltas both go through here, so an entry
  // that arrives live is shown as it will be when it is read again later.
  const toEntry = (entry: StructuredHistoryEntry) =>
    redactCompanionProcessEntry(mapHistoryEntry(entry), redacted);
  // `satisfies` checks the members against the workbench's contract but keeps their exact type, so
  // a caller that spreads them still knows which ones are present. They are named one at a time:
  // an action that is new in the workbench is not offered here until it is added to this list.
  const actions = {
    errorMessage: own.errorMessage,
    outputs: own.outputs,
    permissions: own.permissions,
    resolvePermission: own.resolvePermission,
    returnQueuedMessages: own.returnQueuedMessages,
    detect: own.detect,
    commands: own.commands,
    capabilities: own.capabilities,
    suggestPrompt: own.suggestPrompt,
    memoryOffers: own.memoryOffers,
    speechFiles: own.speechFiles,
    previewResource: own.previewResource,
    resourceVersion: own.resourceVersion,
    openResource: own.openResource,
    openMarkdownResource: own.openMarkdownResource,
    saveResource: own.saveResource,
    copyResource: own.copyResource,
    revealResource: own.revealResource,
    resourceRevealTarget: own.resourceRevealTarget,

    // The companion chooses the conversation.
    receivedMessages: (_sessionId, ids) => workbench.receivedMessages(workspaceId, [...known], ids),
    recover: async (sessionId, _directory, { model, reasoningEffort } = {}) =>
      mapWorkbenchSession(
        await digitalCompanion.recover(workspaceId, sessionId, present({ model, reasoningEffort })),
      ),

    // Resolves at once with the place's own directory; the user is not asked.
    pickDirectory: async () => directory,
    pickAttachments: () => digitalCompanion.pickAttachments(workspaceId),
    // What can't be redacted may still be sent as it is.
    validateAttachments: async (_directory, files, enabled) => {
      if (enabled) validateDesensitizationFiles(files);
    },
    stageAttachments: (_directory, files) =>
      stageDesktopWorkbenchAttachments(
        files,
        workbench.sourcePath,
        (byteFiles, batchId) => digitalCompanion.stageAttachments(workspaceId, byteFiles, batchId),
        desensitizationFileBatchLifecycle(productSettings.desensitization, workspaceId, "prepare"),
      ),

    subscribe: (listener) =>
      workbench.onChanged((change) => {
        const { sessionId, areas, historyRevision } = change;
        // `known` is looked up at each notification, not when subscribing. An id that is added
        // later counts from then on, while changes that came before it are dropped and not kept
        // for later.
        if (!isOwnNotification(change, context) || !known.has(sessionId)) return;
        listener(present({ sessionId, areas, historyRevision }));
      }),
    subscribeHistoryDeltas: (listener) =>
      workbench.onHistoryDelta((delta) => {
        const { sessionId, historyRevision, entry } = delta;
        if (!isOwnNotification(delta, context) || !known.has(sessionId)) return;
        listener({ sessionId, historyRevision, entry: toEntry(entry) });
      }),
  } satisfies Partial<WorkbenchActions>;
  // `own` and `toEntry` are returned too, so that a caller adding further actions builds on the
  // same set instead of creating a second one.
  return { own, actions, toEntry };
}

/** What a message brings along wherever it is sent from. */
export const companionSendOptions = (request: WorkbenchRunRequest) =>
  present({
    userText: request.userText,
    clientMessageId: request.clientMessageId,
    writtenAt: request.writtenAt,
    approvalPolicy: request.approvalPolicy,
    attachmentIds: request.attachmentIds,
    reasoningEffort: request.reasoningEffort,
    delivery: request.delivery,
    speechFileReferences: request.speechFileReferences?.slice(),
    desensitizationEnabled: request.desensitizationEnabled,
    desensitizationContextId: request.desensitizationContextId,
    sensitivePromptConfirmed: request.sensitivePromptConfirmed,
  });

/** The workbench's own actions, except that the companion chooses the conversation and its directory. */
export function createCompanionActions(context: CompanionChatContext): WorkbenchActions {
  const { bridge, workspaceId, directory, known, onSent } = context;
  const { digitalCompanion, workbench } = bridge;
  const { own, actions, toEntry } = companionPlaceActions(context);
  // Ids are added and never taken out here, so a conversation that has left the list still gets
  // its notifications. A failed read leaves the set as it was.
  const refresh = async () => {
    const listed = await context.refresh();
    for (const { id } of listed) known.add(id);
    return listed;
  };
  const toSession = (summary: CompanionConversationSummary) => mapCompanionSummary(summary, directory);

  return {
    ...actions,
    controlGoal: own.controlGoal,
    updateApprovalPolicy: own.updateApprovalPolicy,
    mcpConnectors: own.mcpConnectors,
    sharing: own.sharing,
    optimizePrompt: own.optimizePrompt,
    ...(own.orchestrations && { orchestrations: polledOrchestrations(own.orchestrations) }),
    ui: own.ui,

    // Uses the local `refresh` and not the context's, because listing is also what makes sessions
    // known to the subscriptions.
    list: async () => (await refresh()).map(toSession),
    history: async (sessionId) => (await workbench.history(sessionId)).map(toEntry),

    async run(request) {
      const { prompt, model, mode, approvalPolicy, reasoningEffort, mcpServerIds } = request;
      // `resumeSessionId` goes along as `sessionId`, but everything below uses the id in the
      // answer, which need not be the same.
      const sent = await digitalCompanion.send(workspaceId, prompt, model, {
        ...companionSendOptions(request),
        ...present({ mode, mcpServerIds, sessionId: request.resumeSessionId }),
      });
      // Without an id there is nothing to follow or show. The run fails before `known` or `onSent`
      // is touched, although the message has been handed over by then.
      if (sent.sessionId === undefined) throw new Error("DIGITAL_COMPANION_SESSION_INVALID");
      // Must come before the list is read: notifications that arrive during that read would
      // otherwise be dropped by the subscriptions.
      known.add(sent.sessionId);
      onSent(sent.sessionId);
      // The turn has begun, whether or not the list can be read at the same time.
      const listed = await refresh().catch(() => []);
      const summary = listed.find(({ id }) => id === sent.sessionId);
      const now = Date.now();
      // A failed read counts as an empty list, so `summary` is undefined then, just as when the
      // list doesn't hold the session yet. One is built from the request instead, with an empty
      // title, equal created and updated times, and `starting` if the answer named no state.
      return toSession(
        summary ??
          present({
            id: sent.sessionId,
            archived: false,
            title: "",
            preview: "",
            prompt,
            mode,
            approvalPolicy,
            state: sent.state ?? "starting",
            model,
            mcpServerIds,
            reasoningEffort,
            createdAt: now,
            updatedAt: now,
          }),
      );
    },
    /** The workspace's current conversation, whichever this window still shows. */
    stop: () => digitalCompanion.stop(workspaceId),
  };
}
