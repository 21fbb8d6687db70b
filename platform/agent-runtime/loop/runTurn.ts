import { randomUUID } from "node:crypto";
import { ModelFailure } from "../model/failure.ts";
import { activityUpdate, type Activity } from "../protocol/updates.ts";
import type { RunTurn, Turn, TurnEnd, TurnStopped } from "../sessions/turn.ts";
import { createWords, localeOf, type Words } from "../texts/words.ts";
import { RefusedTurn } from "../tools/permits.ts";
import { runCommand } from "./commands.ts";
import { Work } from "./work.ts";

/** A goal stays while its turns pause; then the next message is a new one. */
function setGoal({ session, prompt }: Turn): void {
  const { text, displayText, mode } = prompt;
  if (mode !== "GOAL" || session.conversation.objective) return;
  session.record("goal.set", { objective: displayText ?? text });
}

function dropGoal({ session }: Turn, end: TurnEnd | undefined): void {
  const isOpen =
    end?.awaitingUserInput ||
    end?.recoveryDisposition ||
    end?.goalDisposition === "waiting" ||
    end?.stopReason === "max_turn_requests";
  if (session.conversation.objective && !isOpen) session.record("goal.set", { objective: "" });
}

function failureFor(failure: unknown, words: Words): unknown {
  if (!(failure instanceof ModelFailure)) return failure;
  const reason = failure.message;
  if (failure.problem === "too-long") return new Error(words("tooLong"));
  return new Error(words(failure.problem === "denied" ? "modelDenied" : "modelRefused", { reason }));
}

/** Works on a prompt with model and tools. */
export const runTurn: RunTurn = async (turn) => {
  const { session, prompt, signal } = turn;
  const words = createWords(localeOf(prompt.requester.locale));
  if ((await runCommand(turn, words)) && turn.end()) return { stopReason: "end_turn" };
  const { model } = session.settings;
  if (!model) throw new Error(words("noModel"));

  setGoal(turn);
  const id = randomUUID();
  const phase = prompt.mode === "PLAN" ? "planning" : "thinking";
  const tell = (state: Omit<Activity, "id" | "phase">) =>
    turn.update(activityUpdate({ id, phase, ...state }));
  tell({ status: "in_progress" });
  try {
    const end = await new Work(turn, model, words).run();
    tell({ status: "completed" });
    dropGoal(turn, end);
    return end;
  } catch (failure) {
    if (signal.aborted) {
      tell({ status: "stopped", endReason: "user_cancelled" });
      if ((signal.reason as TurnStopped).goalDisposition !== "paused") dropGoal(turn, undefined);
      throw failure;
    }
    tell({ status: "failed", endReason: "error" });
    dropGoal(turn, undefined);
    if (failure instanceof RefusedTurn) return { stopReason: "refusal" };
    throw failureFor(failure, words);
  }
};
