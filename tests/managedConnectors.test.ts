/*
 * Connects five managed connectors through the hub page, lets a scripted model use their tools in
 * one conversation, and disconnects them again. Links the application would open in a browser are
 * caught by a recording opener, and a separate browser visits them to give consent. The order
 * matters: the conversation needs the ids of connected connectors, and the final check expects the
 * list to be empty after the last one is disconnected.
 */
import path from "node:path";
import { chromium } from "playwright-core";
import { expect, onTestFinished, test, vi } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { findBrowser } from "../platform/desktop-shell/browser/find.mjs";
import type { WorkbenchPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import { readFilesBelow } from "./support/files.ts";
import { recordingOpener } from "./support/opener.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, until } from "./support/workbench.ts";

test.runIf(process.platform === "linux")(
  "managed connectors are authorised, used and disconnected",
  async () => {
    const opener = await recordingOpener();
    // For the control plane, which runs here, and for the application.
    const standIns = { CORVANE_CONNECTOR_STAND_INS: "1" };
    vi.stubEnv("CORVANE_CONNECTOR_STAND_INS", "1");
    onTestFinished(() => void vi.unstubAllEnvs());
    await using app = await startSignedInApplication({
      locale: "en-US",
      environment: { ...opener.environment, ...standIns },
    });
    const browser = await chromium.launch({ executablePath: findBrowser()! });
    onTestFinished(() => browser.close());
    const tab = await browser.newPage();
    const { page } = app;
    const card = (name: string) => page.getByRole("listitem", { name, exact: true });
    const names = ["12306 rail tickets", "Feishu / Lark", "Zsxq", "Tianyancha", "WeCom"];

    // Fetches the consent page the application opened and allows access there. The card must
    // already have been told to connect, since that is what starts the authorization.
    async function authorize(name: string) {
      const link = card(name).getByRole("link", { name: "Open the authorization page" });
      if (name === "Tianyancha") await link.click();
      // A bare timeout would say little, so the error is replaced by the card's text and the
      // contents of the state.json files, with the timeout kept as its cause.
      const consentPage = await opener.next(`the consent page of ${name}`).catch(async (cause: unknown) => {
        const states = readFilesBelow(
          path.join(app.instance.userData, "managed-connectors"),
          (file) => file === "state.json",
        );
        throw new Error([await card(name).innerText(), ...states.map(({ content }) => content)].join("\n"), {
          cause,
        });
      });
      // Clicking the link again while the authorization is pending must open the same address, not
      // start a second authorization.
      if (name === "Zsxq") {
        await link.click();
        expect(await opener.next("the same page again")).toBe(consentPage);
      }
      await tab.goto(consentPage);
      await tab.getByRole("button", { name: "Allow" }).click();
    }

    await app.open("/mcp-hub?mode=oauth");
    for (const name of names) {
      await card(name).getByRole("button", { name: "Connect" }).click();
      // The first name in the list connects without consent, so waiting for a consent page there
      // would fail.
      if (name !== names[0]) await authorize(name);
      // A card changes its height when it is connected, which would move the next one under the click.
      await card(name).getByText("Connected", { exact: true }).waitFor();
    }
    // The opener hands over a file path here, not a web address. The heading names WeCom because
    // it is the last card in the list.
    await tab.goto(`file://${await opener.next("the completion page")}`);
    await tab.getByRole("heading", { name: "WeCom authorization complete" }).waitFor();
    await page.getByText("Authorization complete", { exact: true }).first().waitFor();
    await card("Feishu / Lark").getByRole("button", { name: "Show tools" }).click();
    await page.getByText("lark-task").waitFor();
    await page.keyboard.press("Escape");
    await card("Feishu / Lark").getByRole("button", { name: "Use in a conversation" }).click();
    await page.locator("[data-guide=composer]").getByText("/personal:Feishu / Lark").waitFor();

    using provider = await startScriptedProvider(({ messages, tools }): Reply => {
      const results = messages.filter(({ role }) => role === "tool").map(({ content }) => String(content));
      // Tool names carry a prefix that is not fixed here, so the full name is searched for in the
      // offered tools. For "note" this would find a name such as mcp__demo_note. Without a match
      // the bare part is used.
      const named = (part: string) =>
        JSON.stringify(tools).match(new RegExp(`mcp__[\\w-]*${part}\\w*`))?.[0] ?? part;
      // Takes the command from a line of the latest result that ends in " <args>": "/bin/demo
      // <args>" would give "/bin/demo". It matters for the last step, when the latest result is
      // that of skill_read; in earlier steps it may be undefined and goes unused.
      const wrapper = /^(.*) <args>$/m.exec(results.at(-1) ?? "")?.[1];
      const steps: Reply[] = [
        { tool: named("search_trains"), input: { from: "Here", to: "There" } },
        { tool: named("search_companies"), input: { query: "Acme" } },
        { tool: named("todo_create"), input: { title: "milk" } },
        { tool: named("note"), input: { args: ["+create", "--text", "eggs"] } },
        { tool: "skill_read", input: { name: "Feishu / Lark" } },
        { tool: "run_command", input: { command: `${wrapper} task create --summary tea` } },
      ];
      return steps[results.length] ?? "Done.";
    });
    await connectProvider(app, provider);
    const listConnectors = () => app.invoke<{ id: string }[]>("skills.listMcpConnectors", app.workspace.id);
    const { run, summary } = await openWorkbenchFolder(app);
    const mcpServerIds = (await listConnectors()).map(({ id }) => id);
    const { id: sessionId } = await run("Use them all", { mcpServerIds });
    // A turn that waits for permission would never complete, so each round first grants one
    // pending request, if there is one, and then looks at the state. Several requests are granted
    // over several rounds.
    await until("the turn ends", async () => {
      const [request] = await app.invoke<WorkbenchPermissionRequest[]>("workbench.permissions", sessionId);
      const optionId = request?.options.find(({ kind }) => kind === "allow_once")?.id;
      if (request)
        await app.invoke("workbench.resolvePermission", {
          sessionId,
          requestId: request.requestId,
          optionId,
        });
      return (await summary(sessionId))?.state === "completed";
    });
    // The last message of a request is where a fresh tool result stands, so joining these collects
    // what the tools returned without repeating the whole history.
    const results = provider.requests.flatMap(({ messages }) => messages.at(-1)?.content).join("\n");
    for (const text of [
      "SAMPLE-1",
      "SAMPLE COMPANY",
      '"created":"milk"',
      '"created":"eggs"',
      '"created":"tea"',
    ])
      expect(results).toContain(text);

    await app.open("/mcp-hub?mode=oauth");
    for (const name of names) {
      await card(name).getByRole("button", { name: "Disconnect" }).click();
      await page.getByRole("alertdialog").getByRole("button", { name: "Disconnect" }).click();
      await card(name).getByRole("button", { name: "Connect", exact: true }).waitFor();
    }
    expect(await listConnectors()).toEqual([]);
  },
);
