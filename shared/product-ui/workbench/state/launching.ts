/*
 * Sends a message to the orchestrations that it addresses. `launchOrchestrations` asks for their
 * inputs, stages the files and sends one request with a target for each orchestration; without a
 * task it then reads the new conversation and opens it. A launch is remembered for its screen from
 * just before the request until that succeeds, so the same content sent again reuses the ids.
 * `hasLaunched` looks for the message's id among the launches that the host reports.
 */
import {
  messageOrchestrationInputs,
  referencedMessageFiles,
  type EntryFieldFiles,
} from "@corvane/client-sdk/messages/orchestrationInputs.ts";
import { withoutAddressees } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { askEntryAnswer } from "../../orchestrations/runs/entry/entryInputs.ts";
import { addressedOrchestrations } from "../orchestrations.ts";
import type { LocalWorkbenchSession } from "../types.ts";
import { NEW_TASK_DRAFT, type OutgoingMessage } from "./drafts.ts";
import { redactionOf } from "./redaction.ts";
import type { Screen } from "./screen.ts";
import { openTask } from "./tasks.ts";
import { newTaskDirectory } from "./workingDirectory.ts";

/** The runs go on, whether or not the new conversation can be read yet, or is one that this screen shows. */
async function show(screen: Screen, sessionId: string, generation: number): Promise<void> {
  // A failed read counts as an empty list. Otherwise it would reach the caller's catch, and a
  // launch that has started would be reported as unsent.
  const listed = await screen.actions.list(sessionId).catch(() => []);
  const session = listed.find(({ id }) => id === sessionId);
  if (!session) return void productToast.success(screen.t("desktop.workbench.orchestrationsStarted"));
  screen.storeSession(session, true);
  // With another generation the session is stored but not opened, so the user isn't pulled away
  // from what the screen shows by now.
  if (generation === screen.generation) openTask(screen, session);
}

/** Puts the files of the forms into the conversation's directory, where those of the message are. */
async function stageFieldFiles(
  { actions }: Screen,
  directory: WorkbenchDirectory | undefined,
  fieldFiles: EntryFieldFiles<File>,
  { enabled, contextId }: ReturnType<typeof redactionOf>,
): Promise<EntryFieldFiles<string>> {
  const chosen = Object.values(fieldFiles).flatMap((fields) => Object.values(fields).flat());
  if (chosen.length === 0 || !directory) return {};
  if (!enabled) await actions.validateAttachments?.(directory, chosen, enabled);
  const staged = (await actions.stageAttachments?.(directory, chosen, enabled, contextId)) ?? [];
  // The ids are matched to the files by position, so the numbers have to agree. Two chosen files
  // with one staged would leave a field without its file.
  if (staged.length !== chosen.length) throw new Error("WORKBENCH_ATTACHMENT_RESELECT_REQUIRED");
  // `chosen` is flattened in the order of the forms: with f1 in one field and f2, f3 in the next,
  // f3 gets the id of `staged[2]`.
  const idOf = (file: File) => staged[chosen.indexOf(file)]?.id ?? "";
  return Object.fromEntries(
    Object.entries(fieldFiles).map(([id, fields]) => [
      id,
      Object.fromEntries(Object.entries(fields).map(([name, files]) => [name, files.map(idOf)])),
    ]),
  );
}

interface Launch {
  /** What the user has written and chosen. */
  readonly content: string;
  /**
   * The task's id, or the message's own id where the launch begins a conversation.
   */
  readonly sessionId: string;
  readonly messageId: string;
}

/** The last launch of a screen that got no answer. The same message again then starts nothing twice. */
const unanswered = new WeakMap<Screen, Launch>();

/**
 * JSON turns a File into `{}`, so without these values two launches with different files would
 * look the same.
 */
const describeFile = ({ name, size, lastModified }: File) => [name, size, lastModified];

/**
 * Starts the orchestrations that a message is for. Undefined when it is for an agent; otherwise whether it was sent.
 * Without a task, they begin a conversation that holds nothing else. `onAnswered` is called when they know all that they ask.
 */
