import { CORVANE_TODAY_HOME_TOOL_METHOD } from "@corvane/client-sdk/todayHome/agentTools/names.ts";
import { expect, test, vi } from "vitest";
import { openFakeSession } from "../testing/fakeAgent.ts";

const owner = { tenantId: "tenant", workspaceId: "workspace", actorId: "actor" };

async function openTurn(invokeForModel = vi.fn(async (): Promise<unknown> => ({ ok: true }))) {
  const todayHomeTool = {
    hasTurn: () => true,
    setWorkbenchTurn: vi.fn(async () => "token"),
    continueTurn: vi.fn(),
    clearTurn: vi.fn(),
    invokeForModel,
  };
  const { agent, session } = await openFakeSession({ owner, todayHomeTool });
  const turnContext = { displayPrompt: "Remind me at nine" };
  session.prompt("Remind me at nine\n\nNotes of the client", { turnContext }).catch(() => undefined);
  await agent.hear();
  const ask = (params: object) =>
    agent.ask(CORVANE_TODAY_HOME_TOOL_METHOD, { sessionId: "session-1", ...params });
  return { ask, todayHomeTool };
}

test("a tool serves the turn with what the user has written", async () => {
  const { ask, todayHomeTool } = await openTurn();
  expect(todayHomeTool.setWorkbenchTurn.mock.calls[0]).toEqual(
    expect.arrayContaining(["workspace", "Remind me at nine", "actor"]),
  );
  const input = { title: "x".repeat(8000 - JSON.stringify({ title: "" }).length) };
  expect(await ask({ name: "mcp__corvane__create-reminder", input })).toMatchObject({ result: { ok: true } });
  const call = ["workspace", "corvane_create_reminder", input, expect.any(String), "token"];
  expect(todayHomeTool.invokeForModel).toHaveBeenCalledExactlyOnceWith(...call);
  for (const bad of [
    { input: { title: `${input.title}x` } },
    { name: "corvane_delete_everything" },
    { input: [] },
  ])
    expect(await ask({ name: "corvane_create_reminder", input, ...bad })).toMatchObject({
      error: { message: "首页工具调用失败", data: { details: "WORKBENCH_ACP_TODAY_HOME_INVALID" } },
    });
  expect(await ask({ name: "corvane_create_reminder", input, more: 1 })).toMatchObject({
    error: { data: { details: "WORKBENCH_ACP_SESSION_MISMATCH" } },
  });
});

test.each([
  ["TODAY_REMINDER_TIME_PAST", "TODAY_REMINDER_TIME_PAST"],
  ["WORKBENCH_IDENTITY_CHANGED", "首页工具调用失败"],
  ["TODAY_REMINDER_FILE: /home/ann", "首页工具调用失败"],
])("of the failure %s the agent reads %s", async (failure, message) => {
  const { ask } = await openTurn(vi.fn(async () => Promise.reject(new Error(failure))));
  const answer = await ask({ name: "corvane_list_reminders", input: {} });
  expect(answer).toMatchObject({ error: { code: -32000, message } });
});
