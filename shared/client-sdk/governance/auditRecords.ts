/*
 * Turns untyped audit responses into typed entries, pages and details, or throws. Pages and
 * details are first limited in size, then go through a strict schema that also fills in and
 * renames fields, and are last compared with the tenant and workspace that were asked for.
 * Free-form payloads take a separate path through `boundedJsonRecord`, which limits their shape
 * and refuses unmasked secrets. The exported types are inferred from the schemas, so a change to a
 * schema changes what callers see.
 */
import * as z from "zod/mini";
import { parse, type Schema } from "../validation/parse.ts";
import {
  compact,
  count,
  integer,
  line,
  list,
  mapped,
  multiline,
  normalizedUuid,
  parsedBy,
  sha256Hex,
} from "../validation/schemas.ts";
import { hasControlCharacter, isBoolean, isRecord, isString } from "../validation/values.ts";
import { DEFAULT_AUDIT_PAGE_SIZE, toInstant } from "./queries.ts";
import * as vocabulary from "./vocabulary.ts";

/** The audit log's records as the control plane sends them. One wrong field refuses the whole response. */

export const GOVERNANCE_RESPONSE_INVALID = "DESKTOP_GOVERNANCE_RESPONSE_INVALID";

/**
 * The page, detail and record limits count UTF-16 units of the value's JSON text, not bytes
 * received.
 */
const MAX_PAGE_LENGTH = 4 * 1024 * 1024;
const MAX_DETAIL_LENGTH = 256 * 1024;
const MAX_RECORD_LENGTH = 64 * 1024;
const MAX_TEXT_LENGTH = 16_384;
/**
 * The outermost record has depth 0, so values at depth 6 still pass and those at depth 7 are
 * refused.
 */
const MAX_DEPTH = 6;
const MAX_VALUES = 1000;
const MAX_MEMBERS = 100;
const MAX_KEY_LENGTH = 128;
export const MAX_AUDIT_ITEMS = 200;
export const MAX_AUDIT_FACETS = 200;
export const MAX_AUDIT_LIST = 500;
export const MAX_HEALTH_SAMPLES = 1000;

/**
 * Written without separators and in lower case, because keys are reduced to that form before the
 * comparison: `Access_Token` becomes `accesstoken`.
 */
const SECRET_KEYS = [
  "accesstoken",
  "refreshtoken",
  "authorization",
  "password",
  "apikey",
  "credential",
  "clientsecret",
  "privatekey",
];
const isSensitiveAuditKey = (key: string) => SECRET_KEYS.includes(key.replace(/[-_.]/g, "").toLowerCase());
const AUDIT_EMAIL = /^[^\s@]+@[^\s@]+$/;
const AUDIT_ERROR_CODE_PATTERN = /^[A-Za-z][A-Za-z0-9._:-]*$/;
/**
 * Anchored at both ends, so the whole value must be a placeholder: `***` passes, `***abc` doesn't.
 */
const REDACTED = /^(?:\[(?:REDACTED|MASKED|UNSUPPORTED_OBJECT)\]|\*{3,})$/;

export type JsonValue =
  | string
  | number
  | boolean
  | null
  | readonly JsonValue[]
  | { readonly [key: string]: JsonValue };
export type JsonRecord = Readonly<Record<string, JsonValue>>;

/**
 * The return type `never` lets this stand as a branch of an expression and narrows types after a
 * failed check.
 */
function refuse(): never {
  throw new Error(GOVERNANCE_RESPONSE_INVALID);
}

/**
 * `JSON.stringify` throws on cycles and bigints and returns undefined for undefined itself; these
 * end in the same refusal as a text that is too long.
 */
function assertJsonSize(value: unknown, maximum: number): void {
  let text: string | undefined;
  try {
    text = JSON.stringify(value);
  } catch {
    refuse();
  }
  if (text === undefined || text.length > maximum) refuse();
}

