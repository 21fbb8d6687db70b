/*
 * Gathers all workbench operations in one class and passes each to a function that receives the
 * same engine object. That engine holds the session records, the running sessions, queued
 * messages, open requests and the ports, so the functions cooperate through it and not through
 * this class. Ports start out empty and are filled by the setters after construction. Most methods
 * are plain hand-overs; the ones with logic of their own authorise a directory first, choose
 * between memory and store, or cope with a store that lacks an optional method.
 */
import { randomUUID } from "node:crypto";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StopNotice } from "@corvane/client-sdk/transcript/statusNotices.ts";
import type { WorkbenchPromptSuggestionRequest } from "@corvane/client-sdk/workbench/promptSuggestions.ts";
import type { WorkbenchUiResult } from "@corvane/client-sdk/workbench/ui.ts";
import type { WorkbenchByteFile, WorkbenchNativeFile } from "../../shared/workbench/files.ts";
import type { WorkbenchHistoryPageRequest } from "@corvane/client-sdk/workbench/historyPages.ts";
import type {
  WorkbenchAttachmentRequest,
  WorkbenchAttachmentSelection,
  WorkbenchDirectoryRequest,
  WorkbenchGoalControl,
  WorkbenchPermissionDecision,
  WorkbenchRecoveryRequest,
  WorkbenchResourceRequest,
} from "../../shared/workbench/inputs.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import type {
  WorkbenchChangeNotification,
  WorkbenchHistoryDeltaNotification,
} from "../../shared/workbench/notifications.ts";
import type {
  StoredWorkbenchSession,
  WorkbenchApprovalPolicy,
} from "@corvane/client-sdk/workbench/sessions.ts";
import type { AgenticCliPort } from "../agentRuntime/agenticCli.ts";
import { currentWorkbenchAccess } from "../identity/ownerAccess.ts";
import type { WorkbenchStreamEvent } from "./engine/eventStream.ts";
import {
  authorizeRequestDirectory,
  detectCli,
  requireAttachmentPort,
  resolveAttachments,
  type AttachmentSelection,
} from "./engine/resolvers.ts";
import { runningConversations, type WorkbenchDirectories, type WorkbenchEngine } from "./engine/state.ts";
import type { WorkbenchPorts, WorkbenchRequest, WorkbenchStopTimeouts } from "./ports.ts";
import { readShareAttachment } from "./queries/archive.ts";
import { authorizeLaunch, listCommands } from "./queries/commands.ts";
import { history, historyPage } from "./queries/history.ts";
import { outputs, stopCommand } from "./queries/outputs.ts";
import { suggestPrompt } from "./queries/promptSuggestion.ts";
import { receivedMessages } from "./queries/receivedMessages.ts";
import { callResourcePort, previewResource } from "./queries/resources.ts";
import {
  activeReferencedSquadIds,
  findSessions,
  listSessions,
  listSessionsOf,
  listSessionsPage,
  ownerScopeDenied,
  requireBoundOwner,
  searchSessions,
} from "./queries/sessionLists.ts";
import { ChangeFeed, type Listener } from "./records/changeFeed.ts";
import { deleteProject, deleteSession, type SessionDeletion } from "./records/deletion.ts";
import {
  openSessionDirectory,
  renameSession,
  saveSessionToProject,
  updateDesensitizationEnabled,
} from "./records/edits.ts";
import { reconcileOrphanedSession } from "./records/orphans.ts";
import { sessionNotFound, SessionRecords } from "./records/sessionRecords.ts";
import { returnQueuedMessages } from "./run/queue.ts";
import { recover, restore, type TurnEquipment } from "./run/recover.ts";
import { createSessionInternal } from "./run/submit.ts";
import type { WorkbenchMemorySource, WorkbenchSessionStore } from "./sessionStore.ts";
import { endKeptWork, endKeptWorkOfProject } from "./turns/keptWork.ts";
import { controlGoal } from "./turns/goalControl.ts";
import { answerMemoryOffer, memoryOffers, retryDigitalEmployeeMemory } from "./turns/memoryOffers.ts";
import { pendingPermissions, resolvePermission, updateApprovalPolicy } from "./turns/permissions.ts";
import { detachCloudSession, prepareForQuit, resumeAfterAbortedQuit } from "./turns/shutdown.ts";
import { ruleOutTurns, stop } from "./turns/stop.ts";
import { pendingUiRequests, resolveUiRequest } from "./turns/uiRequests.ts";

