/*
 * Checks that runs survive a server that dies at random moments. The test draws one flow, starts
 * 200 runs of it in this process and closes that server. Eight times in turn a child process then
 * goes on from the same data directory and is killed at work. A last server in this process
 * finishes what is left, and the database and a count of outside calls show whether a run ended
 * twice or a step was repeated.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { serve } from "../../../../src/host/testing/httpServer.ts";
import { startControlPlane } from "../../controlPlane.ts";
import { createAccount } from "../../login/accounts.ts";
import { openLoginSession } from "../../login/sessions.ts";
import { LOCAL_HOSTS_VARIABLE } from "./components/web.ts";
import { createFlows, graphOf, settled } from "./testing/flows.ts";

const RUNS = 200;
const STEPS = 20;
const KILLS = 8;

/** A chain in which every fifth node calls an outside system. */
function chain(url: string) {
  const names = Array.from({ length: STEPS }, (_, index) => `step${index}`);
  const steps = names.map((name, index) => {
    if (index === 0) return [name, ["start"]] as const;
    // The URL names both the run and the step, so a second hit on one URL is a repeated call and
    // never another run's.
    const call = { url: `${url}/{{sys.run_id}}/${index}`, method: "POST" };
    // Of the indexes 1 to 19, only 5, 10 and 15 make a call, so a run that completes makes three.
    return [name, index % 5 === 0 ? ["http-request", call] : ["mock-data", { data: index }]] as const;
  });
  return graphOf(
    Object.fromEntries(steps),
    names.slice(1).map((name, index) => [names[index] ?? "", name] as const),
  );
}

test(
  `${RUNS} runs end once each, and repeat nothing, though the server is killed again and again`,
  { timeout: 120_000 },
  async () => {
    const calls = new Map<string, number>();
    const outside = await serve(({ url = "" }, response) => {
      calls.set(url, (calls.get(url) ?? 0) + 1);
      // The answer lags by up to 30 ms, so a kill can fall between a call's arrival and its
      // answer, the case in which the outcome stays unknown.
      setTimeout(() => response.end("{}"), Math.random() * 30);
    });
    // The children are spawned without an env of their own, so they inherit this variable too.
    vi.stubEnv(LOCAL_HOSTS_VARIABLE, new URL(outside).host);
    const dataRoot = mkdtempSync(path.join(tmpdir(), "corvane-runs-"));
    onTestFinished(() => {
      vi.unstubAllEnvs();
      rmSync(dataRoot, { recursive: true, force: true });
    });

    const first = await startControlPlane({ dataRoot, passwordHashCost: 16 });
    const { accessToken } = openLoginSession(first, createAccount(first, "ann@example.com").id);
    const client = createControlPlaneClient({ baseUrl: first.baseUrl(), surface: "test" });
    const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
    const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);
    const flows = createFlows(client, { tenantId, workspaceId, accessToken });
    const flow = await flows.draw(chain(outside));
    const ids: string[] = [];
    for (let index = 0; index < RUNS; index += 1) ids.push((await flows.start(flow)).id);
    await first.close();

    const program = path.join(import.meta.dirname, "../../main.ts");
    for (let kill = 0; kill < KILLS; kill += 1) {
      const child = spawn(process.execPath, [program, "--data", dataRoot, "--port", "0"], {
        stdio: ["pipe", "inherit", "inherit"],
      });
      // The map keeps its entries across kills, so only growth beyond this size shows that the new
      // child is at work.
      const before = calls.size;
      const deadline = Date.now() + 10_000;
      // Until it is at work, or has nothing left to do.
      while (calls.size === before && Date.now() < deadline) await delay(5);
      await delay(Math.random() * 300);
      child.kill("SIGKILL");
      // The next process opens the same data directory, so this one has to be gone first.
      await once(child, "exit");
    }

    const plane = await startControlPlane({ dataRoot, passwordHashCost: 16 });
    // Vitest runs these callbacks in reverse order, so the server closes before its data directory
    // is removed.
    onTestFinished(plane.close);
    await Promise.all(ids.map((id) => settled(plane, id)));
    const finals = plane.sql.all`SELECT count(*) AS times FROM orchestration_run_events
    WHERE record ->> 'type' = 'RUN_STATUS_CHANGED' AND record ->> 'status' IN ('COMPLETED', 'FAILED', 'CANCELLED', 'TIMED_OUT')
    GROUP BY run_id`;
    // A run without a final event has no row, and one with two has a count of 2; either leaves
    // fewer than 200 here.
    expect(finals.filter(({ times }) => times === 1)).toHaveLength(RUNS);
    const repeated = plane.sql
      .all`SELECT run_id, node_id FROM orchestration_node_runs GROUP BY run_id, node_id HAVING count(*) > 1`;
    expect(repeated).toEqual([]);
    expect([...calls.values()].filter((times) => times > 1)).toEqual([]);
    const outcomes = plane.sql.all`SELECT status, record ->> 'errorMessage' AS reason, count(*) AS runs
    FROM orchestration_runs GROUP BY 1, 2`.map(({ status, reason }) => [status, reason]);
    expect(outcomes).toContainEqual(["COMPLETED", null]);
    // A kill during a call leaves its outcome unknown, and nothing else ends a run.
    expect(outcomes).toContainEqual(["FAILED", "ORCHESTRATION_EXTERNAL_OUTCOME_UNKNOWN"]);
    expect(outcomes).toHaveLength(2);
  },
);
