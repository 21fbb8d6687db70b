/*
 * Sends automation requests through a fake agent to a host whose creator is mocked, and compares
 * what the agent asked for with what reached the host. openTurn opens a session, leaves a prompt
 * running and hands back the mocks with a function for asking. The tests cover creating, refusing
 * and managing.
 */
import {
  CORVANE_CREATE_AUTOMATION_METHOD as CREATE,
  CORVANE_MANAGE_AUTOMATION_METHOD as MANAGE,
} from "@corvane/client-sdk/automations/agentMethods.ts";
import { expect, test, vi } from "vitest";
import type { AgentDelegate } from "../../../main/agentRuntime/delegates.ts";
import type { AgentExecutionHost } from "../../../main/agentRuntime/executionHost.ts";
import { openFakeSession } from "../testing/fakeAgent.ts";

const binding = { provider: "CV_AGENT", model: "", configurationVersion: 3 };
/**
 * Has no participantType, so it counts as an "AGENT" wherever its kind is compared.
 */
const writer: AgentDelegate = { id: "w", name: "Writer", workerKind: "AGENT", ...binding };
const editor: AgentDelegate = { ...writer, id: "e", name: "Editor" };
const owner = { tenantId: "t", workspaceId: "w", actorId: "me" };
/**
 * The blanks around the title are there to be trimmed: the host is expected to get "Daily".
 */
const job = {
  title: " Daily ",
  runbook: "Sum up",
  schedule: "0 9 * * 1-5",
  timezone: "Asia/Shanghai",
  showInWorkspace: true,
  idempotencyKey: "k",
};

async function openTurn(host: Partial<AgentExecutionHost> = {}, delegates = [writer]) {
  const create = vi.fn(async () => ({ id: "a", title: "Daily" }));
  const manage = vi.fn(async () => ({ automations: [] }));
  const automationCreator = {
    createAutomationFromWorkbench: create,
    manageAutomationFromWorkbench: manage,
  };
  const place = { workspaceId: "w", cwd: "/work", directoryBookmark: "b", owner };
  const { agent, session } = await openFakeSession({ ...place, automationCreator, ...host });
  // Not awaited, because the requests have to arrive while the turn is running. The catch keeps a
  // prompt that fails later from being reported as an unhandled rejection.
  session.prompt("Go", { delegates }).catch(() => undefined);
  await agent.hear();
  const ask = (method: string, params: object) => agent.ask(method, { sessionId: "session-1", ...params });
  return { ask, create, manage };
}

test("an automation works in the conversation's own folder, for the one worker that the user has named", async () => {
  const { ask, create } = await openTurn();
  // "Somebody" matches no delegate, but a sole delegate wins over a name, so the host gets
  // executorId "w" and no name.
  expect(await ask(CREATE, { ...job, executorName: "Somebody" })).toMatchObject({ result: { id: "a" } });
  const { title: _, ...rest } = job;
  expect(create).toHaveBeenCalledWith("w", {
    ...rest,
    title: "Daily",
    executionEnvironment: "local",
    executorKind: "AGENT",
    executorId: "w",
    localDirectoryPath: "/work",
    localDirectoryBookmark: "b",
  });
  const inRoom = await openTurn({ readers: "room" });
  await inRoom.ask(CREATE, job);
  expect(inRoom.create).toHaveBeenCalledWith(
    "w",
    expect.not.objectContaining({ localDirectoryPath: "/work" }),
  );
  // With two delegates there is no sole one to fall back on, so the name goes to the host, trimmed
  // from " Ada " to "Ada".
  const both = await openTurn({}, [writer, editor]);
  await both.ask(CREATE, { ...job, executorName: " Ada " });
  expect(both.create).toHaveBeenCalledWith("w", expect.objectContaining({ executorName: "Ada" }));
});

// In turn: a field that isn't accepted, an id without its kind, a worker that isn't in this turn,
// a title that is too long, and local work without a bookmark for the folder.
test.each<[object, string, Partial<AgentExecutionHost>?]>([
  [{ localDirectoryPath: "/" }, "WORKBENCH_ACP_SESSION_MISMATCH"],
  [{ executorId: "w" }, "WORKBENCH_ACP_AUTOMATION_CREATE_INVALID"],
  [{ executorId: "x", executorKind: "agent" }, "WORKBENCH_ACP_AUTOMATION_EXECUTOR_DENIED"],
  [{ title: "x".repeat(161) }, "WORKBENCH_ACP_AUTOMATION_CREATE_INVALID"],
  [{}, "WORKBENCH_AUTOMATION_CONTROL_UNAVAILABLE", { directoryBookmark: "" }],
])("a request with %j is refused", async (change, code, host) => {
  const { ask, create } = await openTurn(host);
  const { error } = await ask(CREATE, { ...job, ...change });
  expect(error).toMatchObject({ message: "自动化创建失败", data: { details: code } });
  expect(create).not.toHaveBeenCalled();
});

test("automations are managed for the conversation's owner", async () => {
  const { ask, manage } = await openTurn();
  await ask(MANAGE, { input: { operation: "list" } });
  expect(manage).toHaveBeenCalledWith("w", "me", { operation: "list", query: "", page: 1 });
  // An array isn't a record, so it is refused before the input is parsed as an operation.
  expect(await ask(MANAGE, { input: [] })).toMatchObject({
    error: { data: { details: "WORKBENCH_ACP_AUTOMATION_INPUT_INVALID" } },
  });
});
