/*
 * Drives the wiki through the running application and compares three views of it: what the
 * application's calls return, what the window shows and what lies on disk. Most journeys work on a
 * folder filled by `seedWiki`, whose parent is removed when the test ends. Saving, indexing and
 * renaming follow an action with some delay, so the tests poll or wait for a visible sign before
 * the next step. Where an agent takes part, a scripted provider stands for the model and its
 * replies decide which tools are called.
 */
import { mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, vi } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { addPersonalWikiPage } from "../platform/control-plane/personalWiki/personalWiki.ts";
import type { PersonalWikiDocument, PersonalWikiLocalSnapshot } from "../src/shared/personalWiki/records.ts";
import type { PersonalWikiIndexResult } from "../src/shared/personalWiki/wikiIndex.ts";
import { confirmFilePicker, nextFilePicker, nextWindow } from "./support/application.ts";
import { journey } from "./support/journey.ts";
import { connectProvider, openWorkbenchFolder, until } from "./support/workbench.ts";
import { seedWiki } from "./tour/seeds/wiki.ts";

journey("a new wiki keeps its notes as files, and shows what other programs write", async ({ app }) => {
  const workspaceId = app.workspace.id;
  const opened = nextFilePicker(app.page);
  // The call settles only after the folder picker is confirmed, so it is left running while the
  // picker is dealt with. Awaiting it here would block forever.
  const creating = app.invoke<PersonalWikiLocalSnapshot>(
    "personalWiki.createRepository",
    workspaceId,
    "笔记",
  );
  await confirmFilePicker(await opened);
  const { activeRepositoryId: id, repositories } = await creating;
  const root = repositories[0]?.path ?? "";
  expect(path.basename(root)).toBe("笔记");

  const entry = { kind: "MARKDOWN", name: "Plan", parentPath: "" };
  await app.invoke("personalWiki.createRepositoryEntry", workspaceId, id, entry);
  const read = () =>
    app.invoke<PersonalWikiDocument>("personalWiki.readRepositoryDocument", workspaceId, id, "Plan.md");
  const { modifiedAt } = await read();
  // Saves a link to a note that doesn't exist yet. The index has to resolve it later, once that
  // note appears.
  await app.invoke("personalWiki.saveRepositoryDocument", workspaceId, id, "Plan.md", "[[周报]]", modifiedAt);
  expect(await readFile(path.join(root, "Plan.md"), "utf8")).toBe("[[周报]]");

  await app.restart();
  await writeFile(path.join(root, "周报.md"), "");
  // The new file is written past the application, so the query is repeated until the index has
  // noticed it. The one backlink is the link in Plan.md, saved before the restart.
  await vi.waitUntil(async () => {
    const query = { kind: "entry", path: "周报.md" };
    const found = await app.invoke<PersonalWikiIndexResult>(
      "personalWiki.queryRepository",
      workspaceId,
      id,
      query,
    );
    return found.backlinkCount === 1;
  });
});

