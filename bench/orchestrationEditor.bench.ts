/** The orchestration editor with 500 nodes and 800 edges, against a bare canvas with plain nodes. */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import tailwindcss from "@tailwindcss/vite";
import { chromium, type Page } from "playwright-core";
import { build } from "vite";
import { findBrowser } from "../platform/desktop-shell/browser/find.mjs";
import { pageMessageTables } from "../scripts/messageTables.ts";
import { median, report } from "./report.ts";

const ROUNDS = 5;
const FRAMES = 60;
const DRAGGED = 50;
const KEYS = 60;
/** A step with a prompt; at this zoom, steps show no names. */
const PROMPTED = '.react-flow__node[data-id$="-000000000008"]';

const outDir = await mkdtemp(path.join(tmpdir(), "cvn-graph-"));
// The page is opened from disk, so `base` has to be relative for its scripts and styles to be
// found. It is built once and serves all rounds of both kinds.
await build({
  root: path.join(import.meta.dirname, "../shared/product-ui/orchestrations/testing/canvasPage"),
  base: "./",
  logLevel: "error",
  plugins: [tailwindcss(), pageMessageTables],
  worker: { format: "es" },
  build: { outDir, emptyOutDir: true, target: "esnext", modulePreload: { polyfill: false } },
});
const browser = await chromium.launch({
  executablePath: findBrowser(),
  args: ["--allow-file-access-from-files", "--no-sandbox"],
});

/** What the page's thread has worked since it was opened. */
async function openMeter(page: Page) {
  // `TaskDuration` is a running total in seconds, so a piece of work is the difference of two
  // readings, times 1000. Thread ticks count the time the thread really ran, which leaves out
  // waiting for the next frame.
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
  const busyMs = async () => {
    const { metrics } = await devtools.send("Performance.getMetrics");
    return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? NaN);
  };
  return async (work: () => Promise<unknown>) => {
    const before = await busyMs();
    await work();
    return (await busyMs()) - before;
  };
}

/**
 * Resolves after `count` animation frames: with 1, the first step asks for a frame and the second
 * finds nothing left. It is a string because it runs in the page, with the count written into it.
 */
const nextFrames = (page: Page, count = 1) =>
  page.evaluate(
    `new Promise((resolve) => { let left = ${count}; const step = () => (left-- > 0 ? requestAnimationFrame(step) : resolve()); step(); })`,
  );

async function openPage(kind: "bare" | "editor", view = "") {
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
  // The part after `#` tells the page what to draw: the kind, the number of nodes and edges, and
  // the view, which may be empty.
  await page.goto(`file://${outDir}/index.html#${kind},500,800,${view}`);
  await page.waitForFunction("globalThis.mount");
  // The meter has to be open before `mount()` is called, or the work of the first drawing would be
  // missed. Loading the script is already over by then and isn't counted.
  const busy = await openMeter(page);
  const opening = await busy(async () => {
    await page.evaluate("mount()");
    await page.waitForSelector(".react-flow__edge", { state: "attached" });
    await nextFrames(page, 3);
  });
  return { page, busy, opening };
}