/**
 * Applies only when the constructor gets no timeouts. A caller's object replaces this one as a
 * whole and is not merged with it, so it must carry all three values.
 */
export const DEFAULT_WORKBENCH_STOP_TIMEOUTS: WorkbenchStopTimeouts = {
  cancelRequestMs: 500,
  cancelGraceMs: 3000,
  closeGraceMs: 8000,
};

/**
 * The state machine of workbench sessions. It touches no file or process itself: every effect goes through
 * a port. Outside callers reach it through `protectWorkbench`, which binds the owner to each call.
 *
 * `run/` decides what a message becomes, `turns/` drives and ends runtime sessions, `records/` keeps and
 * saves the session records, `queries/` reads them, and `engine/` holds what all of these share.
 */
export class DesktopWorkbench {
  /**
   * The reference never changes, but the maps and ports inside do. State that several operations
   * need belongs here, as the functions see nothing else of this class.
   */
  readonly #engine: WorkbenchEngine;

  /**
   * The clock and the id source are parameters so that a caller can make times and ids
   * predictable.
   */
  constructor(
    cli: AgenticCliPort,
    directories: WorkbenchDirectories,
    sessions: WorkbenchSessionStore,
    now: () => number = Date.now,
    createId: () => string = randomUUID,
    stopTimeouts = DEFAULT_WORKBENCH_STOP_TIMEOUTS,
  ) {
    // The engine and the session records must share this one feed, or subscribers would miss what
    // the records announce.
    const changes = new ChangeFeed();
    this.#engine = {
      cli,
      directories,
      sessions,
      now,
      createId,
      stopTimeouts,
      changes,
      ports: {},
      records: new SessionRecords(sessions, changes),
      opening: new Map(),
      active: new Map(),
      queuedSubmissions: new Map(),
      queuedSubmissionTasks: new Set(),
      followupAborts: new Map(),
      followupDispatches: new Map(),
      uiRequests: new Map(),
      memoryConsolidations: new Map(),
      // `this.#engine` is read when a message is submitted, not while the object is still being
      // built. It gives functions that hold only the engine the same entry that `createSession`
      // uses.
      submit: (submission) => createSessionInternal(this.#engine, submission),
      quitting: false,
    };
  }

  /**
   * This setter and those after it write into the `ports` object that all engine functions share.
   * No new engine is made, so a port is found by any lookup that follows, and setting it again
   * replaces the earlier one.
   */
  setCloudClarificationPort(port: WorkbenchPorts["cloudClarificationPort"]): void {
    this.#engine.ports.cloudClarificationPort = port;
  }

  setAgentDelegateResolver(port: WorkbenchPorts["delegateResolver"]): void {
    this.#engine.ports.delegateResolver = port;
  }

  setDigitalEmployeeMemoryConsolidator(port: WorkbenchPorts["digitalEmployeeMemoryConsolidator"]): void {
    this.#engine.ports.digitalEmployeeMemoryConsolidator = port;
  }

  setNotificationPort(port: WorkbenchPorts["notificationPort"]): void {
    this.#engine.ports.notificationPort = port;
  }

  setRequesterContextResolver(port: WorkbenchPorts["requesterContextResolver"]): void {
    this.#engine.ports.requesterContextResolver = port;
  }

  setPersonalWikiSearchRootResolver(port: WorkbenchPorts["personalWikiSearchRootResolver"]): void {
    this.#engine.ports.personalWikiSearchRootResolver = port;
  }