/**
 * Copies a value while checking it. All recursive calls share one `budget` object, so the limit
 * holds for the whole tree and not for each branch. Containers count too: a list of 100 numbers
 * uses up 101.
 */
function boundedValue(value: unknown, depth: number, budget: { left: number }): JsonValue {
  budget.left -= 1;
  if (depth > MAX_DEPTH || budget.left < 0) refuse();
  if (value === null || isBoolean(value)) return value;
  // NaN and the infinities have no form in JSON and would silently turn into null when written
  // out.
  if (typeof value === "number") return Number.isFinite(value) ? value : refuse();
  if (isString(value)) return value.length <= MAX_TEXT_LENGTH && !value.includes("\0") ? value : refuse();
  if (Array.isArray(value))
    return value.length <= MAX_MEMBERS
      ? value.map((item) => boundedValue(item, depth + 1, budget))
      : refuse();
  if (!isRecord(value)) return refuse();
  const members = Object.entries(value);
  if (members.length > MAX_MEMBERS) refuse();
  return Object.fromEntries(
    members.map(([key, member]) => {
      if (key === "" || key.length > MAX_KEY_LENGTH || hasControlCharacter(key)) refuse();
      // Refuses and doesn't mask: `{ password: "abc" }` fails the whole response, while `{
      // password: "[MASKED]" }` is kept as it is.
      if (isString(member) && isSensitiveAuditKey(key) && !REDACTED.test(member)) refuse();
      return [key, boundedValue(member, depth + 1, budget)];
    }),
  );
}

/** Free JSON within bounds, in which no secret stands in the clear. */
export function boundedJsonRecord(value: unknown): JsonRecord {
  const record = boundedValue(value, 0, { left: MAX_VALUES });
  // A bare text or number gets through `boundedValue`, but a record is required here.
  if (!isRecord(record)) return refuse();
  // Needed besides the limit on each text: five texts of 16,384 characters pass one by one, but
  // together exceed the 65,536 allowed for a record.
  assertJsonSize(record, MAX_RECORD_LENGTH);
  return record as JsonRecord;
}

/** Null and blank texts count as absent. */
const maybe = <Value>(schema: Schema<Value>) =>
  z.optional(
    z.pipe(
      z.transform((value: unknown): unknown =>
        value === null || (isString(value) && value.trim() === "") ? undefined : value,
      ),
      z.optional(schema),
    ),
  );

/**
 * Surrounding blanks are dropped first; a value that isn't text, or for which `toInstant` gives
 * nothing, is refused.
 */
const instant = () => parsedBy((value) => (isString(value) && toInstant(value.trim())) || refuse());
const email = () => line(320).check(z.regex(AUDIT_EMAIL));
const token = (max: number) => line(max).check(z.regex(/^[a-z][a-z0-9._:-]*$/));
const errorCode = () => line(128).check(z.regex(AUDIT_ERROR_CODE_PATTERN));
const jsonRecord = () => parsedBy(boundedJsonRecord);

/**
 * Stands in for a category that an entry leaves out. The order matters: an action such as
 * `run.approval.decided` fits both tests and counts as APPROVAL, while `rule.decided` is a
 * POLICY_DECISION.
 */
function inferAuditCategory(action: string): vocabulary.AuditCategory {
  if (action.includes(".approval.")) return "APPROVAL";
  return action.endsWith(".decided") ? "POLICY_DECISION" : "GOVERNANCE_CHANGE";
}

/**
 * Being lazy, the schema is built on first use and not when the module loads. Unknown fields are
 * refused. The mapping then fills gaps so that readers needn't check for them: a missing
 * `targetId` becomes an empty text, and a missing `ingestedAt` takes the time of the event.
 */
