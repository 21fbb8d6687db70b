import type { Turn, TurnEnd } from "../sessions/turn.ts";
import type { Words } from "../texts/words.ts";
import { openQuestion, type Assignment, type PendingDelegation } from "./assignment.ts";
import { FORMAL_COMMAND, taskFrom } from "./roster.ts";
import { askUserFor, describeOutcome, pauseForQuestions, runReported } from "./runAssignment.ts";

function earlierConversation({ session }: Turn): string | undefined {
  // The last one is the task itself.
  const earlier = session.conversation.exchanges.slice(0, -1);
  return earlier.length > 0
    ? `Earlier in this conversation, as background only:\n${earlier.join("\n")}`
    : undefined;
}

/** What the message goes on with. Whoever addresses somebody else has left the question open. */
function resumed(turn: Turn, { isHandOver, paused, failed }: PendingDelegation, words: Words): Assignment[] {
  const { prompt, roster } = turn;
  const find = (agentId: string) => roster.filter(({ id }) => id === agentId);
  if (failed) {
    const isRepeated = (prompt.displayText ?? prompt.text).includes(words("delegateAgain"));
    const again = { ...failed, isHandOver, background: earlierConversation(turn) };
    return isRepeated ? find(failed.agentId).map((delegate) => ({ ...again, delegate })) : [];
  }
  if (!prompt.delegates.every(({ id }) => paused.some(({ agentId }) => agentId === id))) return [];
  return paused.flatMap((resumes) =>
    find(resumes.agentId).map((delegate) => ({
      delegate,
      task: taskFrom(prompt, delegate),
      isHandOver,
      resumes,
    })),
  );
}

/** A goal needs the agent that can finish it, and several delegates need one that divides the work. */
function addressed(turn: Turn): Assignment[] {
  const { delegates, mode, text, displayText = text } = turn.prompt;
  if (delegates.length !== 1 || mode === "GOAL") return [];
  return delegates.map((delegate) => ({
    delegate,
    task: taskFrom(turn.prompt, delegate),
    background: earlierConversation(turn),
    isFormal: FORMAL_COMMAND.test(displayText),
    isHandOver: true,
  }));
}

/** Nobody does a delegate's work in its place unasked. */
function askHowToGoOn(turn: Turn, assignment: Assignment, words: Words): TurnEnd {
  const { delegate, task, resumes, isFormal = false } = assignment;
  const failed = {
    agentId: delegate.id,
    task: resumes ? `${resumes.task}\n\n${task}` : task,
    isFormal: isFormal || resumes?.attemptId !== undefined,
  };
  turn.session.record("delegation.paused", {
    isHandOver: true,
    paused: [],
    failed,
  } satisfies PendingDelegation);
  const question = {
    ...openQuestion(words("howToGoOn", { name: delegate.name })),
    options: [words("delegateAgain"), words("doItYourself")].map((label) => ({ label, value: label })),
  };
  return askUserFor(turn, { questions: [question], actor: undefined }, words);
}

/**
 * A message for exactly one delegate, or the answer to a delegate's question, goes there without a model
 * in between. Returns the turn's end, or nothing when the session's own agent has to go on.
 */
export async function handOver(turn: Turn, words: Words): Promise<TurnEnd | undefined> {
  const { session } = turn;
  const pending = session.conversation.pendingDelegation;
  if (pending) session.record("delegation.resumed", {});
  const resuming = pending ? resumed(turn, pending, words) : [];
  const assignments = resuming.length > 0 ? resuming : addressed(turn);
  const finished = await Promise.all(assignments.map((assignment) => runReported(turn, assignment, words)));
  const [first] = finished;
  if (!first) return undefined;

  const results = finished.map(describeOutcome).join("\n\n");
  const { assignment, outcome } = first;
  if (!assignment.isHandOver) {
    session.record("turn.urged", { text: `That answer was passed on. The results:\n\n${results}` });
    return pauseForQuestions(turn, finished, words);
  }
  session.record("model.answered", { text: results });
  if (outcome.status === "failed") return askHowToGoOn(turn, assignment, words);
  return pauseForQuestions(turn, finished, words) ?? { stopReason: "end_turn" };
}
