/*
 * Turns the lines of a PowerShell mouse hook into recorder events. The service holds one listening
 * program, which starts and stops by session id, and passes each parsed message to the callback
 * given at construction.
 */
import { isIdentifier, present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkflowRecorderDesktopClickEvent } from "../../../shared/workflowRecorder/control.ts";
import type { WorkflowInputCapture } from "../control/windowManager.ts";
import { boundedDiagnostic, parseWindowsMouseMessage } from "./inputMessages.ts";
import { mouseHookScript } from "./inputScript.ts";
import { ListeningProgram } from "./listeningProgram.ts";

/** Notes what is clicked and that something is typed in any application, never what. */
export class WindowsWorkflowInputCaptureService implements WorkflowInputCapture {
  readonly #program = new ListeningProgram();
  readonly #onInput: (event: WorkflowRecorderDesktopClickEvent) => void;
  readonly #platform: NodeJS.Platform;

  constructor(
    onInput: (event: WorkflowRecorderDesktopClickEvent) => void,
    platform: NodeJS.Platform = process.platform,
  ) {
    this.#onInput = onInput;
    this.#platform = platform;
  }

  async start(sessionId: string): Promise<boolean> {
    if (!isIdentifier(sessionId)) throw new Error("WORKFLOW_RECORDER_INPUT_SESSION_INVALID");
    // False means that capturing isn't possible here, whereas a program that fails to start
    // rejects.
    if (this.#platform !== "win32") return false;
    await this.#program.start({
      sessionId,
      script: mouseHookScript(),
      timeoutCode: "WORKFLOW_RECORDER_INPUT_START_TIMEOUT",
      startFailure: (exit, errors) =>
        new Error(`WORKFLOW_RECORDER_INPUT_START_FAILED:${exit}:${boundedDiagnostic(errors)}`),
      // The id is bound here, so a line counts for the recording its program was started for.
      onLine: (line) => this.#take(sessionId, line),
    });
    return true;
  }

  stop(sessionId: string): Promise<void> {
    return this.#program.stop(sessionId);
  }

  dispose(): void {
    this.#program.dispose();
  }

  /**
   * Returns true just for the ready line, which yields no event. Lines that don't parse are
   * dropped silently.
   */
  #take(sessionId: string, line: string): boolean {
    const message = parseWindowsMouseMessage(line);
    if (message?.type === "ready") return true;
    if (message) {
      const { type: action, ...input } = message;
      // The time is when the host handles the line, not when the input happened. For session
      // "one", a focus message with processId 7 becomes action "focus" with that processId, the id
      // and the time.
      this.#onInput(present({ sessionId, timestamp: Date.now(), action, ...input }));
    }
    return false;
  }
}
