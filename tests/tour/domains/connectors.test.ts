/*
 * Registers connectors of several kinds for the user and one for a digital employee, then lists
 * the connector pages to visit. The employee is created before its connector because the connector
 * call and the first route both need its id. Stops without a prepare step rely on their route
 * alone to reach the right view.
 */
import { createAgent } from "../../support/agents.ts";
import { addConnector, builtinConnector } from "../../support/connectors.ts";
import { tour } from "../tour.ts";

tour("connectors", async (app) => {
  await addConnector(app, { name: "协议参考服务器", autoApprove: ["echo"], disabledTools: ["get-env"] });
  await addConnector(
    app,
    builtinConnector("filesystem-mcp-server", { ROOT_DIRECTORY: "/Users/li/合同/2026" }),
  );
  await addConnector(app, {
    name: "Customer data warehouse (read-only replica)",
    transport: "STREAMABLE_HTTP",
    command: "https://mcp.example.com/warehouse",
    arguments: [],
    literalHeaders: true,
    configurationValues: { Authorization: "Bearer example" },
    disabled: true,
  });
  const employeeId = await createAgent(app, "研发助理", {
    workerKind: "DIGITAL_EMPLOYEE",
    roleTitle: "工程师",
  });
  // The third argument ties this connector to the employee; the calls above leave it out.
  await addConnector(app, builtinConnector("gitlab-mcp-server", { ACCESS_TOKEN: "example" }), employeeId);
  return [
    { name: "employee", route: `/digital-employees/${employeeId}?tab=mcp` },
    { name: "mine", route: "/mcp-hub" },
    { name: "catalog", route: "/mcp-hub?mode=oauth" },
    { name: "catalog-form", route: "/mcp-hub?catalog=gitlab-mcp-server" },
    {
      name: "tools",
      route: "/mcp-hub",
      // Opening the first connector shows its tools; the echo choice appears once they are listed.
      async prepare(page) {
        await page.getByText("协议参考服务器").click();
        await page.getByRole("radiogroup", { name: "echo" }).waitFor();
      },
    },
    {
      name: "custom-form",
      route: "/mcp-hub",
      // Both labels are matched so that the step works in a Chinese or an English interface.
      async prepare(page) {
        await page.getByRole("button", { name: /添加 MCP 服务器|Add MCP server/ }).click();
        await page.getByRole("button", { name: /添加变量|Add variable/ }).click();
      },
    },
  ];
});
