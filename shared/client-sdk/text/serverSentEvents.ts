import { createParser } from "eventsource-parser";

export interface ServerSentEvent {
  /** Absent for the default type, "message". */
  readonly event?: string | undefined;
  readonly id?: string | undefined;
  /** The event's `data:` lines, joined by line feeds. */
  readonly data: string;
}

export interface ServerSentEventOptions {
  /** In characters; a longer event fails the stream with `SSE_EVENT_TOO_LARGE`. */
  readonly maxEventLength?: number;
  /** Servers send comments as heartbeats. */
  readonly onComment?: (comment: string) => void;
}

export const SSE_EVENT_TOO_LARGE = "SSE_EVENT_TOO_LARGE";
const DEFAULT_MAX_EVENT_LENGTH = 16 * 1024 * 1024;

/**
 * Parses a `text/event-stream` body, such as a fetch body or a Node response. Leaving the loop cancels
 * the body. As the standard demands, an event that the stream's end cuts off is dropped.
 */
export async function* readServerSentEvents(
  body: AsyncIterable<Uint8Array>,
  { maxEventLength = DEFAULT_MAX_EVENT_LENGTH, onComment }: ServerSentEventOptions = {},
): AsyncGenerator<ServerSentEvent, void> {
  const decoder = new TextDecoder();
  const events: ServerSentEvent[] = [];
  let isTooLarge = false;
  const parser = createParser({
    maxBufferSize: maxEventLength,
    onComment,
    // The parser limits only what it buffers, not an event that arrives in one chunk.
    onEvent(event) {
      isTooLarge ||= event.data.length > maxEventLength;
      if (!isTooLarge) events.push(event);
    },
    onError({ type }) {
      isTooLarge ||= type === "max-buffer-size-exceeded";
    },
  });
  for await (const chunk of body) {
    parser.feed(decoder.decode(chunk, { stream: true }));
    yield* events.splice(0);
    if (isTooLarge) throw new Error(SSE_EVENT_TOO_LARGE);
  }
}
