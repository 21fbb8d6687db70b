/*
 * Declares the requests behind quick creation: loading candidates and actors, preparing and
 * uploading development input, creating, and finalizing an assignment. Nested values go through
 * readers defined first, which refuse or throw on what doesn't fit. Creating and finalizing share
 * the arguments for orchestration input, execution location and development, so a change to one of
 * these reaches both.
 */
import type { ActorPage, ActorPageRequest } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import {
  quickCreateCategories,
  type QuickCreateCandidates,
} from "@corvane/client-sdk/quickCreate/candidates.ts";
import {
  parseWorkDevelopmentInput,
  type DevelopmentPreparation,
  type WorkDevelopmentInput,
} from "@corvane/client-sdk/quickCreate/development.ts";
import {
  QUICK_CREATE_MODES,
  type QuickCreateAssignee,
  type QuickCreateOrchestrationEntryInput,
  type QuickCreateResult,
  type WorkExecutionPreparation,
} from "@corvane/client-sdk/quickCreate/records.ts";
import { isOneOf, isString } from "@corvane/client-sdk/validation/values.ts";
import { parseTaskCollaborationOptions } from "@corvane/client-sdk/workItems/taskCollaboration.ts";
import { parseWorkItemUserTexts } from "@corvane/client-sdk/workItems/userTexts.ts";
import {
  parseWorkExecutionLocation,
  parseWorkExecutionLocationOverride,
  WORK_ACTOR_TYPES,
} from "@corvane/client-sdk/workItems/vocabulary.ts";
import { TEXT_KINDS } from "@corvane/client-sdk/text/textKind.ts";
import {
  argument,
  flag,
  integer,
  namedRequest,
  oneOf,
  optional,
  parsed,
  recordReader,
  request,
  requestGroup,
  spread,
  text,
} from "../ipc/contract.ts";
import { readOptionalStringArray, readRecord, refusePayload } from "../ipc/payload.ts";
import { omittable } from "../workItems/payloads.ts";

/**
 * Holds the type to the known actor types. The assignee of `finalizeAssignment` has a separate
 * reader that takes its type as plain text.
 */
const readAssignee = recordReader(text("id"), oneOf("type", WORK_ACTOR_TYPES));

const readQuickCreateAssignees = (value: unknown): readonly QuickCreateAssignee[] =>
  Array.isArray(value) ? value.map(readAssignee) : refusePayload();

/**
 * The limit is inclusive and an empty string passes. Length counts UTF-16 units, so most emoji
 * take two or more.
 */
const upTo = (max: number) => (value: unknown) =>
  isString(value) && value.length <= max ? value : refusePayload();
/**
 * Fits a UUID in its usual form of 36 characters, in either case. It tests the length and the
 * characters, not where the hyphens stand.
 */
const readId = (value: unknown) =>
  isString(value) && /^[0-9a-f-]{36}$/i.test(value) ? value : refusePayload();

/**
 * The annotation makes the compiler compare what the reader builds with the input type, so a field
 * missing here shows up when compiling.
 */
const readQuickCreateOrchestrationEntryInput: (value: unknown) => QuickCreateOrchestrationEntryInput =
  recordReader(
    parsed("orchestrationId", readId),
    parsed("snapshotId", readId),
    parsed("input", upTo(32_000)),
    parsed("fields", (value) => {
      // With 50 fields, names of 120 and values of 8,000, the fields can hold at most 406,000
      // characters, beside the 32,000 of `input`.
      const fields = Object.entries(readRecord(value));
      // Counting comes before mapping, so a record with too many fields is refused before any name
      // or value is checked. The code below runs on unless `refusePayload` throws.
      if (fields.length > 50) refusePayload();
      // Names are checked as well as values, and the result is a new object. A value that isn't a
      // string refuses the whole input.
      return Object.fromEntries(fields.map(([name, field]) => [upTo(120)(name), upTo(8000)(field)]));
    }),
  );

/**
 * Category, query, locale and the two page numbers are needed; the rest can be omitted. An empty
 * `recentIds` passes, because `every` holds for an empty array. The cast replaces the compiler's
 * comparison, so a change to `ActorPageRequest` has to be carried over by hand.
 */
