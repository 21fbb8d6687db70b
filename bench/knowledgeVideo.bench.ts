/** What bringing a film of 2 GiB into the knowledge centre, and playing it, cost the host in memory. Needs /proc. */
import { existsSync, readFileSync } from "node:fs";
import { open } from "node:fs/promises";
import path from "node:path";
import type { KnowledgePreview } from "@corvane/client-sdk/knowledge/records.ts";
import { seekVideo, silentRecording } from "../tests/support/attachments.ts";
import { workerPids } from "../tests/support/executions.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { until } from "../tests/support/workbench.ts";
import { report } from "./report.ts";
import { statusOf } from "./support/processTime.ts";

/**
 * Measures how far the resident memory of the host process rises while a film of 2 GiB is
 * uploaded, imported and played. The host is found through its worker, and its memory is read from
 * /proc. A short film takes the whole path first, then the baseline is read, and a timer keeps the
 * highest value seen during the long film. The difference between that peak and the baseline is
 * reported.
 */
const SIZE = 2 * 1024 ** 3;
const SAMPLE_MS = 10;
const HEADER_BYTES = 44;

if (process.platform !== "linux") {
  console.log("skipped: needs /proc");
  // Exit code 0, so that a run on another platform counts as skipped and not as failed.
  process.exit(0);
}

await using app = await startSignedInApplication();
const worker = await until(
  "the worker runs",
  () => existsSync(path.join(app.instance.userData, "runtime-host")) && workerPids(app)[0],
);
/**
 * The worker only serves to find the host: this field of its status is the process id whose memory
 * is read below.
 */
const host = Number(statusOf(worker)[1]);
/**
 * The kernel gives VmRSS in kB, so 512000 becomes 512. If the line were absent the result would be
 * NaN, which Math.max would then carry into the peak.
 */
const residentMegabytes = () =>
  Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${host}/status`, "utf8"))?.[1]) / 1000;

/** Silence, which takes no room on the disk. */
async function writeFilm(name: string, size: number): Promise<string> {
  const file = path.join(app.instance.folder, name);
  const header = silentRecording(HEADER_BYTES);
  // The two length fields of a WAV header: all that follows the first 8 bytes, and the sound after
  // the 44 bytes of header. For the film of 2 GiB they are 2147483640 and 2147483604, which fit
  // into 32 unsigned bits.
  header.writeUInt32LE(size - 8, 4);
  header.writeUInt32LE(size - HEADER_BYTES, 40);
  await using handle = await open(file, "w");
  await handle.write(header);
  // Growing the file after the header is written fills the rest with zero bytes, without this
  // process ever holding them.
  await handle.truncate(size);
  return file;
}

const request = <Result>(resource: string, body: object) =>
  app.invoke<Result>("knowledgeCenter.request", app.workspace.id, resource, body);

async function uploadAndPlay(file: string): Promise<void> {
  const { page, workspace } = app;
  await page.evaluate(
    `document.body.append(Object.assign(document.createElement("input"), { type: "file", id: "film" }))`,
  );
  // Playwright's own way hands over the content, not the file.
  const session = await page.context().newCDPSession(page);
  const { result } = await session.send("Runtime.evaluate", {
    expression: `document.querySelector("#film")`,
  });
  // Hands the input element a path, so that the browser opens the file itself.
  await session.send("DOM.setFileInputFiles", { objectId: result.objectId ?? "", files: [file] });
  const { sourceId } = (await page.evaluate(
    `corvaneDesktop.knowledgeCenter.uploadFile(${JSON.stringify(workspace.id)}, "personal", false, document.querySelector("#film").files[0])`,
  )) as { sourceId: string };
  const target = { libraryId: "personal", folderId: null, maintenance: false, submit: false };
  // The upload only yields a source. The import turns it into a document, and that document's
  // preview has the address to play.
  const { saved } = await request<{ saved: { documentId: string }[] }>("sources/import", {
    ...target,
    items: [{ sourceId }],
  });
  const { frameUrl } = await request<KnowledgePreview>(`office/documents/${saved[0]?.documentId}/config`, {
    locale: "en-US",
    theme: "light",
  });
  // Takes the input out of the page along with its id, so that the next call finds its own input
  // under that id.
  await page.evaluate(
    `document.querySelector("#film").replaceWith(Object.assign(document.createElement("video"), { src: ${JSON.stringify(frameUrl)} }))`,
  );
  // Jumps forwards and backwards, so that parts far from each other are asked for and not just the
  // start of the film.
  for (const share of [0.9, 0.2, 0.99, 0.5]) await seekVideo(page, share);
  await page.evaluate(`document.querySelector("video").remove()`);
}

// So that the code which loads on first use is not counted.
await uploadAndPlay(await writeFilm("short.mp4", SIZE / 1024));
const film = await writeFilm("long.mp4", SIZE);
const before = residentMegabytes();
let peak = before;
/**
 * A peak that comes and goes between two samples, 10 ms apart, isn't seen.
 */
const sampler = setInterval(() => (peak = Math.max(peak, residentMegabytes())), SAMPLE_MS);
// The timer also stops when the upload fails, as it would otherwise keep the process running.
await uploadAndPlay(film).finally(() => clearInterval(sampler));
report("host memory for uploading and playing a film of 2 GiB", peak - before, "MB", 50);
