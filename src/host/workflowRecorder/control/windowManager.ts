/*
 * Keeps the state of one recording at a time and the floating window that shows it. `open` claims
 * the state, starts the input capture and shows the window; from then on the page that records
 * reports through `update`, while `command` carries orders the other way. Later changes go through
 * `#change`, which pushes the new snapshot to all windows. Calls can overtake each other while
 * they wait for the capture or the window, so the session is looked up again after a wait.
 * `release`, `dispose` and a completed update end the recording through `#close`.
 */
import { readFile } from "node:fs/promises";
import { WORKFLOW_RECORDER_WINDOW_TITLE } from "@corvane/client-sdk/workflowRecorder/events.ts";
import {
  isIdentifier,
  isOneOf,
  isString,
  parseJson,
  valueAt,
} from "@corvane/client-sdk/validation/values.ts";
import type { ShellWindow } from "../../../../platform/desktop-shell/index.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import { currentWorkspace, type DesktopAuthState } from "../../../shared/identity/authState.ts";
import {
  DESKTOP_SHELL_COMMAND_CHANNEL,
  DESKTOP_WORKFLOW_RECORDER_CONTROL_CHANGED_CHANNEL,
  DESKTOP_WORKFLOW_RECORDER_CONTROL_COMMAND_CHANNEL,
  DESKTOP_WORKFLOW_RECORDER_DESKTOP_CLICK_CHANNEL,
} from "../../../shared/ipc/channels.ts";
import type { ShellCommand } from "../../../shared/shell/types.ts";
import {
  isWorkflowRecorderControlCommand,
  WORKFLOW_RECORDER_CONTROL_PHASES,
  type WorkflowRecorderControlCommand,
  type WorkflowRecorderControlPhase,
  type WorkflowRecorderControlState,
  type WorkflowRecorderDesktopClickEvent,
} from "../../../shared/workflowRecorder/control.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { sendToLiveWindow } from "../../window/sendToLiveWindow.ts";
import type { SurfaceWindows } from "../../window/surfaceWindow.ts";
import { visibleBounds, WINDOW_HEIGHT, WINDOW_WIDTH, type Point } from "./placement.ts";

const WORKFLOW_RECORDER_CONTROL_SURFACE = "workflow-recorder-control";
const NOWHERE = { x: 0, y: 0, width: 0, height: 0 };
const MAX_ERROR_CODE = 200;
const OPEN_RECORDER: ShellCommand = "workflow-recorder.open";

/**
 * "stopping" is in none of the lists, so a recording that is being stopped takes no more commands.
 */
const COMMAND_PHASES: Readonly<
  Record<WorkflowRecorderControlCommand, readonly WorkflowRecorderControlPhase[]>
> = { pause: ["recording"], resume: ["paused"], stop: ["recording", "paused"] };

const ignore = () => undefined;
const isTime = (value: number) => Number.isFinite(value) && value >= 0;
const notActive = () => new Error("WORKFLOW_RECORDER_CONTROL_NOT_ACTIVE");
const inputInvalid = () => new Error("WORKFLOW_RECORDER_CONTROL_INPUT_INVALID");

/** What notes the user's input in other applications, where the system lets it. */
export interface WorkflowInputCapture {
  /** False where the system has no such capture. */
  start(sessionId: string): Promise<boolean>;
  stop(sessionId: string): Promise<void>;
  dispose(): void;
}

export interface ControlWindowOptions {
  readonly windows: Pick<SurfaceWindows, "open">;
  readonly mainWindow: () => ShellWindow | undefined;
  readonly allWindows: () => readonly ShellWindow[];
  readonly showMainWindow: () => void;
  /** Keeps the window's place. */
  readonly positionFile: string;
  readonly createInputCapture?: (
    onInput: (event: WorkflowRecorderDesktopClickEvent) => void,
  ) => WorkflowInputCapture;
  /** Ends whatever else belongs to a recording whose page can't do it any more. */
  readonly abandon?: (sessionId: string) => unknown;
}

