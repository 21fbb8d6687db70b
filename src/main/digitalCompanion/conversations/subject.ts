/*
 * Works out what a message refers to and which earlier conversation it may go on with. A page's
 * context is first turned into a Subject, which the lookup of started actions and the choice of
 * the previous session both take as input. For a moment, the context is rebuilt from the host's
 * own data, and the member's access is compared before and after loading. The previous session is
 * chosen from the pointers in the record and then checked against the workbench.
 */
import {
  parseTodayHomeAgentContext,
  type TodayHomeAgentContext,
} from "@corvane/client-sdk/todayHome/agentContext.ts";
import type { TodayHomeMessageReference } from "@corvane/client-sdk/todayHome/messageReferences.ts";
import { isRecord, present } from "@corvane/client-sdk/validation/values.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type {
  DigitalCompanionConversation,
  DigitalCompanionSendOptions,
} from "../../../shared/digitalCompanion/types.ts";
import { identityChanged, sameWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { conversationFromSession, messageKey } from "./conversationView.ts";
import type { CompanionFrame, CompanionLearning } from "../frame.ts";
import type { HomePorts } from "../home/homePorts.ts";
import {
  isMomentAction,
  momentReferenceEntry,
  type MomentWork,
  type MomentWorkScope,
} from "../home/momentWork.ts";
import type { CompanionScope } from "../ports.ts";
import type { StoredDigitalCompanion } from "../record.ts";
import { isActiveCompanionSession, isCompanionSessionForScope } from "./sessions.ts";

const SCOPE_DENIED = "DIGITAL_COMPANION_SESSION_SCOPE_DENIED";
const MOMENTS_UNAVAILABLE = "TODAY_MOMENTS_WORK_HOST_UNAVAILABLE";
/**
 * These states count as waiting in addition to the active ones when a message is delivered to an
 * existing conversation.
 */
const WAITING_STATES = new Set(["waiting_input", "waiting_external", "blocked"]);

/** What the message is about, and where it comes from. */
export interface Subject {
  readonly context: TodayHomeAgentContext | undefined;
  readonly selected: TodayHomeMessageReference | undefined;
  /**
   * True only if the context asks for analysis alone and a to-do is selected.
   */
  readonly isAnalysis: boolean;
  /**
   * Set only when a moment is selected; startedAction does nothing without it.
   */
  readonly momentScope: MomentWorkScope | undefined;
}

export interface Previous {
  readonly id: string;
  /** Nothing for one that is gone, or isn't the companion's. */
  readonly session: StoredWorkbenchSession | undefined;
  /**
   * True only if the send options name a delivery and the session is active or waiting.
   */
  readonly isContinuing: boolean;
}

/** What only the host may say is taken out of a page's context. */
export function readHomeContext(value: unknown): TodayHomeAgentContext | undefined {
  if (value === undefined) return undefined;
  // Other values go to the parser as they are, which decides what to do with them.
  if (!isRecord(value)) return parseTodayHomeAgentContext(value);
  const { currentMoment: _, pageAction: __, briefPreferenceKind: ___, ...rest } = value;
  return parseTodayHomeAgentContext(rest);
}

/**
 * The colon belongs to the prefix: without it, session "s1" would also match the key "s12:3".
 */
const wasMomentWork = ({ messageReferences }: StoredDigitalCompanion, sessionId: string) =>
  Object.entries(messageReferences).some(
    ([key, { kind, intent }]) => key.startsWith(`${sessionId}:`) && kind === "moment" && intent === "work",
  );

interface SubjectParts {
  readonly learning: CompanionLearning | undefined;
  readonly home: HomePorts;
  readonly moments: MomentWork;
}

/** What a message is about, and the conversation that it belongs to. */
export function messageSubjects(frame: CompanionFrame, { learning, home, moments }: SubjectParts) {
  async function readSubject(scope: CompanionScope, homeContext: unknown): Promise<Subject> {
    const context = readHomeContext(homeContext);
    const selected = context?.selected;
    const isAnalysis = context?.analysisOnly === true && selected?.kind === "todo";
    if (selected?.kind !== "moment") return { context, selected, isAnalysis, momentScope: undefined };
    if (!home.moments) throw new Error(MOMENTS_UNAVAILABLE);
    const { workspaceId, locale } = scope;
    const momentScope = await moments.currentMomentScope(workspaceId);
    const currentMoment = await home.moments.loadContext(workspaceId, selected.id, locale);
    // Loading takes time, so the access is compared again before the loaded moment is used.
    await assertMoment(scope, momentScope);
    // Of the page's context only the selection and the time zone are kept. The moment itself comes
    // from the host.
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
    // The locale counts too, because the moment was loaded in the language of the earlier scope.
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
    // The recorded turn must still hold exactly this prompt. If the action was started at sequence
    // 6 with other words, the request fails instead of showing an answer to a different question.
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
      // Only two known ids that differ are refused. If just one is known, that one is used.
      if (sessionId !== undefined && saved !== undefined && sessionId !== saved)
        throw new Error(SCOPE_DENIED);
      return sessionId ?? saved;
    }
    const current = record.sessions[workspaceId];
    // A message with a home context prefers the home page's conversation and falls back on that of
    // the chat window. Without a context only the latter is considered.
    const pointer = context ? (record.homeSessions[workspaceId] ?? current) : current;
    // With a delivery the message is meant for the existing conversation, so the rule for moment
    // work below doesn't apply.
    if (pointer === undefined || delivery !== undefined) return pointer;
    // A moment action gets a conversation of its own, and later messages don't go on in one that
    // was used for such work.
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
    // A failed read of whatever kind counts as not found. The id is still returned, with no
    // session.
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
      // A to-do that has no saved conversation yet accepts the given one only if a message in it
      // refers to that to-do. With a saved one, choosePrevious has already made sure that the ids
      // agree.
      if (!isSaved && !(await speaksOfIt())) throw new Error(SCOPE_DENIED);
    }
    // Outside an analysis, a session of another scope isn't an error but is left out of the
    // result.
    const session = isOwn ? found : undefined;
    const isWaiting = session && (isActiveCompanionSession(session) || WAITING_STATES.has(session.state));
    if (session) void learning?.learnFrom(scope, session);
    return { id, session, isContinuing: options.delivery !== undefined && isWaiting === true };
  }

  return { readSubject, assertMoment, startedAction, inspectPrevious };
}
