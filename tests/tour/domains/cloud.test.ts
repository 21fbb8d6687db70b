/*
 * Runs one job in the workspace's cloud sandbox and hands the tour two places to look at it
 * afterwards. The sandbox must be ready first, because its directory and bookmark tell the run
 * where to work. The run's id is waited on until it is completed and then forms the route of both
 * stops, one showing the file and one the desktop.
 */
import type { CloudSandboxConnection } from "@corvane/client-sdk/cloud/sandbox.ts";
import { availableWorkbenchModelOptions } from "@corvane/client-sdk/modelProviders/options.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import type { AvailableModelProvider } from "../../../src/shared/modelProviders/types.ts";
import { openWorkbenchFolder } from "../../support/workbench.ts";
import { tour } from "../tour.ts";

/** The offline assistant at work in the sandbox. */
tour("cloud", async (app) => {
  const sandbox = await app.invoke<CloudSandboxConnection>("workbench.cloudSandbox", app.workspace.id);
  if (sandbox.state !== "ready") throw new Error("There is no sandbox.");
  const providers = await app.invoke<AvailableModelProvider[]>("modelProviders.available", app.workspace.id);
  // Takes the first option, whichever it is; with an empty list, option is undefined and so are
  // the provider and model sent below.
  const [option] = availableWorkbenchModelOptions(providers);
  const { run, untilState } = await openWorkbenchFolder(app);
  const { id } = await run("Create notes.md with buy milk", {
    model: { provider: option?.provider, model: option?.model } as WorkbenchModelSelection,
    executionLocation: "cloud",
    directory: sandbox.directory,
    directoryBookmark: sandbox.directoryBookmark,
  });
  await untilState(id, "completed");

  return [
    {
      name: "result",
      route: `/work/${id}`,
      async prepare(page) {
        await page
          .getByRole("log")
          .getByRole("button", { name: /notes\.md 9 B/ })
          .first()
          .click();
        // With exact the whole text must match, so the prompt, which merely contains these words,
        // cannot end the wait early.
        await page.getByText("buy milk", { exact: true }).first().waitFor();
      },
    },
    {
      name: "desktop",
      route: `/work/${id}`,
      async prepare(page) {
        await page.locator("[data-toggle=cloud-desktop]").click();
        // The heading is inside the iframe, so the wait lasts until the framed page has drawn, not
        // just the dialog.
        await page.getByRole("dialog").frameLocator("iframe").getByRole("heading").waitFor();
      },
    },
  ];
});
