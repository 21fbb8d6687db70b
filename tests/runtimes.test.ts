/*
 * One signed-in application goes through the life of its worker process: restart, stop, start, a
 * repair after its stored credential is damaged, and a remark with usage figures. Button presses
 * act on the page, while process ids and records are read from outside to confirm what the page
 * says. The steps build on one another: the execution that runs in the middle supplies the runtime
 * id and the tokens checked at the end.
 */
import { globSync, readFileSync, writeFileSync } from "node:fs";
import type { RuntimeDetail } from "@corvane/client-sdk/runtimes/records.ts";
import { expect, test } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import type { RuntimePageData } from "../src/shared/runtimes/requests.ts";
import type { WorkspaceUsage } from "../src/shared/usage/statistics.ts";
import { openExecutions, workerPids } from "./support/executions.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, until } from "./support/workbench.ts";

test("the runtimes page restarts, stops and starts the real worker, and administers and repairs this computer", async () => {
  // The model's answer hangs on this promise, which keeps the execution active until the test
  // resolves it.
  const reply = Promise.withResolvers<string>();
  using provider = await startScriptedProvider(() => reply.promise);
  await using app = await startSignedInApplication({ locale: "en-US" });
  await connectProvider(app, provider);
  const { enqueue, untilState } = await openExecutions(app);
  await app.open("/runtimes");
  const { page } = app;
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  // A worker that still starts has a process already, and no health file yet.
  const hostPid = async () => {
    const { managedHost } = await app.invoke<RuntimePageData>("runtimes.load", app.workspace.id);
    return managedHost.state === "running" ? managedHost.pid : undefined;
  };
  await page.getByText("This computer", { exact: true }).waitFor();
  const first = await until("the worker runs", hostPid);
  expect(workerPids(app)).toEqual([first]);

  await press("Restart");
  await page.getByText("Host program restarted").waitFor();
  // The lists are compared whole, so a restart that left the old process beside the new one would
  // fail here.
  expect(workerPids(app)).toEqual([await hostPid()]);
  expect(workerPids(app)).not.toContain(first);
  await press("Stop");
  await page.getByText("Host program stopped").waitFor();
  expect(workerPids(app)).toEqual([]);
  await press("Start");
  await page.getByText("Host program started").waitFor();
  const id = enqueue("Say so");
  // The count stands at 1 because the model has not answered yet. Resolving the reply lets the
  // execution finish, and the count has to return to 0.
  await page.getByText("1 / 1024", { exact: true }).waitFor();
  reply.resolve("Done.");
  const { runtimeId } = await untilState(id, "SUCCEEDED");
  await page.getByText("0 / 1024", { exact: true }).waitFor();

  // While it is stopped, no heartbeat writes the record again.
  await press("Stop");
  await until("the worker is gone", () => workerPids(app).length === 0);
  const [record = ""] = globSync(`${app.instance.userData}/runtime-identity-v2/registrations-local/*.json`);
  // Everything else in the record is kept, so the credential is the one thing that no longer fits.
  writeFileSync(record, JSON.stringify({ ...JSON.parse(readFileSync(record, "utf8")), credential: "cut" }));
  await press("Start");
  await press("Repair");
  await page.getByText("This computer's identity is repaired").waitFor();
  expect(workerPids(app)).toHaveLength(1);

  await page.getByText("0 / 1024", { exact: true }).click();
  await press("Edit remark");
  // The spaces at both ends are deliberate: the stored remark is expected without them.
  await page.getByRole("dialog").getByRole("textbox").fill(" Under my desk ");
  await press("Save");
  await page.getByText("Under my desk").waitFor();
  const detail = await app.invoke<RuntimeDetail>("runtimes.loadDetail", app.workspace.id, runtimeId);
  // This gives a UTC day such as 2030-05-01. The statistics count days in Shanghai, eight hours
  // ahead, where 20:00 UTC is already 04:00 of the next day. A range from yesterday to the day
  // after tomorrow therefore holds today in both zones.
  const date = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString().slice(0, 10);
  const { byRuntime } = await app.invoke<WorkspaceUsage>(
    "usage.load",
    app.workspace.id,
    date(-1),
    date(2),
    "Asia/Shanghai",
  );
  expect(byRuntime).toMatchObject([{ id: runtimeId, tokens: expect.any(Number) }]);
  // The total is compared with the workspace statistics rather than with a fixed number, so the
  // two views have to agree.
  expect(detail).toMatchObject({
    runtime: { remark: "Under my desk", status: "ONLINE" },
    usage: { totalTokens: byRuntime[0]?.tokens, toolHours: [{ offset: "+08:00" }] },
    servingAgents: [{ name: "Analyst", activeExecutions: 0 }],
  });
});
