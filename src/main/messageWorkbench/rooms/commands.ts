/*
 * Carries out what a sender wants of a turn that already has a binding, through calls to the host.
 * A command first passes a check of whether the turn still takes it, then one branch calls the
 * host with the binding's session id or its folder and wraps what comes back in a plain record. An
 * answer takes a longer way: it resumes the session, and only while that session waits for input.
 * The binding is only read here, so its state and its publishing are left to the caller.
 */
import type { MessageExecutionCommand } from "../../../shared/groupChats/executions.ts";
import type { TurnEquipment } from "../../workbench/run/recover.ts";
import type { UnaskedWorkbenchRequest } from "../../workbench/ports.ts";
import { runWithWorkbenchUsageSource } from "../../workbench/usageSource.ts";
import { executionState, SESSION_NOT_FOUND } from "../sessions.ts";
import { answerMessageId } from "../turns.ts";
import { isActiveBinding, type MessageExecutionBinding } from "./binding.ts";
import type { RoomWorkbenchSetup } from "./ports.ts";

const MAX_ANSWER_LENGTH = 20_000;

export type TurnCommand = Exclude<MessageExecutionCommand, { readonly action: "list" | "show" | "recover" }>;

/** Which a turn that has ended still takes. */
const LATE_COMMANDS: readonly string[] = ["preview", "save", "open", "answerMemoryOffer"];

type TurnAnswer = Pick<UnaskedWorkbenchRequest, "prompt" | "userText" | "trustedContext" | "attachmentIds">;

/**
 * The stored bookmark goes along with the path under the name that the host's calls expect.
 */
export const directoryOf = ({ owner, directory, bookmark }: MessageExecutionBinding) => ({
  workspaceId: owner.workspaceId,
  directory,
  directoryBookmark: bookmark,
});

/** Goes on with a turn that waits for its sender. */
export async function answerTurn(
  host: RoomWorkbenchSetup["host"],
  binding: MessageExecutionBinding,
  answer: TurnAnswer,
  equipment: TurnEquipment,
): Promise<void> {
  const { sessionId, sourceMessageId } = binding;
  const { state } = await host.getSession(sessionId);
  // The state is asked of the host, as the binding's own may lag behind. Any other state rejects
  // before a session is resumed.
  if (executionState(state) !== "waiting_input") throw new Error("WORKBENCH_SESSION_BUSY");
  // Later spreads win: equipment can replace the mode or approval policy set above it, but not the
  // message id below it.
  await runWithWorkbenchUsageSource("MESSAGE", () =>
    host.createSession({
      ...directoryOf(binding),
      resumeSessionId: sessionId,
      ...answer,
      mode: "DEFAULT",
      approvalPolicy: "on-request",
      sensitivePromptConfirmed: true,
      ...equipment,
      assistantSourceMessageId: answerMessageId(sourceMessageId),
    }),
  );
}

/** Does what its sender wants of a turn. */
export async function runTurnCommand(
  host: RoomWorkbenchSetup["host"],
  binding: MessageExecutionBinding,
  command: TurnCommand,
  equipment: TurnEquipment,
): Promise<Readonly<Record<string, unknown>>> {
  const { sessionId } = binding;
  const place = directoryOf(binding);
  // A turn with "ended" set counts as over even while its state is still active. So "save" passes
  // on it, while "stop" throws.
  if (!LATE_COMMANDS.includes(command.action) && (!isActiveBinding(binding) || binding.ended))
    throw new Error(SESSION_NOT_FOUND);
  switch (command.action) {
    case "stop":
      await host.stop(sessionId);
      return {};
    case "permission": {
      const { requestId, optionId } = command;
      await host.resolvePermission({ sessionId, requestId, optionId });
      return {};
    }
    case "answerMemoryOffer":
      await host.answerMemoryOffer(sessionId, command.sourceSequence, command.statements);
      return {};
    case "answer": {
      // The limit counts the untrimmed text: 20,000 characters pass, 20,001 throw, even if the
      // last is a space.
      if (command.text.trim() === "" || command.text.length > MAX_ANSWER_LENGTH)
        throw new Error("WORKBENCH_PROMPT_INVALID");
      const { text: prompt, userText, attachmentIds = [] } = command;
      // The undefined comes after the spread, so that it replaces the equipment's own writtenAt.
      await answerTurn(
        host,
        binding,
        { prompt, userText, attachmentIds },
        { ...equipment, writtenAt: undefined },
      );
      return {};
    }
    case "pickAttachments":
      return { attachments: await host.pickAttachments(place) };
    case "stageAttachments":
      return { attachments: await host.stageAttachments({ ...place, files: command.files }) };
    case "preview":
      return { preview: await host.previewResource({ ...place, path: command.path }) };
    case "save":
      return { saved: await host.saveResource({ ...place, path: command.path }) };
    case "open":
      await host.openResource({ ...place, path: command.path });
      return {};
  }
}