journey(
  "the agent searches notes without asking, and saves notes, files and its conversation",
  async ({ app }) => {
    const { parent, root } = await seedWiki(app);
    onTestFinished(() => rm(parent, { recursive: true, force: true }));
    // One entry answers one request of the agent. A list is a turn with several tool calls, and a
    // string ends the turn, so the first two entries serve the first question and the other two
    // the second.
    const replies: Reply[] = [
      [
        { tool: "search_files", input: { query: "陈静", path: root } },
        { tool: "read_file", input: { path: path.join(root, "常用联系人.md") } },
        { tool: "wiki_list", input: { folder: "2027 规划" } },
      ],
      "陈静在财务部。",
      [
        { tool: "wiki_write", input: { title: "联系", markdown: "见 `./report.txt`", folder: "会议记录" } },
        { tool: "wiki_import", input: { path: "report.txt" } },
        { tool: "wiki_archive", input: { title: "对话" } },
      ],
      "已保存。",
    ];
    using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
    await connectProvider(app, provider);
    const { folder, run, untilState } = await openWorkbenchFolder(app);
    // Lies in the workbench folder and not in the wiki, so the relative `report.txt` in the
    // replies above has to be found from there.
    await writeFile(path.join(folder.directory, "report.txt"), "42");
    const { id } = await run("陈静在哪个部门？");
    await untilState(id, "completed");
    // The last request carries the results of the earlier tool calls, in the order of the calls.
    // The session completed without this test granting any permission, so searching, reading and
    // listing needn't ask.
    const results = provider.requests.at(-1)?.messages.filter(({ role }) => role === "tool") ?? [];
    expect(results.map(({ content }) => content)).toEqual([
      expect.stringContaining("常用联系人.md:3:陈静，财务部。"),
      expect.stringContaining("陈静，财务部。"),
      "2027 规划/市场/\n2027 规划/人员编制.md",
    ]);

    // Continues the same session, so the conversation that gets archived contains the first
    // question and its answer.
    await run("都保存下来", { resumeSessionId: id });
    // Each of the three saving tools asks for itself. `allow_once` covers just the one request, so
    // the loop has to find and answer three in turn.
    for (let asked = 0; asked < 3; asked += 1) {
      const requestId = await until("it asks", async () => {
        const [permission] = await app.invoke<{ requestId: string }[]>("workbench.permissions", id);
        return permission?.requestId;
      });
      await app.invoke("workbench.resolvePermission", { sessionId: id, requestId, optionId: "allow_once" });
    }
    await untilState(id, "completed");
    const note = await readFile(path.join(root, "会议记录/联系.md"), "utf8");
    // The note was written with a bare `./report.txt`, and the saved one holds a Markdown link in
    // its place. Its target is relative to the note's folder, so the copy is looked up there; the
    // import made a second copy in the root.
    const asset = /\[report\.txt\]\(<(.+)>\)/.exec(note)?.[1] ?? "";
    expect(await readFile(path.join(root, "会议记录", asset), "utf8")).toBe("42");
    expect(await readFile(path.join(root, "report.txt"), "utf8")).toBe("42");
    expect(await readFile(path.join(root, "对话.md"), "utf8")).toMatch(/陈静在哪个部门？[^]*陈静在财务部。/);
  },
);

journey("without a wiki, the agent searches the pages that the platform keeps", async ({ app }) => {
  const { plane, actorId, workspace } = app;
  const page = {
    fileId: "",
    title: "差旅标准",
    summary: "",
    bodyMarkdown: "高铁二等座",
    sourceName: "差旅.docx",
  };
  addPersonalWikiPage(
    plane,
    { workspaceId: workspace.id, actorId },
    { ...page, mediaType: "", status: "READY" },
  );
  // Keeps no state: the conversation tells which step is due. Without a tool result it asks for a
  // search, and with one it repeats the result as its answer, so the raw search hit can be checked
  // in the history.
  using provider = await startScriptedProvider(({ messages }) => {
    const result = messages.findLast(({ role }) => role === "tool");
    if (result) return result.content;
    // The folder to search is taken from the prompt, where it stands as a quoted JSON string. The
    // quotes are captured with it and `JSON.parse` removes them.
    const [, root = ""] = /检索根目录为：(".+")/.exec(messages.at(-1)?.content ?? "") ?? [];
    return { tool: "search_files", input: { query: "二等座", path: JSON.parse(root) as string } };
  });
  await connectProvider(app, provider);
  const { run, history, untilState } = await openWorkbenchFolder(app);
  const { id } = await run("坐什么座位？");
  await untilState(id, "completed");
  // A kept page appears as a file under `sources`, named after its title with a suffix, and the
  // hit has the form path, line number, text.
  const text = expect.stringMatching(/\/sources\/差旅标准--.+:\d+:高铁二等座$/);
  expect(await history(id)).toContainEqual(expect.objectContaining({ kind: "agent-message", text }));
});

/** What a link is written with, and the note that it opens from any folder. */
const LINKED = [
  ["Dr. Smith", "people/Dr. Smith.md"],
  ["Node.js", "topics/Node.js.md"],
  ["Report", "topics/Report.md"],
  ["Plan", "Plan.md"],
  ["Who?", "people/Who?.md"],
] as const;

