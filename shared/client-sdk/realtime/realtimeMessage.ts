/*
 * Defines the realtime messages and checks unknown input against them at runtime. Lists of fixed
 * words give both the union types and the tests, and tables map each field to its test. A message
 * is checked by its kind first, then by that kind's table, which leads down to the event or the
 * connection state inside. Events go through an ordered rule list that yields the first violation,
 * and the boolean check is built on that diagnosis.
 */
import {
  absentOr,
  hasFields,
  hasOnlyKeys,
  isCount,
  isFilledText,
  isOneOf,
  isRecord,
  isUuid,
  isUuidV7,
  textOf,
  uuidPattern,
  type ValueRecord,
  type ValueTest,
} from "../validation/values.ts";

/** The messages that a workspace's realtime connection sends to pages, and their validators. */

const realtimeStages = [
  "ticket",
  "socket_connect",
  "authentication",
  "subscription",
  "heartbeat",
  "frame_decode",
  "event_validation",
  "protocol",
  "sse_connect",
  "stream_read",
  "ipc",
] as const;

/**
 * A diagnostic that names a field or rule outside these lists is refused, so a new word must be
 * added here before it can be reported.
 */
const realtimeFields = [
  "event",
  "eventId",
  "tenantId",
  "targetUserId",
  "aggregateType",
  "aggregateId",
  "aggregateVersion",
  "sequence",
  "eventType",
  "occurredAt",
  "cursor",
  "payload",
  "frame",
  "frame.type",
] as const;

const realtimeRules = [
  "object",
  "known_fields",
  "uuid_v3_v4_v7",
  "uuid_v4_v7",
  "uuid_v7",
  "non_empty_string",
  "non_negative_integer",
  "iso_datetime",
  "object_or_null",
  "json",
  "supported_frame",
  "cursor",
  "identity",
  "sequence",
] as const;

const realtimeValueTypes = [
  "missing",
  "null",
  "array",
  "string",
  "number",
  "boolean",
  "object",
  "other",
] as const;

const realtimeTransports = ["none", "websocket", "sse"] as const;

const realtimeStateKinds = [
  "idle",
  "ticketing",
  "connecting",
  "authenticating",
  "online",
  "reconnecting",
  "fallback",
  "degraded",
] as const;

/**
 * Taken from the arrays above, so the compiler and the runtime tests accept the same words.
 */
export type RealtimeStage = (typeof realtimeStages)[number];
export type RealtimeField = (typeof realtimeFields)[number];
export type RealtimeRule = (typeof realtimeRules)[number];
export type RealtimeValueType = (typeof realtimeValueTypes)[number];
export type RealtimeTransport = (typeof realtimeTransports)[number];

/** Says where and why the connection failed, in fixed words only. */
export interface RealtimeFailureDiagnostic {
  readonly code: string;
  readonly stage: RealtimeStage;
  readonly transport: RealtimeTransport;
  readonly field?: RealtimeField;
  readonly rule?: RealtimeRule;
  readonly receivedType?: RealtimeValueType;
  /**
   * Present only when it is a version 4 or 7 UUID; other text makes the whole diagnostic invalid.
   */
  readonly eventId?: string;
  readonly httpStatus?: number;
  readonly closeCode?: number;
  readonly expectedSequence?: number;
  readonly actualSequence?: number;
}

export interface RealtimeConnectionState {
  readonly kind: (typeof realtimeStateKinds)[number];
  readonly transport: RealtimeTransport;
  readonly attempt: number;
  readonly cursor?: string;
  readonly connectionId?: string;
  readonly reason?: string;
  readonly diagnostic?: RealtimeFailureDiagnostic;
  /** The first failure since the connection last worked. */
  readonly initialDiagnostic?: RealtimeFailureDiagnostic;
}

export interface EventEnvelopeV1 {
  readonly eventId: string;
  readonly tenantId: string;
  readonly targetUserId?: string;
  readonly aggregateType: string;
  readonly aggregateId: string;
  readonly aggregateVersion: number;
  readonly sequence?: number;
  readonly eventType: string;
  readonly occurredAt: string;
  readonly cursor: string;
  readonly payload: ValueRecord | null;
}

/** The first rule that an event violates; only the value's type is reported. */
export interface EventEnvelopeDiagnosis {
  readonly field: RealtimeField;
  readonly rule: RealtimeRule;
  readonly receivedType: RealtimeValueType;
  readonly eventId?: string;
}

interface Addressed {
  readonly workspaceId: string;
  /** Made by the page when it subscribes. */
  readonly subscriptionId: string;
}

