import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import { modelFailureCodeIn } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import { parseWorkbenchExecutableMentions, placeOfName } from "@corvane/client-sdk/workbench/mentions.ts";
import { blockedReply } from "@corvane/client-sdk/workItems/executionReply.ts";
import { showAnswer } from "../loop/modelStreamer.ts";
import type { Turn, TurnEnd } from "../sessions/turn.ts";
import type { Translate } from "../texts/messages.ts";
import { choiceQuestion, type Assignment, type Outcome, type PendingDelegation } from "./assignment.ts";
import { FORMAL_COMMAND, taskFrom } from "./roster.ts";
import { askUserFor, describeOutcome, pauseForQuestions, runReported } from "./runAssignment.ts";

const MAX_REASON_LENGTH = 300;

/** What users write where they don't press a button. */
const GO_ON =
  /^\s*(?:请?继续|接着做|重试|再试一次|(?:please )?(?:go on|continue)|(?:try again|retry)|続けて|続行|もう一度|계속(?:해 ?줘)?|다시 시도)[\s。.!！]*$/i;

const replyOf = ({ prompt }: Turn): string => prompt.displayText ?? prompt.text;

/** What the message resumes. A message addressed to another agent leaves the question open. */
function resumed(
  turn: Turn,
  { isHandOver, paused, failed }: PendingDelegation,
  translate: Translate,
): Assignment[] {
  const { prompt, roster } = turn;
  const find = (agentId: string) => roster.filter(({ id }) => id === agentId);
  if (failed) {
    const reply = replyOf(turn);
    const isRepeated = reply.includes(translate("delegateAgain")) || GO_ON.test(reply);
    const again = { ...failed, isHandOver };
    return isRepeated ? find(failed.agentId).map((delegate) => ({ ...again, delegate })) : [];
  }
  // An automation's next run is an order of its own.
  if (prompt.followsStop || prompt.automationRun !== undefined) return [];
  const typed = prompt.userText.trim();
  const named = roster.filter(({ name }) => placeOfName(typed, name) === 0);
  const mentioned = new Set(parseWorkbenchExecutableMentions(typed).map(({ id }) => id));
  const isPaused = ({ id }: { readonly id: string }) => paused.some(({ agentId }) => agentId === id);
  const { delegates } = prompt;
  // In rooms an answer is for all whom its question's message has asked, and mentions none of them.
  if (delegates.length > 0 && !delegates.some(isPaused)) return [];
  if (![...named, ...delegates.filter(({ id }) => mentioned.has(id.toLowerCase()))].every(isPaused))
    return [];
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
  const { delegates, mode, userText } = turn.prompt;
  if (delegates.length !== 1 || mode === "GOAL") return [];
  return delegates.map((delegate) => ({
    delegate,
    task: taskFrom(turn.prompt, delegate),
    isFormal: FORMAL_COMMAND.test(userText),
    isHandOver: true,
  }));
}

/** So that "Go on" has the delegate do it again. */
function rememberFailed(turn: Turn, { delegate, task, resumes, isFormal = false }: Assignment): void {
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
}

/**
 * A delegate's work is never taken over without the user's consent. Rooms and phones show nothing but the question, so
 * that says why.
 */
function askHowToGoOn(turn: Turn, assignment: Assignment, failure: string, translate: Translate): TurnEnd {
  const { delegate } = assignment;
  rememberFailed(turn, assignment);
  const reason = previewText(failure, MAX_REASON_LENGTH);
  const question = choiceQuestion(translate("howToGoOn", { name: delegate.name, reason }), [
    translate("delegateAgain"),
    translate("doItYourself"),
  ]);
  return askUserFor(turn, { questions: [question], actor: undefined }, translate);
}

/** Why the delegate does nothing more, whatever somebody answers. Without anybody there, that is how the work has ended. */
function reasonOfEnd(outcome: Outcome): string | undefined {
  if (outcome.status === "failed") return outcome.text;
  const isBlocked = outcome.status === "asked" && outcome.attemptId && !outcome.humanRequestId;
  return isBlocked ? outcome.questions.map(({ question }) => question).join("\n") : undefined;
}

/**
 * A message for exactly one delegate, or the answer to a delegate's question, goes there without a model
 * in between. Returns the turn's end, or nothing when the session's own agent has to go on.
 */
export async function handOver(turn: Turn, translate: Translate): Promise<TurnEnd | undefined> {
  const { session } = turn;
  const pending = session.conversation.pendingDelegation;
  if (pending) session.record("delegation.resumed", {});
  // In rooms, each answer is addressed to all whom its question's message has asked.
  if (pending?.failed && replyOf(turn).includes(translate("doItYourself"))) return undefined;
  const resuming = pending ? resumed(turn, pending, translate) : [];
  const assignments = resuming.length > 0 ? resuming : addressed(turn);
  const finished = await Promise.all(
    assignments.map((assignment) => runReported(turn, assignment, translate)),
  );
  const [first] = finished;
  if (!first) return undefined;

  const results = finished.map(describeOutcome).join("\n\n");
  const { assignment, outcome } = first;
  if (!assignment.isHandOver) {
    session.record("turn.urged", { text: `That answer was passed on. The results:\n\n${results}` });
    return pauseForQuestions(turn, finished, translate);
  }
  session.record("model.answered", { text: results, isPassedOn: true });
  const reason = turn.prompt.automationRun === undefined ? undefined : reasonOfEnd(outcome);
  if (reason !== undefined) rememberFailed(turn, assignment);
  // Nobody would answer, and another agent's model may be away as well.
  if (outcome.status === "failed" && turn.prompt.isUnwatched && modelFailureCodeIn(outcome.text))
    throw new Error(outcome.text);
  if (reason !== undefined) {
    showAnswer(turn, blockedReply(reason));
    return { stopReason: "end_turn" };
  }
  if (outcome.status === "failed") return askHowToGoOn(turn, assignment, outcome.text, translate);
  return pauseForQuestions(turn, finished, translate) ?? { stopReason: "end_turn" };
}
