import { randomUUID } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import type { ModelAnswer } from "../model/answer.ts";
import { askModel } from "../model/ask.ts";
import { ModelFailure } from "../model/failure.ts";
import { chatRequest, type ModelRequest } from "../model/request.ts";
import { agentText, agentThought, toolCall, toolUpdate, type ToolStatus } from "../protocol/updates.ts";
import type { ModelSettings } from "../sessions/settings.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Words } from "../texts/words.ts";
import { TextStream } from "./textStream.ts";

const RETRY_DELAYS_MS = [250, 1_000, 3_000, 8_000, 15_000];
/** The user sees a state of its own only when it takes longer. */
const QUIET_ATTEMPTS = 1;
const LONGEST_DELAY_MS = 60_000;

/** Says something of this program's own as an answer, which the model remembers as its. */
export function say(turn: Turn, text: string): void {
  turn.answerId = randomUUID();
  turn.update(agentText(turn.answerId, text, "final_answer"));
  turn.session.record("model.answered", { text });
}

/** The model's answer was broken off because the user had something to add. */
export interface PartialAnswer {
  readonly text: string;
  readonly isPartial: true;
}

/** Lets the model answer, and shows its words while they come. */
export class Speech {
  readonly #turn: Turn;
  readonly #settings: ModelSettings;
  readonly #words: Words;

  constructor(turn: Turn, settings: ModelSettings, words: Words) {
    this.#turn = turn;
    this.#settings = settings;
    this.#words = words;
  }

  /** Asks again while there is hope. Its last failure is the model's. */
  async answer(request: ModelRequest): Promise<ModelAnswer | PartialAnswer> {
    const reconnection = new Reconnection(this.#turn, this.#words);
    for (let attempt = 0; ; attempt += 1) {
      try {
        const answer = await this.#attempt(request);
        reconnection.end("completed");
        return answer;
      } catch (failure) {
        const planned = RETRY_DELAYS_MS[attempt];
        const canRetry = failure instanceof ModelFailure && failure.problem === "unreachable";
        if (!canRetry || planned === undefined) {
          // A model that refuses is there again.
          reconnection.end(canRetry ? "failed" : "completed");
          throw failure;
        }
        if (attempt >= QUIET_ATTEMPTS) reconnection.begin();
        await delay(Math.min(failure.retryAfterMs ?? planned, LONGEST_DELAY_MS), undefined, {
          signal: this.#turn.signal,
        }).catch(() => {
          reconnection.end("completed", "interrupted");
          this.#turn.signal.throwIfAborted();
        });
      }
    }
  }

  async #attempt(request: ModelRequest): Promise<ModelAnswer | PartialAnswer> {
    const turn = this.#turn;
    const id = randomUUID();
    let said = "";
    const text = new TextStream((piece) => turn.update(agentText(id, piece)));
    const thought = new TextStream((piece) => turn.update(agentThought(`${id}-thought`, piece)));
    // The transcript shows the reasoning inside this call, with its duration.
    const analysisId = `analysis:${id}`;
    let analysis: "none" | "running" | "ended" = "none";
    const endAnalysis = () => {
      thought.flush();
      if (analysis !== "running") return;
      analysis = "ended";
      turn.update(toolUpdate(analysisId, { status: "completed" }));
    };
    const listener = {
      onText: (piece: string) => {
        endAnalysis();
        said += piece;
        text.push(piece);
      },
      onThought: (piece: string) => {
        if (analysis === "none" && this.#settings.reasoningEffort !== "none") {
          analysis = "running";
          turn.update(
            toolCall(analysisId, {
              title: this.#words("analysis"),
              name: "analysis",
              kind: "think",
              status: "in_progress",
            }),
          );
        }
        thought.push(piece);
      },
    };
    const end = (phase: "commentary" | "final_answer" | "discarded") => {
      endAnalysis();
      text.flush();
      if (said) turn.update(agentText(id, "", phase));
      if (said && phase === "final_answer") turn.answerId = id;
    };
    const { steered, signal } = turn;
    try {
      const body = chatRequest(this.#settings, request);
      const both = AbortSignal.any([signal, steered]);
      const answer = await askModel(this.#settings, "/chat/completions", body, listener, both);
      end(answer.tools.length ? "commentary" : "final_answer");
      return answer;
    } catch (failure) {
      if (!signal.aborted && steered.aborted) {
        end("commentary");
        return { text: said, isPartial: true };
      }
      end(signal.aborted ? "commentary" : "discarded");
      throw failure;
    }
  }
}

/** Tells the client that the model is away, and when it is back: the session has a state for that. */
class Reconnection {
  readonly #turn: Turn;
  readonly #words: Words;
  readonly #id = randomUUID();
  #hasBegun = false;

  constructor(turn: Turn, words: Words) {
    this.#turn = turn;
    this.#words = words;
  }

  begin(): void {
    if (this.#hasBegun) return;
    this.#hasBegun = true;
    this.#turn.update(
      toolCall(this.#id, { title: this.#words("reconnect"), name: "model_reconnect", status: "in_progress" }),
    );
  }

  end(status: ToolStatus, state?: "interrupted"): void {
    if (!this.#hasBegun) return;
    this.#turn.update(toolUpdate(this.#id, { status, input: state && { state } }));
  }
}
