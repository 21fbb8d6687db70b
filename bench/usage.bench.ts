/** A usage report over 1,000,000 calls against the time in which SQLite sums them one by one. */
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { defaultUsageReportQuery } from "@corvane/client-sdk/usage/reportQuery.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { median, report } from "./report.ts";

const CALLS = 1_000_000;
const PEOPLE = 100;
/** The people's own agents and models. */
const SUBJECTS_EACH = 4;
const DAYS = 90;
const ROUNDS = 15;

const plane = await startControlPlane();
const { actorId, accessToken } = openLoginSession(plane, createAccount(plane, "owner@example.com").id);
const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "bench" });
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);

const { sql } = plane;
/**
 * 90 days back from now, in milliseconds.
 */
const start = Date.now() - DAYS * 86_400_000;
// One transaction for all rows; committing them singly would take far longer.
plane.transaction(() => {
  for (let index = 0; index < PEOPLE * SUBJECTS_EACH; index += 1) {
    // Subjects are dealt out in turn, so each person gets four. Indexes 0, 100, 200 and 300 fall
    // to the signed-in owner, the others to made-up ids.
    const person = index % PEOPLE === 0 ? actorId : `person-${index % PEOPLE}`;
    sql.run`INSERT INTO usage_subjects VALUES (${index + 1}, ${workspaceId}, ${person}, '', '', '', 'WORKBENCH',
      'CUSTOM', ${`model-${index % 7}`})`;
  }
  // 7,776,000,000 ms over 1,000,000 calls puts them 7,776 ms apart, evenly over the whole period.
  const step = (DAYS * 86_400_000) / CALLS;
  // The numbers are generated within SQLite. As 7919 shares no factor with the 400 subjects, each
  // gets 2,500 calls, and neighbours in time belong to different ones: call 1 goes to subject 320,
  // call 2 to 239.
  sql.run`WITH RECURSIVE calls (value) AS (SELECT 1 UNION ALL SELECT value + 1 FROM calls WHERE value < ${CALLS})
    INSERT INTO model_calls (subject_id, used_at, input_tokens, output_tokens, cache_read_tokens,
      cache_write_tokens, unpriced_tokens, elapsed_ms, cost, cache_savings)
    SELECT 1 + value * 7919 % ${PEOPLE * SUBJECTS_EACH}, ${start} + CAST(value * ${step} AS INTEGER),
      value % 9000, value % 700, value % 5000, 0, 0, value % 30000, value % 100 / 1000.0, 0
    FROM calls`;
});

const timed = async (action: () => unknown) => {
  const begin = performance.now();
  await action();
  return performance.now() - begin;
};
/**
 * Cut to the date in UTC, the range begins at or before the first call, so no call is left out at
 * its start.
 */
const query = { ...defaultUsageReportQuery(), from: new Date(start).toISOString().slice(0, 10) };
const load = () => client.getUsageReportV1(tenantId, workspaceId, query, accessToken, { timeoutMs: 600_000 });
// The first report is timed and printed by itself and stays out of the median, as the later ones
// may find work already done.
console.log(`the first report in a time zone: ${(await timed(load)).toFixed(0)} ms`);
const [reports, sums]: [number[], number[]] = [[], []];
for (let round = 0; round < ROUNDS; round += 1) {
  reports.push(await timed(load));
  // The sum runs directly on the database in this process, whereas the report's time includes its
  // way through the client.
  sums.push(
    await timed(
      () =>
        sql.get`SELECT sum(input_tokens), sum(output_tokens), sum(cache_read_tokens), sum(cache_write_tokens),
          sum(unpriced_tokens), sum(elapsed_ms), sum(cost), sum(cache_savings)
        FROM model_calls WHERE used_at >= ${start}`,
    ),
  );
}
// The report gets a fifth of the time that summing takes: if the sum needs 500 ms, 100 ms. Reading
// all calls again for each report would hardly fit into that.
report("usage report over 1,000,000 calls", median(reports), "ms", median(sums) / 5);
await plane.close();
