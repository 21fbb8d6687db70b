import { TENCENT_DOCS_MCP_ENDPOINT } from "@corvane/client-sdk/connectors/catalog.ts";
import { employeeMcpActions, type EmployeeMcpRequest } from "@corvane/client-sdk/connectors/employeeMcp.ts";
import type { ManagedConnectionView } from "@corvane/client-sdk/connectors/managed.ts";
import type { McpConnectorRecord } from "@corvane/client-sdk/connectors/records.ts";
import { EmployeeConnectorKeys } from "@corvane/product-ui/connectors/EmployeeConnectorKeys.tsx";
import { tencentDocsConnectorInput } from "@corvane/product-ui/connectors/forms/inputs.ts";
import { screen, within } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { press, show, user } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { McpHubPage } from "./McpHubPage.tsx";

const docs: McpConnectorRecord = {
  id: "0190a000-0000-7000-8000-000000000001",
  version: 3,
  name: "tencent-docs-mcp",
  catalogId: "tencent-docs-mcp",
  transport: "STREAMABLE_HTTP",
  command: TENCENT_DOCS_MCP_ENDPOINT,
  arguments: [],
  environmentReferences: { AUTHORIZATION: "secret://stored" },
  timeoutMs: 45_000,
  disabledTools: ["delete"],
  lifecycle: "ACTIVE",
  boundAgentCount: 0,
  allowedActions: ["READ", "USE", "UPDATE"],
};

test("an empty token keeps the stored one, a new one replaces it, and a broken one is refused", () => {
  expect(tencentDocsConnectorInput(" ", docs)).toMatchObject({
    input: {
      environmentReferences: docs.environmentReferences,
      timeoutMs: 45_000,
      disabledTools: ["delete"],
    },
  });
  expect(tencentDocsConnectorInput(" new ", docs)).toEqual({
    input: expect.objectContaining({
      environmentReferences: {},
      configurationValues: { AUTHORIZATION: "new" },
    }),
  });
  expect(tencentDocsConnectorInput("a\nb")).toEqual({
    field: "AUTHORIZATION",
    error: "connectors.tencentDocs.invalidToken",
  });
});

test("a failed discovery says why and can be retried; a tool's policy is saved with the rest unchanged", async () => {
  const discoverMcpTools = vi
    .fn()
    .mockRejectedValueOnce(new Error("RUDUZOROR_MCP_DISCOVERY_TIMEOUT"))
    .mockResolvedValue({
      status: "ready",
      tools: [{ name: "delete", title: "delete", description: "", inputSchema: {} }],
    });
  const saveMcpConnector = vi.fn(async () => docs);
  const { bridge } = fakeBridge({
    skills: {
      listMcpConnectors: async () => [docs],
      loadMcpToolSnapshot: async () => ({ status: "empty" }),
      discoverMcpTools,
      saveMcpConnector,
    },
  });
  // As the agent's question names it.
  const route = "/mcp-hub?connection=tencent-docs-mcp&tool=delete";
  await show(fakeShell().at(route, <McpHubPage />), { bridge });
  await screen.findByText("The server did not answer in time.");
  await press("Try again");
  await user.click(await screen.findByRole("radio", { name: "Allow" }));
  expect(saveMcpConnector).toHaveBeenCalledWith(
    expect.any(String),
    expect.objectContaining({
      autoApprove: ["delete"],
      disabledTools: [],
      environmentReferences: docs.environmentReferences,
    }),
    docs,
    undefined,
  );
});

test("what a former member has left can be switched off, but neither edited nor tried", async () => {
  const left: McpConnectorRecord = {
    ...docs,
    name: "Payroll",
    catalogId: undefined,
    formerOwnerName: "Ann",
    allowedActions: ["READ", "STOP"],
  };
  const saveMcpConnector = vi.fn(async () => ({ ...left, disabled: true }));
  const { bridge } = fakeBridge({ skills: { listMcpConnectors: async () => [left], saveMcpConnector } });
  await show(fakeShell().at("/mcp-hub", <McpHubPage />), { bridge });
  const section = await screen.findByRole("region", { name: "Connectors of former members" });
  expect(screen.getByText("No connectors yet")).toBeTruthy();
  const row = within(section).getByRole("row", { name: /Payroll.*Owner: Ann \(left\)/ });
  await user.click(within(row).getByRole("switch"));
  expect(saveMcpConnector).toHaveBeenCalledWith(
    expect.any(String),
    expect.objectContaining({ disabled: true }),
    left,
    undefined,
  );
  await user.click(within(row).getByRole("button"));
  expect(screen.getAllByRole("menuitem").map(({ textContent }) => textContent)).toEqual([
    "Show tools",
    "Remove",
  ]);
});

