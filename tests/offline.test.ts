import { expect, test } from "vitest";
import {
  startScriptedProvider,
  streamHeaders,
  words,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { startConnection } from "./support/connection.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder } from "./support/workbench.ts";

test("without a connection a turn can be stopped, the window opens with its conversations, and all comes back alone", async () => {
  using connection = await startConnection();
  using provider = await startScriptedProvider(
    () => (response) => response.writeHead(200, streamHeaders).write(words("Thinking it over. ")),
  );
  await using app = await startSignedInApplication({
    locale: "en-US",
    connectThrough(baseUrl) {
      connection.target = baseUrl;
      return connection.address;
    },
  });
  await connectProvider(app, provider);
  const { run, untilState } = await openWorkbenchFolder(app);
  const { id } = await run("Take your time");
  await untilState(id, "running");

  connection.isLost = true;
  await app.invoke("workbench.stop", id);
  await untilState(id, "cancelled");
  await app.quit("SIGKILL");
  await app.restart();
  await app.open(`/work/${id}`);
  await app.page.getByText("Take your time").filter({ visible: true }).first().waitFor();
  await app.open("/projects");
  await app.page.getByText("Offline", { exact: true }).waitFor();

  connection.restore();
  await app.page.getByText("Offline", { exact: true }).waitFor({ state: "detached" });
  await expect.poll(() => app.page.getByText("There is no connection").count()).toBe(0);
});
