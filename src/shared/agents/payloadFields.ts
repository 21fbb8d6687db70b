/*
 * Turns untyped payload values into typed agent inputs and refuses what does not fit. Record
 * readers are assembled from field descriptions; wrappers such as orEmpty and omittable decide how
 * a missing value travels, while texts, integerIn and steps add limits. Nothing is kept between
 * calls, so the readers can be shared freely between requests. Failures mostly go through
 * refusePayload, but parts of the archive resolution throw an error code of their own.
 */
import {
  isDirectoryQuery,
  type DigitalEmployeeDirectoryQuery,
} from "@corvane/client-sdk/agents/directory.ts";
import type { AgentMutation, KnowledgeFileInput } from "@corvane/client-sdk/agents/inputs.ts";
import {
  EXPERIENCE_RESULTS,
  MEMORY_TYPES,
  type MemoryCorrection,
} from "@corvane/client-sdk/agents/memory.ts";
import type { OwnedSkillUploadFile } from "@corvane/client-sdk/agents/ownedSkills.ts";
import { parseRuduzororPermissionGrants, RESOURCE_KINDS } from "@corvane/client-sdk/agents/permissions.ts";
import {
  CATEGORY_VISIBILITIES,
  DELEGATION_POLICIES,
  DISPATCH_MODES,
  MCP_TRANSPORTS,
  RISK_LEVELS,
  WORKER_KINDS,
  WORKER_VISIBILITIES,
  type AgentBudget,
  type DigitalEmployeeArchiveResolution,
  type WorkerVersion,
} from "@corvane/client-sdk/agents/workers.ts";
import { isOneOf, isString } from "@corvane/client-sdk/validation/values.ts";
import {
  argument,
  flag,
  integer,
  oneOf,
  optional,
  orNone,
  orNull,
  parsed,
  record,
  recordReader,
  text,
  type Field,
} from "../ipc/fields.ts";
import {
  assertRequiredAndOptionalKeys,
  choiceReader,
  readField,
  readNumber,
  readOneOf,
  readRecord,
  readString,
  readStringArrayAllowEmpty,
  readStringArrayMaximum,
  readStringRecord,
  readTextRecord,
  refusePayload,
} from "../ipc/payload.ts";

/**
 * Takes the whole payload and looks up `kind` in it, so it is paired with argument rather than
 * with parsed, whose callback gets the value alone.
 */
export const readRuduzororKind = choiceReader("kind", RESOURCE_KINDS);

export const readKnowledgeVisibility = choiceReader("visibility", ["WORKSPACE", "OWNER", "CUSTOM"]);

/** An agent, unless the page says otherwise. */
export const readAgentResourceKind = (payload: unknown) =>
  readField(payload, "resourceKind") === null ? "AGENT" : readOneOf(payload, "resourceKind", WORKER_KINDS);

/**
 * An empty list passes, and without a maximum the limit is Infinity, so callers that need a cap
 * must give one.
 */
export const texts = <const Key extends string>(key: Key, maximum = Infinity) =>
  argument(key, (payload): readonly string[] => readStringArrayAllowEmpty(payload, key, maximum));

/** Sent as an empty string when the page omits it. */
export const orEmpty = <Key extends string, Value extends string>(
  field: Field<Key, Value>,
): Field<Key, Value | undefined> => ({
  ...field,
  // Null and undefined both leave as "". The cast is there because "" need not belong to Value,
  // for example when the field is a oneOf over WORKER_KINDS.
  put: (payload, input) => field.put(payload, (input ?? "") as Value),
  // The empty string has to be caught before the wrapped field sees it, since a oneOf field would
  // judge it as a choice. So "" gives undefined, and any other text still gets the field's own
  // check.
  take: (payload) => (readString(payload, field.key) === "" ? undefined : field.take(payload)),
});

/** May be left out, or be present without a value. */
export const omittable = <Key extends string, Input, Parsed>(field: Field<Key, Input, Parsed>) =>
  optional(orNone(field));

/**
 * Both bounds belong to the range: with 1 and 5, the values 1 and 5 pass while 0 and 6 are
 * refused. NaN fails the comparisons and is refused as well.
 */
const integerIn = <const Key extends string>(key: Key, minimum: number, maximum = Infinity) =>
  argument(key, (payload) => {
    const value = readNumber(payload, key);
    return value >= minimum && value <= maximum ? value : refusePayload();
  });

