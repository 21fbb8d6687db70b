/** How a message becomes a run request. Whatever fails, the message returns to where it came from. */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { upgradePlainMentions } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { WorkbenchModelOption } from "@corvane/client-sdk/modelProviders/options.ts";
import { joinTexts, withoutGaps, type WrittenText } from "@corvane/client-sdk/text/ownText.ts";
import { containsCredentialLikeText } from "@corvane/client-sdk/text/redaction.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { createUuidV7 } from "@corvane/client-sdk/validation/uuid.ts";
import { corrects } from "@corvane/client-sdk/workbench/followups.ts";
import type { ToolEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import type { LocalWorkbenchSession, RecoverySettings, WorkbenchRunRequest } from "../types.ts";
import { catchUpWithRequests } from "./agentRequests.ts";
import { hasLaunched, launchOrchestrations } from "./launching.ts";
import { isRecordingRequest, recordInstead } from "./meetingRecording.ts";
import {
  isGoing,
  messagesOf,
  NEW_TASK_DRAFT,
  withoutSent,
  type Draft,
  type Message,
  type OutgoingMessage,
} from "./drafts.ts";
import { without } from "./memory.ts";
import { isMissingFile, markMissingFiles, refusesMissingFile } from "./missingFiles.ts";
import { rememberProject } from "./projects.ts";
import { redactionOf } from "./redaction.ts";
import { draftKeyOf, selectedSession, settingsOf, type ComposerSettings, type Screen } from "./screen.ts";
import { isActive, isActiveHere, projectPathOf } from "./sessions.ts";
import { newTaskDirectory } from "./workingDirectory.ts";

type Overrides = Partial<Pick<WorkbenchRunRequest, "mode" | "delivery" | "expectedClarificationId">>;

export const chosenModel = (options: readonly WorkbenchModelOption[], choice: ComposerSettings["model"]) =>
  options.find(({ provider, model }) => provider === choice?.provider && model === choice.model) ??
  options.find(({ isDefault }) => isDefault) ??
  options[0];

export function modelSettings(
  { props }: Screen,
  { model, reasoningEffort }: ComposerSettings,
): RecoverySettings {
  const option = chosenModel(props.modelOptions, model);
  // The host knows whether the last choice still holds.
  const selected = option ?? (props.knowsModels === false ? model : undefined);
  return {
    assistantConversation: props.assistantConversation,
    model: selected && ({ provider: selected.provider, model: selected.model } as WorkbenchModelSelection),
    reasoningEffort:
      !option || option.reasoningEfforts.includes(reasoningEffort ?? "") ? reasoningEffort : undefined,
  };
}

function showModelRequired({ t, props: { onConfigureModels, knowsModels } }: Screen): void {
  if (knowsModels === false) return void productToast.error(t("common.error.networkConnection"));
  productToast.error(t("desktop.workbench.error.modelConfiguration"), {
    id: "workbench-model-required",
    action: onConfigureModels && {
      label: t("desktop.workbench.model.configure"),
      onClick: onConfigureModels,
    },
  });
}

const confirmSensitive = ({ t, confirm }: Screen) =>
  confirm({
    title: t("desktop.workbench.composer.sensitiveTitle"),
    description: t("desktop.workbench.composer.sensitiveDescription"),
    confirmLabel: t("desktop.workbench.composer.sendAnyway"),
    dangerous: true,
  });

/** A task that has just been written to is in view again. */
function reveal({ memory }: Screen, session: LocalWorkbenchSession): void {
  const project = projectPathOf(session);
  if (project !== undefined) rememberProject(memory, project);
  memory.preferences.set({ archivedTasks: without(memory.preferences.get().archivedTasks, session.id) });
}

/** The agent reads what has been transcribed already instead of asking for it once more. */
function speechReferences({ attachments }: Message): Pick<WorkbenchRunRequest, "speechFileReferences"> {
  const speechFileReferences = attachments.flatMap(({ id, speechJobId }) =>
    speechJobId === undefined ? [] : [{ attachmentId: id, jobId: speechJobId }],
  );
  return speechFileReferences.length > 0 ? { speechFileReferences } : {};
}

const promptOf = ({ props }: Screen, text: string): string =>
  upgradePlainMentions(trimText(text), props.roster?.mentionGroups ?? []);

const isSensitive = (screen: Screen, { text }: Message): boolean =>
  containsCredentialLikeText(promptOf(screen, text));

const userTextOf = (screen: Screen, message: Message): string => promptOf(screen, withoutGaps(message));

/** Sends to a session, or starts one, which gets the message's id. Returns whether the host took the message. */
export async function send(
  screen: Screen,
  session: LocalWorkbenchSession | undefined,
  message: Message & Partial<OutgoingMessage>,
  overrides: Overrides = {},
  report = (error: unknown) => screen.report(error),
): Promise<boolean> {
  const { store, generation, props } = screen;
  const isShown = session?.id === screen.state.selectedId;
  const settings = session && !isShown ? settingsOf(session) : screen.state;
  let models = modelSettings(screen, settings);
  if (!models.model && props.knowsModels !== false) {
    showModelRequired(screen);
    return false;
  }
  const sessionId = session?.id ?? props.fixedSessionId ?? message.id ?? crypto.randomUUID();
  if (screen.sending.has(sessionId)) return false;
  const prompt = promptOf(screen, message.text);
  const sensitive = isSensitive(screen, message);
  const pendingRun = { sessionId, prompt, attachments: message.attachments, at: Date.now() };
  // A running turn keeps its mode and connectors.
  const { mode, mcpServerIds } = session && isActiveHere(session) ? session : settings;
  const isCurrent = () => isShown && generation === screen.generation;

  function takeBack(): void {
    if (screen.state.pendingRun === pendingRun) store.set({ pendingRun: undefined });
    if (!session && !props.fixedSessionId) moveDraft(screen, sessionId, NEW_TASK_DRAFT);
  }

  screen.sending.set(sessionId, pendingRun);
  try {
    if (sensitive && !message.sensitiveConfirmed && !(await confirmSensitive(screen))) return false;
    if (isCurrent()) {
      // What is still being written goes on in the new conversation.
      if (!session && !props.fixedSessionId) moveText(screen, NEW_TASK_DRAFT, sessionId);
      store.set({ pendingRun });
    }
    if (!models.model) {
      // It stands in the conversation meanwhile.
      await screen.untilModelsKnown();
      models = modelSettings(screen, settings);
      if (!models.model) {
        takeBack();
        showModelRequired(screen);
        return false;
      }
    }
    const directory = session?.directory ?? (await newTaskDirectory(screen));
    const redaction = redactionOf(screen, sessionId);
    if (!session && redaction.enabled && redaction.contextId)
      await screen.actions.saveRedaction?.(redaction.contextId, true);
    const { meetingId } = screen.draft(session?.id ?? NEW_TASK_DRAFT);
    // A crash may come as soon as it has left.
    await screen.memory.outgoing.stored();
    // A stop ends whatever has come before it.
    await screen.stops.get(sessionId);
    const result = await screen.actions.run({
      ...models,
      directory,
      prompt,
      userText: userTextOf(screen, message),
      clientMessageId: message.id,
      ...(message.writtenAt !== undefined && { writtenAt: message.writtenAt }),
      mode,
      mcpServerIds,
      approvalPolicy: settings.approvalPolicy,
      executionLocation: settings.executionLocation,
      attachmentIds: message.attachments.map(({ id }) => id),
      ...speechReferences(message),
      desensitizationEnabled: redaction.enabled,
      desensitizationContextId: redaction.contextId,
      sensitivePromptConfirmed: sensitive,
      ...(meetingId !== undefined && { meetingId }),
      ...(session ? { resumeSessionId: sessionId } : { sessionId }),
      ...overrides,
    });
    screen.storeSession(result, true);
    // The host chose another conversation: what has been typed meanwhile belongs to it.
    if (result.id !== sessionId)
      screen.memory.drafts.set({
        [result.id]: withoutUnsent(screen.draft(sessionId), message.id),
        [sessionId]: undefined,
      });
    if (!session) {
      screen.changeDraft(NEW_TASK_DRAFT, { redactionId: undefined, meetingId: undefined });
      if (meetingId !== undefined) screen.changeDraft(result.id, { meetingId });
    }
    reveal(screen, result);
    // A conversation's own directory serves that conversation only.
    if (!props.fixedSessionId && directory.binding === "conversation" && screen.state.directory === directory)
      store.set({ directory: undefined });
    // It is also in view for whoever has left the conversation and come back.
    if (isCurrent() || screen.state.pendingRun === pendingRun) {
      store.set({
        selectedId: result.id,
        pendingRun: { ...pendingRun, sessionId: result.id, accepted: true },
      });
      screen.memory.preferences.set({ lastSessionId: result.id });
    }
    if (result.id !== session?.id) catchUpWithRequests(screen, result.id);
    if (screen.stoppedBeforeListed.has(sessionId) && isActive(result))
      screen.actions.stop?.(result.id).catch(() => undefined);
    return true;
  } catch (error) {
    takeBack();
    if (!screen.stoppedBeforeListed.has(sessionId)) report(error);
    return false;
  } finally {
    screen.sending.delete(sessionId);
    screen.stoppedBeforeListed.delete(sessionId);
  }
}

/** Questions that also went out over a messaging channel may have been answered there meanwhile. */
export const answerOverrides = ({ state }: Screen, question: ToolEntry | undefined): Overrides =>
  question?.toolCall.clarificationChannel && state.executionLocation === "local"
    ? { expectedClarificationId: question.toolCall.id }
    : {};

/** Has a task that came to rest before its end carry on. */
export const goOn = (screen: Screen, session: LocalWorkbenchSession): Promise<boolean> =>
  send(
    screen,
    session,
    {
      text: screen.t(`desktop.workbench.${session.mode === "GOAL" ? "goal.resumePrompt" : "waiting.prompt"}`),
      userText: "",
      attachments: [],
    },
    { mode: session.mode },
  );

const stagedMessage = ({
  id,
  prompt,
  userText,
  attachments = [],
  createdAt,
}: NonNullable<LocalWorkbenchSession["queuedMessages"]>[number]): OutgoingMessage => ({
  id,
  text: prompt,
  userText,
  attachments,
  writtenAt: createdAt,
  // The host takes no other.
  sensitiveConfirmed: true,
});

/** A stop empties the host's queue: what its user has written there waits here, unless its turn has just come. */
export async function keepStopped(
  screen: Screen,
  { id, queuedMessages = [] }: LocalWorkbenchSession,
): Promise<void> {
  const stopped = queuedMessages.filter(
    ({ userText, attachments = [] }) => userText !== "" || attachments.length > 0,
  );
  if (stopped.length === 0) return;
  for (const message of stopped) screen.memory.unconfirmed.add(message.id);
  const { steering } = screen.draft(id);
  screen.changeDraft(id, { steering: [...stopped.map(stagedMessage), ...steering], autoSteering: false });
  await takeBackUnsent(screen);
}

/**
 * A quit, a crash or a failure can leave messages in the host's queue that nothing sends any more. They
 * join the staged ones, and leave the host once they are stored here.
 */
export async function takeBackQueuedMessages(screen: Screen, sessionId: string): Promise<void> {
  const { actions, memory } = screen;
  const before = screen.draft(sessionId);
  const returned = (await actions.returnQueuedMessages?.(sessionId, [])) ?? [];
  if (returned.length === 0) return;
  const ids = new Set(returned.map(({ id }) => id));
  const { steering, unsent } = screen.draft(sessionId);
  const isNew = ({ id }: { readonly id: string }) => steering.every((staged) => staged.id !== id);
  const messages = returned.filter(isNew).map(stagedMessage);
  // They are for their user from here on, whatever the host was asked before.
  for (const id of ids) memory.unconfirmed.delete(id);
  screen.changeDraft(sessionId, {
    steering: [...messages, ...steering],
    unsent: unsent.filter(({ id }) => !ids.has(id)),
    autoSteering: false,
  });
  clearSent(screen, sessionId, before, ids);
  memory.saveDrafts();
  await memory.outgoing.stored();
  await actions.returnQueuedMessages?.(sessionId, [...ids]);
}

/** Puts a message back in front of whatever has been typed since. */
export function restoreMessage(screen: Screen, key: string, message: Message): void {
  const draft = screen.draft(key);
  screen.changeDraft(key, {
    ...joinTexts(message, draft),
    attachments: [...message.attachments, ...draft.attachments],
  });
}

/** What lacks a file can only be sent anew, with another one. */
export async function returnForFiles(screen: Screen, key: string, message: Message): Promise<void> {
  const known = screen.draft(key).attachments.map(({ id }) => id);
  if (!message.attachments.some(({ id }) => known.includes(id))) restoreMessage(screen, key, message);
  await markMissingFiles(screen, key);
  productToast.info(screen.t("desktop.workbench.attachments.returned"));
}

function moveText(screen: Screen, from: string, to: string): void {
  const { text, userText, attachments } = screen.draft(from);
  if (text === "" && attachments.length === 0) return;
  restoreMessage(screen, to, { text, userText, attachments });
  screen.changeDraft(from, { text: "", userText: "", attachments: [] });
}

function moveDraft(screen: Screen, from: string, to: string): void {
  const draft = screen.draft(from);
  for (const message of [draft, ...draft.steering.toReversed()]) restoreMessage(screen, to, message);
  screen.memory.drafts.set({ [from]: undefined });
}

const TAKEN_OVER = "WORKBENCH_CLOUD_SESSION_WRITE_CONFLICT";

/** The conversation may have the message all the same: the host was cut off, or its agent was, or another desktop came in. */
export const UNCONFIRMED = new Set<string | undefined>([
  "HOST_GONE",
  "WORKBENCH_STEERING_UNCONFIRMED",
  TAKEN_OVER,
]);

const withoutUnsent = (draft: Draft, id: string | undefined): Draft => ({
  ...draft,
  unsent: draft.unsent.filter((each) => each.id !== id),
});

/** Until it is known whether the host has it. */
function keepUnsent(screen: Screen, key: string, message: OutgoingMessage): void {
  screen.changeDraft(key, { unsent: [...screen.draft(key).unsent, message] });
  screen.memory.saveDrafts();
}

/** A question's card keeps what can't be sent, but goes once another desktop has taken the conversation over. */
export function sendAnswer(
  screen: Screen,
  session: LocalWorkbenchSession | undefined,
  question: ToolEntry,
  answer: WrittenText,
): Promise<boolean> {
  const message = { ...answer, attachments: [], id: createUuidV7() };
  return send(screen, session, message, answerOverrides(screen, question), (error) => {
    if (session && failureCode(error) === TAKEN_OVER) {
      screen.memory.unconfirmed.add(message.id);
      keepUnsent(screen, session.id, message);
      void takeBackUnsent(screen);
    }
    screen.report(error);
  });
}

/** After a try. Where nobody knows what came of it, the host is asked, and the message isn't the caller's any more. */
function hasArrived(screen: Screen, key: string, id: string, isTaken: boolean): boolean {
  if (screen.memory.unconfirmed.has(id)) {
    void takeBackUnsent(screen);
    return true;
  }
  screen.changeDraft(key, { unsent: screen.draft(key).unsent.filter((each) => each.id !== id) });
  return isTaken;
}

/** Sends what the user has written. It stays with the drafts until the host has it. Returns false to have it back. */
async function sendWritten(
  screen: Screen,
  key: string,
  session: LocalWorkbenchSession | undefined,
  message: OutgoingMessage,
  overrides?: Overrides,
  report = screen.report,
): Promise<boolean> {
  const { memory } = screen;
  const { id } = message;
  keepUnsent(screen, key, message);
  const isTaken = await send(screen, session, message, overrides, (error) => {
    if (UNCONFIRMED.has(failureCode(error))) memory.unconfirmed.add(id);
    report(error);
  });
  return hasArrived(screen, key, id, isTaken);
}

/**
 * Asks the host which messages it has of those that the end of the application or of a connection has caught on their
 * way. The others return to their field. One that it has may still stand there, since a browser stores late.
 */
async function takeBack(screen: Screen, key: string): Promise<void> {
  const { memory, actions, props } = screen;
  await memory.outgoing.restored;
  const draft = screen.draft(key);
  const messages = messagesOf(draft).filter(({ id }) => memory.unconfirmed.has(id));
  if (messages.length === 0) return;
  const sessionId = key === NEW_TASK_DRAFT ? props.fixedSessionId : key;
  const asked = messages.map(({ id }) => id);
  const received = new Set(await actions.receivedMessages?.(sessionId, asked));
  for (const message of messages) if (await hasLaunched(screen, sessionId, message)) received.add(message.id);
  // Meanwhile, the host may have returned some from its queue.
  const ids = asked.filter((id) => memory.unconfirmed.has(id));
  const isLost = ({ id }: { readonly id: string }) => ids.includes(id) && !received.has(id);
  const isOpen = ({ id }: { readonly id: string }) => !ids.includes(id) || !received.has(id);
  const { unsent, steering } = screen.draft(key);
  const returned = unsent.filter(isLost);
  screen.changeDraft(key, {
    unsent: unsent.filter(({ id }) => !ids.includes(id)),
    steering: steering.filter(isOpen),
  });
  clearSent(screen, key, draft, new Set(ids.filter((id) => received.has(id))));
  for (const message of returned.toReversed()) {
    // What was written behind it waits for a conversation that has never begun.
    const begun = props.fixedSessionId ?? message.id;
    if (key === NEW_TASK_DRAFT && !screen.session(begun)) moveDraft(screen, begun, key);
    restoreMessage(screen, key, message);
  }
  for (const id of ids) memory.unconfirmed.delete(id);
}

/** What can't be asked for now stays as it is. */
export async function takeBackUnsent(screen: Screen): Promise<void> {
  const { drafts, unconfirmed, outgoing } = screen.memory;
  await outgoing.restored;
  if (unconfirmed.size === 0) return;
  await Promise.allSettled(Object.keys(drafts.get()).map((key) => takeBack(screen, key)));
}

/** Browsers store late: a message that has left its field, as it was `before`, may stand there again. */
function clearSent(screen: Screen, key: string, before: Draft, sent: ReadonlySet<string>): void {
  const now = screen.draft(key);
  if (now.id !== undefined && now.id === before.id && sent.has(now.id))
    screen.changeDraft(key, withoutSent(before, now));
}

/**
 * What is to wait is asked about now: at its turn another page may be open, or nobody there. Returns where the message
 * belongs by then, as the host may have chosen another conversation; undefined once it is back in its field.
 */
async function confirmWaiting(
  screen: Screen,
  askedIn: string,
  message: OutgoingMessage,
): Promise<string | undefined> {
  const { drafts } = screen.memory;
  keepUnsent(screen, askedIn, message);
  const isConfirmed = await confirmSensitive(screen);
  const holds = (draft: Draft | undefined) => draft?.unsent.some(({ id }) => id === message.id);
  const [key] = Object.entries(drafts.get()).find(([, draft]) => holds(draft)) ?? [askedIn];
  screen.changeDraft(key, { unsent: withoutUnsent(screen.draft(key), message.id).unsent });
  if (isConfirmed) return key;
  restoreMessage(screen, key, message);
  return undefined;
}

/** Sends at once, or after the turn that is running. What can't be sent returns to the composer. */
export async function submitMessage(
  screen: Screen,
  { id = createUuidV7(), ...content }: Message & Partial<OutgoingMessage>,
  overrides?: Overrides,
  state = screen.state,
): Promise<void> {
  let message: OutgoingMessage = { ...content, id };
  let key = draftKeyOf(state);
  let session = selectedSession(state);
  const isStopping = () => session?.state === "stopping" || screen.stops.has(key);
  const waits = () => (isActiveHere(session) && !isStopping()) || screen.sending.has(key);
  if (waits() && isSensitive(screen, message)) {
    const confirmedIn = await confirmWaiting(screen, key, message);
    if (confirmedIn === undefined) return;
    message = { ...message, sensitiveConfirmed: true };
    key = confirmedIn;
    session = screen.session(key);
  }
  const { steering, autoSteering } = screen.draft(key);
  if (waits()) {
    screen.changeDraft(key, {
      steering: [...steering, { ...message, writtenAt: Date.now() }],
      autoSteering: autoSteering || steering.length === 0,
    });
    // What corrects the running turn would come too late after it. Behind others that wait, it may be about those.
    const isNext = steering.length === 0 && !session?.queuedMessages?.length;
    if (isNext && message.attachments.length === 0 && corrects(message.text))
      await sendStagedMessage(screen, key, id);
  } else if (!(await sendWritten(screen, key, session, message, overrides))) {
    restoreMessage(screen, key, message);
    markMissingFiles(screen, key).catch(() => undefined);
  }
}

/** The composer's send key. */
export async function submitDraft(screen: Screen, overrides?: Overrides, isAnswer = false): Promise<void> {
  const { state } = screen;
  const key = draftKeyOf(state);
  const { id = createUuidV7(), text, userText, attachments, pendingFiles } = screen.draft(key);
  if ((text.trim() === "" && attachments.length === 0) || state.attaching === key || state.busy) return;
  if (pendingFiles.length > 0)
    return void productToast.warning(screen.t("desensitization.file.removeFailed"));
  if (refusesMissingFile(screen, attachments)) return;
  if (screen.memory.unconfirmed.has(id)) {
    // It may have gone out before the application ended.
    const isKnown = await screen.whileBusy(() => takeBack(screen, key));
    return isKnown && draftKeyOf(screen.state) === key ? submitDraft(screen, overrides, isAnswer) : undefined;
  }
  if (!isAnswer && isRecordingRequest(screen, key)) return recordInstead(screen, key);
  if (!modelSettings(screen, state).model && screen.props.knowsModels === false) {
    // The message stays in its field meanwhile, and so outlives a quit.
    await screen.whileBusy(() => screen.untilModelsKnown());
    if (draftKeyOf(screen.state) !== key) return;
    if (screen.props.knowsModels === false) return showModelRequired(screen);
    return submitDraft(screen, overrides, isAnswer);
  }
  const message = { id, text, userText, attachments };
  let isTaken = false;
  const take = () => {
    isTaken = true;
    screen.changeDraft(key, withoutSent(message, screen.draft(key)));
  };
  const prompt = { ...message, text: promptOf(screen, text), userText: userTextOf(screen, message) };
  // While an orchestration asks for more, the message stays in its field, and so outlives a quit.
  const isLaunched = await launchOrchestrations(screen, selectedSession(state), prompt, () => {
    take();
    keepUnsent(screen, key, prompt);
  });
  if (isLaunched === undefined) {
    take();
    await submitMessage(screen, message, overrides, state);
  } else if (isTaken && !hasArrived(screen, key, id, isLaunched)) restoreMessage(screen, key, message);
}

export function takeStagedMessage(screen: Screen, key: string, id: string): void {
  screen.changeDraft(key, { steering: screen.draft(key).steering.filter((staged) => staged.id !== id) });
}

export async function sendStagedMessage(
  screen: Screen,
  sessionId: string,
  id: string,
  delivery: "steer" | "queue" = "steer",
): Promise<void> {
  const session = screen.session(sessionId);
  const index = screen.draft(sessionId).steering.findIndex((staged) => staged.id === id);
  const message = screen.draft(sessionId).steering[index];
  if (!session || !message || screen.sending.has(sessionId)) return;
  takeStagedMessage(screen, sessionId, id);
  const overrides = isActiveHere(session) ? { delivery } : {};
  let failure: unknown;
  const note = (error: unknown) => void (failure = error);
  if (await sendWritten(screen, sessionId, session, message, overrides, note)) return;
  screen.changeDraft(sessionId, { autoSteering: false });
  if (message.attachments.length > 0 && isMissingFile(failure))
    return returnForFiles(screen, sessionId, message).catch(screen.report);
  if (failure !== undefined) screen.report(failure);
  screen.changeDraft(sessionId, {
    steering: screen.draft(sessionId).steering.toSpliced(index, 0, { ...message, id: createUuidV7() }),
  });
}

/** Starts the next staged message of every task whose turn ended well, in view or not. */
export function sendNextStagedMessages(screen: Screen): void {
  for (const [id, draft] of Object.entries(screen.memory.drafts.get())) {
    const next = draft?.steering[0];
    // The host may have it already.
    if (!next || !draft.autoSteering || screen.memory.unconfirmed.has(next.id)) continue;
    const state = screen.session(id)?.state;
    if (state === "completed" || state === "completed_degraded") void sendStagedMessage(screen, id, next.id);
  }
}

/** Before its window closes: from now on the host sends what waits for its turn. */
export async function handOver(screen: Screen): Promise<void> {
  for (const [key, draft] of Object.entries(screen.memory.drafts.get()))
    for (const { id } of draft && isGoing(draft) ? draft.steering : [])
      if (screen.draft(key).autoSteering) await sendStagedMessage(screen, key, id, "queue");
}
