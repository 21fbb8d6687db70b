/*
 * Drives the running application through its recorder page and checks what the page shows against
 * stored sessions, recordings and files. The first journey goes from a seeded recording through a
 * scripted analysis to a published skill, then deletes the recording along with its evidence. The
 * second test makes three recordings in one application, ended by a stop, a page reload and a
 * killed process. Its steps build on each other, since the last loop judges all the recordings the
 * earlier ones left behind.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { WorkflowRecorderSession } from "@corvane/client-sdk/workflowRecorder/recording.ts";
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { confirmFilePicker, nextFilePicker } from "./support/application.ts";
import { readFilesBelow } from "./support/files.ts";
import { journey } from "./support/journey.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider } from "./support/workbench.ts";
import { proposal, recorderOf } from "./tour/seeds/recordings.ts";

journey("an agent studies a recording, and its corrected proposal becomes a skill", async ({ app }) => {
  const { page } = app;
  const timelines: string[] = [];
  // The script picks its reply by counting the tool results so far: none gives the command, one
  // gives the file read, two give the proposal. With two, `results[1]` is what the read returned,
  // so it holds the timeline.
  using provider = await startScriptedProvider(({ messages }) => {
    const results = messages.filter(({ role }) => role === "tool");
    if (results.length === 0) return { tool: "run_command", input: { command: "echo 1 > 1.txt" } };
    if (results.length === 2) {
      timelines.push(results[1]?.content ?? "");
      return `The proposal:\n${JSON.stringify(proposal)}`;
    }
    // The messages are searched as JSON, where an inner quote is written with a backslash.
    // Excluding quotes and backslashes makes the match stop at the bare path, so
    // `\"/a/b/recording-timeline.md\"` yields `/a/b/recording-timeline.md`. Without a match the
    // path is empty.
    const [path = ""] = /[^\s"'`(<\\]+\/recording-timeline\.md/.exec(JSON.stringify(messages)) ?? [];
    return { tool: "read_file", input: { path } };
  });
  await connectProvider(app, provider);
  const { record } = recorderOf(app);
  await record("差旅报销", "", "password: hunter2secret");

  await app.open("/skills/recorder");
  await page.getByRole("tab", { name: "2 分析" }).click();
  await page.getByRole("switch").click();
  // Asked for before the click and awaited after it, so that a picker opening at once is not
  // missed.
  const picker = nextFilePicker(page);
  await page.getByRole("button", { name: "分析录制" }).click();
  await confirmFilePicker(await picker);
  const permission = page.locator("[data-slot=permission-card]");
  await permission.waitFor();
  // The analysis goes on without the page that has started it.
  await page.reload();
  await page.locator("[data-read] [data-option=allow_once]").click();
  await page.getByRole("button", { name: "填写行程" }).click();
  // The one-element array also demands that the script reached its last reply exactly once.
  expect(timelines).toEqual([expect.stringContaining("点击“新建报销单”")]);
  expect(timelines[0]).not.toContain("hunter2secret");

  await page.getByLabel("怎么做").fill("填写这次出差的往返行程。");
  await page.getByRole("button", { name: "发布为我的技能" }).click();
  await page.getByRole("button", { name: "打开技能" }).click();
  await page.getByText("填写这次出差的往返行程。").waitFor();

  // Beside it stands the cloud assistant's conversation, as soon as any page has asked for that.
  const conversations = () => app.invoke<StoredWorkbenchSession[]>("workbench.list", app.workspace.id);
  const analysis = (await conversations()).find(({ remoteRecord }) => !remoteRecord);
  // Reads the folder anew on each call, so it can be polled. Finding one file before the deletion
  // is what gives the later zero its meaning.
  const evidence = () => readFilesBelow(analysis!.directory, (name) => name.startsWith("recording-")).length;
  expect(evidence()).toBe(1);
  await app.open("/skills/recorder");
  await page.getByRole("button", { name: "更多操作" }).click();
  await page.getByRole("menuitem", { name: "删除录制" }).click();
  const question = page.getByRole("alertdialog");
  await question.getByText("分析过它的对话及其附件会一并删除").waitFor();
  await question.getByRole("button", { name: "删除" }).click();
  await expect.poll(evidence).toBe(0);
  await expect.poll(async () => (await conversations()).some(({ id }) => id === analysis?.id)).toBe(false);
});

/** Whether a video plays for half a second, whatever its length says. One without a length plays no faster. */
const plays = (page: Page, video: Buffer): Promise<boolean> =>
  page.evaluate<boolean>(`(async () => {
    const player = document.createElement("video");
    player.muted = true;
    player.src = URL.createObjectURL(new Blob([Uint8Array.fromBase64("${video.toString("base64")}")]));
    const over = new Promise((resolve) => {
      player.addEventListener("timeupdate", () => player.currentTime > 0.5 && resolve());
      player.addEventListener("ended", resolve);
      player.addEventListener("error", resolve);
    });
    await player.play();
    await over;
    return !player.error && player.currentTime > 0.5;
  })()`);

