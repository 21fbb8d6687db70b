/*
 * Turns a member's message into a turn of a workbench session, and recovers or stops such turns. A
 * send resolves the scope, checks the prompt and reads the subject, and then startTurn prepares
 * tools and context before the workbench gets the message. Once the workbench has returned a
 * session, the tool token is registered with homeTurns and the record is pointed at the session.
 * Recovery takes the same route through startTurn, but rebuilds its input from the stored session
 * and record. Sends for a moment's action share a map of pending promises, so a repeated call
 * joins the first.
 */
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isPlainText, isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import { typedText } from "@corvane/client-sdk/workbench/history.ts";
import { hasExplicitWorkbenchDelegate, messageTargets } from "@corvane/client-sdk/workbench/mentions.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type {
  DigitalCompanionConversation,
  DigitalCompanionRecoveryOptions,
  DigitalCompanionSendOptions,
} from "../../../shared/digitalCompanion/types.ts";
import { waitFor, waitForSettlement } from "../../../shared/async/waitFor.ts";
import { runWithWorkbenchAccess } from "../../identity/ownerAccess.ts";
import type { TurnEquipment } from "../../workbench/run/recover.ts";
import { conversationFromSession, messageKey } from "./conversationView.ts";
import type { CompanionFrame, CompanionLearning, CompanionRecall, SynchronizedCompanion } from "../frame.ts";
import type { HomePorts, KeltSetup } from "../home/homePorts.ts";
import type { HomeTurns } from "../home/homeTurns.ts";
import { isMomentAction, type MomentWork } from "../home/momentWork.ts";
import type { CompanionScope } from "../ports.ts";
import {
  isMissingWorkbenchSession,
  normalizeModelSelection,
  requireCompanionSession,
  requireScopeIdentifier,
} from "./sessions.ts";
import { messageSubjects, readHomeContext, type Previous } from "./subject.ts";
import { turnContexts, type Turn } from "./turnContext.ts";

const PROMPT_INVALID = "DIGITAL_COMPANION_PROMPT_INVALID";
/**
 * Measured before trimming, so 20,001 characters fail even if some of them are surrounding spaces.
 */
const MAX_PROMPT_LENGTH = 20_000;
/**
 * Applies to each map by itself. withMessage drops the key, keeps the last 499 other entries and
 * appends the new one, which makes 500 at most.
 */
const MAX_MESSAGES = 500;
const ANALYSIS_ENTRIES = 20;
/**
 * Length of one round of waiting in loadSynchronizedSoon. The connection is questioned only after
 * a round has passed without a result.
 */
const RETRY_PATIENCE_MS = 1000;
const PROBE_TIMEOUT_MS = 2000;

/**
 * Handed on whole to messageSubjects and turnContexts. Learning and recall may be undefined, and
 * the ports inside home are optional as well, so their users have to check for them.
 */
interface TurnParts {
  readonly learning: CompanionLearning | undefined;
  readonly recall: CompanionRecall | undefined;
  readonly home: HomePorts;
  readonly homeTurns: HomeTurns;
  readonly moments: MomentWork;
}

/**
 * Returns the trimmed prompt, which may be empty only if there is an attachment to send instead.
 */
