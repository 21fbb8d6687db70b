/*
 * Checks that WorkItemsTable reaches a work item that turns up only on a later page of runs. A
 * fake loadRunPage serves five pages of one run each, and one click on the search button must read
 * on until a row appears.
 */
import type { AgentRunQuery } from "@corvane/client-sdk/agents/activity.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import { expect, test, vi } from "vitest";
import { screen, show, user } from "../../../../src/renderer/testing/page.tsx";
import { AgentsScreenContext, type AgentsScreen } from "../context.ts";
import { WorkItemsTable } from "./WorkItemsTable.tsx";

test("an agent's earlier task is found behind pages of runs that were for none", async () => {
  const run = { state: "SUCCEEDED", occurredAt: "2026-01-05T08:00:00Z" };
  // Only page 4 has a workItemId, since spreading false adds no field to the others.
  const loadRunPage = vi.fn(async (_workerId: string, { page }: AgentRunQuery) => ({
    runs: [{ ...run, attemptId: `r${page}`, title: `Run ${page}`, ...(page === 4 && { workItemId: "w1" }) }],
    totalPages: 5,
  }));
  // Three nested functions: onChanges returns a subscribe function, which returns an unsubscribe
  // function.
  const value = { api: { loadRunPage }, onChanges: () => () => () => undefined };
  await show(
    <AgentsScreenContext value={value as never as AgentsScreen}>
      <WorkItemsTable worker={{ id: "a1" } as Agent} />
    </AgentsScreenContext>,
  );
  await user.click(await screen.findByRole("button", { name: "Search earlier runs" }));
  await screen.findByText("Run 4");
  // The last request being page 4 shows that the search stops at the first find and leaves page 5
  // unread.
  expect(loadRunPage).toHaveBeenLastCalledWith("a1", expect.objectContaining({ page: 4 }));
});
