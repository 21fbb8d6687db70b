import {
  parseTodayHomeAgentContext,
  type TodayHomeAgentContext,
} from "@corvane/client-sdk/todayHome/agentContext.ts";
import type { TodayHomeMessageReference } from "@corvane/client-sdk/todayHome/messageReferences.ts";
import {
  CONCISE_ANSWER_INSTRUCTION,
  currentMomentInstruction,
  HOME_TOOL_RULES,
  homeReferenceMaterial,
  homeTurnInstruction,
  keltSetupInstructions,
  todayHomeTodoSnapshotDetail,
} from "@corvane/client-sdk/todayHome/turnInstructions.ts";
import { isPlainText, isRecord, isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import { hasExplicitWorkbenchDelegate } from "@corvane/client-sdk/workbench/mentions.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import { WORKBENCH_TRUSTED_CONTEXT_MAX_CHARACTERS } from "@corvane/client-sdk/workbench/promptContext.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type {
  DigitalCompanionConversation,
  DigitalCompanionRecoveryOptions,
  DigitalCompanionSendOptions,
} from "../../../shared/digitalCompanion/types.ts";
import type { WorkbenchDirectoryRequest } from "../../../shared/workbench/inputs.ts";
import { identityChanged, runWithWorkbenchAccess, sameWorkbenchAccess } from "../../identity/ownerAccess.ts";
import type { TurnEquipment } from "../../workbench/run/recover.ts";
import { conversationFromSession, messageKey } from "./conversationView.ts";
import type { CompanionFrame, CompanionLearning, CompanionRecall, RecalledCompanion } from "../frame.ts";
import type { HomePorts, KeltSetup } from "../home/homePorts.ts";
import type { HomeTurns } from "../home/homeTurns.ts";
import {
  isMomentAction,
  momentReferenceEntry,
  type MomentWork,
  type MomentWorkScope,
} from "../home/momentWork.ts";
import type { CompanionScope } from "../ports.ts";
import type { StoredDigitalCompanion } from "../record.ts";
import {
  isActiveCompanionSession,
  isCompanionSessionForScope,
  isMissingWorkbenchSession,
  normalizeModelSelection,
  requireCompanionSession,
  requireScopeIdentifier,
} from "./sessions.ts";

const PROMPT_INVALID = "DIGITAL_COMPANION_PROMPT_INVALID";
const SCOPE_DENIED = "DIGITAL_COMPANION_SESSION_SCOPE_DENIED";
const MOMENTS_UNAVAILABLE = "TODAY_MOMENTS_WORK_HOST_UNAVAILABLE";
const TOOLS_UNAVAILABLE = "TODAY_HOME_TOOL_UNAVAILABLE";
const MAX_PROMPT_LENGTH = 20_000;
const MAX_MESSAGES = 500;
const ANALYSIS_ENTRIES = 20;
const WAITING_STATES = new Set(["waiting_input", "waiting_external", "blocked"]);

interface TurnParts {
  readonly learning: CompanionLearning | undefined;
  readonly recall: CompanionRecall | undefined;
  readonly home: HomePorts;
  readonly homeTurns: HomeTurns;
  readonly moments: MomentWork;
}

/** What the message is about, and where it comes from. */
interface Subject {
  readonly context: TodayHomeAgentContext | undefined;
  readonly selected: TodayHomeMessageReference | undefined;
  readonly isAnalysis: boolean;
  readonly momentScope: MomentWorkScope | undefined;
}

interface Previous {
  readonly id: string;
  /** Nothing for one that is gone, or isn't the companion's. */
  readonly session: StoredWorkbenchSession | undefined;
  readonly isContinuing: boolean;
}

interface Turn {
  readonly scope: CompanionScope;
  readonly place: WorkbenchDirectoryRequest;
  readonly prompt: string;
  readonly subject: Subject;
  readonly previous: Previous | undefined;
  readonly companion: RecalledCompanion;
  readonly options: DigitalCompanionSendOptions;
  readonly keltSetup?: KeltSetup | undefined;
}

function readPrompt(prompt: string, attachmentIds: readonly string[] = []): string {
  if (prompt.length > MAX_PROMPT_LENGTH || !isPlainText(prompt)) throw new Error(PROMPT_INVALID);
  if (new Set(attachmentIds).size !== attachmentIds.length || !attachmentIds.every(isUuid))
    throw new Error("DIGITAL_COMPANION_ATTACHMENT_INVALID");
  const text = prompt.trim();
  if (text === "" && attachmentIds.length === 0) throw new Error(PROMPT_INVALID);
  return text;
}

/** What only the host may say is taken out of a page's context. */
function readHomeContext(value: unknown): TodayHomeAgentContext | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value)) return parseTodayHomeAgentContext(value);
  const { currentMoment: _, pageAction: __, briefPreferenceKind: ___, ...rest } = value;
  return parseTodayHomeAgentContext(rest);
}

