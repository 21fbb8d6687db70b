/*
 * Takes one signed-in application through an update that is downloaded but can't be installed,
 * then checks that it works as before. The release server starts first, because its manifest's
 * address is part of the application's environment. Process ids read before and after the attempt
 * show that both services were replaced, the preparation log shows in which order things were
 * stopped and recovered, and resuming the first session shows that its conversation outlived this.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { startReleaseServer } from "../src/host/updates/testing/releaseServer.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { workerPids } from "./support/executions.ts";
import { agentRuntimePids, connectProvider, openWorkbenchFolder, until } from "./support/workbench.ts";

// The release server's address is fixed at the start, so these tests cannot use the shared application.
test("an update is found, downloaded and begun, and everything runs again when it can't go on", async () => {
  const server = await startReleaseServer({ manifest: { releaseNotes: "Charts can be saved." } });
  await using app = await startSignedInApplication({
    locale: "en-US",
    environment: { CORVANE_DEV_RELEASE_MANIFEST_URL: server.manifestUrl },
  });
  const { page } = app;
  // For "Count the stars" the handler neither writes nor ends the response, so that answer stays
  // running until it is stopped.
  using provider = await startScriptedProvider(({ messages }) =>
    messages.at(-1)?.content.includes("Count the stars") ? () => undefined : "Hello.",
  );
  await connectProvider(app, provider);
  const { run, untilState } = await openWorkbenchFolder(app);
  const { id: sessionId } = await run("Say hello");
  await untilState(sessionId, "completed");
  const services = () => [agentRuntimePids(app)[0], workerPids(app)[0]] as const;
  // The condition gives false while an id is missing and the pair of ids once both are there, so
  // until returns the pair itself.
  const before = await until("both services run", () => services().every(Boolean) && services());

  await app.open("/settings?tab=updates");
  // Names match by substring unless exact is set, so a longer label could be taken for a short one
  // such as "Download".
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  await button("Check for updates").click();
  await button("Download").click();
  await button("Install and restart").waitFor();
  await page.getByText("Charts can be saved.").first().waitFor();

  // An answer under way is named first, and goes on if the member would rather wait.
  const { id: longId } = await run("Count the stars");
  await untilState(longId, "running");
  await button("Install and restart").click();
  await page.getByText("An answer in “Count the stars”").waitFor();
  await button("Install later").click();
  await untilState(longId, "running");
  // The long answer is stopped here so that the next attempt to install doesn't meet it again.
  await app.invoke("workbench.stop", longId);
  await untilState(longId, "cancelled");

  // A run from source is no bundle that could be replaced.
  await button("Ready to install").click();
  await page.getByRole("dialog").getByRole("button", { name: "Install and restart" }).click();
  await page.getByText("There is no installed application here to replace.").first().waitFor();
  const log = await readFile(path.join(app.instance.userData, "updates/install-preparation.jsonl"), "utf8");
  // Only completed records are kept. The empty string after the last line break is read as {} and
  // dropped, and a record without a step gives just its stage, such as "preparation".
  const steps = log.split("\n").flatMap((line) => {
    const { stage, step = "", status } = JSON.parse(line || "{}") as Record<string, string>;
    return status === "completed" ? [`${stage} ${step}`.trim()] : [];
  });
  expect(steps).toEqual([
    "preparation agent-runtime-stop",
    "preparation host-stop",
    "preparation",
    "recovery authentication",
    "recovery runtime-recovery",
    "recovery",
  ]);

  // The ids are read only once both services are there again, as a missing id would also differ
  // from the old one.
  const after = await until("both services run again", () => services().every(Boolean) && services());
  expect(after[0]).not.toBe(before[0]);
  expect(after[1]).not.toBe(before[1]);
  await run("Say hello again", { resumeSessionId: sessionId });
  await until("the conversation goes on", () => provider.requests.length > 1);
  await untilState(sessionId, "completed");
});
