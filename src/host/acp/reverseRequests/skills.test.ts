/*
 * Exercises the skill requests as an agent sends them, through a fake agent session whose host is
 * built from stubs. openTurn starts a prompt and keeps its turn open, because the tools answer for
 * a running turn. The tests then check which code a refused request gets, that refusals come
 * before the service is called, and that a result is checked again after the service has answered.
 */
import { randomUUID } from "node:crypto";
import {
  CORVANE_INSTALL_PERSONAL_SKILL_METHOD,
  CORVANE_READ_ASSIGNED_SKILL_METHOD,
  CORVANE_READ_PERSONAL_SKILL_METHOD,
  CORVANE_READ_WORKSPACE_SKILL_METHOD,
  CORVANE_SEARCH_SKILL_HUB_METHOD,
} from "@corvane/client-sdk/skills/workbenchSkills.ts";
import { expect, test, vi } from "vitest";
import type { AgentExecutionHost } from "../../../main/agentRuntime/executionHost.ts";
import { openFakeSession } from "../testing/fakeAgent.ts";

const skillId = randomUUID();
/**
 * A valid read that the cases vary: version 1 and a window of at most 10 characters from offset 0.
 */
const read = { skillId, expectedVersion: 1, resource: "SKILL.md", offset: 0, maxChars: 10 };
const refused = (details: string) => ({ error: { code: -32000, data: { details } } });

/**
 * The host may hold only the parts that a test needs, and options go to the prompt unchanged.
 */
async function openTurn(host: object, options?: object) {
  const { agent, session } = await openFakeSession(host as Partial<AgentExecutionHost>);
  const turn = session.prompt("Go", options);
  // The id of the prompt request, which endTurn has to answer.
  const { id } = await agent.hear();
  return {
    ask: (method: string, params: object) => agent.ask(method, { sessionId: "session-1", ...params }),
    // Returns the prompt's own promise, so awaiting endTurn waits until the session has finished
    // the turn.
    endTurn: () => (agent.say({ id, result: { stopReason: "end_turn" } }), turn),
  };
}

test.each([
  [CORVANE_SEARCH_SKILL_HUB_METHOD, { more: 1 }, "WORKBENCH_ACP_SESSION_MISMATCH"],
  [CORVANE_SEARCH_SKILL_HUB_METHOD, { query: 5 }, "WORKBENCH_ACP_SKILL_HUB_SEARCH_INVALID"],
  [
    CORVANE_READ_PERSONAL_SKILL_METHOD,
    { ...read, maxChars: 200_001 },
    "WORKBENCH_ACP_PERSONAL_SKILL_READ_INVALID",
  ],
  [CORVANE_READ_WORKSPACE_SKILL_METHOD, read, "WORKBENCH_WORKSPACE_SKILL_LIBRARY_UNAVAILABLE"],
  [
    CORVANE_INSTALL_PERSONAL_SKILL_METHOD,
    { source: "https://github.com/a/b" },
    "WORKBENCH_ACP_PERSONAL_SKILL_INSTALL_INVALID",
  ],
  [
    CORVANE_INSTALL_PERSONAL_SKILL_METHOD,
    { source: "https://me@github.com/a/b", conflictResolution: "FAIL" },
    "WORKBENCH_ACP_PERSONAL_SKILL_INSTALL_INVALID",
  ],
  [CORVANE_READ_ASSIGNED_SKILL_METHOD, read, "WORKBENCH_AGENT_SKILL_SCOPE_DENIED"],
])("%s with %j never reaches the service", async (method, params, code) => {
  // One stub stands for every operation, so a single check covers them all. The workspace read is
  // left out on purpose of its row, which expects the unavailable code, and no delegates are
  // given, so nobody has the assigned skill.
  const service = vi.fn();
  const { ask } = await openTurn({
    executor: { readAssignedSkill: service },
    personalSkillInstaller: {
      searchSkillHubForWorkbench: service,
      readPersonalForWorkbench: service,
      prepareImport: service,
    },
  });
  expect(await ask(method, params)).toMatchObject(refused(code));
  expect(service).not.toHaveBeenCalled();
});

test("a read that outlives its turn returns no content", async () => {
  // Ends the turn while the read is under way. endTurn is declared below, but is first used when
  // ask runs.
  const readPersonalForWorkbench = async () => (await endTurn(), { content: "late" });
  const { ask, endTurn } = await openTurn({ personalSkillInstaller: { readPersonalForWorkbench } });
  expect(await ask(CORVANE_READ_PERSONAL_SKILL_METHOD, read)).toMatchObject(
    refused("WORKBENCH_ACP_SESSION_MISMATCH"),
  );
});

test("an assigned skill is read from the delegate that has it, and only the requested window is passed on", async () => {
  const window = {
    id: skillId,
    layer: "assigned",
    name: "pdf",
    version: 1,
    resource: "SKILL.md",
    content: "text",
    offset: 0,
    returnedChars: 4,
    totalChars: 4,
    hasMore: false,
  };
  // The second answer says hasMore false and yet gives nextOffset 4, a contradiction that must be
  // refused.
  const readAssignedSkill = vi
    .fn()
    .mockResolvedValueOnce(window)
    .mockResolvedValueOnce({ ...window, nextOffset: 4 });
  // Without an executionTargetId the delegate's own id, "worker", is the workerId.
  const delegates = [
    { id: "worker", name: "Ada", workerKind: "AGENT", skills: [{ id: skillId, version: 1 }] },
  ];
  const { ask } = await openTurn({ executor: { readAssignedSkill } }, { delegates });
  expect(await ask(CORVANE_READ_ASSIGNED_SKILL_METHOD, read)).toMatchObject({ result: window });
  expect(readAssignedSkill.mock.calls[0]).toMatchObject([
    { workspaceId: "workspace", workerId: "worker", skillId },
  ]);
  expect(await ask(CORVANE_READ_ASSIGNED_SKILL_METHOD, read)).toMatchObject(
    refused("WORKBENCH_AGENT_SKILL_RESOURCE_INVALID"),
  );
});
