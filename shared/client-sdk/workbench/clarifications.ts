import { isFilledText, isRecord, recordsIn } from "../validation/values.ts";
import { isWorkbenchFollowupMessage } from "./messageIds.ts";

interface AskingCall {
  readonly id: string;
  readonly name?: string;
  readonly awaitingUserInput?: boolean;
  readonly clarificationChannel?: string;
  readonly title?: string;
  readonly status?: string;
  readonly input?: unknown;
}

interface HistoryRow {
  readonly sequence: number;
  readonly kind: string;
  readonly messageId?: string;
  readonly text?: string;
  readonly toolCall?: AskingCall;
  readonly clarificationContext?: unknown;
}

interface SaidRow extends HistoryRow {
  readonly messagePhase?: string;
  readonly actor?: { readonly name: string };
}

const ASKING_TOOL = "request_user_input";

/** They neither look anything up nor change anything, so what was said before them still leads up to the question. */
const QUIET_TOOLS = new Set([
  "analysis",
  "context_compaction",
  "model_reconnect",
  "model_wait",
  "update_plan",
]);

/** Whether the agent asks the user something with this tool call. */
export const isWorkbenchClarification = ({ id, name, awaitingUserInput }: AskingCall): boolean =>
  awaitingUserInput === true ||
  name?.trim().toLowerCase() === ASKING_TOOL ||
  id.split(":").includes(ASKING_TOOL);

/**
 * Gives every user message the question that it answers: the agent's last one, unless another user
 * message stands between them. What is there already stays; untouched entries come back as they are.
 *
 * When the entries are only a part of a history, `findBoundary` returns the nearest user message or
 * question before a sequence. It is called at most once.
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

/** An entry held in memory may lack the question that the store found for it. */
export const preserveWorkbenchClarificationContext = <Entry extends HistoryRow>(
  stored: Entry,
  current: Entry,
): Entry =>
  current.kind === "user-message" &&
  current.clarificationContext === undefined &&
  stored.clarificationContext !== undefined
    ? { ...current, clarificationContext: stored.clarificationContext }
    : current;

export interface WorkbenchClarificationOption {
  readonly label: string;
  readonly value: string;
  readonly description?: string;
}

/** One question of the agent. */
export interface WorkbenchClarificationRound {
  readonly id: string;
  /** The id of the asking tool call, shared by the questions that were asked together. */
  readonly batchId: string;
  /** Of the asking tool entry. */
  readonly sequence: number;
  readonly question: string;
  readonly options: readonly WorkbenchClarificationOption[];
  readonly allowCustom: boolean;
  readonly multiple: boolean;
  /** The user message that answered the batch. */
  readonly answerText?: string;
}

const readOptions = (value: unknown): WorkbenchClarificationOption[] =>
  recordsIn(value).flatMap(({ label, value, description }) =>
    isFilledText(label)
      ? [
          {
            label,
            value: isFilledText(value) ? value : label,
            ...(isFilledText(description) && { description }),
          },
        ]
      : [],
  );

function readRounds(
  sequence: number,
  { id: batchId, title, input }: AskingCall,
): WorkbenchClarificationRound[] {
  const asked = recordsIn(isRecord(input) ? input["questions"] : undefined).filter(({ question }) =>
    isFilledText(question),
  );
  const questions: Record<string, unknown>[] = asked.length > 0 ? asked : [{ question: title ?? "" }];
  const ids = questions.map(({ id }) => id);
  return questions.map(({ id, question, options, allowCustom, multiple }, index) => ({
    // An id that is given twice would give two questions one answer.
    id: isFilledText(id) && ids.indexOf(id) === index ? id : `question-${index + 1}`,
    batchId,
    sequence,
    question: String(question),
    options: readOptions(options),
    allowCustom: allowCustom !== false,
    multiple: multiple === true,
  }));
}

/** The agent's questions in the order asked. The next user message answers the latest batch. */
export function workbenchClarificationRounds(history: readonly HistoryRow[]): WorkbenchClarificationRound[] {
  const rounds: WorkbenchClarificationRound[] = [];
  let open: WorkbenchClarificationRound[] = [];
  for (const entry of history) {
    const { kind, toolCall } = entry;
    if (toolCall && toolCall.status !== "failed" && isWorkbenchClarification(toolCall)) {
      rounds.push(...open);
      open = readRounds(entry.sequence, toolCall);
    } else if (kind === "user-message" && open.length > 0 && !isWorkbenchFollowupMessage(entry)) {
      rounds.push(...open.map((round) => ({ ...round, answerText: entry.text ?? "" })));
      open = [];
    }
  }
  return [...rounds, ...open];
}

/** The answers to the questions of one batch, by their ids, as the one message that gives them. */
export const serializeWorkbenchClarificationAnswersForHistory = (
  rounds: readonly Pick<WorkbenchClarificationRound, "id" | "question">[],
  answers: ReadonlyMap<string, string>,
): string =>
  rounds
    .map(({ id, question }) => (rounds.length > 1 ? `${question}\n` : "") + (answers.get(id) ?? ""))
    .join("\n\n");

/**
 * What the agents have said before the latest question, for places that don't show the conversation: their answers,
 * and whatever leads up to the question.
 */
export function saidBeforeQuestion(history: readonly SaidRow[]): string {
  const asked = history.findLastIndex(({ toolCall }) => toolCall && isWorkbenchClarification(toolCall));
  const begin = history.findLastIndex(({ kind }, index) => index < asked && kind === "user-message");
  const before = history.slice(begin + 1, Math.max(asked, 0));
  const lastStep = before.findLastIndex(
    ({ kind, toolCall }) => kind === "tool" && !QUIET_TOOLS.has(toolCall?.name ?? ""),
  );
  return before
    .flatMap(({ kind, text = "", messagePhase, actor }, index) => {
      if (kind !== "agent-message" || messagePhase === "discarded" || text.trim() === "") return [];
      if (index > lastStep) return text.trim();
      if (messagePhase !== "final_answer") return [];
      return actor ? `${actor.name}:\n${text.trim()}` : text.trim();
    })
    .join("\n\n");
}

/** The unanswered batch of questions that went out over WeChat, if it is the latest thing asked. */
export function pendingWeixinQuestions(history: readonly HistoryRow[]): WorkbenchClarificationRound[] {
  const rounds = workbenchClarificationRounds(history);
  const last = rounds.at(-1);
  if (!last || last.answerText !== undefined) return [];
  const boundary = history.findLast(
    ({ kind, sequence }) => kind === "user-message" || sequence === last.sequence,
  );
  if (boundary?.toolCall?.clarificationChannel !== "WEIXIN") return [];
  return rounds.filter(({ batchId }) => batchId === last.batchId);
}
