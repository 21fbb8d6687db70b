/*
 * Checks an event of a loop or graph run and copies it field by field into a new object. The outer
 * record is closed, but the payload may hold any keys and is limited by size alone.
 */
import {
  hasOnlyKeys,
  isOneOf,
  isRecord,
  present,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import {
  workbenchRuntimeEventModes,
  type WorkbenchRuntimeEvent,
} from "@corvane/client-sdk/workbench/history.ts";
import { protocolInteger, readProtocolIdentifier, readProtocolString, refuse } from "../readers.ts";

const INVALID = "WORKBENCH_ACP_RUNTIME_INVALID";
const MAXIMUM_PAYLOAD = 512_000;

/**
 * `actor` is accepted here but not copied to the event.
 */
const keys = [
  "eventId",
  "sequence",
  "occurredAt",
  "sessionId",
  "mode",
  "loopRunId",
  "graphRunId",
  "nodeId",
  "type",
  "payload",
  "actor",
];

const identifier = (value: unknown) => readProtocolIdentifier(value, 128, INVALID);
/**
 * Only undefined counts as left out; null is refused.
 */
const optionalIdentifier = (value: unknown) => (value === undefined ? undefined : identifier(value));

function time(value: unknown): string {
  const text = readProtocolString(value, 64, INVALID);
  // The date is only tested; the text is returned as it came, not normalised.
  return Number.isNaN(Date.parse(text)) ? refuse(INVALID) : text;
}

/** The event's own copy, which nobody else changes. */
function copyPayload(value: unknown): ValueRecord {
  if (!isRecord(value)) return refuse(INVALID);
  const text = JSON.stringify(value);
  // The limit counts characters of the JSON text, keys and quotes included: a `text` of 512,000
  // letters makes 512,011 and is refused. Parsing that text again gives a deep copy, detached from
  // the message.
  return text.length <= MAXIMUM_PAYLOAD ? (JSON.parse(text) as ValueRecord) : refuse(INVALID);
}

export function parseCorvaneRuntime(value: unknown): WorkbenchRuntimeEvent {
  if (!isRecord(value) || !hasOnlyKeys(value, keys)) return refuse(INVALID);
  const { mode } = value;
  return present({
    eventId: identifier(value["eventId"]),
    sequence: protocolInteger(value["sequence"], 1, Number.MAX_SAFE_INTEGER, INVALID),
    occurredAt: time(value["occurredAt"]),
    sessionId: identifier(value["sessionId"]),
    mode: isOneOf(mode, workbenchRuntimeEventModes) ? mode : refuse(INVALID),
    type: readProtocolString(value["type"], 128, INVALID),
    payload: copyPayload(value["payload"]),
    loopRunId: optionalIdentifier(value["loopRunId"]),
    graphRunId: optionalIdentifier(value["graphRunId"]),
    nodeId: optionalIdentifier(value["nodeId"]),
  });
}
