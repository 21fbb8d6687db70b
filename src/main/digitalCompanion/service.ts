/*
 * Builds the companion's service out of groups of operations that share one frame, through which
 * they reach the record store, the preferences, the known sessions, the listeners and the windows.
 * Loading synchronises, learns from the last conversation and then takes a snapshot, while an
 * update writes the preferences first, the record second and publishes last. Sessions noted in
 * `knownSessions` let workbench changes find their scope, so that a conversation at rest can
 * release its tools and be learned from. The home ports start out empty and are filled by setters
 * after the service exists.
 */
import { isTransientReadFailure } from "@corvane/client-sdk/async/retry.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { requireMerged } from "@corvane/client-sdk/validation/mergeEdit.ts";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import type {
  DigitalCompanionPreviewRequest,
  DigitalCompanionSnapshot,
  DigitalCompanionUpdate,
} from "../../shared/digitalCompanion/types.ts";
import { waitFor } from "../../shared/async/waitFor.ts";
import type { WorkbenchByteFile } from "../../shared/workbench/files.ts";
import type { WorkbenchChangeNotification } from "../../shared/workbench/notifications.ts";
import { createCompanionFrame, personalPreferencesInput, type SnapshotListener } from "./companionFrame.ts";
import type { CompanionFrame, CompanionLearning, CompanionRecall } from "./frame.ts";
import { companionConversations } from "./conversations/conversations.ts";
import { memoryEditing } from "./memory/editing.ts";
import { memoryChanges } from "./memory/changes.ts";
import type { HomePorts, HomeTurnTools, MomentWorkPort } from "./home/homePorts.ts";
import { createHomeTurns } from "./home/homeTurns.ts";
import { createCompanionLearning } from "./memory/learning.ts";
import { memoryFiles } from "./memory/files.ts";
import { memoryTools } from "./memory/tools.ts";
import { momentWork } from "./home/momentWork.ts";
import type { CompanionPorts, CompanionScope } from "./ports.ts";
import { normalizePreviewRequest } from "./previewRequest.ts";
import { normalizeUpdate } from "./profile.ts";
import type { StoredDigitalCompanion } from "./record.ts";
import { createCompanionRecall } from "./memory/recall.ts";
import {
  isCompanionSessionForScope,
  requireMemorySession,
  requireScopeIdentifier,
  TERMINAL_SESSION_STATES,
} from "./conversations/sessions.ts";
import { companionTodoAuthorization } from "./home/todoAuthorization.ts";
import { companionTurns } from "./conversations/turn.ts";

/** The groups that a companion can be without: it then learns nothing, and adds nothing to prompts. */
export interface CompanionParts {
  readonly learning?: CompanionLearning;
  readonly recall?: CompanionRecall;
}

/** Longer than this no page waits for the memory. */
const MEMORY_WAIT_MS = 2500;

/**
 * `workbenchRuntimeContext` passes these on to its caller, whereas it reports other failures and
 * goes on without a persona.
 */
const IDENTITY_FAILURES = new Set<unknown>([
  "DESKTOP_AUTH_REQUIRED",
  "DIGITAL_COMPANION_SCOPE_DENIED",
  "DIGITAL_COMPANION_WORKSPACE_INVALID",
  "WORKBENCH_IDENTITY_CHANGED",
]);

const isIdentityFailure = (failure: unknown) => IDENTITY_FAILURES.has(failureCode(failure));

/**
 * Leaves out `enabled`, which takes no part in the merge with the preferences; `update` writes it
 * straight to the record.
 */
const profileOf = ({ name, mission, personality, avatar }: DigitalCompanionUpdate) => ({
  name,
  mission,
  personality,
  avatar,
});

/**
 * Loading and saving of the profile, and the attachments picked for a message.
 */
