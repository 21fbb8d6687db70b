/*
 * Sends one block of awkward plain text through a chat message, a room announcement, a work item's
 * description and a comment, and expects the rendered text to contain it unchanged. Message and
 * comment are pasted into the page's editors, while announcement and description are stored by
 * calls and then read on the page.
 */
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import { expect } from "vitest";
import { journey } from "./support/journey.ts";
import { openWorkItems } from "./support/workItems.ts";

/**
 * Tabs, blank lines, a quote mark, asterisks, double underscores, tildes, an underline of equals
 * signs and a bracketed label would all be altered or swallowed if the text were treated as
 * markup. After JavaScript's own escaping the server path starts with two backslashes.
 */
const TEXT = [
  "\tMon\tTue",
  "Ann Example-Longname\t1.5\t2",
  "Ben\t3\t4",
  "",
  "Order:",
  "> 50 pieces, 120*80*60 cm, \\\\server\\sales",
  "",
  "",
  "def f(*a, **b):",
  "    return __name__",
  "open 9~12 and 14~18",
  "=====",
  "[note]: call first",
].join("\n");

journey(
  "what is pasted into a message, an announcement, a comment and a description reads as it was",
  async ({ app }) => {
    const { page, workspace } = app;
    const { create } = openWorkItems(app);
    // The event goes to whatever element has the focus, so the editor must be clicked first.
    // JSON.stringify turns the text into a valid string literal inside the script, with its
    // quotes, backslashes and line breaks escaped.
    const paste = async (text: string) =>
      page.evaluate(`{
      const clipboardData = new DataTransfer();
      clipboardData.setData("text/plain", ${JSON.stringify(text)});
      document.activeElement.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
    }`);
    const { id: room } = await app.invoke<ListedRoom>("groupChats.createRoom", workspace.id, {
      title: "Launch",
      description: "",
      visibility: "PRIVATE",
      participants: [],
    });
    await app.open(`/group-chat?room=${room}`);
    const editor = page.getByRole("textbox", { name: "发到“Launch”" });
    await editor.click();
    await paste(TEXT);
    await editor.press("Enter");
    const message = page.getByRole("log").getByRole("article").last();
    await message.getByText("call first").waitFor();
    expect(await message.innerText()).toContain(TEXT);
    const unseen = { content: "", fileIds: [] };
    await app.invoke("groupChats.updateAnnouncement", workspace.id, room, TEXT, "GROUP", unseen);
    // Splitting at the text gives one part more than there are occurrences, so 3 parts mean two
    // copies: the message and the announcement.
    await expect.poll(async () => (await page.getByRole("log").innerText()).split(TEXT).length).toBe(3);

    const { id } = create({ title: "Order", description: TEXT });
    await app.open(`/issues/${id}`);
    const detail = page.locator("[data-notification-work-item]");
    await detail.getByText("call first").first().waitFor();
    expect(await detail.innerText()).toContain(TEXT);
    await detail.getByRole("textbox", { name: "评论" }).click();
    await paste(TEXT);
    await detail.getByRole("button", { name: "发送", exact: true }).click();
    const comment = detail.getByRole("article").last();
    await comment.getByText("call first").waitFor();
    expect(await comment.innerText()).toContain(TEXT);
  },
);
