/*
 * Four journeys use the application by keyboard and check two things: where the focus is, and what
 * a screen reader would have announced. Both come from listenTo, which is set up before the pages
 * under test are opened. Announcements and focus changes follow an action with some delay, so most
 * checks poll. Colleagues act directly on the control plane, which makes their messages arrive
 * from outside the window.
 */
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import { expect, onTestFinished } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { storeMessage } from "../platform/control-plane/groupChats/messages.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { journey } from "./support/journey.ts";
import { addMember } from "./support/members.ts";
import { listenTo } from "./support/screenReader.ts";
import { openWorkItems } from "./support/workItems.ts";
import { connectProvider } from "./support/workbench.ts";
import { seedExternalTodos } from "./tour/seeds/externalTodos.ts";

journey("without a mouse, a step is allowed for what it does, and the answer is heard", async ({ app }) => {
  // The last message decides. After a tool result, or when the user asks for a direct answer, the
  // final text is sent; otherwise the model asks to run the command. Earlier messages do not
  // count, so a later request for the total asks for permission again even though "直接说" stands
  // further up in the conversation.
  using provider = await startScriptedProvider(({ stream, messages }) => {
    if (stream === false) return "总数";
    const last = messages.at(-1);
    if (last?.role === "tool" || JSON.stringify(last).includes("直接说")) return "总数是 **42**。";
    return { tool: "run_command", input: { command: "echo $((6 * 7))" } };
  });
  await connectProvider(app, provider);
  const { page } = app;
  const { keyboard } = page;
  const { focused, heard } = await listenTo(page);
  await app.open("/work");
  await page.getByRole("button", { name: "模型: scripted" }).waitFor();
  await page.getByRole("textbox", { name: "消息" }).focus();
  await keyboard.type("算出总数");
  await keyboard.press("Enter");

  await expect.poll(heard).toContain("echo $((6 * 7))");
  // The request for permission is announced, but it must not pull the focus away from someone who
  // is typing.
  expect(await focused()).toBe("textbox 消息");
  // The keys go on once the card carries data-read; without this wait Enter could come too early.
  await page.locator("[data-slot=permission-card][data-read]").waitFor();
  await keyboard.press("Shift+Tab");
  // The button's name includes the command itself, so whoever hears the button knows what would be
  // allowed.
  await expect.poll(focused).toMatch(/^button 运行: .*echo \$\(\(6 \* 7\)\)/);
  await keyboard.press("Enter");
  // The asterisks of the Markdown are gone from what is heard.
  await expect.poll(heard).toContain("回答：总数是 42。");
  await expect.poll(focused).toBe("textbox 消息");

  // The companion's first conversation gets another composer, and whoever writes on notices nothing.
  await app.open("/home");
  // A locator looks its element up again at every use, so this one still works after the composer
  // has been replaced by another.
  const composer = page.locator("[data-slot=workbench-composer] [role=textbox]");
  await composer.focus();
  await keyboard.type("直接说总数");
  await keyboard.press("Enter");
  // These words are typed while the answer is still on its way, and the rest after it has come. If
  // the change of composer dropped the text or the focus, "然后谢谢" would not be complete.
  await keyboard.type("然后");
  await page.getByRole("log").getByText("总数是 42。").waitFor();
  await keyboard.type("谢谢");
  await expect.poll(() => composer.textContent()).toBe("然后谢谢");

  // What it waits for is reached from anywhere, also where the page has one column.
  await keyboard.press("Control+A");
  // Typing over the selection replaces the leftover "然后谢谢", so the message holds nothing but the
  // request.
  await keyboard.type("算出总数");
  await keyboard.press("Enter");
  await page.locator("[data-slot=permission-card]").waitFor();
  // The permission is never answered here, so its notification is still there for the second
  // width.
  for (const width of [860, 1280]) {
    await app.open("/projects");
    await page.setViewportSize({ width, height: 800 });
    // press on a locator focuses the element and sends the key, without a pointer being involved.
    await page.getByRole("button", { name: /^通知/ }).press("Enter");
    const entry = page.getByRole("dialog").getByRole("button", { name: /授权/ });
    await entry.first().press("Enter");
    await expect.poll(focused).toMatch(/^textbox 消息/);
  }
});