function profile(frame: CompanionFrame, { learning }: CompanionParts) {
  const { preferences, knownSessions } = frame;

  // Enters the workspace's chat session and its home session in `knownSessions`. Without the
  // entry, `follow` would take a change in either for a foreign conversation and ignore it.
  function rememberSessions(scope: CompanionScope, { sessions, homeSessions }: StoredDigitalCompanion): void {
    for (const sessionId of [sessions[scope.workspaceId], homeSessions[scope.workspaceId]])
      if (sessionId !== undefined) knownSessions.set(sessionId, scope);
  }

  /** What its last conversation says may not have been learned yet. */
  async function learnFromCurrent(
    scope: CompanionScope,
    record: StoredDigitalCompanion,
  ): Promise<StoredDigitalCompanion> {
    // Without a session or a learning part there is nothing to do, and the record that was passed
    // in goes back as it is.
    const sessionId = record.sessions[scope.workspaceId];
    if (sessionId === undefined || !learning) return record;
    const { workbench } = await frame.workbench();
    // A session that can't be read counts as one without anything to learn, so it doesn't keep the
    // companion from loading.
    const session = await workbench.getSession(sessionId).catch(() => undefined);
    if (!session || !isCompanionSessionForScope(session, scope)) return record;
    await learning.learnFrom(scope, session);
    // Learning may have changed the stored record, so the one passed in could be out of date by
    // now.
    return frame.load(scope);
  }

  /** Writes what differs from what the user has `seen`, and nothing over what another desktop has saved since. */
  async function persistProfile(
    workspaceId: string,
    update: DigitalCompanionUpdate,
    seen: DigitalCompanionUpdate,
  ) {
    const current = await preferences.getPersonalPreferences(workspaceId);
    // A three-way merge of what was seen, what is wanted and what is stored now. If the stored
    // name is only spaces, it trims to "" and `seen.name` takes its place, so an unset name
    // doesn't look like an edit made elsewhere.
    const profile = requireMerged(profileOf(seen), profileOf(update), {
      // A profile without them has the defaults that the user was shown.
      name: current.digitalPartnerIdentity.trim() || seen.name,
      mission: current.digitalPartnerMission.trim() || seen.mission,
      personality: current.digitalPartnerPersonality,
      avatar: current.digitalPartnerAvatar,
    });
    // The other preferences are carried over from `current`, and the four companion fields come
    // after the spread so that they win. `expectedVersion` is the version just read and merged
    // against, which ties the write to that state.
    await preferences.updatePersonalPreferences(workspaceId, {
      ...personalPreferencesInput(current),
      digitalPartnerAvatar: profile.avatar,
      digitalPartnerIdentity: profile.name,
      digitalPartnerMission: profile.mission,
      digitalPartnerPersonality: profile.personality,
      expectedVersion: current.version,
    });
    // Judged by the state read before the write. `update` spreads it into the record together with
    // the merged profile.
    const onboardingActivationPending = current.personalizationOnboardingState === "PENDING";
    return { ...profile, onboardingActivationPending };
  }

  async function snapshotOf(
    scope: CompanionScope,
    record: StoredDigitalCompanion,
  ): Promise<DigitalCompanionSnapshot> {
    await frame.attachmentRequest(scope);
    rememberSessions(scope, record);
    return frame.snapshot(scope, record);
  }

  // The order matters: synchronise first, so that learning starts from the current record, and
  // take the snapshot last, so that it includes what was learned.
  async function loadWhole(scope: CompanionScope): Promise<DigitalCompanionSnapshot> {
    const { record } = await frame.loadSynchronized(scope);
    return snapshotOf(scope, await learnFromCurrent(scope, record));
  }

  return {
    /**
     * Without a connection the companion is there with its conversations, and its memory isn't: nobody can say
     * what has been forgotten elsewhere. It is published when it arrives late.
     */
    async load(workspaceId: string): Promise<DigitalCompanionSnapshot> {
      const scope = await frame.scope(workspaceId);
      // Started without awaiting it, so that it can go on in the background once the wait is over.
      const loading = loadWhole(scope);
      try {
        // A silent frame waits 0 ms instead of 2500 and so goes on to the stored record unless the
        // load is already done. The inner `await` keeps a rejection inside this `try`; returning
        // the bare promise would let it slip past the `catch`.
        if (await waitFor(loading, frame.isSilent() ? 0 : MEMORY_WAIT_MS)) return await loading;
        // The page gets the stored record now and the whole snapshot through the listeners later.
        // The `catch` keeps a late failure from becoming an unhandled rejection.
        void loading.then((snapshot) => frame.publish(snapshot)).catch(() => undefined);
      } catch (failure) {
        // Only a transient failure falls back to the stored record. Others, such as a denied
        // scope, reach the page.
        if (!isTransientReadFailure(failure)) throw failure;
      }
      // The synchronisation may hold the queue in which the record is usually read.
      const record = await frame.store.load(scope);
      // With no stored record there is nothing to show meanwhile, so the page waits for `loading`
      // after all and also gets its failure.
      return record
        ? { ...(await snapshotOf(scope, record)), memories: [], isMemoryUnavailable: true }
        : loading;
    },

    async update(
      workspaceId: string,
      input: DigitalCompanionUpdate,
      seen: DigitalCompanionUpdate,
    ): Promise<DigitalCompanionSnapshot> {
      const scope = await frame.scope(workspaceId);
      const update = normalizeUpdate(input);
      // Comes before the record is touched, so a refused merge or a failed write leaves the local
      // record as it was.
      const saved = await persistProfile(workspaceId, update, normalizeUpdate(seen));
      // `saved` holds the merged profile, which can differ from `update` where another desktop has
      // changed a field. `enabled` comes from the update alone.
      const record = await frame.mutate(scope, (current) => ({
        ...current,
        ...saved,
        enabled: update.enabled,
        updatedAt: frame.now().toISOString(),
      }));
      const snapshot = frame.publish(frame.snapshot(scope, record));
      // Runs after the record has been saved, because the windows have to match the new `enabled`.
      // The snapshot is already published by then.
      await frame.reconcileWindows();
      return snapshot;
    },

    async synchronizePersonalPreferences(workspaceId: string): Promise<DigitalCompanionSnapshot> {
      // Unlike `load`, this learns nothing and has no time limit or offline fallback: a failed
      // synchronisation rejects.
      const scope = await frame.scope(workspaceId);
      const { record } = await frame.loadSynchronized(scope);
      return frame.publish(frame.snapshot(scope, record));
    },

    refreshMemoryFiles: async (workspaceId: string): Promise<void> =>
      frame.refreshMemoryFiles(await frame.scope(workspaceId)),

    async pickAttachments(workspaceId: string) {
      const request = await frame.attachmentRequest(await frame.scope(workspaceId));
      return (await frame.workbench()).workbench.pickAttachments(request);
    },

    async stageAttachments(workspaceId: string, files: readonly WorkbenchByteFile[]) {
      const request = await frame.attachmentRequest(await frame.scope(workspaceId));
      return (await frame.workbench()).workbench.stageAttachments({ ...request, files });
    },
  };
}

