/*
 * Cuts the connection between the application and its server while work is under way, and checks
 * what still works and what is sent later. Everything that is to be seen offline is prepared
 * first: a running turn, a finished companion chat, a wiki and an open flow. Then the connection
 * is lost, the application is killed and restarted, and the connection is restored. The last part
 * loses only a response, to show that repeating a request makes no second flow.
 */
import { readFile, rm } from "node:fs/promises";
import path from "node:path";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { expect, onTestFinished, test } from "vitest";
import {
  startScriptedProvider,
  streamHeaders,
  words,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import type { DigitalCompanionSnapshot } from "../src/shared/digitalCompanion/types.ts";
import { nextWindow } from "./support/application.ts";
import { startConnection } from "./support/connection.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, SCRIPTED_MODEL } from "./support/workbench.ts";
import { seedWiki } from "./tour/seeds/wiki.ts";

test("without a connection a turn can be stopped, conversations and notes are there, edits are kept, and all comes back alone", async () => {
  using connection = await startConnection();
  // The greeting gets a complete answer. Any other request gets a stream that is written to but
  // not ended, so its run keeps running until it is stopped.
  using provider = await startScriptedProvider(({ messages }) =>
    JSON.stringify(messages).includes("Good morning")
      ? "Good to see you."
      : (response) => response.writeHead(200, streamHeaders).write(words("Thinking it over. ")),
  );
  await using app = await startSignedInApplication({
    locale: "en-US",
    // Puts the connection in the middle: it learns the real address as its target, and the
    // application is given the address of the connection instead.
    connectThrough(baseUrl) {
      connection.target = baseUrl;
      return connection.address;
    },
  });
  await connectProvider(app, provider);
  const { run, untilState } = await openWorkbenchFolder(app);
  const { id } = await run("Take your time");
  await untilState(id, "running");
  const { parent, root } = await seedWiki(app);
  onTestFinished(() => rm(parent, { recursive: true, force: true }));
  const { id: workspaceId } = app.workspace;
  const companionState = async () =>
    (await app.invoke<{ state?: string }>("digitalCompanion.conversation", workspaceId)).state;
  await app.invoke("digitalCompanion.send", workspaceId, "Good morning", SCRIPTED_MODEL, {
    userText: "Good morning",
  });
  // The reply has to be complete before the connection goes, since it is looked for again after
  // the restart.
  await expect.poll(companionState).toBe("completed");
  const companion = await app.invoke<DigitalCompanionSnapshot>("digitalCompanion.load", workspaceId);
  const { name, mission, personality, avatar } = companion;
  const shown = { enabled: true, name, mission, personality, avatar };
  await app.invoke("digitalCompanion.update", workspaceId, shown, { ...shown, enabled: false });

  const flow = await app.invoke<OrchestrationDefinition>("orchestrations.create", workspaceId, "Orders", "");
  await app.open(`/orchestrations/${flow.id}`);
  const firstStep = app.page.getByRole("button", { name: "Someone fills in a form" });
  await firstStep.waitFor();

  connection.isLost = true;
  await firstStep.click();
  // Waits until the edit is listed as unsent; killed any sooner, the application might not have
  // kept it yet.
  await expect.poll(() => app.invoke("orchestrations.listUnsentEdits", workspaceId)).toEqual([flow.id]);
  await app.invoke("workbench.stop", id);
  await untilState(id, "cancelled");
  // SIGKILL leaves no chance to save on the way out, so whatever appears after the restart was
  // stored before.
  await app.quit("SIGKILL");
  await app.restart();
  await app.open(`/work/${id}`);
  await app.page.getByText("Take your time").filter({ visible: true }).first().waitFor();
  // The wait for the window starts before the call that opens it, or the window could open
  // unnoticed.
  const opened = nextWindow(app.page, "digital-companion-chat");
  await app.invoke("digitalCompanion.openChat", workspaceId);
  const chat = await opened;
  await chat.getByText("Good to see you.").waitFor();
  await app.open("/wiki");
  await app.page.getByRole("treeitem", { name: "Onboarding checklist" }).click();
  await app.page.getByRole("textbox", { name: "Onboarding checklist" }).press("Control+End");
  await app.page.keyboard.type("Badge");
  await expect.poll(() => readFile(path.join(root, "Onboarding checklist.md"), "utf8")).toContain("Badge");
  await app.open("/projects");
  await app.page.getByText("Offline", { exact: true }).waitFor();

  connection.restore();
  await app.page.getByText("Offline", { exact: true }).waitFor({ state: "detached" });
  await expect.poll(() => app.page.getByText("There is no connection").count()).toBe(0);
  await chat.getByRole("button", { name: SCRIPTED_MODEL.model }).waitFor();
  // Nobody has opened the flow again.
  await expect
    .poll(async () => {
      // Asks the server and not the application, so the second node proves that the edit made
      // offline was sent.
      const latest = await app.client.loadOrchestrationDetail(
        app.workspace.tenantId,
        workspaceId,
        flow.id,
        app.accessToken(),
      );
      return latest.definition.nodes.length;
    })
    .toBe(2);

  // The server makes a flow, and its response is lost.
  const flows = () => app.plane.sql.all`SELECT id FROM orchestrations`.length;
  const create = () => app.invoke("orchestrations.create", workspaceId, "Invoices", "");
  connection.onSent = (text) => {
    // The microtask runs after the current synchronous code, so the connection is lost only once
    // the handling of this request has moved on. The m flag lets ^ match at the start of any line
    // in the text.
    if (/^POST \S+\/orchestrations /m.test(text)) queueMicrotask(() => void (connection.isLost = true));
  };
  // The assertion is attached at once and awaited later, so a rejection in the meantime already
  // has its handler.
  const unanswered = expect(create()).rejects.toThrow("CONTROL_PLANE_");
  await expect.poll(flows).toBe(2);
  // The hook has to go before the connection returns, or the next POST would cut it again.
  connection.onSent = () => undefined;
  connection.restore();
  await unanswered;
  await create();
  // Orders and Invoices make two. A repeated create that made a new flow would make it three.
  expect(flows()).toBe(2);
});
