/*
 * Uses the workbench as a person does, through its buttons, its editor and its log. The first
 * journey holds back half of an answer to see what the page does in the meantime, the second
 * checks that a stored setting changes what Enter does, and the third puts the editor through
 * input that ordinary typing does not cover. The editor is judged by the text it copies out, so
 * its chips and emoji have to turn back into the text they stand for.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect } from "vitest";
import {
  startScriptedProvider,
  streamHeaders,
  words,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { confirmFilePicker, nextFilePicker } from "./support/application.ts";
import { journey } from "./support/journey.ts";
import { connectProvider } from "./support/workbench.ts";

journey(
  "a user picks a folder, types a task, approves a step and watches the answer stream",
  async ({ app }) => {
    // Holds the second half of the answer back until the test has seen the first half, queued
    // another message and left the page.
    const firstHalfSeen = Promise.withResolvers<void>();
    // The order of the cases matters. Requests without streaming are answered first, then the
    // thanks. Any other message that is not a tool result leads to the command, and the result of
    // the command leads to the answer in two halves.
    using provider = await startScriptedProvider(({ stream, messages }) => {
      const last = messages.at(-1);
      if (stream === false) return "统计文件";
      if (last?.content.includes("谢谢")) return "不客气。";
      if (last?.role !== "tool")
        return { tool: "run_command", input: { command: "echo $((6 * 7)) > total.txt" } };
      return async (response) => {
        response.writeHead(200, streamHeaders).write(words("已经算好，"));
        await firstHalfSeen.promise;
        response.end(`${words("总数是 42。")}data: [DONE]\n\n`);
      };
    });
    await connectProvider(app, provider);
    const folder = path.join(app.instance.folder, "ledger");
    await mkdir(folder);
    await app.open("/work");
    const { page } = app;
    const editor = page.getByRole("textbox", { name: "消息" });
    const log = page.getByRole("log");

    // Waiting starts before the click, so a picker that opens at once is not missed.
    const opened = nextFilePicker(page);
    await page.getByRole("button", { name: "选择文件夹" }).click();
    const picker = await opened;
    await picker.getByRole("option", { name: "ledger" }).click();
    await confirmFilePicker(picker);
    await page.getByRole("button", { name: "选择文件夹: ledger" }).waitFor();
    await page.getByRole("button", { name: "模型: scripted" }).waitFor();
    await editor.fill("算出总数");
    await editor.press("Enter");

    await page.getByRole("button", { name: "运行", exact: true }).click();
    await log.getByText("已经算好，").waitFor();
    await editor.fill("谢谢");
    await editor.press("Enter");
    // The answer is still held back, so the second message has to wait in the queue instead of
    // being sent.
    await page.getByRole("region", { name: "待发送的消息" }).getByText("谢谢").waitFor();
    // Nobody has to stay there until its turn has come.
    await app.open("/inbox");
    // Released only when the page has been left, so sending the queued message cannot depend on
    // the open composer.
    firstHalfSeen.resolve();
    await expect.poll(() => JSON.stringify(provider.requests)).toContain("谢谢");
    await app.open("/work");
    // Both halves have to stand joined in one text, although the second arrived while the page was
    // away.
    await log.getByText("已经算好，总数是 42。").waitFor();
    await log.getByText("不客气。").waitFor();
    expect(await readFile(path.join(folder, "total.txt"), "utf8")).toBe("42\n");
    // The queued message continues the same conversation and starts no second session.
    expect(await page.locator("[aria-label=ledger] [data-session-id]").count()).toBe(1);
  },
);

journey("the send key chosen in the settings reaches the composer", async ({ app }) => {
  await app.open("/settings?tab=preferences");
  const { page } = app;
  // Leaves open which modifier key the label names, since that depends on the platform.
  const chord = page.getByRole("radio", { name: /\+ Enter/ });
  await chord.click();
  await expect
    .poll(() => app.invoke("productSettings.getPersonalPreferences", app.workspace.id))
    .toMatchObject({ sendBehavior: "COMMAND_ENTER" });
  await page.getByRole("button", { name: "工作台", exact: true }).click();
  await page.getByRole("button", { name: /^模型: / }).waitFor();
  const editor = page.getByRole("textbox", { name: "消息" });
  // The composer reads the preference when it appears.
  await editor.and(page.locator("[enterkeyhint=enter]")).fill("one");
  // Enter now only breaks the line. If it still sent, "one" would go out alone, and no single
  // message would hold both words.
  await editor.press("Enter");
  await page.keyboard.type("two");
  await editor.press("ControlOrMeta+Enter");
  await page.locator("[data-slot=user-message]", { hasText: /one\s+two/ }).waitFor();
});

journey(
  "the composer keeps text, chips and undo through input methods, emoji, pastes and drops",
  async ({ app }) => {
    await app.open("/work");
    const { page } = app;
    const { keyboard } = page;
    // The browser's own protocol is needed for a composition by an input method and for files
    // dragged in from outside the page.
    const session = await page.context().newCDPSession(page);
    const editor = page.getByRole("textbox", { name: "消息" });
    // Sends a clipboard event to the focused element without touching the system's clipboard. The
    // block's last expression is its result: for a copy, the text that the editor has put there.
    const clipboardEvent = (type: string, text = "") =>
      page.evaluate<string>(`{
      const clipboardData = new DataTransfer();
      clipboardData.setData("text/plain", ${JSON.stringify(text)});
      document.activeElement.dispatchEvent(new ClipboardEvent("${type}", { clipboardData, bubbles: true, cancelable: true }));
      clipboardData.getData("text/plain");
    }`);
    // The arrow key drops the selection and leaves the caret at the end, otherwise the next input
    // would replace everything.
    const copyAll = async () => {
      await keyboard.press("ControlOrMeta+a");
      const text = await clipboardEvent("copy");
      await keyboard.press("ArrowRight");
      return text;
    };

    await editor.pressSequentially("/data");
    await page.getByRole("option", { name: "/data-analysis" }).waitFor();
    await keyboard.press("Enter");
    // The Enter that picks a candidate sends nothing.
    await session.send("Input.imeSetComposition", { text: "fenxi", selectionStart: 5, selectionEnd: 5 });
    // Key code 229 marks a key that the input method handles itself, so the editor must not take
    // this Enter as its own.
    await session.send("Input.dispatchKeyEvent", {
      type: "rawKeyDown",
      key: "Enter",
      windowsVirtualKeyCode: 229,
    });
    // Commits the text in place of the pending "fenxi", which therefore must not appear in the
    // copy.
    await keyboard.insertText("分析");
    await keyboard.insertText("👍");
    await keyboard.press("Shift+Enter");
    await keyboard.type("x");
    await keyboard.press("Backspace");
    const typed = "/data-analysis 分析👍\n";
    const pasted = "<b>a</b>\n[@Ann](mention://agent/a1) b";
    await clipboardEvent("paste", pasted.replace("\n", "\r\n"));
    expect(await copyAll()).toBe(typed + pasted);
    // The two are the picked command and the mention. A `b` element would make it three, so pasted
    // markup has to stay plain text.
    expect(await editor.locator("[data-editor-token], [data-slot=mention-chip], b").count()).toBe(2);
    // The natural width stays 0 until the picture has loaded, so this proves that the emoji's
    // image can really be shown.
    await expect
      .poll(() => page.evaluate("document.querySelector('[data-editor-emoji]').naturalWidth"))
      .toBeGreaterThan(0);

    // One undo has to take back the whole paste, and typing has to go on from the text before it.
    await keyboard.press("ControlOrMeta+z");
    await keyboard.type("!");
    expect(await copyAll()).toBe(`${typed}!`);
    // The first undo removes the "!", the second goes one step further back, and the redo restores
    // that step, which leaves the text as typed.
    await keyboard.press("ControlOrMeta+z");
    await keyboard.press("ControlOrMeta+z");
    await keyboard.press("ControlOrMeta+Shift+z");
    await clipboardEvent("paste", pasted);
    await editor.locator(".cvn-mention-chip__remove").click();
    await keyboard.type("c");
    // Removing the chip also removes the space behind it, and the caret stays in its place: what
    // was the mention, a space and "b" becomes "b", and the typed "c" lands before it.
    expect(await copyAll()).toBe(`${typed}<b>a</b>\ncb`);

    const dropped = path.join(app.instance.folder, "scans");
    await mkdir(path.join(dropped, "may"), { recursive: true });
    await writeFile(path.join(dropped, "may", "receipt.txt"), "12");
    await writeFile(`${dropped}.py`, "print(1)");
    // The mask 1 stands for copying. A folder and a file are dropped together, and both have to
    // arrive as attachments.
    const data = { items: [], files: [dropped, `${dropped}.py`], dragOperationsMask: 1 };
    const { x = 0, y = 0 } = (await editor.boundingBox()) ?? {};
    for (const type of ["dragEnter", "dragOver", "drop"] as const)
      await session.send("Input.dispatchDragEvent", { type, x: x + 9, y: y + 9, data });
    const composer = page.locator("[data-slot=workbench-composer]");
    await composer.getByText("scans", { exact: true }).waitFor();
    await composer.getByText("scans.py").waitFor();

    await page.reload();
    // Filtering by the text waits until the draft is back, since an earlier copy would find an
    // empty editor.
    await editor.filter({ hasText: "分析" }).focus();
    expect(await copyAll()).toBe(`${typed}<b>a</b>\ncb`);
  },
);
