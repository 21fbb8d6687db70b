import type {
  AutopilotCommand,
  AutopilotCommands,
  AutopilotCommandType,
} from "@corvane/client-sdk/automations/commands.ts";
import {
  AUTOMATION_PAGE_SIZES,
  AUTOMATION_STATUS_FILTERS,
  type AutomationPageQuery,
} from "@corvane/client-sdk/automations/records.ts";
import { integer, oneOf, recordReader, text } from "../ipc/fields.ts";
import { assertRequiredAndOptionalKeys, readRecord, readString, refusePayload } from "../ipc/payload.ts";

const TARGET = ["automationId"] as const;
const VERSIONED = [...TARGET, "version"] as const;

const COMMAND_KEYS: { readonly [Type in AutopilotCommandType]: readonly (keyof AutopilotCommands[Type])[] } =
  {
    CREATE: ["definition", "workspaceSlug"],
    UPDATE: [...VERSIONED, "patch"],
    SET_ENABLED: [...VERSIONED, "enabled"],
    AUTHORIZE_RUN: TARGET,
    TRIGGER: [...TARGET, "payload"],
    RETRY: [...TARGET, "runId", "mode"],
    ISSUE_WEBHOOK: TARGET,
    ROTATE_WEBHOOK: TARGET,
    REPLAY_WEBHOOK: [...TARGET, "deliveryId"],
    DELETE: [...VERSIONED, "workspaceSlug"],
  };

const OPTIONAL_KEYS: { readonly [Type in AutopilotCommandType]?: readonly (keyof typeof readers)[] } = {
  CREATE: ["localDirectory", "quickExecutor"],
  UPDATE: ["localDirectory"],
};

const readers = {
  localDirectory: recordReader(text("path"), text("bookmark")),
  quickExecutor: recordReader(
    text("title"),
    text("runbook"),
    text("modelProvider"),
    text("modelId"),
    text("idempotencyKey"),
  ),
};

/** Checks the keys and these two records; the service checks everything else. */
export function readAutopilotCommand(value: unknown): AutopilotCommand {
  const command = readRecord(value);
  const type = readString(command, "type") as AutopilotCommandType;
  if (!Object.hasOwn(COMMAND_KEYS, type)) refusePayload();
  const optional = OPTIONAL_KEYS[type] ?? [];
  assertRequiredAndOptionalKeys(command, ["type", ...COMMAND_KEYS[type]], optional);
  const read = optional
    .filter((key) => Object.hasOwn(command, key))
    .map((key) => [key, readers[key](command[key])]);
  return { ...command, ...Object.fromEntries(read) } as AutopilotCommand;
}

const readQueryFields = recordReader(
  text("q"),
  oneOf("status", AUTOMATION_STATUS_FILTERS),
  integer("page"),
  integer("pageSize"),
);

const MAX_QUERY_LENGTH = 100;

export function readAutomationPageQuery(value: unknown): AutomationPageQuery {
  const query = readQueryFields(value);
  const hasSize = (AUTOMATION_PAGE_SIZES as readonly number[]).includes(query.pageSize);
  return query.q.length <= MAX_QUERY_LENGTH && query.page >= 1 && hasSize ? query : refusePayload();
}