test("a floating window pauses and stops a recording, and a crash leaves what was stored", async () => {
  // The switches make Chromium supply synthetic media and accept the capture prompt by itself, as
  // nobody is there to answer it.
  await using app = await startSignedInApplication({
    browserSwitches: ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"],
  });
  const { id: workspaceId } = app.workspace;
  const list = () => app.invoke<WorkflowRecorderSession[]>("workflowRecorder.list", workspaceId);
  const folder = path.join(app.instance.userData, "workflow-recordings");
  const videoOf = ({ id }: WorkflowRecorderSession) => readFile(path.join(folder, id, "recording.webm"));
  // Looks the window up afresh each time and gives undefined when there is none, so the same
  // function serves to wait for its opening and its closing.
  const controls = () =>
    app.page
      .context()
      .pages()
      .find((page) => page.url().includes("workflow-recorder-control"));

  // Resolves once the control window exists, which does not yet mean that anything is stored.
  // Callers that need stored video wait for `isStored` as well.
  async function record(title: string): Promise<Page> {
    await app.page.getByRole("button", { name: "录制", exact: true }).first().click();
    await app.page.getByRole("dialog").getByLabel("标题").fill(title);
    await app.page.getByRole("dialog").getByRole("button", { name: "开始录制" }).click();
    return vi.waitUntil(controls);
  }
  /** The first of a video's pieces is a single byte, and a busy encoder's second one may be short. */
  const isStored = () =>
    vi.waitUntil(async () =>
      (await list()).some(({ state, chunkCount }) => state === "recording" && chunkCount >= 3),
    );

  await app.open("/skills/recorder");
  const window = await record("差旅报销");
  await window.getByText("录制中").waitFor();
  // This click happens while recording, before the pause, so that its label can be looked for in
  // the events file below.
  await app.page.getByRole("button", { name: "设置" }).click();
  await window.getByRole("button", { name: "暂停" }).click();
  await window.getByText("已暂停").waitFor();
  expect(await list()).toMatchObject([{ state: "paused" }]);
  await window.getByRole("button", { name: "继续" }).click();
  await isStored();
  // Its user is in another application by now, and might close this one.
  await app.invoke("shell.closeWindow");
  const question = app.page.getByRole("alertdialog", { name: "正在录制屏幕" });
  await question.getByRole("button", { name: "继续录制" }).click();
  await window.getByText("录制中").waitFor();
  await window.getByRole("button", { name: "结束录制" }).click();
  // The callback gives false until the first recording is ready, then the list itself, which
  // `waitUntil` passes on. An empty list counts as not ready.
  const [stopped] = await vi.waitUntil(async () => {
    const recordings = await list();
    return recordings[0]?.state === "ready" && recordings;
  });
  // The old control window has to be gone before the next `record`, which would otherwise find it
  // and return too early.
  await vi.waitUntil(() => !controls());
  const events = await readFile(path.join(folder, stopped!.id, "events.jsonl"), "utf8");
  expect(events).toContain("设置");
  expect(await plays(app.page, await videoOf(stopped!))).toBe(true);

  await record("另一次");
  await isStored();
  await app.page.reload();
  await vi.waitUntil(() => !controls());
  // The newest recording comes first, so index 0 is now this one and no longer `stopped`.
  const [lost] = await list();
  expect(lost).toMatchObject({ title: "另一次", state: "failed" });
  expect(lost?.durationMs).toBeGreaterThanOrEqual(2000);

  await record("第三次");
  await isStored();
  // SIGKILL leaves the process no chance to finish anything, so whatever the restarted application
  // lists had already been written.
  await app.quit("SIGKILL");
  await app.restart();
  expect(Boolean(controls())).toBe(false);
  for (const recording of await list()) {
    expect(recording).toMatchObject({ state: recording.id === stopped!.id ? "ready" : "failed" });
    const video = await videoOf(recording);
    // The stored byte count has to agree with the file for the interrupted recordings too, not
    // just for the one that was stopped properly.
    expect(video.length).toBe(recording.videoBytes);
    expect(await plays(app.page, video)).toBe(true);
  }
});
