import type { ConnectorUse } from "../connectors/agreedUse.ts";
import { trimText } from "../text/trimText.ts";
import { isOneOf, isString, isTextList, ownValue } from "../validation/values.ts";
import type { AutopilotCommand, LocalDirectorySelection } from "./commands.ts";
import {
  AUTOMATION_EXECUTOR_KINDS,
  AUTOMATION_MODES,
  CONCURRENCY_POLICIES,
  RELIABILITY_RANGES,
  type AutomationExecutorKind,
  type AutomationTrigger,
  type ReliabilityPolicy,
} from "./definition.ts";
import { AUTOMATION_RETRY_MODES } from "./runs.ts";

/** What a submitted form of the automation screens asks of the host. */

const FIELD_INVALID = "DESKTOP_AUTOPILOT_FIELD_INVALID";

const fail = (code: string): never => {
  throw new Error(code);
};

class Fields {
  readonly #form: FormData;

  constructor(form: FormData) {
    this.#form = form;
  }

  has(name: string): boolean {
    return this.#form.has(name);
  }

  text(name: string): string {
    const value = this.#form.get(name);
    return isString(value) ? trimText(value) : "";
  }

  required(name: string): string {
    return this.text(name) || fail(`DESKTOP_AUTOPILOT_FIELD_REQUIRED:${name}`);
  }

  oneOf<const Value extends string>(name: string, allowed: readonly Value[]): Value {
    const value = this.required(name);
    return isOneOf(value, allowed) ? value : fail(FIELD_INVALID);
  }

  list(name: string, code: string): unknown[] {
    const value: unknown = JSON.parse(this.text(name) || "[]");
    return Array.isArray(value) ? value : fail(code);
  }

  version(): number {
    const version = Number(this.text("version"));
    return Number.isSafeInteger(version) && version >= 0
      ? version
      : fail("DESKTOP_AUTOPILOT_VERSION_INVALID");
  }
}

function readReliability(fields: Fields): ReliabilityPolicy {
  const entries = Object.entries(RELIABILITY_RANGES).map(([name, [least, greatest]]) => {
    const value = Number(fields.required(name));
    return [
      name,
      Number.isInteger(value) && value >= least && value <= greatest ? value : fail(FIELD_INVALID),
    ];
  });
  return Object.fromEntries(entries) as unknown as ReliabilityPolicy;
}

function readLocation(fields: Fields) {
  const executionLocation = fields.oneOf("executionLocation", ["PRINCIPAL_DEFAULT", "LOGICAL_RUNTIME"]);
  return executionLocation === "PRINCIPAL_DEFAULT"
    ? { executionLocation }
    : { executionLocation, executionLogicalRuntimeId: fields.required("executionLogicalRuntimeId") };
}

function readSubscribers(fields: Fields): string[] {
  const ids = fields.list("subscriberIds", FIELD_INVALID);
  return isTextList(ids) ? ids : fail(FIELD_INVALID);
}

function readDefinition(fields: Fields) {
  const projectId = fields.text("projectId");
  return {
    title: fields.required("title"),
    description: fields.text("description"),
    mode: fields.oneOf("mode", AUTOMATION_MODES),
    concurrencyPolicy: fields.oneOf("concurrencyPolicy", CONCURRENCY_POLICIES),
    reliabilityPolicy: readReliability(fields),
    validFrom: fields.required("validFrom"),
    expiresAt: fields.required("expiresAt"),
    ...readLocation(fields),
    ...(projectId && { projectId }),
    triggers: fields.list("triggers", "DESKTOP_AUTOPILOT_TRIGGERS_INVALID") as AutomationTrigger[],
    ...(fields.has("connectorUse") && {
      connectorUse: fields.list("connectorUse", FIELD_INVALID) as ConnectorUse[],
    }),
  };
}

function readDirectory(fields: Fields): { readonly localDirectory?: LocalDirectorySelection } {
  const [path, bookmark] = [fields.text("localDirectoryPath"), fields.text("localDirectoryBookmark")];
  return path && bookmark ? { localDirectory: { path, bookmark } } : {};
}

function createCommand(fields: Fields, workspaceSlug: string): AutopilotCommand<"CREATE"> {
  const isQuick =
    fields.text("executorMode") !== "" && fields.oneOf("executorMode", ["QUICK", "EXISTING"]) === "QUICK";
  const idempotencyKey = fields.required("idempotencyKey");
  const definition = {
    ...readDefinition(fields),
    subscriberIds: readSubscribers(fields),
    idempotencyKey,
    ...(!isQuick && {
      executorKind: fields.oneOf("executorKind", AUTOMATION_EXECUTOR_KINDS),
      executorId: fields.required("executorId"),
    }),
  };
  return {
    type: "CREATE",
    workspaceSlug,
    definition,
    ...readDirectory(fields),
    ...(isQuick && {
      quickExecutor: {
        title: definition.title,
        runbook: fields.required("runbook"),
        modelProvider: fields.required("modelProvider"),
        modelId: fields.required("modelId"),
        idempotencyKey,
      },
    }),
  };
}

function updateCommand(fields: Fields): AutopilotCommand<"UPDATE"> {
  const [executorKind, executorId] = [fields.text("executorKind"), fields.text("executorId")];
  return {
    type: "UPDATE",
    automationId: fields.required("automationId"),
    version: fields.version(),
    patch: {
      ...readDefinition(fields),
      ...(executorKind && executorId && { executorKind: executorKind as AutomationExecutorKind, executorId }),
      ...(fields.has("subscriberIds") && { subscriberIds: readSubscribers(fields) }),
    },
    ...readDirectory(fields),
  };
}

const commands: Readonly<Record<string, (fields: Fields, workspaceSlug: string) => AutopilotCommand>> = {
  create: createCommand,
  update: updateCommand,
  "set-enabled": (fields) => ({
    type: "SET_ENABLED",
    automationId: fields.required("automationId"),
    version: fields.version(),
    enabled: fields.text("enabled") === "true",
  }),
  "authorize-run": (fields) => ({ type: "AUTHORIZE_RUN", automationId: fields.required("automationId") }),
  trigger: (fields) => ({
    type: "TRIGGER",
    automationId: fields.required("automationId"),
    payload: fields.text("payload"),
  }),
  "retry-run": (fields) => ({
    type: "RETRY",
    automationId: fields.required("automationId"),
    runId: fields.required("runId"),
    mode: fields.oneOf("retryMode", AUTOMATION_RETRY_MODES),
  }),
  "issue-webhook": (fields) => ({ type: "ISSUE_WEBHOOK", automationId: fields.required("automationId") }),
  "rotate-webhook": (fields) => ({ type: "ROTATE_WEBHOOK", automationId: fields.required("automationId") }),
  "replay-webhook": (fields) => ({
    type: "REPLAY_WEBHOOK",
    automationId: fields.required("automationId"),
    deliveryId: fields.required("deliveryId"),
  }),
  delete: (fields, workspaceSlug) => ({
    type: "DELETE",
    automationId: fields.required("automationId"),
    version: fields.version(),
    workspaceSlug,
  }),
};

export function desktopAutopilotCommand(form: FormData, workspaceSlug: string): AutopilotCommand {
  const fields = new Fields(form);
  const name = fields.text("command");
  const read = ownValue(commands, name);
  return read ? read(fields, workspaceSlug) : fail("DESKTOP_AUTOPILOT_COMMAND_INVALID");
}
