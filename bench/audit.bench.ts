/** The first page of an audit search whose filter matches 200 records, among 1,000,000 and among 1,000. */
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { GovernanceAuditSearchQuery } from "@corvane/client-sdk/governance/queries.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { mergeEvents } from "../platform/control-plane/events/eventLog.ts";
import { recordAudit } from "../platform/control-plane/governance/services.ts";
import { newId } from "../platform/control-plane/ids.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { median, report } from "./report.ts";

const ROUNDS = 41;
const MATCHING = 200;
const BATCH = 10_000;

/**
 * Each filter has to match exactly the 200 marked records, in the small workspace as in the large
 * one; search() throws otherwise. The marks are the action, the high risk and the words in the
 * display name.
 */
const QUERIES: Readonly<Record<string, GovernanceAuditSearchQuery>> = {
  "an action": { action: "note.published" },
  "a risk and an outcome that most have": { riskLevel: "HIGH", outcome: "SUCCESS" },
  "two words": { query: "季度报告 note" },
};

/**
 * Each size gets a control plane of its own, so the small search does not share its tables with
 * the million records.
 */
async function workspaceWith(size: number) {
  const plane = await startControlPlane();
  const { actorId, accessToken } = openLoginSession(plane, createAccount(plane, "owner@example.com").id);
  const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "bench" });
  const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);
  const scope = { tenantId, workspaceId, actorId };
  // The distance between two matches: 5 among 1,000 records and 5,000 among 1,000,000, so they are
  // spread evenly over the log. The size has to be a multiple of 200. With 1,100 the distance is
  // 5.5, which only every eleventh index divides, and 100 records match.
  const every = size / MATCHING;
  // The records that do not match are spread over up to 40 other actions, and their target names
  // hold neither of the marks searched for.
  const add = (index: number) => {
    const matches = index % every === 0;
    recordAudit(plane, scope, {
      action: matches ? "note.published" : `note.changed-${index % 40}`,
      targetType: "note",
      targetId: newId(),
      targetDisplayName: matches ? `季度报告 ${index}` : `Stock list ${index}`,
      riskLevel: matches ? "HIGH" : "LOW",
    });
  };
  // The 1,000 records fit into one transaction, the million takes 100. This keeps single
  // transactions bounded without a commit per record, and Math.min cuts the last batch to what is
  // left.
  for (let start = 0; start < size; start += BATCH) {
    plane.transaction(() =>
      mergeEvents(plane, "", () => {
        for (let index = start; index < Math.min(start + BATCH, size); index += 1) add(index);
      }),
    );
  }
  return {
    close: plane.close,
    async search(query: GovernanceAuditSearchQuery) {
      const start = performance.now();
      const page = await client.searchGovernanceAuditV1(
        tenantId,
        workspaceId,
        { occurredFrom: "2020-01-01T00:00:00Z", limit: 20, ...query },
        accessToken,
      );
      // Taken before the result is checked, so the check costs no measured time.
      const elapsed = performance.now() - start;
      const { total } = (page as { summary: { total: number } }).summary;
      // An empty query has to find every record, and any other the 200 matches. A fast but wrong
      // answer therefore ends the run.
      if (total !== (Object.keys(query).length > 0 ? MATCHING : size)) throw new Error(`It found ${total}.`);
      return elapsed;
    },
  };
}

const small = await workspaceWith(1000);
/**
 * AUDIT_RECORDS allows a shorter run. It has to be a multiple of 200, and the report's text names
 * 1,000,000 whatever it says.
 */
const large = await workspaceWith(Number(process.env["AUDIT_RECORDS"] ?? 1_000_000));
for (const [name, query] of Object.entries(QUERIES)) {
  const [few, many]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round += 1) {
    // Small and large take turns, so that a passing load on the machine affects both medians.
    few.push(await small.search(query));
    many.push(await large.search(query));
  }
  report(
    `first audit page of 200 matches by ${name} among 1,000,000 records, against twice that among 1,000`,
    median(many),
    "ms",
    2 * median(few),
  );
}
// A single search for comparison, printed without a limit. Its total is still checked against the
// full size.
console.log(`Without a filter, it takes ${Math.round(await large.search({}))} ms among all.`);
await small.close();
await large.close();