function readPrompt(prompt: string, attachmentIds: readonly string[] = []): string {
  if (prompt.length > MAX_PROMPT_LENGTH || !isPlainText(prompt)) throw new Error(PROMPT_INVALID);
  // A repeated id shrinks the set: two equal ids give size 1 against length 2, and the message is
  // refused.
  if (new Set(attachmentIds).size !== attachmentIds.length || !attachmentIds.every(isUuid))
    throw new Error("DIGITAL_COMPANION_ATTACHMENT_INVALID");
  const text = trimText(prompt);
  if (text === "" && attachmentIds.length === 0) throw new Error(PROMPT_INVALID);
  return text;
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

/**
 * Looks through the whole history, so one message to a worker long ago still counts.
 */
const namesWorker = (history: StoredWorkbenchSession["history"]) =>
  history.some((entry) => entry.kind === "user-message" && messageTargets(entry).length > 0);

/** Messages to the companion: each is a turn of a workbench conversation in the companion's own directory. */
export function companionTurns(frame: CompanionFrame, parts: TurnParts) {
  const { homeTurns, moments } = parts;
  const { readSubject, assertMoment, startedAction, inspectPrevious } = messageSubjects(frame, parts);
  const { prepareHomeTools, composeContext } = turnContexts(frame, parts);
  // Holds sends for moment actions only while they are under way. An entry goes when its promise
  // settles, so a failed send can be tried again.
  const momentSends = new Map<string, Promise<DigitalCompanionConversation>>();

  /** Runs a turn with the companion's persona and the home page's tools. */
  async function startTurn(turn: Turn, run: (own: TurnEquipment) => Promise<StoredWorkbenchSession>) {
    const { scope, userText, previous } = turn;
    const { workbench } = await frame.workbench();
    const { momentScope } = turn.subject;
    const session = previous?.session;
    // Decides whether the persona is added. A moment, an explicit delegate or a session that has
    // involved a worker rules it out. The history is read last, and only for an existing session
    // without a legacy worker.
    const isPersonal =
      !momentScope &&
      !hasExplicitWorkbenchDelegate(userText) &&
      (!session || (!session.legacyWorkerId && !namesWorker(await workbench.history(session.id))));
    // From here on a token may be registered with the home tools, so what follows stands in a try
    // that gives it back on failure.
    const { token, instructed, material } = await prepareHomeTools(turn);
    try {
      // The moment is asserted after the text is composed. If that throws, the task rejects and no
      // text reaches the workbench.
      const compose = async () => {
        const text = await composeContext(turn, instructed, isPersonal);
        if (momentScope) await assertMoment(scope, momentScope);
        return text.trim() === "" ? undefined : text;
      };
      // Not awaited here: the workbench receives the promise, and composing goes on while it takes
      // in the message.
      const trustedContextTask = compose();
      // The workbench awaits it, unless it refuses the message before that.
      trustedContextTask.catch(() => undefined);
      const own = present({ attachmentContext: material, todayHomeTurnToken: token });
      // The await has to stay inside the try. If the bare promise were returned, a rejected run
      // would pass the catch by and leave the token registered.
      return { session: await run({ ...own, trustedContextTask }), token };
    } catch (failure) {
      // A message steered into a running turn has no token here, so its failure leaves the running
      // turn's tools alone.
      if (token !== undefined) homeTurns.clear(scope.workspaceId, token);
      throw failure;
    }
  }

  // Does the whole send, from checks to the returned view. Nothing is submitted before the prompt,
  // the subject and a possible earlier start have been looked at, and the record changes only
  // after the workbench has answered.
  async function sendTurn(
    workspaceId: string,
    text: string,
    selection: WorkbenchModelSelection | undefined,
    options: DigitalCompanionSendOptions,
    keltSetup?: KeltSetup,
  ): Promise<DigitalCompanionConversation> {
    const scope = await frame.scope(workspaceId);
    const { attachmentIds = [], delivery } = options;
    const prompt = readPrompt(text, attachmentIds);
    const synchronized = await frame.loadSynchronized(scope);
    const subject = await readSubject(scope, options.homeContext);
    const { context, selected, isAnalysis, momentScope } = subject;
    // If this yields a conversation, it is the answer, and no new turn is created.
    const started = await startedAction(scope, subject, synchronized.record, prompt);
    if (started) return started;

    const place = await frame.attachmentRequest(scope);
    const { workbench } = await frame.workbench();
    const previous = await inspectPrevious(scope, synchronized.record, subject, options);
    // Only a setup turn falls back to the default model, and only if neither the caller nor the
    // previous session names one. In other turns a missing selection stays undefined.
    const isUnchosen = keltSetup && !selection && !previous?.session?.model;
    const model = isUnchosen
      ? await frame.defaultModel(workspaceId)
      : selection && normalizeModelSelection(selection);

    // Takes the previous conversation as a parameter because it may run twice: once to continue
    // it, and once more without it.
    async function submit(before: Previous | undefined) {
      // A continued session gets a freshly loaded record without the memory's policy. A new one
      // gets the synchronised record together with its policy.
      const companion = before?.session ? { record: await frame.load(scope) } : synchronized;
      const { userText } = options;
      const turn = {
        scope,
        place,
        prompt,
        userText,
        subject,
        previous: before,
        companion,
        options,
        keltSetup,
      };
      // A continued conversation is named by resumeSessionId. A new one takes options.sessionId,
      // or else the client message id, as its own id, except for an analysis, which passes
      // neither.
      const started = await startTurn(turn, (own) =>
        workbench.createSession({
          ...place,
          ...own,
          prompt,
          userText,
          mode: options.mode ?? "DEFAULT",
          approvalPolicy: options.approvalPolicy,
          isUnattended: keltSetup !== undefined,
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
            clientMessageId: options.clientMessageId,
            writtenAt: options.writtenAt,
            sessionId: isAnalysis || before ? undefined : (options.sessionId ?? options.clientMessageId),
            resumeSessionId: before?.id,
            model,
          }),
        }),
      );
      // Tells the code below which attempt succeeded. After the fallback it is undefined, so the
      // message can't be taken for a queued one.
      return { ...started, before };
    }

    // Falls back once, and only if there was a conversation to lose; other failures go to the
    // caller. The first attempt's token has been cleared by startTurn, and the second prepares its
    // own.
    const submitted = await submit(previous).catch((failure: unknown) => {
      if (!previous || !isMissingWorkbenchSession(failure)) throw failure;
      // The conversation is gone: the message begins another one, with everything that belongs to it.
      return submit(undefined);
    });
    keltSetup?.onSubmitted();
    const { session, token, before } = submitted;
    if (token !== undefined) {
      // Both conditions are needed. A queued token waits beside the running one, while an accepted
      // token that isn't queued replaces the running one and clears it.
      const isQueued = before?.isContinuing === true && delivery === "queue";
      homeTurns.accept(session.id, { workspaceId, token, prompt }, isQueued);
    }
    requireCompanionSession(session, scope);
    frame.knownSessions.set(session.id, scope);

    // Searches from the end, because the same text may occur earlier: if "yes" was sent twice, the
    // later entry is the one meant.
    const message = session.history.findLast(
      (entry) => entry.kind === "user-message" && entry.text === prompt,
    );
    // Moment work is bound to the message's sequence, so it can't go on without the entry. Other
    // messages merely go without their notes in the record.
    if (isMomentAction(selected) && !message) throw new Error("TODAY_MOMENTS_WORK_TURN_UNAVAILABLE");
    // Builds on the record that mutate passes in, not on the one loaded earlier, which other
    // changes may have overtaken since.
    const record = await frame.mutate(scope, (current) => {
      const pointer = { [workspaceId]: session.id };
      const key = message && messageKey(session.id, message.sequence);
      const { messageReferences, messageReferenceGroups, momentWorkLogins } = current;
      // An empty list becomes undefined, for which withMessage returns the map as it was.
      const references = context?.references?.length ? context.references : undefined;
      const login = isMomentAction(selected) ? momentScope?.loginSessionId : undefined;
      // The session id goes into exactly one of three maps: an analysis under workspace and
      // selected id, a message with home context under homeSessions, and anything else under
      // sessions.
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
    // The model in the view wins; the one requested here only fills a gap.
    const shown = { ...view, ...present({ model: view.model ?? model }) };
    if (!isAnalysis) return shown;
    // An analysis shows just its tail. Of 25 entries the last 20 remain and hasMoreBefore is true;
    // with exactly 20 it is false.
    const { history } = shown;
    return {
      ...shown,
      history: history.slice(-ANALYSIS_ENTRIES),
      hasMoreBefore: history.length > ANALYSIS_ENTRIES,
    };
  }

  /** A loss that has only just happened shows by a small request without an answer. */
  const isLost = async ({ workspaceId }: CompanionScope) =>
    frame.isSilent() ||
    !(await waitForSettlement(frame.preferences.getPersonalPreferences(workspaceId), PROBE_TIMEOUT_MS));

  /** Whoever tries again without a connection is told at once. */
  async function loadSynchronizedSoon(scope: CompanionScope): Promise<SynchronizedCompanion> {
    // Started once and then waited for in rounds, so patience running out never begins a second
    // synchronisation.
    const loading = frame.loadSynchronized(scope);
    // A silent frame leads to the timeout after about 1000 ms. Otherwise the probe may take up to
    // 2000 ms more, so about 3 seconds pass. If the probe is answered, another round begins.
    while (!(await waitFor(loading, RETRY_PATIENCE_MS)))
      // A slow connection may have answered meanwhile.
      if ((await isLost(scope)) && !(await waitFor(loading, 0))) throw new Error("CONTROL_PLANE_TIMEOUT");
    return loading;
  }

  /** What the message was about stays noted with it, whatever the page shows by now. */
  async function recoverTurn(
    workspaceId: string,
    sessionId: string,
    options: DigitalCompanionRecoveryOptions,
  ): Promise<StoredWorkbenchSession> {
    // Repeats the last message of an existing session. The prompt comes from the session and the
    // selection from the record, while the options supply the page, the model and the reasoning
    // effort.
    const scope = await frame.scope(workspaceId);
    const { workbench } = await frame.workbench();
    const session = requireCompanionSession(await workbench.getSession(sessionId), scope);
    const companion = await loadSynchronizedSoon(scope);
    const message = (await workbench.history(sessionId)).findLast(({ kind }) => kind === "user-message");
    // Has to be built just as sendTurn builds it, or the notes for the message aren't found.
    const key = messageKey(sessionId, message?.sequence ?? 0);
    const { messageReferences, messageReferenceGroups } = companion.record;
    const selected = messageReferences[key];
    // If the caller gives no page but the record knows a selection, an empty page is made to carry
    // it. Without either there is no home context at all.
    const page =
      readHomeContext(options.homeContext) ?? (selected && { version: 1, section: "unified", cards: [] });
    // The recorded selection and references come after the page's fields, so they replace what the
    // page has selected now.
    const homeContext = page && present({ ...page, selected, references: messageReferenceGroups[key] });
    const subject = await readSubject(scope, homeContext);

    const place = await frame.attachmentRequest(scope);
    const { prompt } = session;
    // Marked as not continuing, so the tools are registered anew instead of being looked up in a
    // running turn.
    const previous = { id: sessionId, session, isContinuing: false };
    const userText = message?.kind === "user-message" ? typedText(message) : "";
    const turn = { scope, place, prompt, userText, subject, previous, companion, options };
    const { model, reasoningEffort } = options;
    const recovered = await startTurn(turn, (own) =>
      workbench.recover({ ...place, sessionId, ...present({ model, reasoningEffort }) }, undefined, own),
    );
    // Never queued: accepting it replaces a token still held for this session and clears the old
    // one.
    if (recovered.token !== undefined)
      homeTurns.accept(sessionId, { workspaceId, token: recovered.token, prompt }, false);
    frame.knownSessions.set(sessionId, scope);
    if (subject.momentScope && isMomentAction(selected) && message) {
      const { loginSessionId } = subject.momentScope;
      // Notes the login of the current moment scope under the same message key, replacing the one
      // from the earlier attempt.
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
      model: WorkbenchModelSelection | undefined,
      options: DigitalCompanionSendOptions,
    ): Promise<DigitalCompanionConversation> {
      const selected = readHomeContext(options.homeContext)?.selected;
      if (!isMomentAction(selected)) return sendTurn(workspaceId, prompt, model, options);
      const scope = await moments.currentMomentScope(workspaceId);
      // The scope is part of the key, so equal actions in different scopes don't share a send.
      const key = JSON.stringify([scope, selected.id, selected.actionId]);
      const pending = momentSends.get(key);
      // The second caller gets the first send's result; its own prompt, model and options are not
      // used.
      if (pending) return pending;
      // No await stands between the lookup and the set below, so two calls can't both find the map
      // empty.
      const sending = runWithWorkbenchAccess(scope, () =>
        sendTurn(workspaceId, prompt, model, options),
      ).finally(() => momentSends.delete(key));
      momentSends.set(key, sending);
      return sending;
    },

    async stop(workspaceId: string, namedId?: string): Promise<void> {
      const scope = await frame.scope(workspaceId);
      if (namedId !== undefined) requireScopeIdentifier(namedId, "DIGITAL_COMPANION_SESSION_INVALID");
      // Without a named id this stops the plain conversation of the workspace. Home and analysis
      // conversations are kept in other maps and have to be named.
      const sessionId = namedId ?? (await frame.load(scope)).sessions[workspaceId];
      if (sessionId === undefined) return;
      const { workbench } = await frame.workbench();
      requireCompanionSession(await workbench.getSession(sessionId), scope);
      await workbench.stop(sessionId);
    },
  };
}

export type CompanionTurns = ReturnType<typeof companionTurns>;