const entrySchema = z.lazy(() =>
  compact(
    mapped(
      z.strictObject({
        id: normalizedUuid,
        tenantId: normalizedUuid,
        workspaceId: normalizedUuid,
        actorId: maybe(normalizedUuid),
        actorDisplayName: maybe(line(100)),
        actorEmail: maybe(email()),
        sourceSystem: z._default(line(96), vocabulary.DEFAULT_AUDIT_SOURCE),
        action: token(160),
        category: z.optional(z.enum(vocabulary.AUDIT_CATEGORIES)),
        outcome: z.enum(vocabulary.AUDIT_OUTCOMES),
        riskLevel: z.enum(vocabulary.AUDIT_RISK_LEVELS),
        sensitivity: z._default(z.enum(vocabulary.AUDIT_SENSITIVITIES), "INTERNAL"),
        alertState: z._default(z.enum(vocabulary.AUDIT_ALERT_STATES), "NONE"),
        errorCode: maybe(errorCode()),
        targetType: token(96),
        targetId: maybe(line(512)),
        targetDisplayName: maybe(line(160)),
        traceId: maybe(line(256)),
        runId: maybe(normalizedUuid),
        approvalId: maybe(normalizedUuid),
        evidence: maybe(multiline(MAX_TEXT_LENGTH)),
        occurredAt: instant(),
        ingestedAt: z.optional(instant()),
      }),
      ({ category, targetId, ingestedAt, ...entry }) => ({
        ...entry,
        category: category ?? inferAuditCategory(entry.action),
        targetId: targetId ?? "",
        ingestedAt: ingestedAt ?? entry.occurredAt,
        sensitivityLevel: entry.sensitivity,
      }),
    ),
  ),
);
export type GovernanceAuditEntry = z.infer<typeof entrySchema>;

/**
 * Unlike `maybe`, this and the next helper forgive null alone; a blank text still has to meet the
 * schema.
 */
const maybeCount = () => z.optional(mapped(z.nullable(count), (value) => value ?? undefined));
const maybeInstant = () => z.optional(mapped(z.nullable(instant()), (value) => value ?? undefined));

const summarySchema = z.lazy(() =>
  compact(
    z
      .strictObject({
        total: count,
        highRiskCount: count,
        deniedOrFailedCount: count,
        alertCount: count,
        latestIngestedAt: maybeInstant(),
        latestOccurredAt: maybeInstant(),
        ingestionLagP95Ms: maybeCount(),
        maxIngestionLagMs: maybeCount(),
        healthSampleCount: integer(0, MAX_HEALTH_SAMPLES),
        continuityStatus: z.enum(vocabulary.AUDIT_CONTINUITY_STATUSES),
        healthAsOf: instant(),
      })
      .check(
        z.refine((summary) => {
          // The three counts may overlap, since one event can be both high-risk and denied. Each
          // is therefore compared with the total by itself, and their sum isn't checked.
          const { total, highRiskCount, deniedOrFailedCount, alertCount } = summary;
          const { latestIngestedAt, latestOccurredAt, ingestionLagP95Ms, maxIngestionLagMs } = summary;
          // These four come together or not at all. With `healthSampleCount` 0 all must be absent;
          // with 5 all must be present, and a lag of 0 counts as present.
          const health = [latestIngestedAt, latestOccurredAt, ingestionLagP95Ms, maxIngestionLagMs];
          // In the second condition `>` binds tighter than `===`, so presence is compared with
          // whether there are samples.
          return (
            Math.max(highRiskCount, deniedOrFailedCount, alertCount) <= total &&
            health.every((value) => (value !== undefined) === summary.healthSampleCount > 0) &&
            (ingestionLagP95Ms ?? 0) <= (maxIngestionLagMs ?? 0)
          );
        }),
      ),
  ),
);
export type GovernanceAuditSummary = z.infer<typeof summarySchema>;

const actorFacetSchema = z.lazy(() => {
  // Only null becomes absent here; a blank name or address is passed on to the schema.
  const nullAsAbsent = <Value>(schema: Schema<Value>) =>
    z.optional(mapped(z.nullable(schema), (value) => value ?? undefined));
  return compact(
    z.strictObject({
      id: normalizedUuid,
      displayName: nullAsAbsent(line(100)),
      email: nullAsAbsent(email()),
    }),
  );
});
export type GovernanceAuditActorFacet = z.infer<typeof actorFacetSchema>;

