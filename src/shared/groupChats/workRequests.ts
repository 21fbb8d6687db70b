/*
 * Describes the requests that steer agents' work in a room and that turn its talk into tasks to
 * suggest, prepare and share. The group shares the name "groupChats" with the one in requests.ts,
 * and the tests merge both by method name, so a name may stand in only one of them. `execution`
 * carries many actions in one command and returns unknown, which its caller has to narrow.
 * `startCollaboration` takes the first two COORDINATOR_TYPES under a cast, so their order in that
 * list matters.
 */
import { COORDINATOR_TYPES } from "@corvane/client-sdk/groupChats/records.ts";
import {
  parseWorkMessagePromptRequest,
  type TaskProposal,
  type TaskSharePage,
  type TaskShareQuery,
  type TaskShareResult,
  type TaskSuggestion,
} from "@corvane/client-sdk/groupChats/work.ts";
import type { OrchestrationEntryForm } from "@corvane/client-sdk/orchestrations/entryForm.ts";
import { isUuid, textOf } from "@corvane/client-sdk/validation/values.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import {
  argument,
  byDefault,
  flag,
  integer,
  oneOf,
  optional,
  parsed,
  record,
  recordReader,
  request,
  requestGroup,
  spread,
  text,
} from "../ipc/contract.ts";
import { readField, readRecord, readStringArrayAllowEmpty, refusePayload } from "../ipc/payload.ts";
import { readMessageExecutionCommand } from "./executions.ts";

const workspaceId = text("workspaceId");
const roomId = text("roomId");
const sourceMessageId = text("sourceMessageId");

const MAX_SUMMARISED_MESSAGES = 100;
/**
 * `startCollaboration` takes from none up to this many skill ids, whereas the list of messages to
 * summarise may not be empty.
 */
const MAX_ALLOWED_SKILLS = 100;

const readSummarisedMessage = recordReader(text("senderName"), text("content"), text("createdAt"));

function readSummarisedMessages(value: unknown) {
  // 1 to 100 messages pass. The length is tested before any message is read, so an overlong list
  // costs no further work.
  if (!Array.isArray(value) || value.length === 0 || value.length > MAX_SUMMARISED_MESSAGES)
    return refusePayload();
  // Array.from also visits the holes of a sparse array, as undefined, where map would skip them
  // unread. The arrow function keeps the index from reaching the reader as a second argument.
  return Array.from(value, (each) => readSummarisedMessage(each));
}

/**
 * Looks at length and characters only: 36 hex digits or hyphens in either case, wherever the
 * hyphens stand.
 */
const isRecipientId = textOf(/^[0-9a-f-]{36}$/i);
/**
 * None of the three is optional, so an entry always tells all of a recipient's preferences.
 */
const readPreference = recordReader(flag("pinned"), integer("pinnedOrder"), integer("hiddenThrough"));

/**
 * Turns a record from recipient id to preference into a new one made of checked pairs. An empty
 * record gives {}, and one bad id or preference refuses the whole payload.
 */
function readPreferences(value: unknown): NonNullable<TaskShareQuery["preferences"]> {
  const entries = Object.entries(readRecord(value));
  // `refusePayload` throws, so it can stand where an id is expected: no pair is made for a bad
  // key, and its preference isn't read.
  return Object.fromEntries(
    entries.map(([id, each]) => [isRecipientId(id) ? id : refusePayload(), readPreference(each)]),
  );
}

/** Agents at work in a room, and work that comes out of the talk. */
export const groupChatWorkRequests = requestGroup("groupChats", {
  /** "list" returns the room's executions, every other action what the message workbench answers. */
  execution: request(workspaceId, roomId, parsed("command", readMessageExecutionCommand)).returns<unknown>(),
  loadOrchestrationEntryInput: request(
    workspaceId,
    parsed("orchestrationId", (id) => (isUuid(id) ? id : refusePayload())),
  )
    .as("orchestration-entry-input")
    .returns<OrchestrationEntryForm>(),
  startCollaboration: request(
    workspaceId,
    roomId,
    spread(
      text("prompt"),
      text("userText"),
      text("coordinatorId"),
      oneOf("coordinatorType", COORDINATOR_TYPES.slice(0, 2) as ["AGENT", "DIGITAL_EMPLOYEE"]),
      integer("maxTurns"),
      integer("timeoutSeconds"),
      integer("tokenBudget"),
      flag("allowWriteTools"),
      argument("allowedSkillIds", (payload, key): readonly string[] =>
        readStringArrayAllowEmpty(payload, key, MAX_ALLOWED_SKILLS),
      ),
    ),
  ),
  /** Of the message with its goal. For whoever has started it, and for the room's managers. */
  stopCollaboration: request(workspaceId, roomId, sourceMessageId),
  summarizeUnread: request(
    workspaceId,
    oneOf("locale", supportedLocales),
    parsed("messages", readSummarisedMessages),
    byDefault("GROUP_CHAT", oneOf("mode", ["GROUP_CHAT", "WORK_PROGRESS"])),
  ).returns<string>(),
  suggestPrompt: request(workspaceId, parsed("request", parseWorkMessagePromptRequest)).returns<
    string | null
  >(),
  suggestTasks: request(workspaceId, roomId).returns<readonly TaskSuggestion[]>(),
  ignoreTaskSuggestion: request(workspaceId, roomId, sourceMessageId),
  markTaskCreated: request(workspaceId, roomId, sourceMessageId, text("workItemId")),
  prepareTask: request(workspaceId, roomId, sourceMessageId).returns<TaskProposal | undefined>(),
  taskShareRecipients: request(
    workspaceId,
    record(
      "query",
      text("query"),
      text("locale"),
      integer("page"),
      integer("pageSize"),
      optional(argument("preferences", (payload, key) => readPreferences(readField(payload, key)))),
    ),
  ).returns<TaskSharePage>(),
  shareTask: request(
    workspaceId,
    record(
      "input",
      text("workspaceSlug"),
      text("taskId"),
      oneOf("targetType", ["MEMBER", "GROUP"]),
      text("targetId"),
      text("requestId"),
      optional(text("note")),
    ),
  ).returns<TaskShareResult>(),
});