async function measure(kind: "bare" | "editor") {
  // The first page is used for the opening alone, with the default view. Zooming and dragging get
  // a second page that shows the whole graph, so that they move all of it.
  const opened = await openPage(kind);
  await opened.page.close();
  const { page, busy } = await openPage(kind, "whole");
  // Problems and edge lanes are found out once it is quiet, for either the same time.
  await page.waitForTimeout(1000);

  await page.mouse.move(640, 700);
  // Held down through the zooming and the clicks after it: with it the wheel zooms, and a click
  // adds a node to the selection instead of replacing it.
  await page.keyboard.down("Control");
  const zooming = await busy(async () => {
    for (let frame = 0; frame < FRAMES; frame += 1) {
      // 30 frames one way and 30 back, so the dragging below starts from about the same zoom in
      // both kinds of page.
      await page.mouse.wheel(0, frame < FRAMES / 2 ? -2 : 2);
      await nextFrames(page);
    }
  });

  const nodes = page.locator(".react-flow__node");
  const selected = page.locator(".react-flow__node.selected");
  // Goes on until 50 nodes really are selected, since a click may land on something that covers
  // its node. `force` skips Playwright's own check for that.
  for (let index = 60; (await selected.count()) < DRAGGED; index += 1)
    await nodes.nth(index).click({ force: true });
  await page.keyboard.up("Control");
  const box = await selected.nth(20).boundingBox();
  if (!box) throw new Error("The node isn't on screen");
  const start = { x: box.x + box.width / 2, y: box.y + box.height / 3 };
  await page.mouse.move(start.x, start.y);
  await page.mouse.down();
  // A short first move gets the drag going before the meter reads, so the cost of starting it
  // isn't spread over the frames.
  await page.mouse.move(start.x + 8, start.y + 8);
  await nextFrames(page, 2);
  const dragging = await busy(async () => {
    for (let frame = 0; frame < FRAMES; frame += 1) {
      // Moves 3 pixels right and 2 down a frame, up to 187 and 128 from the start in the last one,
      // so each frame has something new to draw.
      await page.mouse.move(start.x + 10 + 3 * frame, start.y + 10 + 2 * frame);
      await nextFrames(page);
    }
  });
  await page.mouse.up();
  await page.close();
  // Opening stays a total, while the other two are divided by 60 to give the work of a single
  // frame.
  return { opening: opened.opening, zooming: zooming / FRAMES, dragging: dragging / FRAMES };
}

const results = {
  bare: [] as Awaited<ReturnType<typeof measure>>[],
  editor: [] as Awaited<ReturnType<typeof measure>>[],
};
// Bare and editor take turns within a round, so a change in the machine's speed doesn't fall on
// one of them alone.
for (let round = 0; round < ROUNDS; round += 1)
  for (const kind of ["bare", "editor"] as const) results[kind].push(await measure(kind));

for (const [key, name] of [
  ["opening", "opening"],
  ["zooming", "a frame of zooming"],
  ["dragging", `a frame of dragging ${DRAGGED} nodes`],
] as const) {
  const [bare, editor] = [results.bare, results.editor].map((rounds) =>
    median(rounds.map((round) => round[key])),
  );
  // The bare canvas sets the limit: at 4 ms a frame there, the editor may take 6 ms.
  report(`orchestration editor, ${name}, against a bare canvas`, editor ?? NaN, "ms", 1.5 * (bare ?? NaN));
}
/** What a key costs that is pressed in a prompt beside the canvas, which shows the whole graph. */
async function measureTyping(nodeCount: number, edgeCount: number) {
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
  await page.goto(`file://${outDir}/index.html#editor,${nodeCount},${edgeCount},whole`);
  await page.waitForFunction("globalThis.mount");
  await page.evaluate("mount()");
  // Selects the step and opens its panel with Enter; the prompt's text box has to exist before it
  // can be clicked. The word typed first and the second of quiet keep one-time work out of the
  // measurement.
  await page.locator(PROMPTED).click({ force: true });
  await page.keyboard.press("Enter");
  await page.getByRole("textbox", { name: "提示词" }).click();
  await page.keyboard.type("warm");
  await page.waitForTimeout(1000);
  const busy = await openMeter(page);
  const typing = await busy(async () => {
    // Waiting for a frame after each key keeps the page from handling several keys in one drawing,
    // which would make a key look cheaper than it is.
    for (let key = 0; key < KEYS; key += 1) {
      await page.keyboard.press("a");
      await nextFrames(page);
    }
  });
  await page.close();
  return typing / KEYS;
}

const typing: Record<"few" | "many", number[]> = { few: [], many: [] };
for (let round = 0; round < ROUNDS; round += 1) {
  typing.few.push(await measureTyping(10, 10));
  typing.many.push(await measureTyping(500, 800));
}
// A key should cost about the same however large the graph is, so the small graph gives the limit:
// 3 ms with 10 nodes allows 6 ms with 500.
report(
  "a key in a panel of the orchestration editor, with 500 nodes against 10",
  median(typing.many),
  "ms",
  2 * median(typing.few),
);
await browser.close();
// The pages load from this folder, so it is removed after the browser has closed.
await rm(outDir, { recursive: true });