const facetsSchema = z.lazy(() =>
  z.strictObject({
    actions: list(line(160), MAX_AUDIT_FACETS),
    actors: list(actorFacetSchema, MAX_AUDIT_FACETS),
    sources: list(line(96), MAX_AUDIT_FACETS),
    targetTypes: list(line(96), MAX_AUDIT_FACETS),
    truncated: z.boolean(),
  }),
);
export type GovernanceAuditFacets = z.infer<typeof facetsSchema>;

/**
 * A page that promises more must say where to continue. The reverse is allowed: a cursor may come
 * with `hasMore` false.
 */
const pageSchema = z.lazy(() =>
  compact(
    z
      .strictObject({
        items: list(entrySchema, MAX_AUDIT_ITEMS),
        nextCursor: maybe(line(512)),
        hasMore: z.boolean(),
        summary: summarySchema,
        facets: facetsSchema,
      })
      .check(z.refine(({ hasMore, nextCursor }) => !hasMore || nextCursor !== undefined)),
  ),
);
export type GovernanceAuditPage = z.infer<typeof pageSchema>;

const principalSchema = z.lazy(() =>
  compact(
    mapped(
      z.strictObject({
        id: maybe(normalizedUuid),
        displayName: maybe(line(100)),
        email: maybe(email()),
        type: z.optional(
          mapped(z.nullable(z.enum(vocabulary.AUDIT_PRINCIPAL_TYPES)), (type) => type ?? undefined),
        ),
        role: maybe(line(96)),
        raw: jsonRecord(),
      }),
      ({ displayName, email: address, ...principal }) => {
        // The principal's own fields win, and `raw` fills in where they are absent. A raw value
        // that is present but malformed isn't skipped: `parse` throws.
        const name = displayName ?? maybe(line(100)).parse(principal.raw["displayName"]);
        const mailbox = address ?? maybe(email()).parse(principal.raw["email"]);
        return {
          ...principal,
          ...(name !== undefined && { displayName: name }),
          ...(mailbox !== undefined && { email: mailbox }),
        };
      },
    ),
  ),
);
export type GovernanceAuditPrincipal = z.infer<typeof principalSchema>;

/**
 * Stricter than the entries of a page: category, sensitivity, alert state, source, target and
 * ingestion time must all be sent, as nothing is inferred or given a default.
 */
const detailSchema = z.lazy(() =>
  compact(
    z.strictObject({
      id: normalizedUuid,
      tenantId: normalizedUuid,
      workspaceId: normalizedUuid,
      sourceSystem: line(96),
      sourceEventId: line(256),
      eventFingerprint: sha256Hex,
      schemaVersion: integer(1, 1000),
      scopeType: line(64),
      scopeId: line(256),
      principalChain: list(principalSchema, 32),
      action: token(160),
      category: z.enum(vocabulary.AUDIT_CATEGORIES),
      outcome: z.enum(vocabulary.AUDIT_OUTCOMES),
      riskLevel: z.enum(vocabulary.AUDIT_RISK_LEVELS),
      sensitivity: z.enum(vocabulary.AUDIT_SENSITIVITIES),
      alertState: z.enum(vocabulary.AUDIT_ALERT_STATES),
      targetType: token(96),
      targetId: line(512),
      targetDisplayName: maybe(line(160)),
      correlation: compact(
        z.strictObject({
          traceId: maybe(line(256)),
          runId: maybe(normalizedUuid),
          approvalId: maybe(normalizedUuid),
        }),
      ),
      payloadType: line(96),
      payload: jsonRecord(),
      evidence: jsonRecord(),
      errorCode: maybe(errorCode()),
      durationMs: maybeCount(),
      reliability: z.enum(vocabulary.AUDIT_RELIABILITIES),
      captureLevel: z.enum(vocabulary.AUDIT_CAPTURE_LEVELS),
      ingestionMode: z.enum(vocabulary.AUDIT_INGESTION_MODES),
      verificationStatus: z.enum(vocabulary.AUDIT_VERIFICATION_STATUSES),
      occurredAt: instant(),
      ingestedAt: instant(),
    }),
  ),
);

