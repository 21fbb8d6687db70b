import type { OrchestrationEntryInput } from "@corvane/client-sdk/messages/orchestrationInputs.ts";
import { addressedOrchestrations, withoutMentions } from "../orchestrations.ts";
import type { LocalWorkbenchSession } from "../types.ts";
import type { Message } from "./memory.ts";
import { redactionOf } from "./redaction.ts";
import type { Screen } from "./screen.ts";
import { newTaskDirectory } from "./workingDirectory.ts";

/**
 * Starts the orchestrations that a message is for. Undefined when it is for an agent; otherwise whether it was sent.
 * A task that hasn't begun has no conversation to follow them in, so their run is opened instead.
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
    const { launches } = await orchestrations.send(sessionId, {
      messageId: crypto.randomUUID(),
      prompt: text,
      origin: "DESKTOP",
      dedicated: session === undefined,
      attachmentIds: [...attachmentIds],
      targets: Object.entries(inputs).map(([id, input]: [string, OrchestrationEntryInput]) => ({
        id,
        snapshotId: input.snapshotId,
        input: input.input,
        fields: { ...input.fields },
      })),
    });
    const [first] = launches;
    if (!session && first?.runId) orchestrations.open(first.orchestrationId, first.runId);
    return true;
  } catch (error) {
    screen.report(error);
    return false;
  }
}
