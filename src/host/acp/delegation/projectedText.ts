import type { WorkbenchMessagePhase } from "@corvane/client-sdk/workbench/history.ts";
import type { AcpResourceLink, AgentMessageUpdate } from "../../../main/agentRuntime/sessionUpdate.ts";

export const AGENT_FINAL_RESPONSE_BOUNDARY = "<!-- CORVANE_FINAL_RESPONSE_BEGIN -->";
const AGENT_RESULT_BOUNDARY = "CORVANE_RESULT:";

/** The line that ends a worker's output. */
const RESULT_LINE = new RegExp(`^${AGENT_RESULT_BOUNDARY} (?:SUCCEEDED|BLOCKED|FAILED)`, "im");

export const hasAgentFinalResponseBoundary = (text: string): boolean =>
  text.includes(AGENT_FINAL_RESPONSE_BOUNDARY);

export const hasAgentResultBoundary = (text: string): boolean => RESULT_LINE.test(text);

/** How much of the text's end may be the beginning of one of the markers. */
function projectedAgentMarkerPrefixLength(text: string, markers: readonly string[]): number {
  for (
    let length = Math.min(text.length, AGENT_FINAL_RESPONSE_BOUNDARY.length - 1);
    length > 0;
    length -= 1
  ) {
    const end = text.slice(-length);
    if (markers.some((marker) => marker.startsWith(end))) return length;
  }
  return 0;
}

/** An attempt's streamed text as messages, without the markers of the worker output protocol. */
export class ProjectedText {
  readonly #attemptId: string;
  readonly #send: (message: AgentMessageUpdate) => void;
  #nextTextSegment = 1;
  #open: { readonly messageId: string; text: string } | undefined;
  /** Held back, because it may be the beginning of a marker. */
  #pendingText = "";
  #finalBoundarySeen = false;
  #resultBoundarySeen = false;

  constructor(attemptId: string, send: (message: AgentMessageUpdate) => void) {
    this.#attemptId = attemptId;
    this.#send = send;
  }

  push(chunk: string): void {
    let text = this.#pendingText + chunk;
    this.#pendingText = "";
    while (text !== "" && !this.#resultBoundarySeen) {
      const markers = [
        ...(this.#finalBoundarySeen ? [] : [AGENT_FINAL_RESPONSE_BOUNDARY]),
        ...["\r\n", "\n", ...(this.#open ? [] : [""])].map((lineBreak) => lineBreak + AGENT_RESULT_BOUNDARY),
      ];
      const [first] = markers
        .map((marker) => ({ marker, index: text.indexOf(marker) }))
        .filter(({ index }) => index >= 0)
        .toSorted((one, other) => one.index - other.index);
      const end = first?.index ?? text.length - projectedAgentMarkerPrefixLength(text, markers);
      this.#append(text.slice(0, end));
      if (!first) {
        this.#pendingText = text.slice(end);
        return;
      }
      if (first.marker === AGENT_FINAL_RESPONSE_BOUNDARY) {
        this.close("commentary");
        this.#finalBoundarySeen = true;
      } else this.#resultBoundarySeen = true;
      text = text.slice(end + first.marker.length).replace(/^\r?\n/, "");
    }
  }

  /** Before a tool call: what was said is narration, and what follows is read afresh. */
  endNarration(): void {
    this.#append(this.#pendingText);
    this.close("commentary");
    this.#pendingText = "";
    this.#finalBoundarySeen = this.#resultBoundarySeen = false;
  }

  /** The model's answer has broken off, and comes again. */
  startOver(): void {
    this.close("discarded");
    this.#pendingText = "";
    this.#finalBoundarySeen = this.#resultBoundarySeen = false;
  }

  /** After an error: nothing more is shown until the next tool call. */
  withdraw(): void {
    this.close("discarded");
    this.#pendingText = "";
    this.#resultBoundarySeen = true;
  }

  /** Makes the streamed message the answer where it begins that answer, instead of sending the text twice. */
  promote(answer: string, attachments: readonly AcpResourceLink[]): void {
    const isStreamed = this.#open?.text.trimEnd() === answer.trimEnd();
    if (!isStreamed && !answer.startsWith(this.#open?.text ?? "")) this.close("discarded");
    const { messageId, text } = this.#message();
    this.#send({
      kind: "agent-message",
      messageId,
      messagePhase: "final_answer",
      text: isStreamed ? "" : answer.slice(text.length),
      ...(attachments.length > 0 && { attachments }),
    });
    this.#open = undefined;
  }

  close(messagePhase: WorkbenchMessagePhase): void {
    if (this.#open)
      this.#send({ kind: "agent-message", messageId: this.#open.messageId, messagePhase, text: "" });
    this.#open = undefined;
  }

  #message() {
    return (this.#open ??= {
      messageId: `${this.#attemptId}:remote-text:${this.#nextTextSegment++}`,
      text: "",
    });
  }

  #append(text: string): void {
    if (text === "") return;
    const message = this.#message();
    message.text += text;
    this.#send({ kind: "agent-message", messageId: message.messageId, messagePhase: "candidate", text });
  }
}
