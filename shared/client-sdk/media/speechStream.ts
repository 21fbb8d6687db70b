import {
  SPEECH_STREAM_PATH,
  type SpeechChunk,
  type SpeechOpening,
  type WorkspaceSpeechTranscription,
} from "../controlPlane/operations/media.ts";
import { isBoundedErrorCode, isRecord, parseJson } from "../validation/values.ts";

const CONNECT_TIMEOUT_MS = 30_000;
/** Responses come at once while somebody speaks, so a lost connection is told soon. */
const CHUNK_TIMEOUT_MS = 15_000;
const FINAL_TIMEOUT_MS = 60_000;

/** Unencrypted only where the API itself is. */
export const workspaceSpeechWebSocketUrl = (apiBaseUrl: string): string =>
  apiBaseUrl.replace(/^http/, "ws").replace(/\/$/, "") + SPEECH_STREAM_PATH;

export interface SpeechStreamOptions extends SpeechOpening {
  readonly url: string;
  readonly workspaceId: string;
  readonly issueTicket: () => Promise<string>;
}

/**
 * One dictation. The first frame carries the ticket and the opening, each later one a chunk. The server
 * responds to every frame in order, with `{result}` or `{errorCode}`.
 */
export class WorkspaceSpeechWebSocketClient {
  readonly #options: SpeechStreamOptions;
  readonly #waiting: PromiseWithResolvers<unknown>[] = [];
  #socket: WebSocket | undefined;
  #failure: Error | undefined;

  constructor(options: SpeechStreamOptions) {
    this.#options = options;
  }

  async connect(): Promise<void> {
    const { url, issueTicket, ...opening } = this.#options;
    const ticket = await issueTicket();
    const socket = (this.#socket = new WebSocket(url));
    socket.addEventListener("open", () => socket.send(JSON.stringify({ ticket, ...opening })));
    socket.addEventListener("message", ({ data }) => this.#receive(parseJson(String(data))));
    socket.addEventListener("error", () => this.close());
    socket.addEventListener("close", () => this.close());
    await this.#nextResponse(CONNECT_TIMEOUT_MS);
  }

  /** The connection ends after the final chunk. */
  async transcribe({ audioBase64, final }: SpeechChunk): Promise<WorkspaceSpeechTranscription> {
    if (this.#failure) throw this.#failure;
    try {
      this.#socket?.send(JSON.stringify({ audioBase64, final }));
      return (await this.#nextResponse(
        final ? FINAL_TIMEOUT_MS : CHUNK_TIMEOUT_MS,
      )) as WorkspaceSpeechTranscription;
    } finally {
      if (final) this.close();
    }
  }

  close(code = "SPEECH_STREAM_CLOSED"): void {
    if (this.#failure) return;
    this.#failure = new Error(code);
    for (const { reject } of this.#waiting.splice(0)) reject(this.#failure);
    this.#socket?.close();
  }

  #nextResponse(timeoutMs: number): Promise<unknown> {
    const response = Promise.withResolvers<unknown>();
    this.#waiting.push(response);
    const timer = setTimeout(() => this.close("SPEECH_STREAM_TIMEOUT"), timeoutMs);
    return response.promise.finally(() => clearTimeout(timer));
  }

  #receive(frame: unknown): void {
    const { result, errorCode } = isRecord(frame) ? frame : {};
    if (isRecord(result)) this.#waiting.shift()?.resolve(result);
    else this.close(isBoundedErrorCode(errorCode) ? errorCode : "SPEECH_STREAM_RESPONSE_INVALID");
  }
}
