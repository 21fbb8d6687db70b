import {
  MAX_RECORDER_COORDINATE,
  WORKFLOW_RECORDER_ACTIONS,
  WORKFLOW_RECORDER_BUTTONS,
} from "@corvane/client-sdk/workflowRecorder/events.ts";
import {
  hasMembers,
  isBoolean,
  isCount,
  isOneOf,
  isRecord,
  isString,
  parseJson,
  present,
} from "@corvane/client-sdk/validation/values.ts";
import {
  typingFields,
  type WorkflowRecorderDesktopClickEvent,
} from "../../../shared/workflowRecorder/control.ts";

const MAX_LINE_LENGTH = 8000;
const MAX_ROLE_LENGTH = 100;
const MAX_TEXT_LENGTH = 500;
const MAX_CAPABILITIES = 16;

type SemanticTarget = NonNullable<WorkflowRecorderDesktopClickEvent["semanticTarget"]>;
export type WindowsInputMessage =
  | { readonly type: "ready" }
  | ({ readonly type: NonNullable<WorkflowRecorderDesktopClickEvent["action"]> } & Omit<
      WorkflowRecorderDesktopClickEvent,
      "sessionId" | "timestamp" | "action"
    >);

/** On one line, without control characters; nothing when no text is left. */
export function boundedString(value: unknown, maximum: number): string | undefined {
  if (!isString(value)) return undefined;
  // oxlint-disable-next-line no-control-regex
  const line = value.replace(/[\u0000-\u001f\u007f\s]+/g, " ").trim();
  return line.slice(0, maximum) || undefined;
}

export const boundedDiagnostic = (value: unknown): string =>
  boundedString(value, MAX_TEXT_LENGTH) ?? "unknown";

export const boundedCoordinate = (value: unknown): value is number =>
  typeof value === "number" && Math.abs(value) <= MAX_RECORDER_COORDINATE;

const boundsFields = {
  x: boundedCoordinate,
  y: boundedCoordinate,
  width: boundedCoordinate,
  height: boundedCoordinate,
};

function readBounds(value: unknown): SemanticTarget["bounds"] {
  if (!hasMembers(value, boundsFields)) return undefined;
  const { x, y, width, height } = value as NonNullable<SemanticTarget["bounds"]>;
  return { x, y, width: Math.max(width, 0), height: Math.max(height, 0) };
}

function readCapabilities(value: unknown): SemanticTarget["capabilities"] {
  if (!Array.isArray(value)) return undefined;
  const all = value
    .map((each) => (isString(each) ? each.trim().slice(0, MAX_ROLE_LENGTH) : ""))
    .filter((each) => each !== "");
  return all.length > 0 ? all.slice(0, MAX_CAPABILITIES) : undefined;
}

export function parseSemanticTarget(value: unknown): SemanticTarget | undefined {
  if (!isRecord(value) || value["provider"] !== "windows-uia") return undefined;
  const role = boundedString(value["role"], MAX_ROLE_LENGTH);
  if (role === undefined) return undefined;
  const text = (key: string) => boundedString(value[key], MAX_TEXT_LENGTH);
  const { sensitive, confidence } = value;
  return present({
    provider: "windows-uia",
    role,
    name: text("name"),
    automationId: text("automationId"),
    className: text("className"),
    application: text("application"),
    windowTitle: text("windowTitle"),
    bounds: readBounds(value["bounds"]),
    capabilities: readCapabilities(value["capabilities"]),
    sensitive: isBoolean(sensitive) ? sensitive : undefined,
    confidence: Number.isFinite(confidence) ? Math.min(Math.max(Number(confidence), 0), 1) : undefined,
  }) as SemanticTarget;
}

const FIELDS = {
  click: {
    button: (value: unknown) => isOneOf(value, WORKFLOW_RECORDER_BUTTONS),
    x: boundedCoordinate,
    y: boundedCoordinate,
  },
  focus: {},
  type: typingFields,
  key: typingFields,
};

/** A line of the hook program, or nothing when it isn't one. */
export function parseWindowsMouseMessage(line: string): WindowsInputMessage | undefined {
  if (line.length > MAX_LINE_LENGTH) return undefined;
  const value = parseJson(line);
  if (!isRecord(value)) return undefined;
  const { type, processId } = value;
  if (type === "ready") return { type };
  if (!isOneOf(type, WORKFLOW_RECORDER_ACTIONS) || !isCount(processId) || processId === 0) return undefined;
  const fields = FIELDS[type];
  if (!hasMembers(value, fields)) return undefined;
  return present({
    type,
    ...Object.fromEntries(Object.keys(fields).map((key) => [key, value[key]])),
    processId,
    semanticTarget: parseSemanticTarget(value["semanticTarget"]),
  }) as WindowsInputMessage;
}