const readActorPageRequest = recordReader(
  text("category"),
  text("query"),
  text("locale"),
  integer("page"),
  integer("pageSize"),
  omittable(text("action")),
  omittable(text("hierarchyWorkerId")),
  omittable(text("hierarchyDirection")),
  omittable(text("excludedWorkerId")),
  omittable(text("workItemId")),
  omittable(text("organizationId")),
  omittable(flag("includeDescendants")),
  omittable(flag("includeSystemExecutor")),
  omittable(flag("createdByMe")),
  omittable(
    parsed("recentIds", (ids) => (Array.isArray(ids) && ids.every(isString) ? ids : refusePayload())),
  ),
) as (value: unknown) => ActorPageRequest;

/**
 * Throws an error code of its own instead of calling `refusePayload`. The cases don't fold: a
 * category must match the list exactly.
 */
function readCategory(value: unknown) {
  if (!isOneOf(value, quickCreateCategories)) throw new Error("QUICK_CREATE_CATEGORY_INVALID");
  return value;
}

const workspace = text("workspaceId");
/**
 * Spread into the requests that work on an item that already exists; `create` takes the workspace
 * alone.
 */
const item = [workspace, text("workItemId")] as const;
const entryInput = optional(parsed("orchestrationEntryInput", readQuickCreateOrchestrationEntryInput));
const locationOverride = optional(parsed("executionLocationOverride", parseWorkExecutionLocationOverride));
const development = omittable(parsed("development", parseWorkDevelopmentInput));

/**
 * Dates, status and priority are read as plain texts here, and so is `workerType`, unlike the type
 * of each entry in `assignees`. The texts up to `parentId` are not optional, so a page has to send
 * them even when it has nothing to put in them.
 */
const createInput = spread(
  oneOf("mode", QUICK_CREATE_MODES),
  text("prompt"),
  text("workerId"),
  text("workerType"),
  text("title"),
  text("description"),
  text("status"),
  text("priority"),
  text("startDate"),
  text("dueDate"),
  text("projectId"),
  text("parentId"),
  omittable(parsed("taskCollaboration", parseTaskCollaborationOptions)),
  omittable(parsed("assignees", readQuickCreateAssignees)),
  optional(
    argument("acceptanceCriteria", (payload, key): readonly string[] =>
      readOptionalStringArray(payload, key),
    ),
  ),
  optional(flag("conversationExecution")),
  optional(flag("deferConversationExecution")),
  optional(flag("deferAssignee")),
  optional(flag("desensitizationEnabled")),
  optional(flag("isQuoted")),
  optional(oneOf("descriptionKind", TEXT_KINDS)),
  optional(parsed("userTexts", parseWorkItemUserTexts)),
  optional(text("idempotencyKey")),
  entryInput,
  optional(parsed("executionLocationPreference", parseWorkExecutionLocation)),
  locationOverride,
  development,
);

/**
 * The names given to `as` are literals apart from the property names, so renaming a property
 * leaves them as they are. `uploadDevelopmentInput` needs a preparation's id and a work item's id,
 * so both must exist before it is called. In `finalizeAssignment`, `expectedVersion` and
 * `creationKey` are required, while the shared arguments can be left out.
 */
export const quickCreateRequests = requestGroup("quickCreate", {
  loadExecutionPreparation: request(...item)
    .as("execution-preparation")
    .returns<WorkExecutionPreparation>(),
  /** Nothing when the user cancels the picker. */
  prepareDevelopmentInput: request(workspace)
    .as("prepare-development")
    .returns<DevelopmentPreparation | undefined>(),
  uploadDevelopmentInput: request(
    ...item,
    text("preparationId"),
    flag("includeUncommitted"),
    flag("transferAuthorized"),
  )
    .as("upload-development")
    .returns<WorkDevelopmentInput>(),
  load: request(workspace, omittable(parsed("category", readCategory))).returns<QuickCreateCandidates>(),
  loadActorPage: request(workspace, parsed("request", readActorPageRequest))
    .as("actor-page")
    .returns<ActorPage>(),
  create: request(workspace, createInput).returns<QuickCreateResult>(),
  finalizeAssignment: namedRequest(
    ...item,
    integer("expectedVersion"),
    parsed("assignee", recordReader(text("id"), text("type"))),
    entryInput,
    optional(flag("conversationExecution")),
    locationOverride,
    text("creationKey"),
    development,
    optional(text("attachmentGenerationDigest")),
  ),
});
