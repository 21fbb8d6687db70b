/*
 * Plays a person who writes to the assistant from a phone, with a simulated phone whose store the
 * tests read directly. The first test changes who answers, from the desktop to the cloud and back
 * with a restart, and each time waits for a requested file to arrive. The second gives an
 * orchestration a stored file as its input, allows the start on the desktop and expects that file
 * on the phone.
 */
import type { WorkbenchPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { expect, test, vi } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { storeFile } from "../platform/control-plane/files/fileStore.ts";
import { RUN_FILE_OWNER } from "../platform/control-plane/orchestrations/runs/store.ts";
import { createFlows, graphOf, nodeId } from "../platform/control-plane/orchestrations/runs/testing/flows.ts";
import { createAgent } from "./support/agents.ts";
import { obey, orderTo } from "./support/obedientModel.ts";
import { openChat, openPhone } from "./support/phone.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, until } from "./support/workbench.ts";

test("messages from the phone are answered by this desktop, by the cloud and after a restart", async () => {
  await using phone = await openPhone();
  // Disposal runs in reverse order of declaration, so the application is gone before the phone it
  // talks to.
  await using app = await startSignedInApplication({ locale: "en-US", ...phone.options });
  // The array is taken once and filtered again at each poll, so the store has to add to this same
  // array for new messages to be seen.
  const { messages } = phone.store.state;
  /** Writes from the phone, and waits for the answer with its file. */
  async function ask(botId: string, file: string): Promise<void> {
    // The wait ends when a message of the bot names the file and the bot's newest message has an
    // attachment. Each call needs a new file name: after "notes.md" was answered, asking for it
    // again could pass at once on the old answer.
    phone.write(botId, `Make a file ${file} with hello`);
    // The desktop's and the cloud's connection share one store, and the filter keeps the answers
    // of one from counting for the other.
    const sent = () => messages.filter((message) => message.isFromBot && message.botId === botId);
    await vi.waitUntil(() => sent().some(({ text }) => text.includes(file)) && sent().at(-1)?.fileId);
  }
  const card = app.page.getByRole("region", { name: "WeChat" });
  async function connect(): Promise<string> {
    await card.getByRole("button", { name: "Connect", exact: true }).click();
    await app.page.getByRole("img", { name: "Code to connect WeChat" }).waitFor();
    // Only a code that is still waiting will do, since the store may also hold the one from an
    // earlier connection.
    const waiting = () => phone.store.scans.values().find(({ state }) => state === "waiting");
    phone.scan((await vi.waitUntil(waiting)).code);
    await app.page.getByText("You can now write to your assistant in WeChat.").waitFor();
    await app.page.keyboard.press("Escape");
    // The bot just connected is taken to be the last in the store, so its id is read before
    // another connection is made.
    return phone.store.state.bots.at(-1)?.id ?? "";
  }

  await app.open("/work");
  await app.page.getByRole("button", { name: "Phone assistant", exact: true }).click();
  const desktopBot = await connect();
  await ask(desktopBot, "notes.md");
  await app.page.getByText("Make a file notes.md with hello").waitFor();

  const [answered] = await app.invoke<StoredWorkbenchSession[]>("workbench.list", app.workspace.id);
  // Its answer is there before its turn has ended.
  await vi.waitFor(() => app.invoke("workbench.deleteSession", answered?.id), 10_000);
  // The conversation listed for the first message has just been deleted, so this shows that the
  // bot can go on without it.
  await ask(desktopBot, "anew.md");

  await card.getByRole("radio", { name: "Cloud" }).click();
  await card.getByText("Scan a code to connect WeChat. The cloud will answer.").waitFor();
  // This makes a second bot; `desktopBot` keeps the id of the first for the step after the
  // restart.
  await ask(await connect(), "cloud.md");

  // The desktop still has its own sign-in, and goes on by itself after a restart.
  await card.getByRole("radio", { name: "This computer" }).click();
  // Confirms that the switch back has taken effect before the restart.
  await card.getByText("This computer answers.").waitFor();
  await app.restart();
  await ask(desktopBot, "later.md");
});

test("what an employee's orchestration has made reaches the phone with the answer", async () => {
  await using phone = await openPhone();
  using provider = await startScriptedProvider(obey);
  await using app = await startSignedInApplication({ locale: "en-US", ...phone.options });
  await connectProvider(app, provider);
  const { actorId, plane, client } = app;
  const { id: workspaceId, tenantId } = app.workspace;
  const scope = { tenantId, workspaceId, actorId, accessToken: app.accessToken() };
  const employeeId = await createAgent(app, "Mia", { workerKind: "DIGITAL_EMPLOYEE", roleTitle: "Planner" });
  const { draw, own } = createFlows(client, scope);
  // A template refers to a node by its id, while `graphOf` takes short names, hence `nodeId`. The
  // output passes on what was put in, so the reference to the attachment comes out unchanged.
  const template = `{{upstream.${nodeId("ask")}.outputs.out}}`;
  const flow = await draw(graphOf({ ask: ["user-input"], say: ["output", { template }] }, [["ask", "say"]]));
  await client.publishOrchestrationV1(...own, flow, '"2"', scope.accessToken);
  const content = { fileName: "plan.md", mediaType: "text/markdown", content: Buffer.from("# Plan") };
  // Stored before there is any run, because the order's input has to contain the file's id.
  const made = await storeFile(plane, scope, { type: RUN_FILE_OWNER, id: flow }, content);

  const { write } = await openChat(phone, app, "WECOM");
  const order = { employeeId, orchestrationId: flow, input: `attachment://${made.id}` };
  // `orderTo` writes the call and its arguments into the message, so the test decides which tool
  // the scripted model uses.
  write(`Digital employee "Mia" has a plan for me.\n${orderTo("start_orchestration", order)}`);
  const request = await until("the desktop is asked", async () => {
    // The order came from the phone, so the test doesn't know which conversation it landed in. It
    // collects the open permissions of all of them and takes the first; undefined keeps `until`
    // waiting.
    const sessions = await app.invoke<StoredWorkbenchSession[]>("workbench.list", workspaceId);
    const asked = sessions.map(({ id }) =>
      app.invoke<WorkbenchPermissionRequest[]>("workbench.permissions", id),
    );
    return (await Promise.all(asked)).flat()[0];
  });
  const { sessionId, requestId } = request;
  await app.invoke("workbench.resolvePermission", { sessionId, requestId, optionId: "allow_once" });
  const { files, messages } = phone.store.state;
  // Messages of the bot without an attachment are passed over, so an answer in words alone doesn't
  // end the wait.
  const sent = await until("the phone has the file", () =>
    messages.find(({ isFromBot, fileId }) => isFromBot && fileId),
  );
  expect(files[sent.fileId ?? ""]).toMatchObject({ name: "plan.md" });
});
