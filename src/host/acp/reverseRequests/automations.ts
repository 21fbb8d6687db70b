/*
 * Answers the agent's requests to list connectors for an automation, to create one and to manage
 * those that exist. Each handler takes the host from the session and refuses if the host lacks the
 * function it needs. Listing and creating choose the executor by the same rules, so the same
 * fields lead to the same worker in both. What the agent sends is checked here before it is passed
 * on, while the workspace, the folder and the owner come from the host.
 */
import {
  CORVANE_AUTOMATION_CONNECTORS_METHOD,
  CORVANE_CREATE_AUTOMATION_METHOD,
  CORVANE_MANAGE_AUTOMATION_METHOD,
} from "@corvane/client-sdk/automations/agentMethods.ts";
import { AUTOMATION_LIMITS as LIMITS } from "@corvane/client-sdk/automations/definition.ts";
import { readFoldersSchema } from "@corvane/client-sdk/automations/readFolders.ts";
import { connectorUsesSchema } from "@corvane/client-sdk/connectors/agreedUse.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { isOneOf, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { AgentDelegate } from "../../../main/agentRuntime/delegates.ts";
import type { ChosenExecutor } from "../../../main/automations/fromWorkbench.ts";
import {
  readProtocolBoolean,
  readProtocolIdentifier,
  readProtocolString,
  refuse,
  requireRecord,
} from "../readers.ts";
import type { AcpTurn } from "../state.ts";
import { failsWith } from "./failures.ts";
import type { ReverseRequest } from "./request.ts";
import { readersOf } from "./usersOwn.ts";

const INVALID = "WORKBENCH_ACP_AUTOMATION_CREATE_INVALID";
const MISMATCH = "WORKBENCH_ACP_SESSION_MISMATCH";
const UNAVAILABLE = "WORKBENCH_AUTOMATION_CONTROL_UNAVAILABLE";
const INPUT_INVALID = "WORKBENCH_ACP_AUTOMATION_INPUT_INVALID";
const MAX_NAME_LENGTH = 160;

/**
 * The fields that a create request may carry. One more, such as localDirectoryPath, has the whole
 * request refused instead of being ignored, so a new parameter has to be listed here as well as
 * read in serve.
 */
const KEYS: readonly string[] = [
  "sessionId",
  "title",
  "runbook",
  "schedule",
  "timezone",
  "once",
  "showInWorkspace",
  "reuseConversation",
  "executionEnvironment",
  "executorKind",
  "executorId",
  "executorName",
  "connectorUse",
  "readFolders",
  "idempotencyKey",
];

const kindOf = (delegate: AgentDelegate) => delegate.participantType ?? "AGENT";

/** One that the user has brought into this turn, or else the only one that they have named. */
function chooseExecutor(turn: AcpTurn, kind: unknown, id: unknown): AgentDelegate | undefined {
  // Case doesn't matter: ids are compared in lower case and kinds in upper case, so "agent" finds
  // an "AGENT".
  const executorId = id === undefined ? undefined : readProtocolIdentifier(id, 64, INVALID).toLowerCase();
  const executorKind = kind === undefined ? undefined : readProtocolString(kind, 16, INVALID).toUpperCase();
  // Id and kind come together or not at all, as the lookup below needs both.
  if ((executorId === undefined) !== (executorKind === undefined)) return refuse(INVALID);
  // With no primary delegate or with several, nothing is guessed: undefined lets the caller fall
  // back on the name.
  if (executorId === undefined)
    return turn.promptPrimaryDelegates.length === 1 ? turn.promptPrimaryDelegates[0] : undefined;
  if (!isOneOf(executorKind, ["AGENT", "SQUAD"])) return refuse(INVALID);
  // An explicit choice is looked up among promptDelegates, while the default above comes from
  // promptPrimaryDelegates. An id from outside this turn is denied.
  const chosen = turn.promptDelegates.find(
    (delegate) => delegate.id.toLowerCase() === executorId && kindOf(delegate) === executorKind,
  );
  return chosen ?? refuse("WORKBENCH_ACP_AUTOMATION_EXECUTOR_DENIED");
}

/**
 * Gives the id and kind of the chosen delegate, or else the name, or else an empty object. The
 * name is checked even when a delegate makes it superfluous, so a blank one is refused: "  " is
 * trimmed to "", which is falsy and leads to refuse.
 */
function executorOf(turn: AcpTurn, kind: unknown, id: unknown, name: unknown): ChosenExecutor {
  const executor = chooseExecutor(turn, kind, id);
  const executorName =
    name === undefined
      ? undefined
      : readProtocolString(name, MAX_NAME_LENGTH, INVALID).trim() || refuse(INVALID);
  if (executor) return { executorKind: kindOf(executor), executorId: executor.id };
  return executorName === undefined ? {} : { executorName };
}