/** An event as the control plane sends it. */
export type AuditEventRecord = z.infer<typeof detailSchema>;

/**
 * Flattens an event for display. `rawEvent` keeps the nested form, including the payload, which is
 * left out of the top level, but lacks the tenant and workspace ids.
 */
function toDetail({ tenantId, workspaceId, ...rawEvent }: AuditEventRecord) {
  const { correlation, payload: _payload, evidence, principalChain, ...event } = rawEvent;
  // The first principal with an id is taken as the actor, even if others without one come before
  // it. If none has an id, the first in the chain supplies the name and address; an empty chain
  // gives no actor fields.
  const actor = principalChain.find(({ id }) => id !== undefined) ?? principalChain[0];
  // Evidence becomes indented text, and an empty record is left out, so it is optional text here
  // as in `GovernanceAuditEntry`. The spread of `event` comes first, so the fields below would win
  // over equal names.
  return {
    ...event,
    ...correlation,
    tenantId,
    workspaceId,
    ...(actor?.id !== undefined && { actorId: actor.id }),
    ...(actor?.displayName !== undefined && { actorDisplayName: actor.displayName }),
    ...(actor?.email !== undefined && { actorEmail: actor.email }),
    ...(Object.keys(evidence).length > 0 && { evidence: JSON.stringify(evidence, undefined, 2) }),
    sensitivityLevel: event.sensitivity,
    principalChain,
    rawEvent,
  };
}
export type GovernanceAuditDetail = ReturnType<typeof toDetail>;

export interface AuditScope {
  readonly tenantId: string;
  readonly workspaceId: string;
}

/**
 * Only the caller's ids are put in lower case; the record's are compared as the schema returned
 * them. Callers must therefore pass a parsed record, not the raw response.
 */
function requireScope(scope: AuditScope, { tenantId, workspaceId }: AuditScope): void {
  if (tenantId !== scope.tenantId.toLowerCase() || workspaceId !== scope.workspaceId.toLowerCase()) refuse();
}

export function parseAuditEntry(value: unknown, scope: AuditScope): GovernanceAuditEntry {
  const entry = parse(entrySchema, value, GOVERNANCE_RESPONSE_INVALID);
  requireScope(scope, entry);
  return entry;
}

export function parseAuditPage(
  value: unknown,
  scope: AuditScope,
  requestedLimit = DEFAULT_AUDIT_PAGE_SIZE,
): GovernanceAuditPage {
  // Comes before the schema, so that an oversized page is refused without checking each entry.
  assertJsonSize(value, MAX_PAGE_LENGTH);
  const page = parse(pageSchema, value, GOVERNANCE_RESPONSE_INVALID);
  // The schema allows up to 200 items whatever was asked for; this holds the page to the request,
  // so 51 items for a limit of 50 are refused.
  if (page.items.length > requestedLimit) refuse();
  // One entry from another workspace refuses the whole page. The summary and facets carry no scope
  // that could be compared.
  for (const entry of page.items) requireScope(scope, entry);
  return page;
}

export function parseAuditDetail(value: unknown, scope: AuditScope, eventId: string): GovernanceAuditDetail {
  assertJsonSize(value, MAX_DETAIL_LENGTH);
  const event = parse(detailSchema, value, GOVERNANCE_RESPONSE_INVALID);
  requireScope(scope, event);
  // A well-formed event from the right workspace is still refused if it isn't the one asked for.
  return event.id === eventId.toLowerCase() ? toDetail(event) : refuse();
}