journey(
  "without a mouse, a colleague is heard and answered, and a moved card keeps the focus",
  async ({ app }) => {
    const { page, plane, workspace } = app;
    const { keyboard } = page;
    const { callerOf, create } = openWorkItems(app);
    const { focused, heard } = await listenTo(page);
    // map returns a plain array type. Two names go in, so two ids come out and the cast to a pair
    // holds.
    const [colleague, other] = ["Bo", "Cem"].map((name) =>
      addMember(plane, workspace.id, `${crypto.randomUUID()}@example.com`, name),
    ) as [string, string];
    const { id } = await app.invoke<ListedRoom>("groupChats.createRoom", workspace.id, {
      title: "Launch",
      description: "",
      visibility: "PRIVATE",
      participants: [colleague, other].map((each) => ({ id: each, type: "MEMBER" })),
    });
    // The message is stored on the server as Bo's, past the window. A fresh clientMessageId makes
    // every call a message of its own.
    const say = (content: string) =>
      storeMessage(plane, callerOf(colleague), id, {
        clientMessageId: crypto.randomUUID(),
        content,
        fileIds: [],
        orchestrationInputs: {},
      });
    // This one is stored before the room opens, so it is history: shown, but not announced.
    // Waiting for its article before the next call makes sure that the second message arrives in a
    // room that is already open.
    say("早");
    await app.open(`/group-chat?room=${id}`);
    await page.getByRole("article", { name: "Bo: 早" }).waitFor();
    say("周四能确认吗？");
    await expect.poll(heard).toContain("Bo：周四能确认吗？");
    expect(await heard()).not.toContain("Bo：早");
    await keyboard.press("ArrowUp");
    await expect.poll(focused).toBe("article Bo: 周四能确认吗？");
    await keyboard.press("r");
    await expect.poll(focused).toBe("textbox 发到“Launch”");
    await keyboard.type("能");
    await keyboard.press("Enter");
    // The author's name is left open, and the pattern ends at "能", so Bo's question, which
    // contains the same character, does not match.
    await page.getByRole("article", { name: /: 能$/ }).waitFor();
    await page.getByRole("button", { name: "搜索此聊天" }).press("Enter");
    await expect.poll(focused).toBe("searchbox 搜索此聊天");
    // The control after the search box hands the focus back to the message field when it is
    // pressed.
    await keyboard.press("Tab");
    await keyboard.press("Enter");
    await expect.poll(focused).toBe("textbox 发到“Launch”");

    // A removed row leaves it to the next one, also after a menu and a question.
    await page.getByRole("button", { name: "聊天详情" }).press("Enter");
    await page.getByRole("button", { name: "Bo 的操作" }).press("Enter");
    await page.getByRole("menuitem", { name: "移出群聊" }).press("Enter");
    await page.getByRole("alertdialog").getByRole("button", { name: "移除" }).press("Enter");
    await expect.poll(focused).toBe("button Cem 的操作");

    const assignees = [{ type: "MEMBER", id: app.actorId } as const];
    for (const title of ["Book the venue", "Order catering"]) create({ title, status: "BACKLOG", assignees });
    await app.open("/issues");
    await page.getByRole("radio", { name: "看板" }).click();
    await page.getByRole("link", { name: "Book the venue" }).press("s");
    await keyboard.type("待办");
    // Enter takes whichever option is selected, so the typed filter must have settled on "待办"
    // first.
    await page.getByRole("option", { name: "待办", selected: true }).waitFor();
    await keyboard.press("Enter");
    const column = page.getByRole("region", { name: "待办" });
    // This matches only when the card is in the target column and holds the focus, so one wait
    // proves both. It is used again after Escape has closed the opened task.
    const card = column.locator("[data-work-row]:focus-within", { hasText: "Book the venue" });
    await card.waitFor();
    await keyboard.press("Enter");
    await expect.poll(focused).toMatch(/^article /);
    await keyboard.press("Escape");
    await card.waitFor();
  },
);

journey(
  "without a mouse, the bell leads to a task, and what a colleague writes there is heard",
  async ({ app }) => {
    const { page, plane, workspace } = app;
    const { focused, heard } = await listenTo(page);
    const colleague = addMember(plane, workspace.id, `${crypto.randomUUID()}@example.com`, "Bo");
    const assignees = [{ type: "MEMBER", id: app.actorId } as const];
    // Bo creates the task and assigns it to the signed-in user, which puts an entry under the
    // bell.
    const { id } = openWorkItems(app).create({ title: "Rent the crane", assignees }, colleague);
    await app.open("/projects");
    await page.getByRole("button", { name: /^通知/ }).press("Enter");
    await page
      .getByRole("dialog")
      .getByRole("button", { name: /Rent the crane/ })
      .press("Enter");
    await expect.poll(focused).toMatch(/^article /);

    const client = createControlPlaneClient({
      baseUrl: plane.baseUrl(),
      surface: "test",
      languages: () => ["zh-CN"],
      workspaceId: workspace.id,
    });
    const blocks = [{ kind: "PARAGRAPH", text: "The crane is booked." } as const];
    const comment = { blocks, attachmentIds: [], mentions: [] };
    // The comment goes through the public client with a session of Bo's own, so the server sees a
    // colleague writing and not the user of the window.
    await client.createWorkItemCommentV1(id, comment, openLoginSession(plane, colleague).accessToken);
    await expect.poll(heard).toContain("Bo：The crane is booked.");
  },
);

journey("without a mouse, a to-do is read and approved on the home page", async ({ app }) => {
  const site = await seedExternalTodos(app);
  // Registered right after the start, so the site is closed even when a later step fails.
  onTestFinished(site.close);
  const { page } = app;
  const { focused, heard } = await listenTo(page);
  await app.open("/home");
  const title = "王磊的差旅报销：上海客户拜访";
  await page.getByRole("button", { name: `${title} Kelt` }).press("Enter");
  await expect.poll(focused).toBe(`article ${title}`);
  // Closing must return the focus to the entry that opened the article. The Enter that follows
  // relies on it, since it goes to whatever has the focus.
  await page.keyboard.press("Escape");
  await expect.poll(focused).toContain(`button ${title}`);
  await page.keyboard.press("Enter");
  await expect.poll(focused).toBe(`article ${title}`);
  // The remaining lines are unfolded first, and the drawer has to carry data-read before the
  // approval is pressed.
  await page.getByRole("button", { name: /^还有 \d+ 行$/ }).press("Enter");
  await page.locator("[data-slot=approval-drawer][data-read]").waitFor();
  await page.getByRole("button", { name: "同意", exact: true }).press("Enter");
  await expect.poll(heard).toContain("已提交：同意");
});