journey(
  "links open the notes that they name, where they are written and where they are read",
  async ({ app }) => {
    const { parent, root } = await seedWiki(app);
    onTestFinished(() => rm(parent, { recursive: true, force: true }));
    const write = async (name: string, text: string) => {
      await mkdir(path.dirname(path.join(root, name)), { recursive: true });
      await writeFile(path.join(root, name), text);
    };
    // Near misses for the links: a note of the same name in another folder, a name that ends at
    // the dot of "Dr. Smith", and a file that differs from Report.md only in its extension. Each
    // file contains its own path, so the text on screen tells which one was opened.
    const others = ["archive/Plan.md", "people/Dr.md", "topics/Report.pdf"];
    for (const name of [...others, ...LINKED.map(([, file]) => file)]) await write(name, `This is ${name}`);
    // A plain link with a label and an embed for each name. In a table the bar before the label
    // must be escaped, so the row for Plan starts with `| [[Plan\|to Plan]]`.
    const rows = LINKED.map(([name]) => `| [[${name}\\|to ${name}]] | ![[${name}]] |`);
    await write("here/Overview.md", ["| a | b |", "| --- | --- |", ...rows].join("\n"));
    const { page } = app;
    await app.open("/wiki");
    const search = page.getByRole("searchbox");
    const open = async (name: string) => {
      await search.fill(name);
      // Enter is pressed only once the first result bears the exact name; earlier it could act on
      // the results of the previous search.
      await page.getByRole("treeitem").first().getByText(name, { exact: true }).waitFor();
      await search.press("Enter");
    };
    for (const [name, file] of LINKED) {
      await open("Overview");
      await page
        .getByRole("textbox", { name: "Overview" })
        .getByText(`to ${name}`)
        .click({ modifiers: ["Control"] });
      await page.getByRole("textbox", { name }).getByText(`This is ${file}`).waitFor();
    }
    await page.getByRole("radio", { name: "阅读" }).click();
    // In reading mode both the link and the embed are buttons, and each must lead to the note. The
    // exact match matters because "Plan" is also part of "to Plan".
    for (const [name, file] of LINKED)
      for (const label of [`to ${name}`, name]) {
        await open("Overview");
        const read = page.getByRole("document", { name: "Overview" });
        await read.getByRole("button", { name: label, exact: true }).click();
        await page.getByRole("document", { name }).getByText(`This is ${file}`).waitFor();
      }

    await open("Overview");
    await page.getByRole("radio", { name: "编辑" }).click();
    const editor = page.getByRole("textbox", { name: "Overview" });
    for (const [name] of LINKED) {
      await editor.press("Control+End");
      // The closing brackets are left out on purpose: accepting the first suggestion with Enter
      // has to add them. That suggestion must be the full name, including dots and the question
      // mark.
      await page.keyboard.type(`\n\n[[${name}`);
      await page.getByRole("option").first().getByText(name, { exact: true }).waitFor();
      await page.keyboard.press("Enter");
      await editor.getByText(`[[${name}]]`).last().waitFor();
    }
  },
);

journey("a new note gets its title as a name while its text is being written", async ({ app }) => {
  const { parent, root } = await seedWiki(app);
  onTestFinished(() => rm(parent, { recursive: true, force: true }));
  const { page } = app;
  await app.open("/wiki");
  await page.getByRole("treeitem", { name: "常用联系人" }).click();
  await page.getByRole("textbox", { name: "常用联系人" }).waitFor();
  await page.keyboard.press("Alt+n");
  await expect.poll(() => readdir(root)).toContain("未命名.md");
  // Waits for the focus as well as the editor, or the first keys could go to the note that was
  // open before.
  await page.getByRole("textbox", { name: "未命名" }).and(page.locator(":focus")).waitFor();
  await page.keyboard.type("购物清单");
  // While the cursor is in the title, the text is saved as a heading but the file keeps its
  // provisional name.
  await expect.poll(() => readFile(path.join(root, "未命名.md"), "utf8")).toBe("# 购物清单\n\n");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.type("牛奶");
  await expect.poll(() => readdir(root)).toContain("购物清单.md");
  // Typed after the rename, to show that the editor goes on writing to the file under its new
  // name. The old name must be gone as well, so the note was moved and not copied.
  await page.keyboard.type("面包");
  const text = () => readFile(path.join(root, "购物清单.md"), "utf8");
  await expect.poll(text).toBe("# 购物清单\n牛奶面包\n");
  await page.getByRole("tab", { name: "购物清单" }).and(page.locator("[aria-selected=true]")).waitFor();
  await page.getByRole("treeitem", { name: "购物清单" }).waitFor();
  expect(await readdir(root)).not.toContain("未命名.md");
  // The undo history has to survive the rename: this takes back text that was typed after it.
  await page.keyboard.press("Control+z");
  await expect.poll(text).not.toContain("面包");

  // Another desktop calls it something else.
  await rename(path.join(root, "购物清单.md"), path.join(root, "采购.md"));
  // The open tab follows the file to the name it was given from outside and stays selected, and
  // what is typed next ends up in the renamed file.
  await page.getByRole("tab", { name: "采购" }).and(page.locator("[aria-selected=true]")).waitFor();
  await page.keyboard.type("黄油");
  await expect.poll(() => readFile(path.join(root, "采购.md"), "utf8")).toContain("黄油");
});

