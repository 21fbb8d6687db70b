/*
 * Shows a group chat from the side of the person at the application. The colleague is only an
 * account, whose messages are stored straight in the control plane, so the page has to learn of
 * them live. One journey covers pasting, drafts, copying and finding a message; the other follows
 * the unread counts while a message is read and answered in the drawer of another page.
 */
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import { expect } from "vitest";
import { storeMessage } from "../platform/control-plane/groupChats/messages.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { joinWorkspace } from "../platform/control-plane/workspaces/membership.ts";
import { clickHovered } from "./support/hover.ts";
import { journey } from "./support/journey.ts";
import { openWorkItems } from "./support/workItems.ts";

/**
 * Kept as base64 because it is put into the text of a script, which turns it back into bytes
 * inside the page.
 */
const PICTURE =
  "iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAYAAAD0In+KAAAAEklEQVR4nGNk+M/wn4GBgYEBAA0DAgBgZ+1NAAAAAElFTkSuQmCC";

journey(
  "colleagues talk live, with a picture; a draft outlives a reload, and a copy brings formatting",
  async ({ app }) => {
    const { page, plane, workspace } = app;
    const { callerOf } = openWorkItems(app);
    // The random address keeps the account from clashing with one that exists already.
    const colleague = createAccount(plane, `${crypto.randomUUID()}@example.com`).id;
    joinWorkspace(plane, workspace.id, colleague, "MEMBER");
    const { id } = await app.invoke<ListedRoom>("groupChats.createRoom", workspace.id, {
      title: "Launch",
      description: "",
      visibility: "PRIVATE",
      participants: [{ id: colleague, type: "MEMBER" }],
    });
    // Runs synchronously and returns what was stored, which lets 300 calls share one transaction
    // below.
    const say = (content: string) =>
      storeMessage(plane, callerOf(colleague), id, {
        clientMessageId: crypto.randomUUID(),
        content,
        fileIds: [],
        orchestrationInputs: {},
      });
    await app.open(`/group-chat?room=${id}`);
    const messages = page.getByRole("log").getByRole("article");
    const editor = page.getByRole("textbox", { name: "发到“Launch”" });

    await editor.fill("看一下主视觉");
    // Dispatches a paste event that carries the file, so the system clipboard needn't hold a
    // picture. It goes to the focused element, which is the editor, since fill has focused it.
    await page.evaluate(`{
      const bytes = Uint8Array.from(atob("${PICTURE}"), (character) => character.charCodeAt(0));
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File([bytes], "visual.png", { type: "image/png" }));
      const paste = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
      document.activeElement.dispatchEvent(paste);
    }`);
    // The picture must be part of the draft before Enter, or the text could be sent without it.
    await page.getByText("visual.png").waitFor();
    await editor.press("Enter");
    await messages
      .filter({ hasText: "看一下主视觉" })
      .getByRole("button", { name: /visual\.png/ })
      .waitFor();

    say("**很好**，周四确认");
    await messages.last().getByText("很好").waitFor();
    await editor.fill("写了一半");
    // A reload drops all that the page holds in memory, so the half-written text can only come
    // back from where it was kept.
    await page.reload();
    await expect.poll(() => editor.textContent()).toContain("写了一半");

    await clickHovered(
      messages.last(),
      page.getByRole("log").getByRole("button", { name: "复制", exact: true }),
    );
    await page.getByText("已复制").waitFor();
    // Reads the HTML form of the clipboard, as plain text couldn't show whether the bold type came
    // along.
    const copied = await page.evaluate(
      `navigator.clipboard.read().then(([item]) => item.getType("text/html")).then((html) => html.text())`,
    );
    expect(copied).toContain("<strong>很好</strong>");
    const read = async () =>
      (await app.invoke<ListedRoom[]>("groupChats.listRooms", workspace.id)).find((room) => room.id === id)
        ?.unreadCount;
    await page.bringToFront();
    await expect.poll(read).toBe(0);

    // A found message is shown, also from where nothing has been drawn yet.
    const written = plane.transaction(() => Array.from({ length: 300 }, (_, index) => say(`第 ${index} 条`)));
    await app.invoke("groupChats.markRead", workspace.id, id, written.at(-1)?.message.sequence);
    await page.reload();
    await messages.last().getByText("第 299 条").waitFor();
    await page.getByRole("button", { name: "搜索此聊天" }).click();
    const search = page.getByRole("complementary");
    await search.getByRole("combobox", { name: "消息类型" }).click();
    await page.getByRole("option", { name: "图片和视频" }).click();
    await search.getByRole("button", { name: /主视觉/ }).click();
    // True only if the whole message lies within the log. With a log from 100 to 700, a message
    // from 650 to 720 fails at its lower edge. A message that isn't drawn gives undefined, which
    // compares as false, so the poll goes on.
    const isInView = `(([message], { top, bottom }) =>
      message?.getBoundingClientRect().top >= top && message.getBoundingClientRect().bottom <= bottom)(
        [...document.querySelectorAll("[role=article]")].filter(({ textContent }) => /主视觉/.test(textContent)),
        document.querySelector("[role=log]").getBoundingClientRect())`;
    await expect.poll(() => page.evaluate(isInView)).toBe(true);
  },
);

journey("a message is answered from another page, and counts as read everywhere", async ({ app }) => {
  const { page, plane, workspace } = app;
  const { callerOf } = openWorkItems(app);
  const colleague = createAccount(plane, `${crypto.randomUUID()}@example.com`).id;
  joinWorkspace(plane, workspace.id, colleague, "MEMBER");
  const { id } = await app.invoke<ListedRoom>("groupChats.createRoom", workspace.id, {
    title: "Drawer",
    description: "",
    visibility: "PRIVATE",
    participants: [{ id: colleague, type: "MEMBER" }],
  });
  await app.open("/projects");
  const button = page.getByRole("navigation", { name: "主导航" }).getByRole("button", { name: /消息$/ });
  const entry = page.getByRole("navigation", { name: "侧边栏" }).getByRole("button", { name: "消息" });
  // Reads the counts from both places by dropping all but the digits: "消息3" gives 3, and a label
  // without digits gives 0, as Number("") is 0.
  const shown = async () => {
    const texts = await Promise.all([button, entry].map(async (each) => each.textContent()));
    return texts.map((text) => Number(text?.replace(/\D/g, "")));
  };
  await button.waitFor();
  const before = await shown();
  storeMessage(plane, callerOf(colleague), id, {
    clientMessageId: crypto.randomUUID(),
    content: "能确认吗？",
    fileIds: [],
    orchestrationInputs: {},
  });
  // Both places have to rise together, from [0, 0] to [1, 1] for example; comparing with the
  // earlier counts allows for other unread messages.
  await expect.poll(shown).toEqual(before.map((count) => count + 1));

  await page.bringToFront();
  await button.click();
  const drawer = page.getByRole("complementary", { name: "消息" });
  await drawer.getByText("Drawer").click();
  await drawer.getByRole("article").getByText("能确认吗？").waitFor();
  await expect.poll(shown).toEqual(before);
  await drawer.getByRole("textbox").fill("可以");
  await drawer.getByRole("textbox").press("Enter");
  // Asks the application and not the page, so the answer counts only once it is stored.
  const latest = async () =>
    (
      await app.invoke<{ messages: { content: string }[] }>("groupChats.getRoom", workspace.id, id)
    ).messages.at(-1);
  await expect.poll(latest).toMatchObject({ content: "可以" });
  await drawer.getByRole("button", { name: "关闭" }).click();
  await drawer.waitFor({ state: "hidden" });
});
