/*
 * Turns an untyped value from a request into a typed recorder event, or into a description of the
 * screen element the event concerns. Both readers are put together from small field readers: the
 * event's reader takes `semanticTarget` through the target's reader, which takes `bounds` through
 * a lenient reader of its own. The permitted words and the coordinate limit come from the client
 * SDK.
 */
import {
  MAX_RECORDER_COORDINATE,
  WORKFLOW_RECORDER_ACTIONS,
  WORKFLOW_RECORDER_BUTTONS,
  WORKFLOW_RECORDER_EVENT_KINDS,
  WORKFLOW_RECORDER_INPUT_KINDS,
  WORKFLOW_RECORDER_SOURCES,
  WORKFLOW_RECORDER_TARGET_PROVIDERS,
  type WorkflowRecorderEvent,
  type WorkflowRecorderSemanticTarget,
} from "@corvane/client-sdk/workflowRecorder/events.ts";
import { hasFields } from "@corvane/client-sdk/validation/values.ts";
import { argument, flag, integer, oneOf, optional, parsed, recordReader, text } from "../ipc/fields.ts";
import { readFiniteNumber, readStringArrayAllowEmpty } from "../ipc/payload.ts";

/**
 * NaN fails as well, because a comparison with it is false.
 */
const isCoordinate = (value: unknown) =>
  typeof value === "number" && Math.abs(value) <= MAX_RECORDER_COORDINATE;
/**
 * Zero passes, so an element without area keeps its bounds.
 */
const isExtent = (value: unknown) => isCoordinate(value) && (value as number) >= 0;
const boundsFields = { x: isCoordinate, y: isCoordinate, width: isExtent, height: isExtent };

/**
 * UI Automation reports impossible bounds for elements that are hidden or gone. They only support the
 * element's name, so the target is kept without them.
 */
const readBounds = (value: unknown) =>
  hasFields(value, boundsFields) ? (value as WorkflowRecorderSemanticTarget["bounds"]) : undefined;

/**
 * The event's own `x` and `y` are read with this, so they aren't held to the coordinate limit that
 * applies to bounds.
 */
const finite = <const Key extends string>(key: Key) => optional(argument(key, readFiniteNumber));

/**
 * Only `provider` and `role` are required. Bounds such as x 10, y 20, width -1, height 5 fail as a
 * whole: `readBounds` gives undefined for all four numbers, not just for the width.
 */
export const readWorkflowRecorderSemanticTarget: (value: unknown) => WorkflowRecorderSemanticTarget =
  recordReader(
    oneOf("provider", WORKFLOW_RECORDER_TARGET_PROVIDERS),
    text("role"),
    optional(text("name")),
    optional(text("automationId")),
    optional(text("className")),
    optional(text("application")),
    optional(text("windowTitle")),
    optional(parsed("bounds", readBounds)),
    optional(argument("capabilities", (payload, key) => readStringArrayAllowEmpty(payload, key, 16))),
    optional(flag("sensitive")),
    finite("confidence"),
  );

/** Checks the event's form; what its members may hold is up to the recorder. */
export const readWorkflowRecorderEvent: (value: unknown) => WorkflowRecorderEvent = recordReader(
  integer("timestampMs"),
  oneOf("kind", WORKFLOW_RECORDER_EVENT_KINDS),
  text("text"),
  finite("confidence"),
  optional(oneOf("action", WORKFLOW_RECORDER_ACTIONS)),
  optional(oneOf("source", WORKFLOW_RECORDER_SOURCES)),
  optional(oneOf("button", WORKFLOW_RECORDER_BUTTONS)),
  optional(oneOf("inputKind", WORKFLOW_RECORDER_INPUT_KINDS)),
  optional(integer("characterCount")),
  optional(integer("frameSequence")),
  finite("x"),
  finite("y"),
  optional(integer("processId")),
  optional(flag("deduplicated")),
  optional(parsed("semanticTarget", readWorkflowRecorderSemanticTarget)),
);
