/*
 * Opens executions to get a runtime, adds a cloud runtime with one node, and returns stops for the
 * list, one runtime's detail and the host settings tab.
 */
import { settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import { openExecutions } from "../../support/executions.ts";
import { tour } from "../tour.ts";

tour("runtimes", async (app) => {
  const { runtime } = await openExecutions(app);
  await app.invoke("runtimes.createCloudRuntime", app.workspace.id, {
    fleetName: "华东生产集群",
    nodeName: "worker-01",
    provider: "私有云",
    region: "上海",
    providerNodeReference: "i-0a1b2c3d",
    slots: 16,
  });
  // The detail id is read here, while the stops are built, so the runtime must exist by now.
  return [
    { name: "list", route: "/runtimes", prepare: (page) => page.getByText("worker-01").waitFor() },
    {
      name: "detail",
      route: `/runtimes/${runtime()?.logicalRuntimeId}`,
      prepare: (page) => page.getByText("Corvane Agent").waitFor(),
    },
    {
      name: "host",
      route: settingsTabRoute("host-program"),
      prepare: (page) => page.getByRole("switch").first().waitFor(),
    },
  ];
});
