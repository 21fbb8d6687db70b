/*
 * Builds the set of actions that the workbench screens call, by binding bridge calls to the
 * current workspace and mapping their results to the screens' types. The hook at the end gathers
 * account, workspace, shell and translation, and joins them with stores that live as long as the
 * mounted page. Listing sessions fills `remoteSessionVersions`, which the subscriptions read to
 * decide which cloud histories to refresh. Directories go the other way: they are turned into a
 * request with the workspace id before they reach the bridge. Running, recovering, file handling
 * and subscriptions are delegated to their own modules, which get the same context.
 */
import { connectorName } from "@corvane/client-sdk/connectors/connectorName.ts";
import { squadMemberAvatarUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import { workbenchSkillCatalogCommands } from "@corvane/client-sdk/skills/commands.ts";
import { hasLocalGrant, type WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import { builtinSkillCommands } from "@corvane/client-sdk/workbench/slashCommands.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import type { WorkbenchActions } from "@corvane/product-ui/workbench/types.ts";
import { useMemo, useState } from "react";
import { useAccount, useBridge, useWorkspace } from "../../data/pageContext.ts";
import { useMeetingRecording } from "../../meetings/MeetingsProvider.tsx";
import { desktopOrchestrationEvents } from "../../orchestrations/runEvents.ts";
import { useNavigation, useShell } from "../../shell/context.ts";
import { desktopWorkbenchApprovalPolicyScope } from "../memoryScope.ts";
import { workbenchError } from "../errors.ts";
import { useWorkbenchInitialization } from "../initialization.ts";
import {
  directoryRequest,
  mapDetection,
  mapDirectory,
  mapHistoryEntry,
  mapOutputSnapshot,
  mapPermission,
  mapWorkbenchSession,
  toDirectory,
} from "../mapping.ts";
import { createPageStores, type ActionContext } from "./context.ts";
import { createFileActions } from "./fileActions.ts";
import {
  desktopWorkbenchContinuationDirectory,
  recoverWorkbenchSession,
  runWorkbenchSession,
} from "./run.ts";
import { createSubscriptions } from "./subscriptions.ts";

/**
 * Orchestration requests name the folder and its grant differently: `path` goes out as
 * `workspaceDirectory` and `authorizationId` as `directoryBookmark`.
 */
const launchDirectory = ({ path, authorizationId }: WorkbenchDirectory) => ({
  workspaceDirectory: path,
  directoryBookmark: authorizationId,
});

/**
 * The stores inside `context` are shared by reference with the subscriptions and file actions, so
 * they must be mutated in place and not replaced.
 */
export function createWorkbenchActions(context: ActionContext): WorkbenchActions {
  const { bridge, workspaceId, initialization, continuations, recording, remoteSessionVersions, t } = context;
  const { directories, orchestrations, skills, workbench } = bridge;
  const inDirectory = (directory: WorkbenchDirectory) => directoryRequest(workspaceId, directory);
  // The built-in skills are there even when the catalog cannot be read.
  async function catalogCommands() {
    // A failed load turns into undefined and then into an empty catalog, so the caller gets the
    // built-in commands instead of a rejection.
    const catalog = await skills.load(workspaceId).catch(() => undefined);
    return [...workbenchSkillCatalogCommands(catalog?.skills ?? []), ...builtinSkillCommands()];
  }
  return {
    ...createSubscriptions(workbench, context, remoteSessionVersions),
    ...createFileActions(context),
    errorMessage: (error) => workbenchError(error, t),

    async list(sessionId, changedSince) {
      const records = await workbench.list(workspaceId, sessionId, changedSince);
      // Old versions are dropped after the bridge has answered, so a failed listing leaves the
      // cloud refresh with the sessions it had. Listing one session forgets that session alone;
      // the loop below puts it back if it is still a remote record.
      if (sessionId !== undefined) remoteSessionVersions.delete(sessionId);
      else remoteSessionVersions.clear();
      for (const { id, updatedAt, remoteRecord } of records)
        if (remoteRecord) remoteSessionVersions.set(id, updatedAt);
      return records.map(mapWorkbenchSession);
    },
    // Unlike `list`, the paged reads leave `remoteSessionVersions` alone, so leafing through old
    // sessions does not add them to the cloud refresh.
    async listPage(page, pageSize) {
      const result = await workbench.listPage(workspaceId, page, pageSize, undefined, "");
      return { ...result, items: result.items.map(mapWorkbenchSession) };
    },
    async archivedPage(ids, page, pageSize, query) {
      const result = await workbench.listPage(workspaceId, page, pageSize, ids, query);
      return { ...result, items: result.items.map(mapWorkbenchSession) };
    },
    search: (query) => workbench.search(workspaceId, query),
    history: async (sessionId) => (await workbench.history(sessionId)).map(mapHistoryEntry),
    async historyPage(sessionId, request) {
      const page = await workbench.historyPage(sessionId, request);
      const squadContext = page.squadContext?.map(mapHistoryEntry);
      // The mapped lists must come after `...page` to replace the raw ones. Where the page has no
      // squad context, spreading undefined adds nothing.
      return { ...page, entries: page.entries.map(mapHistoryEntry), ...(squadContext && { squadContext }) };
    },
    outputs: (sessionId) => workbench.outputs(sessionId).then(mapOutputSnapshot),
    stopCommand: workbench.stopCommand,
    endKeptWork: workbench.endKeptWork,
    permissions: async (sessionId) => (await workbench.permissions(sessionId)).map(mapPermission),
    resolvePermission: workbench.resolvePermission,

    // `explainPicker` lets the run report a reason as a worded toast, which keeps the toaster and
    // the translation out of the run module.
    run: (request) =>
      runWorkbenchSession(
        { ...context, explainPicker: (reason) => void productToast.info(workbenchError(reason, t)) },
        request,
      ),
    // Without a directory nothing is resolved and `local` stays undefined. With one, the
    // continuation store is consulted first, since a session may go on in another folder than the
    // one the screen names.
    async recover(sessionId, directory, settings) {
      const local =
        directory && (await desktopWorkbenchContinuationDirectory(directories, continuations, directory));
      return recoverWorkbenchSession(bridge, sessionId, local, settings);
    },
    stop: workbench.stop,
    returnQueuedMessages: workbench.returnQueuedMessages,
    // The bridge takes a list of sessions, so one id is wrapped and a missing id is sent as an
    // empty list.
    receivedMessages: (sessionId, ids) =>
      workbench.receivedMessages(workspaceId, sessionId === undefined ? [] : [sessionId], ids),
    controlGoal: (sessionId, control) => workbench.controlGoal(sessionId, control).then(mapWorkbenchSession),
    renameSession: (sessionId, title) => workbench.renameSession(sessionId, title).then(mapWorkbenchSession),
    updateApprovalPolicy: (sessionId, policy) =>
      workbench.updateApprovalPolicy(sessionId, policy).then(mapWorkbenchSession),
    saveSessionToProject: (sessionId, project) =>
      workbench.saveSessionToProject(sessionId, inDirectory(project)).then(mapWorkbenchSession),
    deleteSession: workbench.deleteSession,
    openSessionDirectory: workbench.openSessionDirectory,

    pickDirectory: async () => mapDirectory(await directories.pickProject()),
    resolveProjectDirectory: async ({ path }) => mapDirectory(await directories.resolveProject(path)),
    // Goes through `pickProject` with the known path, whereas `resolveProjectDirectory` above
    // calls `resolveProject` and does not involve the picker.
    authorizeProjectDirectory: async ({ path }) => mapDirectory(await directories.pickProject(path)),
    // A conversation cannot start without a folder, so a missing result becomes an error code
    // here, while the project actions above hand on whatever the mapping returns.
    async createConversationDirectory() {
      const directory = mapDirectory(await directories.createManaged(), "conversation");
      if (!directory) throw new Error("DIRECTORY_MANAGED_CREATE_FAILED");
      return directory;
    },
    deleteProject: (directory) => workbench.deleteProject(inDirectory(directory)),
    endKeptWorkOfProject: (directory) => workbench.endKeptWorkOfProject(inDirectory(directory)),
    // The loader is handed to the shared detection entry, not called here, so the bridge call goes
    // through the same entry that others on the page use.
    detect: async () => mapDetection(await initialization.detection.load(() => workbench.detect())),
    // Without a local grant there is no folder for the host to inspect, so the commands come from
    // the skill catalog. `refresh` has an effect on the granted path alone.
    commands: async (directory, refresh) =>
      hasLocalGrant(directory)
        ? initialization.commands(directory).load(() => workbench.commands(inDirectory(directory)), refresh)
        : catalogCommands(),
    // A directory without a local grant gets a fixed list of run modes, and the runtime is not
    // asked.
    capabilities: async (directory) =>
      hasLocalGrant(directory)
        ? initialization
            .capabilities(directory)
            .load(() => workbench.runtimeCapabilities(inDirectory(directory)))
        : { supportedRunModes: ["DEFAULT", "PLAN", "GOAL"] },
    ...(context.desktopOs === "windows" && {
      // On other systems the condition is false and spreading it adds no key, so a screen can tell
      // from the action's absence that there is nothing to configure.
      configureModel: (directory) => workbench.configureModel(inDirectory(directory)),
    }),
    async cloudSandbox() {
      const sandbox = await workbench.cloudSandbox(workspaceId);
      if (sandbox.state !== "ready") return { state: "unavailable" };
      // The two folder fields are taken out and renamed to what `toDirectory` expects; the
      // remaining fields, `state` among them, pass through unchanged.
      const { directory: path, directoryBookmark: bookmark, ...desktop } = sandbox;
      return { ...desktop, directory: toDirectory({ path, bookmark }, "conversation") };
    },

    optimizePrompt: (prompt, { provider, model }, locale) =>
      orchestrations.optimizePrompt(workspaceId, prompt, provider, model, locale),
    suggestPrompt: workbench.suggestPrompt,
    // A connector is offered when it is enabled and the member may use it: one that is disabled,
    // or whose `allowedActions` lack `USE`, is left out.
    mcpConnectors: async () =>
      (await skills.listMcpConnectors(workspaceId))
        .filter(({ disabled, allowedActions }) => !disabled && allowedActions.includes("USE"))
        .map((connector) => ({ id: connector.id, name: connectorName(connector, t) })),
    skillPins: {
      load: () => skills.loadPinnedSkillKeys(workspaceId),
      save: (keys) => skills.savePinnedSkillKeys(workspaceId, keys),
    },
    skillGuidance: {
      load: () => skills.loadGuidance(workspaceId),
      openPersonal: () => void context.navigate("/skills?tab=personal"),
    },
    sharing: workbench.shares,
    memoryOffers: { load: workbench.memoryOffers, answer: workbench.answerMemoryOffer },
    squadMemberAvatarUrl: (squadId, workerId) => squadMemberAvatarUrl(workspaceId, squadId, workerId),
    orchestrations: {
      // With no attachments the answer is an empty list, before any directory is resolved or the
      // bridge is called. `desensitizationEnabled` is sent when it is true or false and left out
      // when undefined, so the receiver can tell an explicit no from no choice.
      prepareAttachments: async (directory, attachmentIds, desensitizationEnabled, contextId) =>
        attachmentIds.length === 0
          ? []
          : orchestrations.prepareWorkbenchOrchestrationAttachments(
              workspaceId,
              {
                ...launchDirectory(
                  await desktopWorkbenchContinuationDirectory(directories, continuations, directory),
                ),
                attachmentIds: [...attachmentIds],
                ...(desensitizationEnabled !== undefined && { desensitizationEnabled }),
              },
              contextId,
            ),
      send: (sessionId, message) =>
        orchestrations.sendWorkbenchOrchestration(workspaceId, sessionId, message),
      load: async (sessionId) =>
        (await orchestrations.loadWorkbenchOrchestrations(workspaceId, sessionId, 1, 10)).items,
      history: (sessionId, request) =>
        orchestrations.loadWorkbenchOrchestrationHistory(workspaceId, sessionId, request),
      cancel: (sessionId, runId) =>
        orchestrations.cancelWorkbenchOrchestration(workspaceId, sessionId, runId),
      // Passes the session id as the last argument, whereas `subscribeList` passes null there and
      // learns the session from the callback.
      subscribe: (sessionId, changed) =>
        desktopOrchestrationEvents(workspaceId)(
          { type: "orchestration_run_collection", id: workspaceId },
          changed,
          undefined,
          sessionId,
        ),
      loadSummaries: (sessionIds) =>
        orchestrations.loadWorkbenchOrchestrationSummaries(workspaceId, [...sessionIds]),
      subscribeList: (changed) =>
        desktopOrchestrationEvents(workspaceId)(
          { type: "orchestration_run_collection", id: workspaceId },
          (_recovered, sessionId) => changed(sessionId),
          undefined,
          null,
        ),
    },
    ...(recording && {
      meetingRecording: {
        // Wrapped in a function so that `recording` stays the receiver and no argument of the
        // caller, such as a click event, slips through. The whole group is absent when there is no
        // recording.
        start: () => recording.start(),
        stop: () => recording.stop(),
        Indicator: ConversationMeeting,
      },
    }),
    ui: workbench.ui,
  };
}

/**
 * Declared below its use, which works because `createWorkbenchActions` reads it when called, after
 * this module has been evaluated. The meeting code is imported on demand.
 */
const ConversationMeeting = lazyScreen(
  async () => (await import("../../meetings/ConversationMeeting.tsx")).ConversationMeeting,
  null,
);

/** The workbench's actions for the signed-in member, and the scope under which its screens remember things. */
export function useWorkbenchActions() {
  const t = useTranslate();
  const bridge = useBridge();
  const { actorId } = useAccount();
  const { id: workspaceId } = useWorkspace();
  const desktopOs = useShell().applicationInfo?.os;
  const initialization = useWorkbenchInitialization();
  const recording = useMeetingRecording();
  const { navigate } = useNavigation();
  // The initializer runs once per mount, so the stores outlive a rebuild of the actions. Created
  // inside the memo below, they would be emptied by something as small as a change of language,
  // and the cloud refresh would forget its sessions until the next listing.
  const [stores] = useState(createPageStores);
  // The actions keep their identity until a dependency changes. Each value that goes into the
  // context must also be in the dependency list, or the actions would go on using the old one.
  const actions = useMemo(
    () =>
      createWorkbenchActions({
        ...stores,
        bridge,
        workspaceId,
        actorId,
        desktopOs,
        initialization,
        recording,
        navigate,
        t,
      }),
    [stores, bridge, workspaceId, actorId, desktopOs, initialization, recording, navigate, t],
  );
  return { actions, projectMemoryScope: desktopWorkbenchApprovalPolicyScope(actorId, workspaceId) };
}