/**
 * Refuses a value that is not an array instead of treating it as empty. An item that readItem
 * throws on fails the whole list, so callers never get a shortened one. The arrow inside map keeps
 * the index and the array from reaching readItem as extra arguments.
 */
export const listReader =
  <Item>(readItem: (value: unknown) => Item) =>
  (value: unknown): readonly Item[] =>
    Array.isArray(value) ? value.map((item) => readItem(item)) : refusePayload();

/**
 * Checks the fields one by one; whether they make a valid query together is left to
 * isDirectoryQuery in the function below.
 */
const readEmployeeQueryFields = recordReader(
  integer("page"),
  integer("pageSize"),
  text("query"),
  text("segment"),
  text("availability"),
  text("sort"),
  optional(text("locale")),
  optional(text("organizationId")),
  optional(flag("includeDescendants")),
);

export function readDigitalEmployeeDirectoryQuery(value: unknown): DigitalEmployeeDirectoryQuery {
  // The default stands before the spread so that a locale in the payload replaces it. Placed after
  // the spread, it would override the page's choice.
  const query = { locale: "zh-CN", ...readEmployeeQueryFields(value) };
  return isDirectoryQuery(query) ? query : refusePayload();
}

/**
 * Mirrors the fallbacks in agentMutationPayload: a key that falls back to "" is wrapped in
 * orEmpty, one that falls back to null in orNull, and one without a fallback must come from the
 * page. Change a key in both places together, or the reader will meet a kind of nothing it does
 * not expect.
 */
export const readAgentMutation: (value: unknown) => AgentMutation = recordReader(
  orEmpty(text("model")),
  orEmpty(text("thinkingLevel")),
  orEmpty(text("runtimeId")),
  orEmpty(text("organizationId")),
  orEmpty(text("categoryId")),
  orEmpty(oneOf("workerKind", WORKER_KINDS)),
  orEmpty(text("roleTitle")),
  orNull(text("responsibilities")),
  orEmpty(text("supervisorWorkerId")),
  orEmpty(oneOf("delegationPolicy", DELEGATION_POLICIES)),
  orNull(texts("directReportWorkerIds", 200)),
  orNull(text("environmentReferences")),
  orNull(text("parameters")),
  orNull(parsed("permissionGrants", parseRuduzororPermissionGrants)),
  oneOf("visibility", WORKER_VISIBILITIES),
  orNull(record("avatar", text("fileName"), text("mediaType"), text("content"))),
  text("name"),
  text("provider"),
  flag("clearSupervisor"),
  text("description"),
  text("instructions"),
  integer("concurrencyLimit"),
  texts("toolServerReferences", 128),
  flag("clearAvatar"),
);

/**
 * The currency is judged and returned in upper case: "usd" becomes "USD", while "US" and "US1" are
 * refused. Only the three-letter shape is checked, not whether such a currency exists. Costs may
 * be 0, and the latency runs from 1000 ms, one second, to 86,400,000 ms, one day, both included.
 */
export const readAgentBudgetMutation: (value: unknown) => AgentBudget = recordReader(
  integerIn("monthlyCostBudget", 0),
  integerIn("perRunCostBudget", 0),
  parsed("currency", (value) =>
    isString(value) && /^[A-Z]{3}$/.test(value.toUpperCase()) ? value.toUpperCase() : refusePayload(),
  ),
  integerIn("latencyBudgetMillis", 1000, 86_400_000),
);

export const readMcpServerInput = recordReader(
  text("name"),
  omittable(oneOf("transport", MCP_TRANSPORTS)),
  text("command"),
  texts("arguments", 128),
  parsed("environmentReferences", readStringRecord),
  integer("timeoutMs"),
);

/**
 * An empty parentId is read as undefined; agentCategoryPayload is what turns a missing one into ""
 * beforehand.
 */
export const readAgentCategoryInput = recordReader(
  text("name"),
  orEmpty(text("parentId")),
  oneOf("visibility", CATEGORY_VISIBILITIES),
  texts("memberViewerIds", 512),
  texts("workerViewerIds", 512),
);

export const readAgentMemorySnapshot = recordReader(
  text("currentJudgment"),
  texts("risks", 100),
  texts("openQuestions", 100),
  texts("nextActions", 100),
  texts("sourceMemoryIds", 100),
);

/**
 * Holds the two lists of a processing experience to ten entries, far below the limits given to
 * texts elsewhere.
 */
