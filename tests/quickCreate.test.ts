/*
 * Two journeys drive the real window. In the first, a task with a text file is created by keyboard
 * and mouse, a scripted model edits the file, and the edited copy is compared with the attached
 * one. The second opens attachments in the preview: an HTML page reports what it can reach from
 * its frame, and a long recording is sought by position. The first journey needs the model
 * connected before the dialog can start a task.
 */
import type { WorkItemPage } from "@corvane/client-sdk/workItems/records.ts";
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import { expect } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { attachFile, RECORDING_BYTES_PER_SECOND, seekVideo, silentRecording } from "./support/attachments.ts";
import { openExecutions } from "./support/executions.ts";
import { journey } from "./support/journey.ts";
import { connectProvider, until } from "./support/workbench.ts";
import { openWorkItems } from "./support/workItems.ts";

journey("a task with a file reaches its agent, whose result compares with that file", async ({ app }) => {
  // The replies are consumed in order: the first model request gets the edit, the second gets
  // "Corrected.", and later ones fall back to "Done.", so an extra request does not leave the
  // agent without an answer.
  const replies: Reply[] = [
    { tool: "edit_file", input: { path: "inputs/sales.txt", old: "East 1", new: "East 2" } },
    "Corrected.",
  ];
  using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  await connectProvider(app, provider);
  const { untilState, queue } = await openExecutions(app);
  const { invoke } = openWorkItems(app);
  const { page } = app;

  await app.open("/inbox");
  await page.locator("[data-guide=create]").waitFor();
  await page.keyboard.press("c");
  const dialog = page.getByRole("dialog", { name: "新建任务" });
  await dialog.getByRole("button", { name: "新建智能体" }).click();
  const creation = page.getByRole("dialog", { name: "新建智能体" });
  await creation.getByRole("textbox", { name: "名称" }).fill("Analyst");
  await creation.getByRole("button", { name: "创建" }).click();
  await dialog.getByRole("button", { name: /Analyst/ }).waitFor();
  await dialog.locator("[contenteditable]:focus, textarea:focus").waitFor();
  // Nothing is sent before this computer can run it.
  await dialog.locator("button[type=submit]:enabled", { hasText: "创建并开始" }).waitFor();
  // insertText delivers the whole text as one input instead of 20,001 key presses. The submission
  // has to end in an alert with the dialog still open, because the same field is then selected and
  // overwritten with the real task.
  await page.keyboard.insertText("x".repeat(20_001));
  await page.keyboard.press("Control+Enter");
  await dialog.getByRole("alert").waitFor();
  await page.keyboard.press("Control+A");
  await page.keyboard.type("Correct the figure for East");
  // The wait begins before the click, since the event could otherwise fire with nobody listening.
  const chooser = page.waitForEvent("filechooser");
  await dialog.getByRole("button", { name: "添加文件" }).click();
  await (
    await chooser
  ).setFiles({ name: "sales.txt", mimeType: "text/plain", buffer: Buffer.from("East 1\nWest 5\n") });
  await dialog.getByText("sales.txt").waitFor();
  await dialog.getByRole("button", { name: "创建并开始" }).click();

  const run = await until("the agent is started", () => queue.list({ workspaceId: app.workspace.id })[0]);
  await untilState(run.id, "SUCCEEDED");
  const [item] = (await invoke<WorkItemPage>("list")).items;
  const { files } = await invoke<WorkItemResources>("loadResources", item?.id);
  // The upload itself is not in this list. The one entry is the copy that belongs to the
  // execution, and its id opens the preview below.
  expect(files.map(({ fileName, ownerType }) => `${ownerType} ${fileName}`)).toEqual(["EXECUTION sales.txt"]);

  await app.open(`/attachments/${files[0]?.id}/preview?name=sales.txt&workItemId=${item?.id}`);
  await page.getByRole("button", { name: "对比版本" }).click();
  expect(await page.locator("ins").innerText()).toContain("East 2");
});

journey("an HTML attachment runs without the application, and a video seeks", async ({ app }) => {
  const { id } = openWorkItems(app).create({ title: "Files" });
  // A probe gives "absent" when the value is null or undefined and "denied" when reading it
  // throws. The output is written after the fetch has settled, so its presence means that all four
  // answers are in.
  const html = `<body><script>
    const reach = (action) => { try { return action() ?? "absent"; } catch { return "denied"; } };
    fetch(location.href).then(() => "fetched", () => "denied").then((fetched) => {
      document.body.innerHTML = "<output>" + [reach(() => window.corvaneDesktop), reach(() => parent.corvaneDesktop), reach(() => localStorage), fetched] + "</output>";
    });
  </script>`;
  await app.open((await attachFile(app, id, "page.html", html)).route);
  expect(await app.page.frameLocator("iframe").locator("output").innerText()).toBe(
    "absent,denied,denied,denied",
  );

  await app.open(
    (await attachFile(app, id, "clip.mp4", silentRecording(100 * RECORDING_BYTES_PER_SECOND))).route,
  );
  // The recording lasts 100 seconds, so 0.9 of it is second 90. A precision of 0 digits accepts a
  // difference below half a second.
  expect(await seekVideo(app.page, 0.9)).toBeCloseTo(90, 0);
});
