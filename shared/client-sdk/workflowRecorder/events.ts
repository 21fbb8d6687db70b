/** What a recording notes beside its video: what was said, marked and done, and to which element. */

export const WORKFLOW_RECORDER_EVENT_KINDS = ["speech", "marker", "capture", "system", "action"] as const;
export const WORKFLOW_RECORDER_ACTIONS = ["click", "focus", "type", "key"] as const;
/** The application's own pages, or the operating system's input capture. */
export const WORKFLOW_RECORDER_SOURCES = ["corvane", "desktop"] as const;
export const WORKFLOW_RECORDER_BUTTONS = ["left", "right", "middle"] as const;
export const WORKFLOW_RECORDER_INPUT_KINDS = ["text", "enter", "shortcut", "navigation"] as const;
export const WORKFLOW_RECORDER_TARGET_PROVIDERS = ["corvane-dom", "windows-uia"] as const;

export const MAX_RECORDER_EVENT_TEXT = 4000;
export const MAX_RECORDER_CHARACTER_COUNT = 10_000;
export const MAX_RECORDER_COORDINATE = 100_000;
export const MAX_RECORDER_FRAME_COUNT = 200;

export type WorkflowRecorderEventKind = (typeof WORKFLOW_RECORDER_EVENT_KINDS)[number];
export type WorkflowRecorderAction = (typeof WORKFLOW_RECORDER_ACTIONS)[number];
export type WorkflowRecorderSource = (typeof WORKFLOW_RECORDER_SOURCES)[number];
export type WorkflowRecorderButton = (typeof WORKFLOW_RECORDER_BUTTONS)[number];
export type WorkflowRecorderInputKind = (typeof WORKFLOW_RECORDER_INPUT_KINDS)[number];

/** The element that an action was done to. */
export interface WorkflowRecorderSemanticTarget {
  readonly provider: (typeof WORKFLOW_RECORDER_TARGET_PROVIDERS)[number];
  /** 1 to 100 characters; the texts below at most 500. */
  readonly role: string;
  readonly name?: string;
  readonly automationId?: string;
  readonly className?: string;
  readonly application?: string;
  readonly windowTitle?: string;
  /** On the screen. */
  readonly bounds?: {
    readonly x: number;
    readonly y: number;
    readonly width: number;
    readonly height: number;
  };
  /** At most 16, such as "invoke" or "type". */
  readonly capabilities?: readonly string[];
  /** A password field. */
  readonly sensitive?: boolean;
  /** 0 to 1. */
  readonly confidence?: number;
}

/**
 * Speech, markers and system notes carry only `confidence` besides the required members; a capture names
 * its key frame in `frameSequence`. The other members belong to actions: `button`, `x` and `y` to clicks,
 * `inputKind` and `characterCount` to "type" and "key". Members without a value are left out.
 */
export interface WorkflowRecorderEvent {
  /** Whole milliseconds since the recording began. */
  readonly timestampMs: number;
  readonly kind: WorkflowRecorderEventKind;
  /** 1 to 4000 characters. */
  readonly text: string;
  /** Of a recognised speech, 0 to 1. */
  readonly confidence?: number;
  readonly action?: WorkflowRecorderAction;
  readonly source?: WorkflowRecorderSource;
  readonly button?: WorkflowRecorderButton;
  readonly inputKind?: WorkflowRecorderInputKind;
  /** How many characters were typed, never which. */
  readonly characterCount?: number;
  /** The stored key frame, from 1, that shows this moment. */
  readonly frameSequence?: number;
  readonly x?: number;
  readonly y?: number;
  readonly processId?: number;
  /** The key frame is an earlier one, as the screen had not changed. */
  readonly deduplicated?: boolean;
  readonly semanticTarget?: WorkflowRecorderSemanticTarget;
}

/** `sequence` counts the events of the recording from 1. */
export interface WorkflowRecorderStoredEvent extends WorkflowRecorderEvent {
  readonly sequence: number;
}

/** The title of the floating window that controls a recording. */
export const WORKFLOW_RECORDER_WINDOW_TITLE = "Corvane Workflow Recorder";

export const isWorkflowRecorderWindowTitle = (title: string | undefined): boolean =>
  title?.trim().toLowerCase() === WORKFLOW_RECORDER_WINDOW_TITLE.toLowerCase();

/** Whether the user acted on the recorder itself, which is no part of the workflow. */
export const isWorkflowRecorderInstrumentationEvent = (event: WorkflowRecorderEvent): boolean =>
  event.kind === "action" && isWorkflowRecorderWindowTitle(event.semanticTarget?.windowTitle);
