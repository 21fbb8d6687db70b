import type { OrchestrationEntryInput } from "@corvane/client-sdk/messages/orchestrationInputs.ts";
import { addressedOrchestrations, withoutMentions } from "../orchestrations.ts";
import type { LocalWorkbenchSession } from "../types.ts";
import type { Message } from "./memory.ts";
import { redactionOf } from "./redaction.ts";
import type { Screen } from "./screen.ts";
import { openTask } from "./tasks.ts";
import { newTaskDirectory } from "./workingDirectory.ts";

/** The runs go on, whether or not the new conversation can be read yet. */
async function show(screen: Screen, sessionId: string, generation: number): Promise<void> {
  const [session] = await screen.actions.list(sessionId).catch(() => []);
  if (!session) return;
  screen.storeSession(session, true);
  if (generation === screen.generation) openTask(screen, session);
}

/**
 * Starts the orchestrations that a message is for. Undefined when it is for an agent; otherwise whether it was sent.
 * Without a task, they begin a conversation that holds nothing else.
 */
export async function launchOrchestrations(
  screen: Screen,
  session: LocalWorkbenchSession | undefined,
  prompt: string,
  { attachments }: Message,
): Promise<boolean | undefined> {
  const { orchestrations } = screen.actions;
  const ids = orchestrations ? addressedOrchestrations(prompt) : [];
  if (!orchestrations || ids.length === 0) return undefined;
  const text = withoutMentions(prompt);
  try {
    const inputs = await orchestrations.ask(ids, text);
    if (!inputs) return false;
    const sessionId = session?.id ?? crypto.randomUUID();
    const directory =
      session?.directory ?? (attachments.length > 0 ? await newTaskDirectory(screen) : undefined);
    const attachmentIds = directory
      ? await orchestrations.prepareAttachments(
          directory,
          attachments.map(({ id }) => id),
          redactionOf(screen, sessionId).enabled,
        )
      : [];
    const { generation } = screen;
    const { executionLocation, mode } = screen.state;
    const dedicated = session === undefined || session.sessionContext?.dedicated === true;
    await orchestrations.send(sessionId, {
      messageId: crypto.randomUUID(),
      prompt: text,
      origin: "DESKTOP",
      dedicated,
      ...(dedicated && { context: { projectPath: null, executionLocation, mode, dedicated } }),
      attachmentIds: [...attachmentIds],
      targets: Object.entries(inputs).map(([id, input]: [string, OrchestrationEntryInput]) => ({
        id,
        snapshotId: input.snapshotId,
        input: input.input,
        fields: { ...input.fields },
      })),
    });
    if (!session) await show(screen, sessionId, generation);
    return true;
  } catch (error) {
    screen.report(error);
    return false;
  }
}