export interface ControlOpening {
  readonly sessionId: string;
  readonly workspaceId: string;
  readonly startedAt: number;
}

export interface ControlUpdate {
  readonly sessionId: string;
  readonly phase: WorkflowRecorderControlPhase;
  readonly elapsedMs: number;
  readonly errorCode?: string;
}

/**
 * A file that is missing, damaged or without whole numbers gives no place, and the default corner
 * is used.
 */
async function readPosition(file: string): Promise<Point | undefined> {
  const saved = parseJson(await readFile(file, "utf8").catch(() => ""));
  const [x, y] = [valueAt(saved, "x"), valueAt(saved, "y")];
  return Number.isSafeInteger(x) && Number.isSafeInteger(y) ? { x: x as number, y: y as number } : undefined;
}

/**
 * The small window that floats above all others while a recording is under way. The main window's page records;
 * this window shows how that goes, and passes its commands on.
 */
export class ShellWorkflowRecorderControlWindowManager {
  readonly #options: ControlWindowOptions;
  readonly #input: WorkflowInputCapture | undefined;
  /**
   * One write at a time, in the order of the moves, so the last place is the one that stays.
   */
  readonly #writes = createSerialQueue();
  #state: WorkflowRecorderControlState | undefined;
  #window: ShellWindow | undefined;
  #opening: Promise<void> | undefined;
  /** Known once it has changed. */
  #openWorkspaceId: string | undefined;
  /** Counts the changes of phase: the system's input may take seconds to start, and the next is there before. */
  #phases = 0;

  constructor(options: ControlWindowOptions) {
    this.#options = options;
    // Made once for all recordings; events name their session, by which `#relayInput` sorts out
    // late ones.
    this.#input = options.createInputCapture?.((event) => this.#relayInput(event));
  }

  snapshot(): WorkflowRecorderControlState | null {
    return this.#state ?? null;
  }

