/** A filtered first page of work items in a workspace with 50,000 of them, against one with 500. */
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { loadWorkInboxPage } from "@corvane/client-sdk/inbox/workInbox.ts";
import { loadWorkMonitorPage } from "@corvane/client-sdk/workItems/monitor.ts";
import {
  defaultWorkMonitorQuery,
  type WorkMonitorQuery,
} from "@corvane/client-sdk/workItems/monitorQuery.ts";
import { WORK_ITEM_STATUSES, WORK_PRIORITIES } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { actAs } from "../platform/control-plane/executions/queue.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { workItemRecords } from "../platform/control-plane/workItems/services.ts";
import { joinWorkspace } from "../platform/control-plane/workspaces/membership.ts";
import { median, report } from "./report.ts";

const ROUNDS = 41;
/** Small enough that the common filters fill it in both workspaces. */
const PAGE_SIZE = 20;
/**
 * Each title takes the next topic, so a word from one of them stands in every sixth item: 84 of
 * 500.
 */
const TOPICS = [
  "supplier review",
  "季度预算核对",
  "contract renewal",
  "travel policy",
  "客户回访",
  "hiring plan",
];

/**
 * Starts a control plane of its own for each size, so the two workspaces share no database. Only
 * the number of items differs; members, project and filters are made alike.
 */
async function workspaceWith(size: number) {
  const plane = await startControlPlane({});
  const { actorId, accessToken } = openLoginSession(plane, createAccount(plane, "owner@example.com").id);
  const options = { baseUrl: plane.baseUrl(), surface: "bench" };
  const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await createControlPlaneClient(options).createWorkspaceV1(
    names,
    accessToken,
  );
  // The first client had to create the workspace before its id was known. This one is bound to it.
  const client = createControlPlaneClient({ ...options, workspaceId });
  const memberIds = Array.from(
    { length: 11 },
    (_, index) => createAccount(plane, `member-${index}@example.com`).id,
  );
  // They have to join before the items are created, since the items are assigned to them.
  for (const id of memberIds) joinWorkspace(plane, workspaceId, id, "MEMBER");
  const project = await client.createProjectV1(
    { name: "Plan", description: "", status: "ACTIVE", visibility: "PRIVATE" },
    accessToken,
  );
  const caller = actAs(plane, { actorId, workspaceId, locale: "en-US" });
  plane.transaction(() => {
    // Everything follows from the index, so shares stay equal at both sizes: each fourth item is
    // in the project, 125 of 500 and 12,500 of 50,000, and each eleventh has the same assignee.
    for (let index = 0; index < size; index += 1) {
      // Item 100 alone gets the rare word, in the small workspace too. A search for it has to find
      // one item among 500 or among 50,000.
      plane.service(workItemRecords).create(caller, {
        title: `${index === 100 ? "Zeppelin" : TOPICS[index % TOPICS.length]} ${index}`,
        description: "Collect the figures, compare them with last year's and write a summary for the board.",
        status: WORK_ITEM_STATUSES[index % WORK_ITEM_STATUSES.length],
        priority: WORK_PRIORITIES[index % WORK_PRIORITIES.length],
        assignees: [{ type: "MEMBER", id: memberIds[index % memberIds.length] ?? "" }],
        projectId: index % 4 === 0 ? project.id : undefined,
      });
    }
  });
  const filters: Record<string, Partial<WorkMonitorQuery>> = {
    "one status": { statuses: ["IN_PROGRESS"] },
    "statuses and an assignee": {
      statuses: ["TODO", "IN_PROGRESS", "IN_REVIEW", "BLOCKED"],
      assigneeIds: memberIds.slice(0, 1),
    },
    "a project, by priority": { projectId: project.id, sort: "priority" },
    "a common word": { q: "supplier" },
    "a rare word": { q: "zeppelin" },
  };
  // Times the whole way through the client, not just the query in the database.
  async function measure(name: string): Promise<number> {
    const start = performance.now();
    // The filter overrides the defaults, and the limit comes last so that no filter can change it.
    const query = { ...defaultWorkMonitorQuery, ...filters[name], limit: PAGE_SIZE };
    const { items } = await loadWorkMonitorPage(client, accessToken, tenantId, query, String);
    // An empty page would be fast and prove nothing, so it counts as a mistake in the data or the
    // filter.
    if (items.length === 0) throw new Error(`Nothing matches ${name}.`);
    return performance.now() - start;
  }
  // Some of what agents have brought or couldn't finish waits for the owner.
  plane.sql.run`UPDATE work_items SET record = json_set(record, '$.deciderId', ${actorId})
    WHERE status IN ('IN_REVIEW', 'BLOCKED') AND position % 10 = 3`;
  // Relies on the update above, which names the owner as decider of some items in review or
  // blocked. Without it the page could be empty, and the check below would throw.
  async function measureMyWork(): Promise<number> {
    const start = performance.now();
    const query = {
      scope: "all",
      q: "",
      statuses: [],
      sort: "recent",
      page: 1,
      pageSize: PAGE_SIZE,
    } as const;
    const { items } = await loadWorkInboxPage(client, accessToken, { ...query, needsResponse: true }, String);
    if (items.length === 0) throw new Error("Nothing needs the owner.");
    return performance.now() - start;
  }
  return { names: Object.keys(filters), measure, measureMyWork, close: plane.close };
}

const large = await workspaceWith(50_000);
const small = await workspaceWith(500);
// Both workspaces have the same filter names, so either list would do.
for (const name of small.names) {
  const [few, many]: [number[], number[]] = [[], []];
  // Small and large alternate, so passing load on the machine falls on both medians.
  for (let round = 0; round < ROUNDS; round += 1) {
    few.push(await small.measure(name));
    many.push(await large.measure(name));
  }
  // A hundred times as many items may only double the time: if the small workspace needs 10 ms,
  // the large one gets 20.
  report(`first page of 50,000 work items filtered by ${name}`, median(many), "ms", 2 * median(few));
}
const myWork: number[] = [];
// Measured in the large workspace alone, so its limit is a fixed time and not a ratio.
for (let round = 0; round < ROUNDS; round += 1) myWork.push(await large.measureMyWork());
report("what needs somebody who has created 50,000 work items", median(myWork), "ms", 150);
// Both control planes stay open until here, because the rounds switch between them.
await Promise.all([small.close(), large.close()]);
