import { isIdentifier, present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkflowRecorderSpeechPort } from "../../../main/workflowRecorder/requests.ts";
import type {
  WorkflowRecorderSpeechAvailability,
  WorkflowRecorderSpeechEvent,
} from "../../../shared/workflowRecorder/control.ts";
import { runPowerShell } from "../../processes/powerShell.ts";
import { ListeningProgram } from "./listeningProgram.ts";
import { parseWindowsSpeechMessage } from "./speechMessages.ts";
import {
  availabilityScript,
  recognitionScript,
  requireLanguage,
  windowsSpeechLanguageCandidates,
} from "./speechScripts.ts";

const PROBE_TIMEOUT_MS = 5000;
const UNAVAILABLE: WorkflowRecorderSpeechAvailability = { available: false, provider: "unavailable" };

/** Takes down what is said with the recognizers installed in Windows, which need no connection. */
export class WindowsWorkflowRecorderSpeechService implements WorkflowRecorderSpeechPort {
  readonly #program = new ListeningProgram();
  readonly #known = new Map<string, WorkflowRecorderSpeechAvailability>();
  readonly #onEvent: (event: WorkflowRecorderSpeechEvent) => void;
  readonly #platform: NodeJS.Platform;

  constructor(
    onEvent: (event: WorkflowRecorderSpeechEvent) => void,
    platform: NodeJS.Platform = process.platform,
  ) {
    this.#onEvent = onEvent;
    this.#platform = platform;
  }

  async availability(value: string): Promise<WorkflowRecorderSpeechAvailability> {
    const language = requireLanguage(value);
    if (this.#platform !== "win32") return UNAVAILABLE;
    const known = this.#known.get(language);
    if (known) return known;
    try {
      const script = availabilityScript(windowsSpeechLanguageCandidates(language));
      const culture = (await runPowerShell(script, { timeoutMs: PROBE_TIMEOUT_MS })).trim();
      const found: WorkflowRecorderSpeechAvailability = culture
        ? { available: true, language: culture, provider: "windows-native" }
        : UNAVAILABLE;
      this.#known.set(language, found);
      return found;
    } catch {
      // The next call may have more luck.
      return UNAVAILABLE;
    }
  }

  async start(sessionId: string, language: string): Promise<WorkflowRecorderSpeechAvailability> {
    if (!isIdentifier(sessionId)) throw new Error("WORKFLOW_RECORDER_SPEECH_SESSION_INVALID");
    const found = await this.availability(language);
    if (!found.available) throw new Error("WORKFLOW_RECORDER_SPEECH_NATIVE_UNAVAILABLE");
    await this.#program.start({
      sessionId,
      script: recognitionScript(found.language),
      timeoutCode: "WORKFLOW_RECORDER_SPEECH_START_TIMEOUT",
      startFailure: (exit) => new Error(`WORKFLOW_RECORDER_SPEECH_START_FAILED:${exit}`),
      onLine: (line) => this.#take(sessionId, line),
      onLost: (exitCode) => {
        if (exitCode !== 0)
          this.#onEvent({ type: "error", sessionId, code: "WORKFLOW_RECORDER_SPEECH_NATIVE_STOPPED" });
      },
    });
    return found;
  }

  stop(sessionId: string): Promise<void> {
    return this.#program.stop(sessionId);
  }

  dispose(): void {
    this.#program.dispose();
  }

  #take(sessionId: string, line: string): boolean {
    const message = parseWindowsSpeechMessage(line);
    if (message?.type === "ready") return true;
    if (message?.type === "partial") this.#onEvent({ type: "partial", sessionId, text: message.text });
    if (message?.type === "result") {
      const { text, confidence } = message;
      this.#onEvent(present({ type: "result", sessionId, text, confidence }));
    }
    if (message?.type === "error") {
      const { code = "WORKFLOW_RECORDER_SPEECH_NATIVE_FAILED" } = message;
      this.#onEvent({ type: "error", sessionId, code });
    }
    return false;
  }
}