export type DesktopRealtimeMessage = Addressed &
  (
    | { readonly kind: "event"; readonly event: EventEnvelopeV1 }
    /** Events are missing before this one: what the page shows is stale. */
    | {
        readonly kind: "gap";
        readonly event: EventEnvelopeV1;
        /**
         * Both numbers are only tested to be counts. That they differ, or which is larger, isn't
         * checked.
         */
        readonly expected: number;
        readonly actual: number;
      }
    /** Events are delivered from here on: what happened before must be read. */
    | { readonly kind: "snapshot_barrier" }
    | { readonly kind: "state"; readonly state: RealtimeConnectionState }
  );

/** An event for all subscriptions of a page that it concerns. */
export interface DesktopRealtimeDelivery {
  readonly event: EventEnvelopeV1;
  readonly subscriptionIds: readonly string[];
}

/** A test for strings that are not blank, bounded and on one line. */
export const isSafeIdentifier =
  (maximum: number): ValueTest =>
  (value) =>
    isFilledText(value) && value.length <= maximum && !/[\0\r\n]/.test(value);

/**
 * Both limits are included. The integer test comes first and makes the casts sound: text, NaN and
 * fractions fail there.
 */
const between =
  (minimum: number, maximum: number): ValueTest =>
  (value) =>
    Number.isSafeInteger(value) && (value as number) >= minimum && (value as number) <= maximum;

const oneOf =
  (allowed: readonly string[]): ValueTest =>
  (value) =>
    isOneOf(value, allowed);

/**
 * Each digit stands for a UUID version that passes.
 */
const isUuidV4OrV7 = textOf(uuidPattern("47"));
const isUuidV3V4OrV7 = textOf(uuidPattern("347"));

/** A day past the end of its month counts on into the next one, so 31 is allowed for each. */
const isDateTime = textOf(
  /^\d{4}-(?:0[1-9]|1[0-2])-(?:0[1-9]|[12]\d|3[01])T(?:(?:[01]\d|2[0-3]):[0-5]\d:[0-5]\d(?:\.\d+)?|24:00:00(?:\.0+)?)(?:Z|[+-](?:[01]\d|2[0-3]):[0-5]\d)$/,
);

/**
 * Wider than the pattern in realtimeFailure.ts, as it also takes lowercase letters and three more
 * prefixes. At least one character must follow the prefix, so RT_ alone fails.
 */
export const isRealtimeFailureCode = textOf(
  /^(?:REALTIME_|RT_|DESKTOP_REALTIME_|websocket_|cursor_|fallback_)[A-Za-z0-9_]{1,100}$/,
);

/**
 * Keys that aren't listed are refused, so a field added to the interface needs a test here too, or
 * diagnostics that carry it become invalid.
 */
const diagnosticFields = {
  code: isRealtimeFailureCode,
  stage: oneOf(realtimeStages),
  transport: oneOf(realtimeTransports),
  field: absentOr(oneOf(realtimeFields)),
  rule: absentOr(oneOf(realtimeRules)),
  receivedType: absentOr(oneOf(realtimeValueTypes)),
  eventId: absentOr(isUuidV4OrV7),
  httpStatus: absentOr(between(100, 599)),
  closeCode: absentOr(between(1000, 4999)),
  expectedSequence: absentOr(isCount),
  actualSequence: absentOr(isCount),
};

export function isRealtimeFailureDiagnostic(value: unknown): value is RealtimeFailureDiagnostic {
  return hasFields(value, diagnosticFields);
}

/**
 * One invalid part refuses the whole state, including a nested diagnostic or a reason with a line
 * break.
 */
const stateFields = {
  kind: oneOf(realtimeStateKinds),
  transport: oneOf(realtimeTransports),
  attempt: isCount,
  cursor: absentOr(isSafeIdentifier(512)),
  connectionId: absentOr(isSafeIdentifier(256)),
  reason: absentOr(isSafeIdentifier(256)),
  diagnostic: absentOr(isRealtimeFailureDiagnostic),
  initialDiagnostic: absentOr(isRealtimeFailureDiagnostic),
};

/**
 * Null and arrays are told apart before `typeof`, which calls both "object". Functions, symbols
 * and bigints end up as "other".
 */
export function realtimeDiagnosticValueType(value: unknown): RealtimeValueType {
  if (value === undefined) return "missing";
  if (value === null) return "null";
  if (Array.isArray(value)) return "array";
  const type = typeof value;
  return isOneOf(type, ["string", "number", "boolean", "object"]) ? type : "other";
}

