/** What saving and playing a large attachment cost the host in memory. Reads Linux's process table. */
import { existsSync, readFileSync, statSync } from "node:fs";
import path from "node:path";
import { attachFile, seekVideo, silentRecording } from "../tests/support/attachments.ts";
import { workerPids } from "../tests/support/executions.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { until } from "../tests/support/workbench.ts";
import { openWorkItems } from "../tests/support/workItems.ts";
import { report } from "./report.ts";
import { statusOf } from "./support/processTime.ts";

const SIZE = 100 * 1024 * 1024;
const SAMPLE_MS = 10;

if (process.platform !== "linux") {
  console.log("skipped: needs /proc");
  process.exit(0);
}

await using app = await startSignedInApplication();
/**
 * The condition stays falsy until the folder exists and a first worker process is listed; only
 * then is its process id handed on.
 */
const worker = await until(
  "the worker runs",
  () => existsSync(path.join(app.instance.userData, "runtime-host")) && workerPids(app)[0],
);
const host = Number(statusOf(worker)[1]);
/**
 * Linux gives VmRSS in kB, so 250,000 becomes 250. Without that line in the status the result is
 * NaN.
 */
const residentMegabytes = () =>
  Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${host}/status`, "utf8"))?.[1]) / 1000;
const { id } = openWorkItems(app).create({ title: "Recording" });

async function saveAndPlay({
  id: fileId,
  route,
  fileName,
  length,
}: Awaited<ReturnType<typeof attachFile>>): Promise<void> {
  const target = path.join(app.instance.folder, fileName);
  // Listening starts before the save is requested, or the dialog's page could open unnoticed.
  const opened = app.page.context().waitForEvent("page");
  // Awaited only after the dialog has been filled in and submitted, since the save depends on that
  // answer.
  const saved = app.invoke("workItems.saveAttachment", app.workspace.id, fileId, fileName);
  const dialog = await opened;
  await dialog.locator("input:focus").fill(target);
  await dialog.locator("button[type=submit]").click();
  if (!(await saved) || statSync(target).size !== length) throw new Error("The file was not saved whole");
  await app.open(route);
  // The positions jump forwards and backwards, so that one pass through the file from its start
  // does not serve them.
  for (const share of [0.9, 0.2, 0.99, 0.5]) await seekVideo(app.page, share);
}

// So that the code which loads on first use is not counted.
await saveAndPlay(await attachFile(app, id, "short.mp4", silentRecording(SIZE / 100)));
/**
 * Attached before the first reading, so that memory already taken by the upload counts as the
 * baseline and not as the cost.
 */
const large = await attachFile(app, id, "long.mp4", silentRecording(SIZE));
const before = residentMegabytes();
/**
 * Starting from the baseline keeps the reported difference from falling below zero.
 */
let peak = before;
const sampler = setInterval(() => (peak = Math.max(peak, residentMegabytes())), SAMPLE_MS);
// The sampler stops even if saving or playing fails; a running interval would keep the process
// alive.
await saveAndPlay(large).finally(() => clearInterval(sampler));
report("host memory for saving and playing 100 MiB", peak - before, "MB", 50);