/** What the companion does in the workbench's own conversations. */
function workbenchShare(frame: CompanionFrame, { learning, recall }: CompanionParts) {
  async function runtimeContext(
    scope: CompanionScope,
    query: string,
    sessionId: string | undefined,
  ): Promise<string | undefined> {
    // Without the recall part, prompts get no addition at all.
    if (!recall) return undefined;
    // Called before the synchronisation is awaited, so it doesn't have to wait for it.
    recall.prepare(scope);
    try {
      return await recall.runtimeContext(scope, await frame.loadSynchronized(scope), query, { sessionId });
    } catch (failure) {
      if (!isTransientReadFailure(failure)) throw failure;
      // Offline, nobody can say whether a fact has been forgotten elsewhere.
      return recall.personaContext(scope, await frame.load(scope));
    }
  }

  return {
    /** A damaged file or a refusal leaves the prompt without the persona, and never stops it. */
    async workbenchRuntimeContext(
      workspaceId: string,
      query = "",
      sessionId?: string,
    ): Promise<string | undefined> {
      // Outside the `try`, so a scope that can't be resolved rejects instead of passing for an
      // empty persona.
      const scope = await frame.scope(workspaceId);
      try {
        // The `await` is needed for the `catch` below to see a rejection.
        return await runtimeContext(scope, query, sessionId);
      } catch (failure) {
        // A changed or denied identity must stop the caller, who would otherwise go on in the
        // wrong member's name.
        if (isIdentityFailure(failure)) throw failure;
        frame.reportFailure("DIGITAL_COMPANION_CONTEXT_FAILED", failure);
        return undefined;
      }
    },

    /** Returns before anything is learned, which waits for the control plane. */
    async trackWorkbenchSession(workspaceId: string, sessionId: string): Promise<void> {
      requireScopeIdentifier(sessionId, "DIGITAL_COMPANION_SESSION_INVALID");
      const scope = await frame.scope(workspaceId);
      const { workbench } = await frame.workbench();
      // The session is checked against the scope before it is remembered, so a refused one isn't
      // followed later.
      const session = requireMemorySession(await workbench.getSession(sessionId), scope);
      frame.knownSessions.set(sessionId, scope);
      void learning?.learnFrom(scope, session);
    },
  };
}

