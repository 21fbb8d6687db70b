import { randomUUID } from "node:crypto";
import type { ModelResponse, StreamedToolCall } from "../model/response.ts";
import { requestCompletion } from "../model/completion.ts";
import { isPassing } from "../model/failure.ts";
import { chatRequest, type ModelRequest } from "../model/request.ts";
import { agentText, agentThought, toolCall, toolUpdate } from "../protocol/updates.ts";
import type { ModelSettings } from "../sessions/settings.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Translate } from "../texts/messages.ts";
import { FileProgress, type StepOf } from "./fileProgress.ts";
import { TextStream } from "./textStream.ts";
import { waitOut } from "./waiting.ts";

/** Only to the user: while calls are open, the model can't be told anything. */
export function showAnswer(turn: Turn, text: string): void {
  turn.answerId = randomUUID();
  turn.update(agentText(turn.answerId, text, "final_answer"));
}

/** Sends a runtime-generated message as an answer, which the model sees as its own. */
export function sendAnswer(turn: Turn, text: string): void {
  showAnswer(turn, text);
  turn.session.record("model.answered", { text });
}

/** The model's response was interrupted by a steering message. */
export interface PartialResponse {
  readonly isPartial: true;
}

/** Calls the model and streams its response to the client. */
export class ModelStreamer {
  readonly #turn: Turn;
  readonly #settings: ModelSettings;
  readonly #translate: Translate;
  readonly #stepOf: StepOf;
  /** The last message, as the user reads it. */
  #message = { id: "", text: "" };

  constructor(turn: Turn, settings: ModelSettings, translate: Translate, stepOf: StepOf) {
    this.#turn = turn;
    this.#settings = settings;
    this.#translate = translate;
    this.#stepOf = stepOf;
  }

  /** An answer that continues the last one, which was cut off, joins its message: whoever reads only that has it all. */
  stream(request: ModelRequest, continues: boolean): Promise<ModelResponse | PartialResponse> {
    return waitOut(this.#turn, (onAnswer, isLast) => this.#attempt(request, continues, onAnswer, isLast));
  }

  async #attempt(
    request: ModelRequest,
    continues: boolean,
    onAnswer: () => void,
    isLast: boolean,
  ): Promise<ModelResponse | PartialResponse> {
    const turn = this.#turn;
    const before = continues ? this.#message : { id: randomUUID(), text: "" };
    const { id } = before;
    const thoughtId = randomUUID();
    let streamed = "";
    const text = new TextStream((delta) => turn.update(agentText(id, delta)));
    const thought = new TextStream((delta) => turn.update(agentThought(`${thoughtId}-thought`, delta)));
    // The transcript shows the reasoning inside this call, with its duration.
    const analysisId = `analysis:${thoughtId}`;
    let analysis: "none" | "running" | "ended" = "none";
    const endAnalysis = () => {
      thought.flush();
      if (analysis !== "running") return;
      analysis = "ended";
      turn.update(toolUpdate(analysisId, { status: "completed" }));
    };
    const files = new FileProgress(turn, this.#translate, this.#stepOf);
    const listener = {
      onText: (delta: string) => {
        onAnswer();
        endAnalysis();
        streamed += delta;
        text.push(delta);
      },
      onThought: (delta: string) => {
        onAnswer();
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
      onTool: (call: StreamedToolCall) => {
        onAnswer();
        endAnalysis();
        files.follow(call);
      },
    };
    const end = (phase: "commentary" | "final_answer" | "discarded") => {
      endAnalysis();
      text.flush();
      this.#message = { id, text: before.text + streamed };
      if (!streamed) return;
      turn.update(agentText(id, "", phase));
      if (phase === "final_answer") turn.answerId = id;
      // Only what was to follow is gone.
      if (phase === "discarded" && before.text) {
        showAnswer(turn, before.text);
        this.#message = { id: turn.answerId ?? "", text: before.text };
      }
    };
    const { steered, signal } = turn;
    try {
      const body = chatRequest(this.#settings, request);
      const both = AbortSignal.any([signal, steered]);
      const response = await requestCompletion(this.#settings, "/chat/completions", body, listener, both);
      files.end(true);
      end(response.tools.length ? "commentary" : "final_answer");
      return response;
    } catch (failure) {
      files.end(false);
      const isInterrupted = signal.aborted || steered.aborted;
      const stays = isInterrupted || (isLast && isPassing(failure));
      end(isInterrupted ? "commentary" : stays ? "final_answer" : "discarded");
      // What the user has read, the model has to know, too.
      if (stays && streamed.trim()) turn.session.record("model.answered", { text: streamed });
      if (isInterrupted && !signal.aborted) return { isPartial: true };
      throw failure;
    }
  }
}