/** Nobody has verified them yet. */
function withoutSnapshots(context: TodayHomeAgentContext): TodayHomeAgentContext {
  const { todoSnapshot: _, todoSnapshots: __, ...rest } = context;
  return rest;
}

/** The oldest messages make room. */
const withMessage = <Value>(
  messages: Readonly<Record<string, Value>>,
  key: string,
  value: Value | undefined,
): Readonly<Record<string, Value>> =>
  value === undefined
    ? messages
    : Object.fromEntries([
        ...Object.entries(messages)
          .filter(([name]) => name !== key)
          .slice(1 - MAX_MESSAGES),
        [key, value],
      ]);

const wasMomentWork = ({ messageReferences }: StoredDigitalCompanion, sessionId: string) =>
  Object.entries(messageReferences).some(
    ([key, { kind, intent }]) => key.startsWith(`${sessionId}:`) && kind === "moment" && intent === "work",
  );

const namesWorker = (history: StoredWorkbenchSession["history"]) =>
  history.some((entry) => entry.kind === "user-message" && hasExplicitWorkbenchDelegate(entry.text));

/** Messages to the companion: each is a turn of a workbench conversation in the companion's own directory. */
export function companionTurns(frame: CompanionFrame, parts: TurnParts) {
  const { learning, recall, home, homeTurns, moments } = parts;
  const momentSends = new Map<string, Promise<DigitalCompanionConversation>>();

  async function readSubject(scope: CompanionScope, homeContext: unknown): Promise<Subject> {
    const context = readHomeContext(homeContext);
    const selected = context?.selected;
    const isAnalysis = context?.analysisOnly === true && selected?.kind === "todo";
    if (selected?.kind !== "moment") return { context, selected, isAnalysis, momentScope: undefined };
    if (!home.moments) throw new Error(MOMENTS_UNAVAILABLE);
    const { workspaceId, locale } = scope;
    const momentScope = await moments.currentMomentScope(workspaceId);
    const currentMoment = await home.moments.loadContext(workspaceId, selected.id, locale);
    await assertMoment(scope, momentScope);
    const own = {
      version: 2,
      section: "moments",
      locale,
      timeZone: context?.timeZone,
      cards: [],
      selected,
      currentMoment,
    };
    return { context: parseTodayHomeAgentContext(present(own)), selected, isAnalysis, momentScope };
  }

  async function assertMoment(scope: CompanionScope, expected: MomentWorkScope): Promise<void> {
    const current = await moments.currentMomentScope(scope.workspaceId);
    const { actorId, tenantId, locale } = await frame.scope(scope.workspaceId);
    const isSame =
      sameWorkbenchAccess(current, expected) &&
      actorId === scope.actorId &&
      tenantId === scope.tenantId &&
      locale === scope.locale;
    if (!isSame) throw identityChanged();
  }

  /** An action that was started before isn't started again: its conversation is shown. */
  async function startedAction(
    { workspaceId }: CompanionScope,
    { selected, momentScope }: Subject,
    record: StoredDigitalCompanion,
    prompt: string,
  ): Promise<DigitalCompanionConversation | undefined> {
    if (!isMomentAction(selected) || !momentScope) return undefined;
    if (!momentReferenceEntry(record, selected.id, selected.actionId)) return undefined;
    const work = await moments.readMomentWorkRecord(momentScope, selected.id, selected.actionId);
    const { sessionId, turnSequence } = work;
    const { workbench } = await frame.workbench();
    const session = await workbench.getSession(sessionId);
    const history = await workbench.history(sessionId);
    const isSame = history.some(
      (entry) => entry.kind === "user-message" && entry.sequence === turnSequence && entry.text === prompt,
    );
    if (!isSame || session.workspaceId !== workspaceId)
      throw new Error("TODAY_MOMENTS_WORK_ACTION_PROMPT_CHANGED");
    await moments.connectMomentWork(momentScope, selected, sessionId, turnSequence);
    const { state, model, history: shown } = conversationFromSession(session, record, history);
    return { sessionId, history: shown, ...present({ state, model }) };
  }

  /** The conversation that the message goes on with, if any. */
  function choosePrevious(
    { workspaceId }: CompanionScope,
    record: StoredDigitalCompanion,
    { context, selected, isAnalysis }: Subject,
    { sessionId, delivery }: DigitalCompanionSendOptions,
  ): string | undefined {
    if (isAnalysis) {
      const saved = record.todoSessions[`${workspaceId}:${selected?.id}`];
      if (sessionId !== undefined && saved !== undefined && sessionId !== saved)
        throw new Error(SCOPE_DENIED);
      return sessionId ?? saved;
    }
    const current = record.sessions[workspaceId];
    const pointer = context ? (record.homeSessions[workspaceId] ?? current) : current;
    if (pointer === undefined || delivery !== undefined) return pointer;
    return isMomentAction(selected) || wasMomentWork(record, pointer) ? undefined : pointer;
  }

  async function inspectPrevious(
    scope: CompanionScope,
    record: StoredDigitalCompanion,
    subject: Subject,
    options: DigitalCompanionSendOptions,
  ): Promise<Previous | undefined> {
    const id = choosePrevious(scope, record, subject, options);
    if (id === undefined) return undefined;
    const { workbench } = await frame.workbench();
    const found = await workbench.getSession(id).catch(() => undefined);
    const isOwn = found !== undefined && isCompanionSessionForScope(found, scope);
    if (subject.isAnalysis && found) {
      if (!isOwn) throw new Error(SCOPE_DENIED);
      const todoId = subject.selected?.id;
      const isSaved = record.todoSessions[`${scope.workspaceId}:${todoId}`] !== undefined;
      const speaksOfIt = async () =>
        (await workbench.history(id)).some(({ sequence }) => {
          const reference = record.messageReferences[messageKey(id, sequence)];
          return reference?.kind === "todo" && reference.id === todoId;
        });
      if (!isSaved && !(await speaksOfIt())) throw new Error(SCOPE_DENIED);
    }
    const session = isOwn ? found : undefined;
    const isWaiting = session && (isActiveCompanionSession(session) || WAITING_STATES.has(session.state));
    if (session) void learning?.learnFrom(scope, session);
    return { id, session, isContinuing: options.delivery !== undefined && isWaiting === true };
  }

  /** The home page's tools for the turn, with what the message refers to. */
  async function prepareHomeTools(
    scope: CompanionScope,
    { directory }: WorkbenchDirectoryRequest,
    prompt: string,
    { context, selected, isAnalysis }: Subject,
    previous: Previous | undefined,
    delivery: DigitalCompanionSendOptions["delivery"],
    keltSetup: KeltSetup | undefined,
  ) {
    const { workspaceId, actorId } = scope;
    const { tools } = home;
    const bare = context && withoutSnapshots(context);
    const materialOf = (from: TodayHomeAgentContext | undefined, content?: string) =>
      (from && homeReferenceMaterial(from, content)) || undefined;
    const untouched = { token: undefined, instructed: context, material: materialOf(bare) };
    if (!tools) {
      if (keltSetup) throw new Error(TOOLS_UNAVAILABLE);
      return untouched;
    }
    const { workbench } = await frame.workbench();
    const history = previous ? await workbench.history(previous.id) : [];

    if (previous?.isContinuing && delivery !== "queue") {
      if (keltSetup) throw new Error(TOOLS_UNAVAILABLE);
      const running = homeTurns.runningIn(previous.id, workspaceId);
      if (!running) return untouched;
      await tools.continueTurn(workspaceId, directory, running.token, prompt, history);
      const verified = context?.todoSnapshots?.length
        ? await tools.verifiedContext(workspaceId, directory, running.token, context)
        : undefined;
      homeTurns.continueWith(previous.id, running, prompt);
      return verified
        ? { ...untouched, material: materialOf(verified, todayHomeTodoSnapshotDetail(verified)) }
        : untouched;
    }

    const preserve =
      isAnalysis ||
      homeTurns.isAnyRunning() ||
      previous?.isContinuing === true ||
      (previous?.session?.queuedMessages?.length ?? 0) > 0;
    const token = await tools.setTurn(
      workspaceId,
      prompt,
      context,
      directory,
      history,
      preserve,
      undefined,
      keltSetup,
      actorId,
    );
    try {
      if (selected?.kind !== "card" && selected?.kind !== "todo") return { ...untouched, token };
      const reference = await tools
        .readSelectedReference(workspaceId, directory, token)
        .catch(() => undefined);
      const verified = await tools.verifiedContext(workspaceId, directory, token);
      return {
        token,
        instructed: verified ?? context,
        material: materialOf(verified ?? bare, reference?.detail),
      };
    } catch (failure) {
      homeTurns.clear(workspaceId, token);
      throw failure;
    }
  }

  async function composeContext(
    scope: CompanionScope,
    companion: RecalledCompanion,
    prompt: string,
    { context }: Subject,
    instructed: TodayHomeAgentContext | undefined,
    isPersonal: boolean,
    options: DigitalCompanionSendOptions,
    keltSetup: KeltSetup | undefined,
  ): Promise<string> {
    let text = options.responseStyle === "concise" ? CONCISE_ANSWER_INSTRUCTION : "";
    if (context) text += `\n\n${HOME_TOOL_RULES}${currentMomentInstruction(context)}`;
    if (instructed) text += homeTurnInstruction(prompt, instructed);
    if (keltSetup) text = keltSetupInstructions(keltSetup.applicationId);
    if (!isPersonal || !recall) return text;
    const budget = WORKBENCH_TRUSTED_CONTEXT_MAX_CHARACTERS - text.length - 1;
    const persona = await recall.runtimeContext(scope, companion, prompt, budget);
    return [persona, text].filter(Boolean).join("\n");
  }

  /** Runs a turn with the companion's persona and the home page's tools. */
  async function startTurn(
    { scope, place, prompt, subject, previous, companion, options, keltSetup }: Turn,
    run: (own: TurnEquipment) => Promise<StoredWorkbenchSession>,
  ) {
    const { workbench } = await frame.workbench();
    const { momentScope } = subject;
    const session = previous?.session;
    const isPersonal =
      !momentScope &&
      !hasExplicitWorkbenchDelegate(prompt) &&
      (!session || (!session.legacyWorkerId && !namesWorker(await workbench.history(session.id))));
    const { delivery } = options;
    const { token, instructed, material } = await prepareHomeTools(
      scope,
      place,
      prompt,
      subject,
      previous,
      delivery,
      keltSetup,
    );
    try {
      const compose = async () => {
        const text = await composeContext(
          scope,
          companion,
          prompt,
          subject,
          instructed,
          isPersonal,
          options,
          keltSetup,
        );
        if (momentScope) await assertMoment(scope, momentScope);
        return text.trim() === "" ? undefined : text;
      };
      const trustedContextTask = compose();
      // The workbench awaits it, unless it refuses the message before that.
      trustedContextTask.catch(() => undefined);
      const own = present({ attachmentContext: material, todayHomeTurnToken: token });
      return { session: await run({ ...own, trustedContextTask }), token };
    } catch (failure) {
      if (token !== undefined) homeTurns.clear(scope.workspaceId, token);
      throw failure;
    }
  }

  async function sendTurn(
    workspaceId: string,
    text: string,
    selection?: WorkbenchModelSelection,
    options: DigitalCompanionSendOptions = {},
    keltSetup?: KeltSetup,
  ): Promise<DigitalCompanionConversation> {
    const scope = await frame.scope(workspaceId);
    const { attachmentIds = [], delivery } = options;
    const prompt = readPrompt(text, attachmentIds);
    const synchronized = await frame.loadSynchronized(scope);
    const subject = await readSubject(scope, options.homeContext);
    const { context, selected, isAnalysis, momentScope } = subject;
    const started = await startedAction(scope, subject, synchronized.record, prompt);
    if (started) return started;

    const place = await frame.attachmentRequest(scope);
    const { workbench } = await frame.workbench();
    const previous = await inspectPrevious(scope, synchronized.record, subject, options);
    const isUnchosen = keltSetup && !selection && !previous?.session?.model;
    const model = isUnchosen
      ? await frame.defaultModel(workspaceId)
      : selection && normalizeModelSelection(selection);

    async function submit(before: Previous | undefined) {
      const companion = before?.session ? { record: await frame.load(scope) } : synchronized;
      const turn = { scope, place, prompt, subject, previous: before, companion, options, keltSetup };
      const started = await startTurn(turn, (own) =>
        workbench.createSession({
          ...place,
          ...own,
          prompt,
          mode: options.mode ?? "DEFAULT",
          approvalPolicy: options.approvalPolicy ?? "never",
          experience: "digital-companion",
          ...present({
            attachmentIds: attachmentIds.length > 0 ? attachmentIds : undefined,
            mcpServerIds: options.mcpServerIds,
            reasoningEffort: options.reasoningEffort,
            delivery,
            speechFileReferences: options.speechFileReferences,
            desensitizationEnabled: options.desensitizationEnabled,
            desensitizationContextId: options.desensitizationContextId,
            sensitivePromptConfirmed: options.sensitivePromptConfirmed || undefined,
            sessionId: isAnalysis || before ? undefined : options.sessionId,
            resumeSessionId: before?.id,
            model,
          }),
        }),
      );
      return { ...started, before };
    }

    const submitted = await submit(previous).catch((failure: unknown) => {
      if (!previous || !isMissingWorkbenchSession(failure)) throw failure;
      // The conversation is gone: the message begins another one, with everything that belongs to it.
      return submit(undefined);
    });
    keltSetup?.onSubmitted();
    const { session, token, before } = submitted;
    if (token !== undefined) {
      const isQueued = before?.isContinuing === true && delivery === "queue";
      homeTurns.accept(session.id, { workspaceId, token, prompt }, isQueued);
    }
    requireCompanionSession(session, scope);
    frame.knownSessions.set(session.id, scope);

    const message = session.history.findLast(
      (entry) => entry.kind === "user-message" && entry.text === prompt,
    );
    if (isMomentAction(selected) && !message) throw new Error("TODAY_MOMENTS_WORK_TURN_UNAVAILABLE");
    const record = await frame.mutate(scope, (current) => {
      const pointer = { [workspaceId]: session.id };
      const key = message && messageKey(session.id, message.sequence);
      const { messageReferences, messageReferenceGroups, momentWorkLogins } = current;
      const references = context?.references?.length ? context.references : undefined;
      const login = isMomentAction(selected) ? momentScope?.loginSessionId : undefined;
      return {
        ...current,
        ...(isAnalysis
          ? { todoSessions: { ...current.todoSessions, [`${workspaceId}:${selected?.id}`]: session.id } }
          : context
            ? { homeSessions: { ...current.homeSessions, ...pointer } }
            : { sessions: { ...current.sessions, ...pointer } }),
        ...(key !== undefined && {
          messageReferences: withMessage(messageReferences, key, selected),
          messageReferenceGroups: withMessage(messageReferenceGroups, key, references),
          momentWorkLogins: withMessage(momentWorkLogins, key, login),
        }),
        updatedAt: frame.now().toISOString(),
      };
    });
    frame.publish(frame.snapshot(scope, record));
    if (momentScope && isMomentAction(selected) && message)
      await moments.connectMomentWork(momentScope, selected, session.id, message.sequence);

    const view = conversationFromSession(session, record, session.history);
    const shown = { ...view, ...present({ model: view.model ?? model }) };
    if (!isAnalysis) return shown;
    const { history } = shown;
    return {
      ...shown,
      history: history.slice(-ANALYSIS_ENTRIES),
      hasMoreBefore: history.length > ANALYSIS_ENTRIES,
    };
  }

  /** What the message was about stays noted with it, whatever the page shows by now. */
  async function recoverTurn(
    workspaceId: string,
    sessionId: string,
    options: DigitalCompanionRecoveryOptions,
  ): Promise<StoredWorkbenchSession> {
    const scope = await frame.scope(workspaceId);
    const { workbench } = await frame.workbench();
    const session = requireCompanionSession(await workbench.getSession(sessionId), scope);
    const companion = await frame.loadSynchronized(scope);
    const message = (await workbench.history(sessionId)).findLast(({ kind }) => kind === "user-message");
    const key = messageKey(sessionId, message?.sequence ?? 0);
    const { messageReferences, messageReferenceGroups } = companion.record;
    const selected = messageReferences[key];
    const page =
      readHomeContext(options.homeContext) ?? (selected && { version: 1, section: "unified", cards: [] });
    const homeContext = page && present({ ...page, selected, references: messageReferenceGroups[key] });
    const subject = await readSubject(scope, homeContext);

    const place = await frame.attachmentRequest(scope);
    const { prompt } = session;
    const previous = { id: sessionId, session, isContinuing: false };
    const turn = { scope, place, prompt, subject, previous, companion, options };
    const recovered = await startTurn(turn, (own) =>
      workbench.recover({ ...place, sessionId }, undefined, own),
    );
    if (recovered.token !== undefined)
      homeTurns.accept(sessionId, { workspaceId, token: recovered.token, prompt }, false);
    frame.knownSessions.set(sessionId, scope);
    if (subject.momentScope && isMomentAction(selected) && message) {
      const { loginSessionId } = subject.momentScope;
      await frame.mutate(scope, (record) => ({
        ...record,
        momentWorkLogins: withMessage(record.momentWorkLogins, key, loginSessionId),
      }));
      await moments.connectMomentWork(subject.momentScope, selected, sessionId, message.sequence);
    }
    return { ...recovered.session, history: [] };
  }

  return {
    sendTurn,

    /** Answers the last message again after a failure, with all that belongs to its turn. */
    async recover(
      workspaceId: string,
      sessionId: string,
      options: DigitalCompanionRecoveryOptions = {},
    ): Promise<StoredWorkbenchSession> {
      requireScopeIdentifier(sessionId, "DIGITAL_COMPANION_SESSION_INVALID");
      const scope = await moments.currentMomentScope(workspaceId);
      return runWithWorkbenchAccess(scope, () => recoverTurn(workspaceId, sessionId, options));
    },

    /** Asking for the same work on a moment twice starts it once. */
    async send(
      workspaceId: string,
      prompt: string,
      model?: WorkbenchModelSelection,
      options: DigitalCompanionSendOptions = {},
    ): Promise<DigitalCompanionConversation> {
      const selected = readHomeContext(options.homeContext)?.selected;
      if (!isMomentAction(selected)) return sendTurn(workspaceId, prompt, model, options);
      const scope = await moments.currentMomentScope(workspaceId);
      const key = JSON.stringify([scope, selected.id, selected.actionId]);
      const pending = momentSends.get(key);
      if (pending) return pending;
      const sending = runWithWorkbenchAccess(scope, () =>
        sendTurn(workspaceId, prompt, model, options),
      ).finally(() => momentSends.delete(key));
      momentSends.set(key, sending);
      return sending;
    },

    async stop(workspaceId: string, namedId?: string): Promise<void> {
      const scope = await frame.scope(workspaceId);
      if (namedId !== undefined) requireScopeIdentifier(namedId, "DIGITAL_COMPANION_SESSION_INVALID");
      const sessionId = namedId ?? (await frame.load(scope)).sessions[workspaceId];
      if (sessionId === undefined) return;
      const { workbench } = await frame.workbench();
      requireCompanionSession(await workbench.getSession(sessionId), scope);
      await workbench.stop(sessionId);
    },
  };
}

export type CompanionTurns = ReturnType<typeof companionTurns>;