function windowCommands(frame: CompanionFrame) {
  // One request for the whole service: opening a second preview replaces the first, also across
  // workspaces.
  let active: { readonly workspaceId: string; readonly request: DigitalCompanionPreviewRequest } | undefined;

  // For commands that make no sense without windows. Closing and moving use `frame.windows()?.`
  // instead and do nothing when there are none.
  function requireWindows() {
    const windows = frame.windows();
    if (!windows) throw new Error("DIGITAL_COMPANION_WINDOW_UNAVAILABLE");
    return windows;
  }

  return {
    /** Remembers what the preview window shows, for when it asks. */
    async openPreview(workspaceId: string, input: DigitalCompanionPreviewRequest): Promise<void> {
      const scope = await frame.scope(workspaceId);
      const windows = requireWindows();
      const request = normalizePreviewRequest(input);
      // Set before the window opens, since the window may ask for its request while `openPreview`
      // is still pending.
      active = { workspaceId: scope.workspaceId, request };
      await windows.openPreview(scope.workspaceId, request);
    },
    async preview(workspaceId: string): Promise<DigitalCompanionPreviewRequest> {
      const scope = await frame.scope(workspaceId);
      // Covers two cases with one code: nothing is open, or the open preview belongs to another
      // workspace. A request opened in "w1" isn't given to a page of "w2".
      if (active?.workspaceId !== scope.workspaceId) throw new Error("DIGITAL_COMPANION_PREVIEW_UNAVAILABLE");
      return active.request;
    },
    closePreview(): void {
      // Cleared even when there are no windows, so `preview` fails from here on.
      active = undefined;
      frame.windows()?.closePreview();
    },
    movePet(workspaceId: string, { x, y }: { readonly x: number; readonly y: number }): void {
      // `Math.round` would pass NaN and Infinity on unchanged, so they are refused first. Finite
      // values are rounded to whole numbers, 10.6 to 11 for example.
      if (!Number.isFinite(x) || !Number.isFinite(y)) throw new Error("DIGITAL_COMPANION_POSITION_INVALID");
      frame.windows()?.movePet(workspaceId, { x: Math.round(x), y: Math.round(y) });
    },
    // Being async, this one rejects when there are no windows, while the commands below that use
    // `requireWindows` throw at once.
    openChat: async (workspaceId: string): Promise<void> => requireWindows().openChat(workspaceId),
    chatWindowState: () => requireWindows().chatWindowState(),
    minimizeChatWindow: () => requireWindows().minimizeChatWindow(),
    toggleChatMaximize: () => requireWindows().toggleChatMaximize(),
    openApplication: (route?: string) => requireWindows().openApplication(route),
    closeChat: () => frame.windows()?.closeChat(),
  };
}

const createAllParts = (frame: CompanionFrame): CompanionParts => ({
  learning: createCompanionLearning(frame),
  recall: createCompanionRecall(frame),
});

/**
 * The member's companion. Each group of its operations is a function of the frame; the service is all of
 * them together.
 */