  setErrorReporter(port: WorkbenchPorts["errorReporter"]): void {
    this.#engine.ports.errorReporter = port;
  }

  setMediaTools(port: WorkbenchPorts["mediaTools"]): void {
    this.#engine.ports.mediaTools = port;
  }

  setModelResolver(port: WorkbenchPorts["modelResolver"]): void {
    this.#engine.ports.modelResolver = port;
  }

  setSessionTitleGenerator(port: WorkbenchPorts["titleGenerator"]): void {
    this.#engine.ports.titleGenerator = port;
  }

  setPromptSuggestionPort(port: WorkbenchPorts["promptSuggestionPort"]): void {
    this.#engine.ports.promptSuggestionPort = port;
  }

  setFollowupPort(port: WorkbenchPorts["followupPort"]): void {
    this.#engine.ports.followupPort = port;
  }

  setAttachmentPort(port: WorkbenchPorts["attachmentPort"]): void {
    this.#engine.ports.attachmentPort = port;
  }

  setResourcePort(port: WorkbenchPorts["resourcePort"]): void {
    this.#engine.ports.resourcePort = port;
  }

  setForgetConversation(port: WorkbenchPorts["forgetConversation"]): void {
    this.#engine.ports.forgetConversation = port;
  }

  setInboxEventPort(port: WorkbenchPorts["inboxEvents"]): void {
    this.#engine.ports.inboxEvents = port;
  }

  setShareLinks(port: WorkbenchPorts["shareLinks"]): void {
    this.#engine.ports.shareLinks = port;
  }

  /**
   * Listeners join the feed that the session records were built with. The caller has to keep the
   * returned function, as it is the handle for ending the subscription.
   */
  subscribeChanges(listener: Listener<WorkbenchChangeNotification>): () => void {
    return this.#engine.changes.subscribeChanges(listener);
  }

  subscribeHistoryDeltas(listener: Listener<WorkbenchHistoryDeltaNotification>): () => void {
    return this.#engine.changes.subscribeHistoryDeltas(listener);
  }