type EnvelopeRule = readonly [field: keyof EventEnvelopeV1, rule: RealtimeRule, test: ValueTest];

/** In the order in which violations are reported. */
const envelopeRules: readonly EnvelopeRule[] = [
  ["eventId", "uuid_v4_v7", isUuidV4OrV7],
  ["tenantId", "uuid_v7", isUuidV7],
  ["targetUserId", "uuid_v7", absentOr(isUuidV7)],
  ["aggregateType", "non_empty_string", isFilledText],
  ["aggregateId", "uuid_v4_v7", isUuidV4OrV7],
  ["aggregateVersion", "non_negative_integer", isCount],
  ["sequence", "non_negative_integer", absentOr(isCount)],
  ["eventType", "non_empty_string", isFilledText],
  ["occurredAt", "iso_datetime", isDateTime],
  ["cursor", "non_empty_string", isFilledText],
  ["payload", "object_or_null", (value) => value === null || isRecord(value)],
];
/**
 * Derived from the rules, so a field without a rule counts as unknown and makes the event invalid.
 */
const envelopeKeys = envelopeRules.map(([field]) => field);

/** The control plane derives the ids of cloud conversations from their names. */
const namedAggregates = ["cloud_workbench_session", "cloud_workbench_stream"] as const;
/**
 * Takes the place of the general `aggregateId` rule for the named types, adding version 3, the
 * version for UUIDs made from names.
 */
const namedAggregateId: EnvelopeRule = ["aggregateId", "uuid_v3_v4_v7", isUuidV3V4OrV7];

/**
 * Checks the value's shape, then its keys, then its fields in the order of the rules, and stops at
 * the first violation. Undefined means that the event is valid.
 */
export function diagnoseEventEnvelopeV1(value: unknown): EventEnvelopeDiagnosis | undefined {
  const receivedType = realtimeDiagnosticValueType(value);
  if (!isRecord(value)) return { field: "event", rule: "object", receivedType };
  const { eventId } = value;
  // The id is passed on only if it is valid itself, so a diagnosis never carries arbitrary text
  // from the event.
  const known = isUuidV4OrV7(eventId) ? { eventId } : {};
  if (!hasOnlyKeys(value, envelopeKeys)) {
    return { field: "event", rule: "known_fields", receivedType, ...known };
  }
  for (const general of envelopeRules) {
    // The rule for `aggregateType` stands earlier in the list, so the type is known to be filled
    // text by now. A version 3 id passes with "cloud_workbench_stream" but fails `uuid_v4_v7` with
    // "execution".
    const isNamed = general[0] === "aggregateId" && isOneOf(value["aggregateType"], namedAggregates);
    const [field, rule, test] = isNamed ? namedAggregateId : general;
    // A required field that is absent is tested as undefined, fails, and is reported as "missing".
    if (!test(value[field])) {
      return { field, rule, receivedType: realtimeDiagnosticValueType(value[field]), ...known };
    }
  }
  return undefined;
}

export function isEventEnvelopeV1(value: unknown): value is EventEnvelopeV1 {
  return diagnoseEventEnvelopeV1(value) === undefined;
}

/**
 * Keyed by the union of kinds, so a new kind without an entry here doesn't compile.
 */
const kindFields: Readonly<Record<DesktopRealtimeMessage["kind"], Readonly<Record<string, ValueTest>>>> = {
  event: { event: isEventEnvelopeV1 },
  gap: { event: isEventEnvelopeV1, expected: isCount, actual: isCount },
  snapshot_barrier: {},
  state: { state: (value) => hasFields(value, stateFields) },
};

export function isDesktopRealtimeMessage(input: unknown): input is DesktopRealtimeMessage {
  // The kind has to be known before it can select a table below.
  if (!isRecord(input) || !isOneOf(input["kind"], ["event", "gap", "snapshot_barrier", "state"]))
    return false;
  return hasFields(input, {
    // Already tested above, but it must be listed, since `hasFields` refuses keys that have no
    // test.
    kind: () => true,
    workspaceId: isSafeIdentifier(256),
    subscriptionId: isUuid,
    ...kindFields[input["kind"]],
  });
}

export const isDesktopRealtimeDelivery = (input: unknown): input is DesktopRealtimeDelivery =>
  hasFields(input, {
    event: isEventEnvelopeV1,
    // An empty list passes, because `every` holds when there is nothing to test.
    subscriptionIds: (value) => Array.isArray(value) && value.every(isUuid),
  });