test("a card waits for the authorisation, announces it, and disconnects", async () => {
  const wecom = { providerId: "wecom-mcp", connectionId: docs.id, pollAfterMs: 0 };
  const polled = Promise.withResolvers<ManagedConnectionView[]>();
  const connected: ManagedConnectionView[] = [{ ...wecom, state: "connected" }];
  let known: ManagedConnectionView[] = [];
  const responses = {
    get list() {
      return known;
    },
    start: [
      {
        ...wecom,
        state: "awaiting_authorization",
        authorizationUrl: "https://work.weixin.qq.com/ai/qc/gen?scode=1&source=wecom_cli_external",
      },
    ],
    poll: polled.promise,
    disconnect: [],
  } as const;
  const { bridge } = fakeBridge({
    skills: {
      listMcpConnectors: async () => [],
      managedMcp: async (_workspace, operation) => responses[operation],
    },
  });
  await show(fakeShell().at("/mcp-hub?mode=oauth", <McpHubPage />), { bridge, toasts: true });
  const card = within(await screen.findByRole("listitem", { name: "WeCom" }));
  const connect = card.getByRole<HTMLButtonElement>("button", { name: "Connect" });
  await expect.poll(() => connect.disabled).toBe(false);
  await user.click(connect);
  await card.findByRole("link", { name: "Open the authorization page" });
  known = connected;
  polled.resolve(connected);
  await screen.findByText("WeCom authorization complete");
  await user.click(card.getByRole("button", { name: "Disconnect" }));
  await user.click(
    within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Disconnect" }),
  );
  await card.findByRole("button", { name: "Connect" });
});

test("a member enters a key of their own for an employee, and deletes it", async () => {
  const binding = { ...docs, serverId: docs.id, keys: ["AUTHORIZATION"], canManage: false };
  let hasOwnKeys = false;
  const send = vi.fn(async ({ action }: EmployeeMcpRequest) => {
    if (action !== "list") hasOwnKeys = action === "saveKeys";
    return [{ ...binding, credentialMode: "PERSONAL" as const, hasOwnKeys }];
  });
  await show(<EmployeeConnectorKeys actions={employeeMcpActions(send)} />);
  await user.click(await screen.findByRole("button", { name: "Enter my key" }));
  await user.type(await screen.findByLabelText("Token"), "mine");
  await press("Save");
  await user.click(await screen.findByRole("button", { name: "Delete my key" }));
  await press("Delete");
  await screen.findByRole("button", { name: "Enter my key" });
  expect(send.mock.calls.flat().filter(({ action }) => action !== "list")).toEqual([
    { action: "saveKeys", serverId: docs.id, values: { AUTHORIZATION: "mine" } },
    { action: "clearKeys", serverId: docs.id },
  ]);
});

test("a configuration that is pasted whole is not taken apart or saved, and its lists become arguments", async () => {
  const saveMcpConnector = vi.fn(async () => docs);
  const { bridge } = fakeBridge({
    skills: { listMcpConnectors: async () => [docs], saveMcpConnector },
  });
  await show(fakeShell().at("/mcp-hub", <McpHubPage />), { bridge });
  await press("Add MCP server");
  const program = await screen.findByLabelText<HTMLInputElement>("Program");
  const lines = screen.getByLabelText<HTMLTextAreaElement>("Arguments");
  const add = screen.getByRole<HTMLButtonElement>("button", { name: "Add" });
  const paste = async (field: HTMLElement, text: string) => {
    await user.clear(field);
    await user.click(field);
    await user.paste(text);
    await user.tab();
  };
  await paste(screen.getByLabelText("Name"), "Files");

  const entry = `"files": {\n  "command": "npx",\n  "args": ["-y", "server"]\n}`;
  const whole = `{\n"mcpServers": {\n${entry}\n}\n}`;
  for (const configuration of [whole, `\`\`\`json\n${whole}`, `// mcp.json\n${whole}`, entry]) {
    await paste(program, configuration);
    expect(program.value).toContain('"args": ["-y", "server"]');
    screen.getByText(/^This is a whole configuration\. Enter its "command"/);
    expect(add.disabled).toBe(true);
  }
  await paste(program, `{ "url": "https://example.com/mcp" }`);
  screen.getByText(/enter its "url" as the server address/);
  await paste(program, "npx");
  await paste(lines, `{\n${entry}\n}`);
  expect(add.disabled).toBe(true);

  await paste(lines, `"args": [\n  "-y",\n  "server",\n],`);
  expect(lines.value).toBe("-y\nserver");
  await paste(lines, `server\n{"mode": ["a"]}`);
  await user.click(add);
  expect(saveMcpConnector).toHaveBeenCalledWith(
    expect.any(String),
    expect.objectContaining({ command: "npx", arguments: ["server", '{"mode": ["a"]}'] }),
    undefined,
    undefined,
  );
});