export function createDesktopDigitalCompanionService(
  ports: CompanionPorts,
  createParts: (frame: CompanionFrame) => CompanionParts = createAllParts,
) {
  // Guards against a second subscription, which would settle each conversation twice. It is set
  // only after the workbench has loaded, so a failed load is tried again by the next call.
  let isFollowing = false;
  const frame = createCompanionFrame({
    ...ports,
    /** Whatever the companion takes part in goes through the workbench, so following it can begin here. */
    async workbench() {
      const loaded = await ports.workbench();
      if (!isFollowing) loaded.workbench.subscribeChanges(follow);
      isFollowing = true;
      return loaded;
    },
  });
  const parts = createParts(frame);
  const { learning, recall } = parts;
  // Empty until the setters below fill it. The turns and the moment work hold this same object, so
  // the setters must change its fields and not replace it.
  const home: HomePorts = {};
  const homeTurns = createHomeTurns(home);
  const moments = momentWork(frame, home);
  const turns = companionTurns(frame, { learning, recall, home, homeTurns, moments });

  /** A conversation has come to rest: its tools are no longer needed, and there may be something to learn. */
  async function settle(known: CompanionScope, sessionId: string): Promise<void> {
    const { workbench } = await frame.workbench();
    const session = await workbench.getSession(sessionId);
    // Reads the state again, because the notification may lack it or be out of date. Queued
    // messages mean that another turn follows, so the conversation isn't at rest even in a
    // terminal state.
    if (session.queuedMessages?.length || !TERMINAL_SESSION_STATES.has(session.state)) return;
    // The history is fetched only when this conversation has home turns to release. This comes
    // before the owner check, so tools are let go even if the member has changed.
    if (homeTurns.hasTurns(sessionId)) homeTurns.release(session, await workbench.history(sessionId));
    // The member may have signed in anew since the conversation was used.
    const scope = await frame.scope(known.workspaceId);
    // Nothing is learned for a different owner. If it is the same one, learning uses the fresh
    // scope and not the remembered one.
    if (!sameWorkbenchOwner(scope, known)) return;
    await learning?.learnFrom(scope, requireMemorySession(session, scope));
  }

  function follow({ sessionId, sessionState }: WorkbenchChangeNotification): void {
    // Told of every change, including those in sessions that aren't in `knownSessions`.
    moments.sessionChanged(sessionId);
    const scope = frame.knownSessions.get(sessionId);
    // A notification without a state goes through, as `settle` looks the state up itself. One with
    // a running state is dropped here and saves the request.
    if (!scope || (sessionState && !TERMINAL_SESSION_STATES.has(sessionState))) return;
    // The next turn or the next look at the conversation makes up for a failure.
    settle(scope, sessionId).catch(() => undefined);
  }

  // The groups are spread into one object, so a method name used twice would silently go to the
  // later group. Names have to be unique across all of them.
  return {
    ...profile(frame, parts),
    ...workbenchShare(frame, parts),
    ...companionConversations(frame, learning),
    ...turns,
    ...companionTodoAuthorization(frame, home, homeTurns, turns),
    ...memoryChanges(frame),
    ...memoryEditing(frame),
    ...memoryFiles(frame),
    ...memoryTools(frame),
    ...windowCommands(frame),
    readMomentWorkRecord: moments.readMomentWorkRecord,
    resumeMomentWork: moments.resumeMomentWork,
    setWindowPort: frame.setWindowPort,
    // Can be called after turns have been created, since they read the tools from the shared
    // `home` object.
    setTodayHomeTool(tools: HomeTurnTools): void {
      home.tools = tools;
    },
    setMomentWorkPort(port: MomentWorkPort): void {
      home.moments = port;
    },
    // The returned function ends the subscription. Listeners get what `frame.publish` sends from
    // now on, and no snapshot on subscribing.
    subscribe(listener: SnapshotListener): () => void {
      frame.listeners.add(listener);
      return () => frame.listeners.delete(listener);
    },
  };
}

/**
 * Derived from the factory, so a method added to a group appears here by itself.
 */
export type DesktopDigitalCompanionService = ReturnType<typeof createDesktopDigitalCompanionService>;
