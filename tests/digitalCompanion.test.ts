/*
 * Drives the companion through the running desktop application: the calls it answers, the windows
 * it opens, the files it keeps and the requests its agent sends to a model. An update takes the
 * workspace, the new profile and the profile it replaces, so a journey has to keep track of the
 * last one it stored. Most effects arrive later than the call that causes them, in a mirror
 * folder, a window or a snapshot, and are therefore polled. Where an answer matters, a scripted
 * provider stands in for the model, and its recorded requests show what the agent was told.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { Locator, Page } from "playwright-core";
import { expect, vi } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { graphOf } from "../platform/control-plane/orchestrations/runs/testing/flows.ts";
import type {
  DigitalCompanionConversation,
  DigitalCompanionSnapshot,
} from "../src/shared/digitalCompanion/types.ts";
import { openExecutions } from "./support/executions.ts";
import { journey } from "./support/journey.ts";
import { connectProvider, openWorkbenchFolder, SCRIPTED_MODEL } from "./support/workbench.ts";
import { problemsOnScreen } from "./tour/inspect.ts";
import { keyPrefixes } from "./tour/tour.ts";

journey("the companion keeps its name, and what it has learned reaches this computer", async ({ app }) => {
  const { id, tenantId } = app.workspace;
  const load = () => app.invoke<DigitalCompanionSnapshot>("digitalCompanion.load", id);
  const { enabled, name, mission, personality, avatar } = await load();
  expect([enabled, avatar]).toEqual([false, "aurora"]);
  // The listener lives in the page, so it leaves the name on globalThis, where the poll below can
  // read it. It has to be registered before the update, or the event could pass unheard.
  await app.page.evaluate(
    `corvaneDesktop.digitalCompanion.onChanged(({ name }) => (globalThis.companionName = name))`,
  );
  const update = { enabled, name: `${name}二号`, mission, personality, avatar };
  // The last argument is the profile before this change: the same fields with the old name.
  await app.invoke("digitalCompanion.update", id, update, { ...update, name });
  await expect.poll(() => app.page.evaluate("globalThis.companionName")).toBe(update.name);
  // The control plane keeps the name too, under another field, so the update has to reach it and
  // not just this computer.
  const preferences = await app.client.getPersonalProductPreferencesV1(id, app.accessToken());
  expect(preferences.digitalPartnerIdentity).toBe(update.name);

  // Another desktop has learned it.
  const turns = [{ sourceSequence: 1, text: "请记住：我的周报用表格写" }];
  // Sent with the client straight to the control plane, past the desktop's own calls. The desktop
  // then has to find out about the memory by itself.
  const request = { operation: "learn", sourceSessionId: "session", turns } as const;
  await app.client.requestCompanionMemoryV1(id, request, app.accessToken());
  const companion = path.join(app.instance.userData, "digital-companions", tenantId, app.actorId);
  const mirror = path.join(companion, "memory");
  // A missing folder counts as no files, so polling can start before the first memory is mirrored.
  // The listing is recursive and keeps just the Markdown files.
  const mirrored = async () => {
    const files = await readdir(mirror, { recursive: true }).catch(() => []);
    return Promise.all(
      files.filter((file) => file.endsWith(".md")).map((file) => readFile(path.join(mirror, file), "utf8")),
    );
  };
  await vi.waitUntil(async () => (await mirrored()).some((text) => text.includes("周报用表格写")));

  await app.restart();
  // Until the connection is back, the companion loads without its memory.
  await expect.poll(load).toMatchObject({ name: update.name, memories: [{ content: "我的周报用表格写" }] });
  const file = path.join(companion, "companion.json");
  // Kept so that the damaged file can be restored below.
  const whole = await readFile(file, "utf8");
  // A lone brace is no valid JSON. Loading must reject and leave the file as it is: writing
  // defaults over it would lose a profile that could still be repaired.
  await writeFile(file, "{");
  await expect(load()).rejects.toThrow();
  expect(await readFile(file, "utf8")).toBe("{");
  await writeFile(file, whole);
  // The restored file is enough for the next load to succeed, with no restart in between.
  await expect.poll(async () => (await load()).memories).toHaveLength(1);
});

journey(
  "what the companion is told to remember, the agent of the workbench knows until it is forgotten",
  async ({ app }) => {
    const { id } = app.workspace;
    // The first reply makes the agent save a memory and the second ends that turn. Later requests,
    // those of the workbench included, get the fallback below.
    const replies: Reply[] = [{ tool: "memory_save", input: { content: "周报都用表格写" } }, "记住了。"];
    using provider = await startScriptedProvider(() => replies.shift() ?? "好的。");
    await connectProvider(app, provider);
    const prompt = "记住以后周报都用表格写";
    const options = { userText: prompt };
    await app.invoke("digitalCompanion.send", id, prompt, SCRIPTED_MODEL, options);
    // Waiting for the completed state makes sure that the last recorded request is the one after
    // the tool call, which carries the tool's result.
    await vi.waitUntil(async () => {
      const { state } = await app.invoke<DigitalCompanionConversation>("digitalCompanion.conversation", id);
      return state === "completed";
    });
    const results = provider.requests.at(-1)?.messages.filter(({ role }) => role === "tool") ?? [];
    expect(results).toMatchObject([{ content: "It is remembered." }]);

    const { run, untilState } = await openWorkbenchFolder(app);
    // This prompt asks for a report but says nothing of tables, and the session isn't the
    // companion's. The wording found below can thus have come from the memory alone.
    const session = await run("写本周的周报");
    await untilState(session.id, "completed");
    // A function, since each check needs the newest request at that moment.
    const told = () => JSON.stringify(provider.requests.at(-1)?.messages);
    expect(told()).toContain("周报都用表格写");

    // A page isn't kept waiting for the memory, which then comes later.
    const memory = await vi.waitUntil(async () => {
      const { memories } = await app.invoke<DigitalCompanionSnapshot>("digitalCompanion.load", id);
      return memories[0];
    });
    // The id comes from the polled snapshot: waitUntil goes on while the first memory is undefined
    // and then returns the memory itself.
    await app.invoke("digitalCompanion.deleteMemory", id, memory.id);
    // The same session is resumed, so this also shows that the earlier turn doesn't carry the
    // forgotten memory along.
    await run("再短一点", { resumeSessionId: session.id });
    // Until the new prompt shows up, the last request is still that of the first run, which does
    // contain the memory.
    await vi.waitUntil(() => told().includes("再短一点"));
    expect(told()).not.toContain("用表格写");
  },
);

journey(
  "a failed answer is repeated as the companion's, in its window and after a restart",
  async ({ app }) => {
    const { id } = app.workspace;
    // The provider's callback reads this at each request, so flipping it takes the model down or
    // brings it back without a new connection.
    let isDown = true;
    using provider = await startScriptedProvider(() =>
      isDown ? (response) => response.writeHead(400).end("{}") : "好了。",
    );
    await connectProvider(app, provider);
    const { enabled: _, ...profile } = await app.invoke<DigitalCompanionSnapshot>(
      "digitalCompanion.load",
      id,
    );
    const { name, mission, personality, avatar } = profile;
    const update = { enabled: true, name: "阿澄", mission, personality, avatar };
    await app.invoke("digitalCompanion.update", id, update, { ...update, enabled: false, name });

    // Needs the provider to be down, as it waits for the retry button of a failed answer. A page
    // and a part of one both work, since both offer the same lookups.
    async function ask(surface: Locator | Page, prompt: string): Promise<void> {
      await surface.getByRole("textbox").fill(prompt);
      await surface.getByRole("textbox").press("Enter");
      await surface.getByRole("button", { name: "重试" }).waitFor();
    }
    // Brings the model back before the click, then looks at the request that was answered. The
    // prompt alone would also fit a plain agent run; the companion's name and the reminder tool
    // show that the answer is repeated as the companion's.
    async function retry(surface: Locator | Page, prompt: string): Promise<void> {
      isDown = false;
      await surface.getByRole("button", { name: "重试" }).click();
      await surface.getByText("好了。").waitFor();
      const { messages, tools } = provider.requests.at(-1) ?? {};
      const told = JSON.stringify(messages);
      expect(told).toContain(prompt);
      expect(told).toContain("阿澄");
      expect(JSON.stringify(tools)).toContain("reminder");
    }

    const pages = app.page.context();
    // Windows are told apart by a piece of their address, and waited for because they open after
    // the call or click that causes them.
    const windowOf = (surface: string) =>
      vi.waitUntil(() => pages.pages().find((page) => page.url().includes(surface)));
    await (await windowOf("digital-companion-pet")).getByRole("button").click();
    const chat = await windowOf("digital-companion-chat");
    await ask(chat, "订一间会议室");
    await retry(chat, "订一间会议室");
    // The companion is switched off here, so what follows takes place in the main window. The
    // profile stored last is now the one to be replaced.
    await app.invoke("digitalCompanion.update", id, { ...update, enabled: false }, update);

    // The retry in the chat window left the provider up.
    isDown = true;
    // Looks up app.page at each call, so that after the restart the locator is made from the page
    // of that time.
    const home = () => app.page.locator("[data-slot=today-companion]");
    const wish = "请记住：我只订靠窗的会议室";
    await ask(home(), wish);
    await app.restart();
    // The failed question has to outlast the restart, since the retry button and the prompt are
    // expected without asking again.
    await retry(home(), wish);
    const load = () => app.invoke<DigitalCompanionSnapshot>("digitalCompanion.load", id);
    // The memory holds the wish without its opening request to remember it.
    await expect.poll(load).toMatchObject({ memories: [{ content: "我只订靠窗的会议室" }] });
  },
);

journey("a click on the figure opens its chat, and hiding it closes both", async ({ app }) => {
  const { id } = app.workspace;
  const load = () => app.invoke<DigitalCompanionSnapshot>("digitalCompanion.load", id);
  const { name, mission, personality, avatar, runtimeDirectory } = await load();
  const profile = { name, mission, personality, avatar };
  // Names the opposite value as the one being replaced, so calls have to alternate: on first, then
  // off.
  const show = (enabled: boolean) =>
    app.invoke("digitalCompanion.update", id, { enabled, ...profile }, { enabled: !enabled, ...profile });
  const windows = app.page.context();
  // Gives undefined when no window matches. The waits for opening use that, and so does the wait
  // for closing at the end.
  const windowOf = (surface: string) => windows.pages().find((page) => page.url().includes(surface));
  await show(true);
  const figure = await vi.waitUntil(() => windowOf("digital-companion-pet"));
  await figure.getByRole("button").waitFor();
  // Looks through what a page has loaded for an address containing showFrame: the main window has
  // it and the figure doesn't. The figure's button is awaited first, so that its false isn't
  // merely a page that hasn't loaded yet.
  const hasFrame = (page: Page) =>
    page.evaluate(() =>
      performance.getEntriesByType("resource").some(({ name }) => name.includes("showFrame")),
    );
  expect([await hasFrame(app.page), await hasFrame(figure)]).toEqual([true, false]);
  await figure.getByRole("button").click();

  const chat = await vi.waitUntil(() => windowOf("digital-companion-chat"));
  await chat.getByRole("textbox").fill("请记住：我的周报用表格写");
  await chat.getByRole("textbox").press("Enter");
  await chat.getByRole("button", { name: "对话记录" }).click();
  await chat.getByRole("listitem").filter({ hasText: "周报用表格写" }).waitFor();
  await vi.waitUntil(async () => (await load()).memories.some(({ content }) => content.includes("周报")));

  await chat.getByRole("button", { name: "对话记录" }).click();

  // No provider is connected in this journey, so the flow goes from an input straight to an output
  // with a fixed text and needs no model.
  const graph = graphOf(
    { ask: ["user-input", { label: "申请" }], say: ["output", { label: "结论", template: "已登记" }] },
    [["ask", "say"]],
  );
  const flow = await app.invoke<OrchestrationDefinition>("orchestrations.create", id, "登记", "");
  await app.invoke("orchestrations.apply", id, flow.id, { type: "REPLACE_GRAPH", ...graph });
  await app.invoke("orchestrations.publish", id, flow.id);
  // This computer signs the start.
  await openExecutions(app);
  // The mention carries the flow's id, by which the message below starts it. The flow has to be
  // published before that.
  const mention = mentionToken({ id: flow.id, name: "登记", type: "ORCHESTRATION" });
  await chat.getByRole("textbox").fill(`${mention} 买一台电脑`);
  await chat.getByRole("textbox").press("Enter");
  await chat.getByRole("button", { name: "运行详情" }).click();
  await chat.getByRole("dialog").getByText("结论").waitFor();
  await chat.getByRole("button", { name: "在编辑器中打开" }).click();
  // The editor opens in the main window, not in the chat where the button was clicked.
  await app.page.locator(".react-flow__node").filter({ hasText: "结论" }).waitFor();
  await chat.keyboard.press("Escape");

  await writeFile(path.join(runtimeDirectory, "周报.md"), "# 本周回访");
  await app.invoke("digitalCompanion.openPreview", id, { kind: "file", name: "周报.md", path: "周报.md" });
  const preview = await vi.waitUntil(() => windowOf("digital-companion-preview"));
  await preview.getByRole("heading", { name: "本周回访" }).waitFor();
  await writeFile(path.join(runtimeDirectory, "回访.html"), "<h1>三家客户</h1>");
  // The second file is shown in the preview window that is already open, this time inside a frame
  // titled with the file's name.
  await app.invoke("digitalCompanion.openPreview", id, {
    kind: "file",
    name: "回访.html",
    path: "回访.html",
  });
  await preview.frameLocator("iframe[title='回访.html']").getByText("三家客户").waitFor();
  // Has to come before hiding, as closed windows can't be inspected.
  for (const window of [figure, chat, preview])
    expect(await problemsOnScreen(window, keyPrefixes)).toEqual([]);

  await show(false);
  // This shared beginning of the three addresses matches the figure, the chat and the preview, so
  // finding nothing means that all of them are closed.
  await vi.waitUntil(() => !windowOf("digital-companion-"));
});