export async function launchOrchestrations(
  screen: Screen,
  session: LocalWorkbenchSession | undefined,
  { id, text: prompt, userText, attachments }: OutgoingMessage,
  onAnswered: () => void,
): Promise<boolean | undefined> {
  const { orchestrations } = screen.actions;
  const ids = orchestrations ? addressedOrchestrations(userText) : [];
  if (!orchestrations || ids.length === 0) return undefined;
  const text = withoutAddressees(prompt);
  try {
    const answer = await askEntryAnswer(ids, text);
    // Without an answer nothing has been staged or sent yet, and `onAnswered` isn't called.
    if (!answer) return false;
    onAnswered();
    const { fieldFiles } = answer;
    // Decides whether this is the same launch again. The message's own id isn't part of it, so a
    // repeated message with a new id is still recognized.
    const content = JSON.stringify(
      [session?.id, prompt, attachments.map(({ id }) => id), answer.inputs, fieldFiles],
      (_key, value: unknown) => (value instanceof File ? describeFile(value) : value),
    );
    const earlier = unanswered.get(screen);
    // If m1 was sent without a task and got no answer, the same content sent as m2 goes out once
    // more with m1 as both session and message id.
    const launch =
      earlier?.content === content ? earlier : { content, sessionId: session?.id ?? id, messageId: id };
    const { sessionId, messageId } = launch;
    const redaction = redactionOf(screen, session?.id ?? NEW_TASK_DRAFT);
    const hasFiles =
      attachments.length > 0 || Object.values(fieldFiles).some((fields) => Object.keys(fields).length > 0);
    // A new task gets a directory only when there are files to put into it. Without one, both
    // lists of staged files stay empty.
    const directory = session?.directory ?? (hasFiles ? await newTaskDirectory(screen) : undefined);
    const { files, inputs } = messageOrchestrationInputs(
      attachments.map(({ id }) => id),
      answer.inputs,
      await stageFieldFiles(screen, directory, fieldFiles, redaction),
    );
    const attachmentIds = directory
      ? await orchestrations.prepareAttachments(directory, files, redaction.enabled, redaction.contextId)
      : [];
    // Read after the form and the staging; `show` compares it once the request is through.
    const { generation } = screen;
    const { executionLocation, mode } = screen.state;
    // A conversation that begins here is dedicated, as is one whose context says so. Only then
    // does the request carry a context.
    const dedicated = session === undefined || session.sessionContext?.dedicated === true;
    // Set before the request and removed only after its success, so a failure in between leaves
    // the ids for the next attempt.
    unanswered.set(screen, launch);
    await screen.memory.outgoing.stored();
    await orchestrations.send(sessionId, {
      messageId,
      prompt: text,
      userText: withoutAddressees(userText),
      origin: "DESKTOP",
      dedicated,
      ...(dedicated && { context: { projectPath: null, executionLocation, mode, dedicated } }),
      attachmentIds: [...attachmentIds],
      targets: Object.entries(inputs).map(([id, { snapshotId, input, fields, bodyFileReferences }]) => ({
        id,
        snapshotId,
        input,
        fields: { ...fields },
        bodyFileReferences: referencedMessageFiles(bodyFileReferences, attachmentIds),
      })),
    });
    unanswered.delete(screen);
    if (!session) await show(screen, sessionId, generation);
    return true;
  } catch (error) {
    // The host may have taken the message before the connection was lost, so its id joins those
    // that are unconfirmed.
    if (failureCode(error) === "HOST_GONE") screen.memory.unconfirmed.add(id);
    screen.report(error);
    return false;
  }
}

/** Whether a message that was for orchestrations has started them. */
export async function hasLaunched(
  { actions: { orchestrations } }: Screen,
  sessionId: string | undefined,
  { id, userText }: OutgoingMessage,
): Promise<boolean> {
  if (!orchestrations || addressedOrchestrations(userText).length === 0) return false;
  // A message without a task began its conversation under its own id, so that id finds the
  // launches.
  const launches = await orchestrations.load(sessionId ?? id);
  return launches.some(({ messageId }) => messageId === id);
}