  /**
   * There are two ways to pass: the caller's bound owner matches the owner of a session that is
   * still opening, or a summary of the session can be loaded. The first is tried before the store
   * is touched.
   */
  async assertSessionAccess(sessionId: string): Promise<void> {
    // A session that is still opening may not be stored yet.
    if (sameWorkbenchOwner(currentWorkbenchAccess()?.owner, this.#engine.opening.get(sessionId)?.ownerScope))
      return;
    // A summary that cannot be found gives the not-found error, even if a session with this id is
    // just being opened by a different owner.
    if (!(await this.#engine.records.loadSummary(sessionId))) throw sessionNotFound();
  }

  // The runtime and the working directory

  detectCli() {
    return detectCli(this.#engine);
  }

  /**
   * The launch is authorised before the setup is opened. If that rejects, `openModelSetup` is not
   * called.
   */
  async configureModel(request: WorkbenchDirectoryRequest) {
    await this.#engine.cli.openModelSetup(await authorizeLaunch(this.#engine, request));
  }

  /**
   * The request goes on as it came, whereas `configureModel` and `runtimeCapabilities` authorise
   * the launch here.
   */
  listCommands(request: WorkbenchDirectoryRequest) {
    return listCommands(this.#engine, request);
  }

  /**
   * The CLI is asked with the authorised result and not with the request itself, so the answer
   * holds for the directory that was approved.
   */
  async runtimeCapabilities(request: WorkbenchDirectoryRequest) {
    return this.#engine.cli.capabilities(await authorizeLaunch(this.#engine, request));
  }

  /**
   * The port is demanded before the directory is authorised, here and in the four attachment
   * methods that follow. As the method is async, an error thrown by that check reaches the caller
   * as a rejection.
   */
  async pickAttachments(request: WorkbenchAttachmentRequest) {
    const port = requireAttachmentPort(this.#engine);
    return port.pick(await authorizeRequestDirectory(this.#engine, request), request.desensitizationEnabled);
  }

  async stageAttachments(
    request: WorkbenchAttachmentRequest & { readonly files: readonly WorkbenchByteFile[] },
  ) {
    const port = requireAttachmentPort(this.#engine);
    // The port gets the authorised directory, not the one named in the request. Any new attachment
    // method has to keep to this, as the port is handed nothing else to judge the directory by.
    return port.stage(
      await authorizeRequestDirectory(this.#engine, request),
      request.files,
      request.desensitizationEnabled,
    );
  }

  /**
   * Same path as `stageAttachments`, but for one native file instead of a list of byte files.
   */
  async stageNativeAttachment(request: WorkbenchAttachmentRequest & { readonly file: WorkbenchNativeFile }) {
    const port = requireAttachmentPort(this.#engine);
    return port.stageNative(
      await authorizeRequestDirectory(this.#engine, request),
      request.file,
      request.desensitizationEnabled,
    );
  }

  /**
   * The redaction setting is not passed on here, and the caller learns only that the discarding
   * has finished.
   */
  async discardAttachments(request: WorkbenchAttachmentSelection) {
    const port = requireAttachmentPort(this.#engine);
    await port.discard(await authorizeRequestDirectory(this.#engine, request), request.attachmentIds);
  }

  /**
   * Needs the redaction setting as well as the ids, unlike discarding, because the port takes both
   * to tell which attachments are missing.
   */
  async missingAttachments(request: WorkbenchAttachmentSelection & WorkbenchAttachmentRequest) {
    const port = requireAttachmentPort(this.#engine);
    const directory = await authorizeRequestDirectory(this.#engine, request);
    return port.missing(directory, request.attachmentIds, request.desensitizationEnabled);
  }

  /**
   * Asks for no attachment port itself: after the directory is authorised, the rest is left to
   * `resolveAttachments`.
   */
  async prepareOrchestrationAttachments(request: WorkbenchDirectoryRequest & AttachmentSelection) {
    return resolveAttachments(this.#engine, await authorizeRequestDirectory(this.#engine, request), request);
  }

  /**
   * The seven methods from here to `resolveResourcePath` share one function and differ only in the
   * operation they name. A change to how resources are checked therefore belongs in
   * `callResourcePort`.
   */
  openResource(request: WorkbenchResourceRequest) {
    return callResourcePort(this.#engine, "open", request);
  }

  copyResource(request: WorkbenchResourceRequest) {
    return callResourcePort(this.#engine, "copy", request);
  }

  revealResource(request: WorkbenchResourceRequest) {
    return callResourcePort(this.#engine, "reveal", request);
  }

  saveResource(request: WorkbenchResourceRequest) {
    return callResourcePort(this.#engine, "save", request);
  }

  resourceVersion(request: WorkbenchResourceRequest) {
    return callResourcePort(this.#engine, "version", request);
  }

  /**
   * The operation is called `readForKnowledge`, not `read`, so a search for the port's method has
   * to use that name.
   */
  readResource(request: WorkbenchResourceRequest) {
    return callResourcePort(this.#engine, "readForKnowledge", request);
  }

  resolveResourcePath(request: WorkbenchResourceRequest) {
    return callResourcePort(this.#engine, "resolve", request);
  }

  /**
   * Previewing has a function of its own and does not pass through `callResourcePort` from here.
   */
  previewResource(request: WorkbenchResourceRequest) {
    return previewResource(this.#engine, request);
  }

  // Turns

  /** Returns once the message is stored; its turn runs on in the background. */
  createSession(request: WorkbenchRequest) {
    // Takes the same route as submissions made inside the engine, with nothing set besides the
    // request.
    return this.#engine.submit({ request });
  }

  /**
   * The model and the equipment are optional and handed on as they are, so `recover` itself has to
   * deal with their absence.
   */
  recover(
    request: WorkbenchRecoveryRequest,
    resolvedModel?: WorkbenchModelSelection,
    equipment?: TurnEquipment,
  ) {
    return recover(this.#engine, request, resolvedModel, equipment);
  }

  /** What the conversations are called in which an answer is under way, whoever's they are. */
  runningConversations(): Promise<readonly string[]> {
    return runningConversations(this.#engine);
  }

  restore(sessionId: string) {
    return restore(this.#engine, sessionId);
  }

  stop(sessionId: string, notice?: StopNotice) {
    return stop(this.#engine, sessionId, notice);
  }

  /** For what forbids all agents of a workspace to go on. */
  ruleOutTurns(workspaceId: string, reason: string): void {
    // The caller gets no promise, so it cannot wait here for the turns to end.
    ruleOutTurns(this.#engine, workspaceId, reason);
  }

  returnQueuedMessages(sessionId: string, keptIds: readonly string[]) {
    return returnQueuedMessages(this.#engine, sessionId, keptIds);
  }

  receivedMessages(_workspaceId: string, sessionIds: readonly string[], clientMessageIds: readonly string[]) {
    return receivedMessages(this.#engine, sessionIds, clientMessageIds);
  }

  controlGoal(sessionId: string, control: WorkbenchGoalControl) {
    return controlGoal(this.#engine, sessionId, control);
  }

  /** The live events of the current turn. */
  stream(sessionId: string): AsyncIterable<WorkbenchStreamEvent> {
    // Only a session in `active` has a stream. For any other this throws at the call, before
    // iteration starts, so a caller must guard the call and not just its loop.
    const resident = this.#engine.active.get(sessionId);
    if (!resident) throw new Error("WORKBENCH_STREAM_UNAVAILABLE");
    // Every caller gets the same stream object for as long as this entry stays in `active`.
    return resident.stream;
  }

  /**
   * Being async, it turns even an error thrown at once into a rejection.
   */
  async pendingPermissions(sessionId: string, _workspaceId?: string) {
    return pendingPermissions(this.#engine, sessionId);
  }

  resolvePermission(decision: WorkbenchPermissionDecision) {
    return resolvePermission(this.#engine, decision);
  }

  updateApprovalPolicy(sessionId: string, approvalPolicy: WorkbenchApprovalPolicy) {
    return updateApprovalPolicy(this.#engine, sessionId, approvalPolicy);
  }

  pendingUiRequests(sessionId: string) {
    return pendingUiRequests(this.#engine, sessionId);
  }

  resolveUiRequest(sessionId: string, requestId: string, result: WorkbenchUiResult) {
    return resolveUiRequest(this.#engine, sessionId, requestId, result);
  }

  memoryOffers(sessionId: string) {
    return memoryOffers(this.#engine, sessionId);
  }

  answerMemoryOffer(sessionId: string, sourceSequence: number, statements: readonly string[]) {
    return answerMemoryOffer(this.#engine, sessionId, sourceSequence, statements);
  }

  retryDigitalEmployeeMemory(sessionId: string, sourceSequence: number): Promise<void> {
    return retryDigitalEmployeeMemory(this.#engine, sessionId, sourceSequence);
  }

  // Reading

  async getSession(sessionId: string) {
    // The record is read first and then reconciled, so the caller gets the reconciled session and
    // not simply what was read.
    return reconcileOrphanedSession(this.#engine, await this.#engine.records.read(sessionId));
  }

  /** With the entries that usage reports count: nobody waits until a long conversation has been read. */
  async usageSession(sessionId: string): Promise<StoredWorkbenchSession> {
    // A record held in memory comes first, as it may be ahead of the store. Otherwise a store that
    // offers `usageEntries` gives a summary plus the counted entries, and one that does not has
    // the whole session read.
    const { records, sessions } = this.#engine;
    const held = records.cached(sessionId);
    // Both early exits share this line: a held record returns its snapshot, and without one the
    // `??` falls through to the full read.
    if (held || !sessions.usageEntries) return held?.snapshot() ?? records.read(sessionId);
    // The summary is required before the entries are fetched, so if this rejects the store is not
    // asked for them.
    const summary = await records.requireSummary(sessionId);
    // This `history` holds only the counted entries. The result must not be displayed or saved as
    // the full conversation.
    return { ...summary, history: await sessions.usageEntries(sessionId) };
  }

  /** Many in one go. Those that it leaves out are for `usageSession`. */
  async usageSessions(workspaceId: string, ids: readonly string[]): Promise<StoredWorkbenchSession[]> {
    const { records, sessions } = this.#engine;
    // A store without the bulk method gives an empty list, which leaves all the ids to
    // `usageSession`.
    const stored = (await sessions.usageSessions?.(workspaceId, ids)) ?? [];
    // Held sessions may be newer in memory, and gone ones must not reappear in a report. The test
    // comes after the query, so it also catches what changed meanwhile: if a, b and c are stored,
    // b is held and c is gone, only a is returned.
    return stored.filter(({ id }) => !records.isHeld(id) && !records.isGone(id));
  }

  listSessions(workspaceId: string, sessionId?: string, changedSince?: number) {
    return listSessions(this.#engine, workspaceId, sessionId, changedSince);
  }

  /**
   * The filter's type is taken from the third parameter of the imported function, so the two
   * cannot drift apart.
   */
  findSessions(workspaceId: string, filter: Parameters<typeof findSessions>[2]) {
    return findSessions(this.#engine, workspaceId, filter);
  }

  /**
   * Without `sessionIds` or `query` undefined is passed on, which is not the same as an empty list
   * or an empty text.
   */
  listSessionsPage(
    workspaceId: string,
    page: number,
    pageSize: number,
    sessionIds?: readonly string[],
    query?: string,
  ) {
    return listSessionsPage(this.#engine, workspaceId, page, pageSize, sessionIds, query);
  }

  /**
   * The kind of session is fixed here, so callers cannot use this method to list another kind.
   */
  listDigitalCompanionSessions(workspaceId: string) {
    return listSessionsOf(this.#engine, workspaceId, "digital-companion");
  }

  searchSessions(workspaceId: string, query: string) {
    return searchSessions(this.#engine, workspaceId, query);
  }

  async activeReferencedSquadIds(workspaceId: string) {
    return activeReferencedSquadIds(this.#engine, workspaceId);
  }

  history(sessionId: string, _workspaceId?: string) {
    return history(this.#engine, sessionId);
  }

  historyPage(sessionId: string, request?: WorkbenchHistoryPageRequest) {
    return historyPage(this.#engine, sessionId, request);
  }

  outputs(sessionId: string) {
    return outputs(this.#engine, sessionId);
  }

  stopCommand(sessionId: string, commandId: string) {
    return stopCommand(this.#engine, sessionId, commandId);
  }

  readShareAttachment(sessionId: string, attachmentId: string) {
    return readShareAttachment(this.#engine, sessionId, attachmentId);
  }

  suggestPrompt(request: WorkbenchPromptSuggestionRequest) {
    return suggestPrompt(this.#engine, request);
  }

  // What the digital companion learns from

  /** With a query, only the turns that have to do with it. */
  async memoryTranscript(
    workspaceId: string,
    excluded?: ReadonlyMap<string, ReadonlySet<number>>,
    hidden?: ReadonlySet<string>,
    query?: string,
  ) {
    // The owner is required before the store is consulted, so an unbound caller is turned down
    // even when the store has no transcripts to offer.
    const owner = requireBoundOwner(workspaceId);
    const { sessions } = this.#engine;
    // A store without this method yields an empty transcript, unlike the four memory source
    // methods below, which reject.
    return (await sessions.memoryTranscript?.(workspaceId, owner, excluded, hidden, query)) ?? [];
  }

  async memorySourcesPage(workspaceId: string, page: number, pageSize: number) {
    // If the store lacks the method, the optional call skips its arguments too, so
    // `requireBoundOwner` does not run and the denial comes from the right-hand side. The `??`
    // applies before anything is awaited, so a store promise that later resolves to undefined is
    // not turned into a denial.
    return (
      this.#engine.sessions.memorySourcesPage?.(
        workspaceId,
        page,
        pageSize,
        requireBoundOwner(workspaceId),
      ) ?? Promise.reject(ownerScopeDenied())
    );
  }

  async markMemorySource(
    workspaceId: string,
    source: WorkbenchMemorySource,
    status: "completed" | "failed",
    errorCode?: string,
  ) {
    // The owner comes last, after the optional error code. That code must therefore be passed even
    // when undefined, or the owner would slip into its place.
    return (
      this.#engine.sessions.markMemorySource?.(
        workspaceId,
        source,
        status,
        errorCode,
        requireBoundOwner(workspaceId),
      ) ?? Promise.reject(ownerScopeDenied())
    );
  }

  async skipMemorySources(workspaceId: string) {
    // The owner is bound afresh for this call and given to the store, which can then limit the
    // skipping to that owner's sources.
    return (
      this.#engine.sessions.skipMemorySources?.(workspaceId, requireBoundOwner(workspaceId)) ??
      Promise.reject(ownerScopeDenied())
    );
  }

  async retryMemorySources(workspaceId: string) {
    // Follows the pattern of `skipMemorySources`: a store that cannot retry gives a denied
    // rejection and no silent success.
    return (
      this.#engine.sessions.retryMemorySources?.(workspaceId, requireBoundOwner(workspaceId)) ??
      Promise.reject(ownerScopeDenied())
    );
  }

  // Editing

  renameSession(sessionId: string, title: string) {
    return renameSession(this.#engine, sessionId, title);
  }

  /**
   * Changes the setting of a stored session. Attachment requests carry their own
   * `desensitizationEnabled` and do not read it here.
   */
  updateDesensitizationEnabled(sessionId: string, enabled: boolean) {
    return updateDesensitizationEnabled(this.#engine, sessionId, enabled);
  }

  saveSessionToProject(sessionId: string, project: WorkbenchDirectoryRequest) {
    return saveSessionToProject(this.#engine, sessionId, project);
  }

  openSessionDirectory(sessionId: string) {
    return openSessionDirectory(this.#engine, sessionId);
  }

  /**
   * Takes a single session, while `endKeptWorkOfProject` takes a directory request and deals with
   * a whole project.
   */
  endKeptWork(sessionId: string) {
    return endKeptWork(this.#engine, sessionId);
  }

  endKeptWorkOfProject(request: WorkbenchDirectoryRequest) {
    return endKeptWorkOfProject(this.#engine, request);
  }

  /**
   * The options are handed on untouched, so their defaults are settled in `deleteSession` of the
   * records and not here.
   */
  deleteSession(sessionId: string, options?: SessionDeletion) {
    return deleteSession(this.#engine, sessionId, options);
  }

  deleteProject(request: WorkbenchDirectoryRequest) {
    return deleteProject(this.#engine, request);
  }

  // Lifecycle

  detachCloudSession(sessionId: string) {
    return detachCloudSession(this.#engine, sessionId);
  }

  /** Saves everything without closing any runtime session. */
  flushSessionPersistence() {
    // Returns the result of the flush, so a caller that needs the data on disk has to await it.
    return this.#engine.records.flushAll();
  }

  /**
   * Whoever calls this must call `resumeAfterAbortedQuit` if the application stays open after all.
   * Both work on the same engine, whose `quitting` flag starts as false.
   */
  prepareForQuit() {
    return prepareForQuit(this.#engine);
  }

  /**
   * The engine is not rebuilt, so ports and subscriptions made before the attempt to quit need not
   * be set up again.
   */
  resumeAfterAbortedQuit(): void {
    resumeAfterAbortedQuit(this.#engine);
  }
}