  async open({ sessionId, workspaceId, startedAt }: ControlOpening): Promise<WorkflowRecorderControlState> {
    if (!isIdentifier(sessionId) || !isIdentifier(workspaceId) || !isTime(startedAt)) throw inputInvalid();
    // The same session may open again, which starts its state over from zero.
    if (this.#state && this.#state.sessionId !== sessionId)
      throw new Error("WORKFLOW_RECORDER_CONTROL_ALREADY_ACTIVE");
    const phase = "recording";
    // Before anything is awaited, so that no second recording gets in.
    this.#state = {
      sessionId,
      workspaceId,
      phase,
      startedAt,
      elapsedMs: 0,
      updatedAt: Date.now(),
      externalInputAvailable: false,
    };
    // The other windows hear nothing until the capture has answered and the window is shown: the
    // first push is in `#change`.
    const externalInputAvailable = await this.#startInput(sessionId);
    try {
      await this.#show();
      // Fails when the page that records has gone meanwhile.
      return this.#change(sessionId, { externalInputAvailable });
    } catch (failure) {
      await this.#stopInput(sessionId);
      // By now the state may be gone or belong to another session, whose window must stay.
      if (this.#find(sessionId)) this.#close();
      throw failure;
    }
  }

  /** Null for a recording that has no window, or no longer. */
  async update({
    sessionId,
    phase,
    elapsedMs,
    errorCode,
  }: ControlUpdate): Promise<WorkflowRecorderControlState | null> {
    const isValid =
      isIdentifier(sessionId) &&
      isOneOf(phase, WORKFLOW_RECORDER_CONTROL_PHASES) &&
      isTime(elapsedMs) &&
      (errorCode === undefined || (isString(errorCode) && errorCode.length <= MAX_ERROR_CODE));
    if (!isValid) throw inputInvalid();
    const before = this.#find(sessionId);
    if (!before) return null;
    const phases = ++this.#phases;
    let { externalInputAvailable } = before;
    // Repeated updates in the "recording" phase don't start the capture again; they only carry the
    // time.
    if (phase !== "recording") await this.#stopInput(sessionId);
    else if (before.phase !== "recording") externalInputAvailable = await this.#startInput(sessionId);
    if (!this.#find(sessionId)) return null;
    // A newer update or a stop command has overtaken this one, and its phase stands. Only
    // "completed" goes through regardless, since the window has to close.
    if (phases !== this.#phases && phase !== "completed") return this.snapshot();
    // Leaving out `errorCode` keeps one that an earlier update has set.
    const state = this.#change(sessionId, {
      phase,
      elapsedMs: Math.round(elapsedMs),
      updatedAt: Date.now(),
      externalInputAvailable,
      ...(errorCode !== undefined && { errorCode }),
    });
    if (phase !== "completed") return state;
    // Closed before the push, which would otherwise send the finished state again and not null.
    this.#close();
    this.#push();
    this.#options.showMainWindow();
    // In another workspace, its page would say that there are no recordings.
    if (before.workspaceId === (this.#openWorkspaceId ?? before.workspaceId))
      sendToLiveWindow(this.#options.mainWindow(), DESKTOP_SHELL_COMMAND_CHANNEL, OPEN_RECORDER);
    return null;
  }

  async command(sessionId: string, command: WorkflowRecorderControlCommand): Promise<void> {
    if (!isIdentifier(sessionId) || !isWorkflowRecorderControlCommand(command))
      throw new Error("WORKFLOW_RECORDER_CONTROL_COMMAND_INVALID");
    const state = this.#find(sessionId);
    if (!state) throw notActive();
    if (!COMMAND_PHASES[command].includes(state.phase))
      throw new Error("WORKFLOW_RECORDER_CONTROL_STATE_INVALID");
    if (command === "stop") {
      // Keeps an update that waits for the capture from putting the phase back to "recording".
      this.#phases += 1;
      await this.#stopInput(sessionId);
      // Set here and not by the page, so a further stop is refused from now on. It throws if the
      // recording ended during the wait, and then no command is sent.
      this.#change(sessionId, { phase: "stopping", updatedAt: Date.now() });
    }
    // For pause and resume, that is all: the phase follows with the page's next update.
    this.#sendCommand(sessionId, command);
  }

  /** Nobody's screen is filmed once they have signed out. Another of their workspaces may be opened. */
  async reconcile(state: DesktopAuthState): Promise<void> {
    // Noted without a recording too: a later one compares its workspace with it on completion.
    this.#openWorkspaceId = currentWorkspace(state)?.id;
    const recording = this.#state;
    if (!recording) return;
    const { sessionId, workspaceId } = recording;
    // Belonging to the recording's workspace is enough; which one is open doesn't matter.
    if (state.authenticated && state.workspaces.some(({ id }) => id === workspaceId)) return;
    this.#sendCommand(sessionId, "stop");
    await this.release();
  }

  /** A recording ends with the page that records. */
  async release(): Promise<void> {
    const state = this.#state;
    if (!state) return;
    // Comes before any wait, so that an `open` or `update` in progress finds no session
    // afterwards: the first throws, the second returns null.
    this.#close();
    this.#push();
    // A failing stop is ignored, but a rejection from `abandon` reaches the caller.
    await Promise.all([this.#stopInput(state.sessionId), this.#options.abandon?.(state.sessionId)]);
  }

  async dispose(): Promise<void> {
    const state = this.#state;
    this.#close();
    if (state) await this.#stopInput(state.sessionId);
    this.#input?.dispose();
    // An empty task at the end of the queue: it is done once the places before it are written.
    await this.#writes(ignore);
  }

  #find(sessionId: string): WorkflowRecorderControlState | undefined {
    return this.#state?.sessionId === sessionId ? this.#state : undefined;
  }

  /**
   * Merges into the current state, and throws where the session is no longer the current one, so
   * that nothing late revives it.
   */
  #change(sessionId: string, changes: Partial<WorkflowRecorderControlState>): WorkflowRecorderControlState {
    const state = this.#find(sessionId);
    if (!state) throw notActive();
    this.#state = { ...state, ...changes };
    this.#push();
    return this.#state;
  }

  #close(): void {
    const window = this.#window;
    // Both fields are emptied before the window goes, so whatever `destroy` sets off finds no
    // recording.
    this.#state = undefined;
    this.#window = undefined;
    window?.destroy();
  }

  #push(): void {
    for (const window of this.#options.allWindows())
      sendToLiveWindow(window, DESKTOP_WORKFLOW_RECORDER_CONTROL_CHANGED_CHANNEL, this.snapshot());
  }

  #sendCommand(sessionId: string, command: WorkflowRecorderControlCommand): void {
    const channel = DESKTOP_WORKFLOW_RECORDER_CONTROL_COMMAND_CHANNEL;
    sendToLiveWindow(this.#options.mainWindow(), channel, { sessionId, command });
  }

  #relayInput(event: WorkflowRecorderDesktopClickEvent): void {
    // Clicks during a pause, or from a session that is over, are dropped.
    if (this.#find(event.sessionId)?.phase !== "recording") return;
    sendToLiveWindow(this.#options.mainWindow(), DESKTOP_WORKFLOW_RECORDER_DESKTOP_CLICK_CHANNEL, event);
  }

  /** Without it, the recording holds what is done in the application's own window. */
  async #startInput(sessionId: string): Promise<boolean> {
    try {
      return (await this.#input?.start(sessionId)) ?? false;
    } catch {
      return false;
    }
  }

  async #stopInput(sessionId: string): Promise<void> {
    // A capture that fails to stop must not hold up the end of a recording.
    await this.#input?.stop(sessionId).catch(ignore);
  }

  async #show(): Promise<void> {
    if (this.#window) return this.#window.show();
    // Emptied after a failure as well, so the next call tries anew.
    this.#opening ??= this.#openWindow().finally(() => (this.#opening = undefined));
    await this.#opening;
  }

  async #openWindow(): Promise<void> {
    const { positionFile, mainWindow, windows } = this.#options;
    const main = mainWindow();
    // Without a main window or areas, `visibleBounds` finds no place, and the window is opened
    // with its size alone.
    const areas = (await main?.workAreas().catch(ignore)) ?? [];
    const { x, y, width, height } = main?.bounds ?? NOWHERE;
    // The middle of the main window decides on the display: x 100 with a width of 800 gives 500.
    const place = visibleBounds(areas, await readPosition(positionFile), {
      x: x + width / 2,
      y: y + height / 2,
    });
    const opened = await windows.open({
      surface: WORKFLOW_RECORDER_CONTROL_SURFACE,
      title: WORKFLOW_RECORDER_WINDOW_TITLE,
      width: WINDOW_WIDTH,
      height: WINDOW_HEIGHT,
      ...place,
      frameless: { alwaysOnTop: true },
      created: (window) => {
        // The recording may be over before its window is there.
        if (!this.#state) return window.destroy();
        // Not left until `open` resolves, so that `#close` can destroy the window in between.
        this.#window = window;
        // A request to close the window is refused during a recording; `#close` destroys it
        // instead.
        window.on("close", (event) => event.preventDefault());
        window.once("closed", () => {
          if (this.#window === window) this.#window = undefined;
        });
      },
    });
    opened.on("bounds", (bounds) => this.#savePosition(bounds));
  }

  #savePosition({ x, y }: Point): void {
    // Rounded because `readPosition` takes whole numbers only: 40.4 is kept as 40, while as a
    // fraction it would be lost.
    const content = `${JSON.stringify({ x: Math.round(x), y: Math.round(y) })}\n`;
    // The default place does as well.
    this.#writes(() => writeFileAtomically(this.#options.positionFile, content)).catch(ignore);
  }
}