const steps = <const Key extends string>(key: Key) =>
  argument(key, (payload) => readStringArrayMaximum(payload, key, 10));

const readAgentProcessingExperience = recordReader(
  text("scenario"),
  steps("methodSteps"),
  text("result"),
  oneOf("resultStatus", EXPERIENCE_RESULTS),
  steps("lessons"),
  text("reusableWhen"),
);

/**
 * The experience may be left out, but once present it must satisfy its own reader in full, or the
 * whole correction fails with it. Importance runs from 1 to 5, both included.
 */
export const readAgentMemoryCorrection: (value: unknown) => MemoryCorrection = recordReader(
  oneOf("memoryType", MEMORY_TYPES),
  text("subject"),
  text("predicate"),
  text("objectText"),
  text("summary"),
  integerIn("importance", 1, 5),
  oneOf("riskLevel", RISK_LEVELS),
  optional(parsed("experience", readAgentProcessingExperience)),
  text("reason"),
);

/**
 * Zero days is refused, so it cannot serve as a way to say "no limit"; 3650 is the longest
 * retention accepted.
 */
export const readAgentMemoryPolicy = recordReader(
  flag("autoPromoteLowRisk"),
  integerIn("retentionDays", 1, 3650),
);

/**
 * The cost has its own check because, unlike the integer limits around it, it may be a fraction
 * such as 0.25. Number.isFinite keeps out NaN and Infinity, which typeof also reports as numbers.
 */
export const readDelegationCapabilityMutation = recordReader(
  oneOf("dispatchMode", DISPATCH_MODES),
  oneOf("maxRiskLevel", RISK_LEVELS),
  integer("maxDepth"),
  integer("maxFanout"),
  integer("maxParallel"),
  integer("maxTokens"),
  parsed("maxCost", (value) =>
    typeof value === "number" && Number.isFinite(value) ? value : refusePayload(),
  ),
  text("currency"),
  integer("maxToolCalls"),
  text("maxWallClock"),
);

/**
 * The nested authorization and access records may each be left out, while the file's names, media
 * type and content are always required.
 */
export const readAgentKnowledgeFile: (value: unknown) => KnowledgeFileInput = recordReader(
  optional(
    record("authorization", text("uploadId"), text("uploadUri"), text("expiresAt"), integer("maximumLength")),
  ),
  optional(record("access", argument("visibility", readKnowledgeVisibility), texts("actorIds", 200))),
  text("fileName"),
  text("displayName"),
  text("mediaType"),
  text("content"),
);

const readVersion = recordReader(text("id"), integer("version"));

export const readAgentVersions = (payload: unknown): readonly WorkerVersion[] =>
  listReader(readVersion)(readField(payload, "agents"));

export const readAgentSkillFiles = (payload: unknown): readonly OwnedSkillUploadFile[] =>
  listReader((file) => readTextRecord(file, "path", "mediaType", "content"))(readField(payload, "files"));

/**
 * The explicit never return type lets the compiler narrow `action` and `entries` after the guard
 * in readDigitalEmployeeArchiveResolution.
 */
function refuseResolution(): never {
  throw new Error("DIGITAL_EMPLOYEE_ARCHIVE_RESOLUTION_INVALID");
}

const readReport = recordReader(
  argument("version", (payload, key) => {
    // Version 0 is accepted and -1 is refused, with the resolution's own error code instead of the
    // general payload error.
    const version = readNumber(payload, key);
    return version >= 0 ? version : refuseResolution();
  }),
  text("id"),
);

export function readDigitalEmployeeArchiveResolution(value: unknown): DigitalEmployeeArchiveResolution {
  // The supervisor has to be optional at this point because the action, which decides whether it
  // is used, has not been read yet.
  assertRequiredAndOptionalKeys(readRecord(value), ["action", "reports"], ["supervisorWorkerId"]);
  const action = readString(value, "action");
  const entries = readField(value, "reports");
  if (!isOneOf(action, ["CLEAR", "REASSIGN"]) || !Array.isArray(entries)) refuseResolution();
  const reports = entries.map((entry) => readReport(entry));
  // A supervisor sent along with CLEAR is dropped: { action: "CLEAR", reports: [],
  // supervisorWorkerId: "x" } comes out with just the action and the reports. For REASSIGN it is
  // read as a string and becomes part of the result.
  return action === "CLEAR"
    ? { action, reports }
    : { action, reports, supervisorWorkerId: readString(value, "supervisorWorkerId") };
}