journey("a note is edited beside another program, and a conflict keeps both texts", async ({ app }) => {
  const { parent, root } = await seedWiki(app);
  onTestFinished(() => rm(parent, { recursive: true, force: true }));
  const { page } = app;
  const note = path.join(root, "常用联系人.md");
  await app.open("/wiki");
  await page.getByRole("treeitem", { name: "常用联系人" }).click();
  const editor = page.getByRole("textbox", { name: "常用联系人" });
  await editor.press("Control+End");
  await page.keyboard.type("李明，法务部。");
  await expect.poll(() => readFile(note, "utf8")).toContain("李明");

  // The typed text is already on disk at this point, so the editor has nothing of its own to lose
  // and simply takes over the other program's text.
  await writeFile(note, "王芳，采购部。\n");
  await editor.getByText("王芳").waitFor();
  const compare = page.getByRole("button", { name: "比较两个版本" });
  let other = "";
  // What is typed may be saved before the other program writes, and then there is no conflict yet.
  for (let round = 1; !(await compare.isVisible()); round += 1) {
    other = `来自另一个程序 ${round}`;
    await page.keyboard.type("我的补充");
    await writeFile(note, other);
    // Either outcome ends the wait: the button means a conflict, and the other text in the editor
    // means that the typing had been saved first. The round's number in the text keeps one attempt
    // from being mistaken for the one before.
    await compare.or(editor.getByText(other)).first().waitFor();
  }
  await compare.click();
  // As long as the user hasn't decided, the file keeps what the other program wrote. Keeping both
  // then leaves that text in the note and puts the user's own into a new file with "我的版本" in its
  // name.
  expect(await readFile(note, "utf8")).toBe(other);
  await page.getByRole("button", { name: "两个都留下" }).click();
  await editor.getByText(other).waitFor();
  const copies = (await readdir(root)).filter((name) => name.includes("我的版本"));
  expect(copies.length).toBe(1);
  expect(await readFile(path.join(root, copies[0] ?? ""), "utf8")).toContain("我的补充");
});

journey(
  "a Markdown file from the system opens in a window that asks before text is lost",
  async ({ app }) => {
    const { parent, root } = await seedWiki(app);
    onTestFinished(() => rm(parent, { recursive: true, force: true }));
    const file = path.join(root, "Onboarding checklist.md");
    const opening = nextWindow(app.page, "external-markdown");
    // The application is started with a file as its argument. The wait for the window begins
    // beforehand, so its opening can't be missed.
    app.instance.start(file);
    const page = await opening;
    // Without a listener the test driver would answer for the shell.
    page.on("dialog", () => undefined);
    const editor = page.getByRole("textbox", { name: "Onboarding checklist" });
    await editor.press("Control+End");
    await page.keyboard.type("- [ ] Badge");
    // A second file joins the window that is already open, as another tab.
    app.instance.start(path.join(root, "常用联系人.md"));
    await page.getByRole("tab", { name: "常用联系人" }).waitFor();
    // Unlike the notes of the wiki window, this text isn't on disk yet, and that is what makes
    // closing the window raise a question.
    expect(await readFile(file, "utf8")).not.toContain("Badge");

    // The shell asks the host whether the window closes, as for the button of its frame.
    await page.close({ runBeforeUnload: true });
    // Choosing to save also lets the close go ahead. The window disappears a little later, hence
    // the poll, and only then is the file read.
    await page.getByRole("alertdialog").getByRole("button", { name: "保存" }).click();
    await expect.poll(() => page.isClosed()).toBe(true);
    expect(await readFile(file, "utf8")).toContain("- [ ] Badge");
  },
);
