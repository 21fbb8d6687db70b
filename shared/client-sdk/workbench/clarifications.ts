interface AskingCall {
  readonly id: string;
  readonly name?: string;
  readonly awaitingUserInput?: boolean;
}

interface HistoryRow {
  readonly sequence: number;
  readonly kind: string;
  readonly toolCall?: AskingCall;
  readonly clarificationContext?: unknown;
}

const ASKING_TOOL = "request_user_input";

/** Whether the agent asks the user something with this tool call. */
export const isWorkbenchClarification = ({ id, name, awaitingUserInput }: AskingCall): boolean =>
  awaitingUserInput === true ||
  name?.trim().toLowerCase() === ASKING_TOOL ||
  id.split(":").includes(ASKING_TOOL);

/**
 * Gives every user message the question that it answers: the agent's last one, unless another user
 * message stands between them. What is there already stays; untouched entries come back as they are.
 *
 * When the entries are only a part of a history, `findBoundary` tells the nearest user message or
 * question before a sequence. It is asked once at most.
 */
export function attachWorkbenchClarificationContexts<Entry extends HistoryRow>(
  entries: readonly Entry[],
  findBoundary?: (sequence: number) => Entry | undefined,
): readonly Entry[] {
  let boundary: Entry | undefined;
  let attached: Entry[] | undefined;
  entries.forEach((entry, index) => {
    if (entry.kind === "tool" && entry.toolCall && isWorkbenchClarification(entry.toolCall)) boundary = entry;
    if (entry.kind !== "user-message") return;
    if (entry.clarificationContext === undefined) {
      const question = boundary ?? findBoundary?.(entry.sequence);
      if (question?.kind === "tool" && question.sequence < entry.sequence) {
        attached ??= [...entries];
        attached[index] = { ...entry, clarificationContext: question };
      }
    }
    boundary = entry;
  });
  return attached ?? entries;
}
