/*
 * Plays one working day across two signed-in applications that share a control plane and a
 * workspace. A request goes from the assistant's brief to the chat, becomes a work item, runs
 * through an orchestration with an agent and a colleague, feeds a meeting and ends in the wiki, in
 * a follow-up task and back in the chat. Each stage uses what the one before has left, so the
 * order of the steps cannot be changed. The scripted model repeats only facts it finds in its
 * prompt, which shows whether a document has really travelled along.
 */
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { Page } from "playwright-core";
import { test } from "vitest";
import {
  startScriptedProvider,
  type ChatRequest,
  type Reply,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { connectTestModel } from "../platform/control-plane/models/testing/connectTestModel.ts";
import {
  startProviderServer,
  TEST_PROVIDER_KEY,
} from "../platform/control-plane/models/testing/providerServer.ts";
import { graphOf, nodeId } from "../platform/control-plane/orchestrations/runs/testing/flows.ts";
import { scriptBrief } from "../src/main/todayHome/brief/testing/briefScript.ts";
import { confirmFilePicker, nextFilePicker, nextWindow } from "./support/application.ts";
import { createAgent } from "./support/agents.ts";
import { openExecutions } from "./support/executions.ts";
import { clickHovered } from "./support/hover.ts";
import { createSpeakingMicrophone } from "./support/microphone.ts";
import { startSignedInApplication, type SignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder } from "./support/workbench.ts";

/**
 * Used in three roles: as the chat message, as the mark by which the model knows that it has to
 * write the comparison, and as the text by which the work item is found later.
 */
const REQUEST = "Please compare the offers of Alder and Birch";
/**
 * The 3 days that Birch needs stand only here and not in the minutes, so an answer that knows them
 * must have read this file.
 */
const OFFERS =
  "| Printer | Price | Days |\n| --- | --- | --- |\n| Alder | 4,200 | 9 |\n| Birch | 4,600 | 3 |";

/**
 * The owner is given as "Chen" only, while the member is called "Chen Jing"; the task dialog later
 * has to find the member from the short name.
 */
const MINUTES = {
  title: "Printing the catalogue",
  summary: "The catalogue is needed within a week.",
  topics: [],
  decisions: [{ text: "Birch prints the catalogue" }],
  tasks: [{ text: "Order 500 copies from Birch", owner: "Chen" }],
};

/** Plays every model but the one that hears: it knows of a printer only what it is shown. */
function answer({ stream, messages }: ChatRequest): Reply {
  // The jobs are told apart by how the last message begins, so these checks depend on the wording
  // of the prompts.
  const asked = messages.at(-1)?.content ?? "";
  if (asked.startsWith("You write the minutes")) return JSON.stringify(MINUTES);
  if (asked.startsWith("Answer a question about a meeting")) {
    // From the row "| Birch | 4,600 | 3 |" the pattern skips the price and captures "3". If the
    // table is not in the prompt, the answer says "unknown" and the wait for it fails.
    const days = /Birch \| [\d,]+ \| (\d)/.exec(asked)?.[1] ?? "unknown";
    return JSON.stringify({ answer: `Days that Birch needs: ${days}`, documents: [1] });
  }
  if (stream === false) return "{}";
  // Has to come before the test for the request, so that the agent closes its turn after writing
  // the file.
  if (messages.at(-1)?.role === "tool") return "Alder is cheaper, Birch is faster.";
  return asked.includes(REQUEST)
    ? { tool: "write_file", input: { path: "comparison.md", content: OFFERS } }
    : "I'll remember that.";
}

/** An agent compares what it is asked to, and the colleague checks it. */
async function createFlow(app: SignedInApplication, colleagueId: string): Promise<void> {
  // Builds the placeholder that a later node uses to take over the result of an earlier one.
  const result = (name: string) => `{{upstream.${nodeId(name)}.outputs.out}}`;
  const agent = { agent_id: await createAgent(app, "Analyst"), task_template: result("ask") };
  const check = { label: "Check the figures", assignee_mode: "MEMBER", member_id: colleagueId };
  // A straight line of four nodes. The colleague gets the agent's result as instructions, and the
  // output joins that result with the colleague's answer after "Checked: ", which is the text the
  // test waits for at the end of the flow.
  const graph = graphOf(
    {
      ask: ["user-input"],
      compare: ["ai-worker", agent],
      check: ["member", { ...check, instructions: result("compare") }],
      say: ["output", { template: `${result("compare")}\n\nChecked: ${result("check")}` }],
    },
    [
      ["ask", "compare"],
      ["compare", "check"],
      ["check", "say"],
    ],
  );
  const { id: workspaceId } = app.workspace;
  const { id } = await app.invoke<OrchestrationDefinition>(
    "orchestrations.create",
    workspaceId,
    "Compare offers",
    "",
  );
  // The new definition gets its graph first and is published afterwards, so that what is published
  // holds the four nodes.
  await app.invoke("orchestrations.apply", workspaceId, id, { type: "REPLACE_GRAPH", ...graph });
  await app.invoke("orchestrations.publish", workspaceId, id);
}

async function createWiki(app: SignedInApplication): Promise<void> {
  // The call waits for a folder to be confirmed, so it is started without being awaited. Awaiting
  // it before the picker is answered would block the test for good.
  const opened = nextFilePicker(app.page);
  const creating = app.invoke("personalWiki.createRepository", app.workspace.id, "Notes");
  await confirmFilePicker(await opened);
  await creating;
}

/**
 * The chat stands beside the main page, so it stays within reach while other pages are open.
 */
const chatIn = (page: Page) => page.getByRole("complementary", { name: "Messages" });

async function openChat(page: Page): Promise<void> {
  await page
    .getByRole("navigation", { name: "Primary navigation" })
    .getByRole("button", { name: /Messages$/ })
    .click();
  await chatIn(page).getByText("Suppliers").click();
}

/** Other tabs keep their pages, which may show the same. */
const shown = (page: Page, text: string) =>
  page.getByRole("main").getByText(text).filter({ visible: true }).first();

/**
 * Takes the first match, since the same button can occur more than once. With a pattern as the
 * name, `exact` has no effect.
 */
const press = (page: Page, name: string | RegExp) =>
  page.getByRole("button", { name, exact: true }).first().click();

test("a day: what a colleague asks for goes from the brief through all hands to a finished result", async () => {
  // Cuts the usual facts down to the first one, so the brief has at most one thing to tell.
  const brief = scriptBrief({
    facts: (_call, usual) => ({ facts: (usual() as { facts: object[] }).facts.slice(0, 1) }),
  });
  // The brief's script is asked first, and `answer` gets just the requests for which that script
  // has no reply.
  using provider = await startScriptedProvider(
    async (request) => ((await brief.answer(request.messages)) as string | undefined) ?? answer(request),
  );
  using speech = await startProviderServer();
  // Created before the application, because its switches have to be there when the browser starts.
  // Resources declared with `using` are released in reverse order, so both applications close
  // before the microphone and the providers.
  using microphone = createSpeakingMicrophone();
  await using ann = await startSignedInApplication({
    locale: "en-US",
    browserSwitches: microphone.browserSwitches,
  });
  const { workspace, plane } = ann;
  await connectProvider(ann, provider);
  connectTestModel(
    plane,
    { workspaceId: workspace.id, tenantId: workspace.tenantId },
    {
      baseUrl: speech.baseUrl,
      models: ["swift"],
      apiKey: TEST_PROVIDER_KEY,
      capability: "SPEECH",
      settings: { speechMode: "BATCH" },
    },
  );
  // Joins the first application's control plane and workspace, so what one of them does can show
  // up in the other.
  await using chen = await startSignedInApplication({
    locale: "en-US",
    email: "chen@example.com",
    colleagueOf: { plane, workspace, name: "Chen Jing" },
  });
  for (const { page } of [ann, chen]) await page.setViewportSize({ width: 1440, height: 900 });
  await createFlow(ann, chen.actorId);
  await createWiki(ann);
  await ann.invoke("groupChats.createRoom", workspace.id, {
    title: "Suppliers",
    description: "",
    visibility: "PRIVATE",
    participants: [{ id: chen.actorId, type: "MEMBER" }],
  });
  await openExecutions(ann);

  // The evening before, Ann has told her assistant what Chen wants. The brief reminds her.
  const { run, untilState } = await openWorkbenchFolder(ann);
  const { id: sessionId } = await run("Chen needs the printers compared");
  await untilState(sessionId, "completed");
  // Midnight has passed at whatever hour the test runs, so the morning brief is due at once.
  await ann.client.updateTodayBriefScheduleV1(workspace.id, '"1"', { morningAt: "00:00" }, ann.accessToken());
  await ann.page
    .locator("[data-slot=brief-card]")
    .getByRole("heading", { name: "Chen needs the printers compared" })
    .waitFor();

  // Chen says in the chat which printers, and his message becomes a work item for an orchestration.
  await openChat(chen.page);
  await chatIn(chen.page).getByRole("textbox").fill(REQUEST);
  await chatIn(chen.page).getByRole("textbox").press("Enter");
  await openChat(ann.page);
  // The button belongs to the message under the pointer, so the message is hovered first. It is
  // looked up in the whole log and not inside the article.
  await clickHovered(
    chatIn(ann.page).getByRole("article").filter({ hasText: REQUEST }),
    chatIn(ann.page).getByRole("log").getByRole("button", { name: "More actions" }),
  );
  await ann.page.getByRole("menuitem", { name: "Create a task" }).click();
  // Looked up anew at each use, so it serves for every later dialog on this page. That is why the
  // test waits for a dialog to be hidden before it goes on to the next.
  const dialog = ann.page.getByRole("dialog");
  await dialog.getByRole("button", { name: /^Assignee/ }).click();
  await ann.page.getByRole("option", { name: "Compare offers" }).click();
  // Closes the list of candidates and leaves the dialog open for the next click.
  await ann.page.keyboard.press("Escape");
  await dialog.getByRole("button", { name: "Create and start" }).click();

  // The agent's file comes to Chen with the question whether it is right, and then to the work item.
  await shown(chen.page, "Compare offers: Check the figures").click();
  const check = chen.page.locator("[data-notification-work-item]");
  await check.getByText("comparison.md").first().waitFor();
  // This answer completes the colleague's node and becomes its output, which the last node prints.
  await check.getByRole("textbox", { name: "Your answer" }).fill("The figures are right");
  await check.getByRole("button", { name: "Send answer" }).click();
  await press(ann.page, /Collaborate$/);
  await press(ann.page, /^My work/);
  await shown(ann.page, REQUEST).click();
  const item = ann.page.locator("[data-notification-work-item]");
  await item.getByText("Checked: The figures are right").first().waitFor();

  // In the knowledge centre, the file is there for the meeting.
  await item.getByRole("button", { name: "Actions for comparison.md" }).click();
  await ann.page.getByRole("menuitem", { name: "Save to the knowledge center" }).click();
  await dialog.getByRole("combobox").first().click();
  await ann.page.getByRole("option", { name: "My documents" }).click();
  await dialog.getByRole("button", { name: "Add 1 item" }).click();
  await dialog.waitFor({ state: "hidden" });
  await press(ann.page, "Meetings");
  // The recording opens a window of its own, so the wait for it has to begin before the button is
  // pressed.
  const opened = nextWindow(ann.page, "meeting-window");
  await press(ann.page, "Record");
  const recording = await opened;
  // Finishing waits for a text such as "512 bytes", so the meeting is not closed before anything
  // has come in.
  await recording
    .getByText(/\d+ bytes/)
    .first()
    .waitFor();
  await press(recording, "Finish");
  await recording.getByText("Birch prints the catalogue").waitFor();
  await ann.page.bringToFront();
  await shown(ann.page, MINUTES.title).click();
  await press(ann.page, "Ask about the meeting");
  await ann.page.getByRole("textbox", { name: /about this meeting/ }).fill("How fast is Birch?");
  await ann.page.keyboard.press("Enter");
  // The 3 can only come from the comparison saved to the knowledge centre, so this shows that the
  // document was put before the model.
  await ann.page.getByText("Days that Birch needs: 3").waitFor();
  // The answer named document 1 as its source. It is offered as a button, and the price in the
  // dialog proves that it opens the right file.
  await press(ann.page, "comparison");
  await dialog.getByText("4,600").first().waitFor();
  await ann.page.keyboard.press("Escape");
  await dialog.waitFor({ state: "hidden" });
  await ann.page
    .getByRole("region", { name: /^Ask about/ })
    .getByRole("button", { name: "Close" })
    .click();

  // What was decided is kept in Ann's wiki, and what is to be done is Chen's next work item.
  await press(ann.page, "Add to wiki");
  await dialog.getByRole("button", { name: "Add to wiki" }).click();
  await dialog.waitFor({ state: "hidden" });
  await press(ann.page, /^Create a task: Order 500 copies/);
  // The dialog has to show the full member before the task is created, or the task could end up
  // without an assignee.
  await dialog.getByRole("button", { name: "Assignee: Chen Jing" }).waitFor();
  await dialog.getByRole("button", { name: "Create", exact: true }).click();
  await dialog.waitFor({ state: "hidden" });
  await press(ann.page, "Personal wiki");
  await ann.page.keyboard.press("Control+p");
  // The page in the wiki carries the title of the minutes, which is also the name of its editor
  // below.
  await ann.page.getByRole("treeitem", { name: MINUTES.title }).click();
  await ann.page
    .getByRole("textbox", { name: MINUTES.title })
    .getByText("Birch prints the catalogue")
    .waitFor();

  // Chen sees in the chat that what he asked for is done, and finds the file there.
  await press(ann.page, /^My work/);
  await shown(ann.page, REQUEST).click();
  // `item` still points to the work item on this page, which has just been opened again.
  await item.getByRole("button", { name: /^Status/ }).click();
  await ann.page.getByRole("option", { name: "Done" }).click();
  await chatIn(ann.page).getByRole("button", { name: "Add", exact: true }).click();
  await ann.page.getByRole("menuitem", { name: "Share a task" }).click();
  await ann.page.getByRole("option", { name: REQUEST }).click();
  // The chat shows the item with its new status, and a click on it opens the item in the
  // colleague's own application.
  await chatIn(chen.page).getByText(/Done/).click();
  // The page on which the colleague answered may still be kept in another tab and names the same
  // file, hence the filter for what is visible.
  await chen.page
    .locator("[data-notification-work-item]")
    .getByText("comparison.md")
    .filter({ visible: true })
    .first()
    .waitFor();
  await press(chen.page, /^My work/);
  // Closes the circle: the task taken from the minutes has reached the list of the member who was
  // named there.
  await shown(chen.page, "Order 500 copies from Birch").waitFor();
});