const receiveAutomationConnectorsRequest: ReverseRequest = {
  method: CORVANE_AUTOMATION_CONNECTORS_METHOD,
  usersOwn: { tells: "nothing", changes: false },
  refusals: { invalid: INVALID, foreign: MISMATCH },
  async serve({ session, turn, params }) {
    const host = session.agentExecutionHost;
    // Taken off its object and called without it, so the host's function can't rely on "this". The
    // same goes for creating and managing below.
    const list = host?.automationCreator?.listConnectorsFromWorkbench;
    if (!host || !list) return refuse(UNAVAILABLE);
    const { executorKind, executorId, executorName } = params;
    const executor = executorOf(turn, executorKind, executorId, executorName);
    return { connectors: await list(host.workspaceId, executor) };
  },
  failure: failsWith("WORKBENCH_AUTOMATION_OPERATION_FAILED"),
};

const receiveAutomationCreateRequest: ReverseRequest = {
  method: CORVANE_CREATE_AUTOMATION_METHOD,
  usersOwn: { tells: "nothing", changes: true },
  refusals: { invalid: INVALID, foreign: MISMATCH },
  serve(call) {
    const { session, turn, params } = call;
    // Comes first, so an unknown field is refused whatever the host is able to do.
    if (Object.keys(params).some((key) => !KEYS.includes(key))) refuse(MISMATCH);
    const host = session.agentExecutionHost;
    // Without a choice by the agent, the environment follows the host: "cloud" if it has a
    // cloudSandbox, "local" otherwise. The default replaces only undefined, so null is refused by
    // the check below.
    const {
      executionEnvironment = host?.cloudSandbox ? "cloud" : "local",
      executorKind,
      executorId,
      executorName: name,
      reuseConversation,
      once,
      connectorUse,
      readFolders,
    } = params;
    if (!isOneOf(executionEnvironment, ["local", "cloud"])) return refuse(INVALID);
    const create = host?.automationCreator?.createAutomationFromWorkbench;
    // Local work needs both the folder and its bookmark. For "cloud" neither is required, which is
    // why the bookmark may still be missing further down.
    const hasDirectory = Boolean(host?.cwd && host.directoryBookmark);
    if (!host || !create || (executionEnvironment === "local" && !hasDirectory)) return refuse(UNAVAILABLE);

    const executor = executorOf(turn, executorKind, executorId, name);
    // The maximum applies before trimming, so blanks at the ends count towards it.
    const read = (field: string, maximum: number) =>
      readProtocolString(params[field], maximum, INVALID).trim();
    // Spreading false adds no key. An optional field that the agent has left out is therefore
    // absent from what the host gets, and not present as undefined.
    return create(host.workspaceId, {
      ...(reuseConversation !== undefined && {
        reuseConversation: readProtocolBoolean(reuseConversation, INVALID),
      }),
      ...(once !== undefined && { once: readProtocolBoolean(once, INVALID) }),
      executionEnvironment,
      title: read("title", LIMITS.title),
      runbook: read("runbook", LIMITS.runbook),
      schedule: read("schedule", LIMITS.schedule),
      timezone: read("timezone", LIMITS.schedule),
      showInWorkspace: readProtocolBoolean(params["showInWorkspace"], INVALID),
      ...executor,
      ...(connectorUse !== undefined && { connectorUse: parse(connectorUsesSchema, connectorUse, INVALID) }),
      ...(readFolders !== undefined && { readFolders: parse(readFoldersSchema, readFolders, INVALID) }),
      idempotencyKey: read("idempotencyKey", LIMITS.idempotencyKey),
      // Never the agent's choice: an automation works only where the user has let this conversation work. In a room's
      // folder, though, everybody would get what its conversations, which are its creator's alone, leave there.
      ...(readersOf(call) !== "room" && {
        localDirectoryPath: host.cwd,
        localDirectoryBookmark: host.directoryBookmark ?? "",
      }),
    });
  },
  failure: failsWith("自动化创建失败"),
};

const receiveAutomationManagementRequest: ReverseRequest = {
  method: CORVANE_MANAGE_AUTOMATION_METHOD,
  // Depends on the operation: "list" and "get" change nothing. Any other value, even a missing or
  // unknown one, counts as a change, so a new operation that only reads has to be added here.
  usersOwn: ({ input }) => ({
    tells: "personal",
    changes: !isOneOf(valueAt(input, "operation"), ["list", "get"]),
  }),
  refusals: { invalid: INPUT_INVALID, foreign: UNAVAILABLE },
  async serve({ session, params }) {
    const host = session.agentExecutionHost;
    const manage = host?.automationCreator?.manageAutomationFromWorkbench;
    // The owner is required because automations are managed in the name of its actorId.
    if (!host?.owner || !manage) return refuse(UNAVAILABLE);
    const input = requireRecord(params["input"], INPUT_INVALID);
    // Loaded with the first such request; later ones get the module that is already there.
    const { parseWorkbenchAutomationInput } = await import("@corvane/client-sdk/automations/management.ts");
    // The time zone of the machine that this runs on, not one that the agent states.
    const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
    return manage(host.workspaceId, host.owner.actorId, parseWorkbenchAutomationInput(input, timeZone));
  },
  failure: failsWith("WORKBENCH_AUTOMATION_OPERATION_FAILED"),
};

/**
 * The handlers aren't exported one by one, so a new one has to be added to this list to be
 * reachable.
 */
export const automationTools: readonly ReverseRequest[] = [
  receiveAutomationConnectorsRequest,
  receiveAutomationCreateRequest,
  receiveAutomationManagementRequest,
];
