import { randomUUID } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import type { ModelResponse } from "../model/response.ts";
import { requestCompletion } from "../model/completion.ts";
import { ModelFailure } from "../model/failure.ts";
import { chatRequest, type ModelRequest } from "../model/request.ts";
import { agentText, agentThought, toolCall, toolUpdate, type ToolStatus } from "../protocol/updates.ts";
import type { ModelSettings } from "../sessions/settings.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Translate } from "../texts/messages.ts";
import { TextStream } from "./textStream.ts";

const RETRY_DELAYS_MS = [250, 1_000, 3_000, 8_000, 15_000];
/** The reconnecting state is shown only after this many retries. */
const QUIET_ATTEMPTS = 1;
const MAX_RETRY_DELAY_MS = 60_000;

/** Sends a runtime-generated message as an answer, which the model sees as its own. */
export function sendAnswer(turn: Turn, text: string): void {
  turn.answerId = randomUUID();
  turn.update(agentText(turn.answerId, text, "final_answer"));
  turn.session.record("model.answered", { text });
}

/** The model's response was interrupted by a steering message. */
export interface PartialResponse {
  readonly text: string;
  readonly isPartial: true;
}

/** Calls the model and streams its response to the client. */
export class ModelStreamer {
  readonly #turn: Turn;
  readonly #settings: ModelSettings;
  readonly #translate: Translate;

  constructor(turn: Turn, settings: ModelSettings, translate: Translate) {
    this.#turn = turn;
    this.#settings = settings;
    this.#translate = translate;
  }

  /** Retries transient failures, and throws the last error. */
  async stream(request: ModelRequest): Promise<ModelResponse | PartialResponse> {
    const reconnection = new Reconnection(this.#turn, this.#translate);
    for (let attempt = 0; ; attempt += 1) {
      try {
        const response = await this.#attempt(request);
        reconnection.end("completed");
        return response;
      } catch (failure) {
        const planned = RETRY_DELAYS_MS[attempt];
        const canRetry = failure instanceof ModelFailure && failure.problem === "unreachable";
        if (!canRetry || planned === undefined) {
          // A refusal shows that the model is reachable again.
          reconnection.end(canRetry ? "failed" : "completed");
          throw failure;
        }
        if (attempt >= QUIET_ATTEMPTS) reconnection.begin();
        await delay(Math.min(failure.retryAfterMs ?? planned, MAX_RETRY_DELAY_MS), undefined, {
          signal: this.#turn.signal,
        }).catch(() => {
          reconnection.end("completed", "interrupted");
          this.#turn.signal.throwIfAborted();
        });
      }
    }
  }

  async #attempt(request: ModelRequest): Promise<ModelResponse | PartialResponse> {
    const turn = this.#turn;
    const id = randomUUID();
    let streamed = "";
    const text = new TextStream((delta) => turn.update(agentText(id, delta)));
    const thought = new TextStream((delta) => turn.update(agentThought(`${id}-thought`, delta)));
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
      onText: (delta: string) => {
        endAnalysis();
        streamed += delta;
        text.push(delta);
      },
      onThought: (delta: string) => {
        if (analysis === "none" && this.#settings.reasoningEffort !== "none") {
          analysis = "running";
          turn.update(
            toolCall(analysisId, {
              title: this.#translate("analysis"),
              name: "analysis",
              kind: "think",
              status: "in_progress",
            }),
          );
        }
        thought.push(delta);
      },
    };
    const end = (phase: "commentary" | "final_answer" | "discarded") => {
      endAnalysis();
      text.flush();
      if (streamed) turn.update(agentText(id, "", phase));
      if (streamed && phase === "final_answer") turn.answerId = id;
    };
    const { steered, signal } = turn;
    try {
      const body = chatRequest(this.#settings, request);
      const both = AbortSignal.any([signal, steered]);
      const response = await requestCompletion(this.#settings, "/chat/completions", body, listener, both);
      end(response.tools.length ? "commentary" : "final_answer");
      return response;
    } catch (failure) {
      if (!signal.aborted && steered.aborted) {
        end("commentary");
        return { text: streamed, isPartial: true };
      }
      end(signal.aborted ? "commentary" : "discarded");
      throw failure;
    }
  }
}

/** Notifies the client when the model becomes unreachable and when it recovers. */
class Reconnection {
  readonly #turn: Turn;
  readonly #translate: Translate;
  readonly #id = randomUUID();
  #hasBegun = false;

  constructor(turn: Turn, translate: Translate) {
    this.#turn = turn;
    this.#translate = translate;
  }

  begin(): void {
    if (this.#hasBegun) return;
    this.#hasBegun = true;
    this.#turn.update(
      toolCall(this.#id, {
        title: this.#translate("reconnect"),
        name: "model_reconnect",
        status: "in_progress",
      }),
    );
  }

  end(status: ToolStatus, state?: "interrupted"): void {
    if (!this.#hasBegun) return;
    this.#turn.update(toolUpdate(this.#id, { status, input: state && { state } }));
  }
}
