/**
 * The wiki's page in the real window: opening a note against reading its file, typing in one of 1 MB, and what
 * the largest and longest-winded notes do to the page.
 */
import { readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { seedWiki } from "../tests/tour/seeds/wiki.ts";
import { median, report } from "./report.ts";

/** A note that was open before comes without its file, so each round opens another. */
const SIZES = { small: { length: 10_000, count: 9 }, large: { length: 1_000_000, count: 5 } };
/**
 * With a long pause after every twentieth key, there are three pauses in all.
 */
const KEYS = 60;
const FRAME_MS = 16;
const MAX_TASK_MS = 50;
const HUGE_LENGTH = 5_000_000;
const MAX_OPENING_TASK_MS = 100;

/** Each is one paragraph, but for the first. */
const HUGE = {
  // Called through a function because paragraph is only defined further down; its bare name here
  // would throw while the module loads.
  sections: (index: number) => paragraph(index),
  // Without any line break, all 5 MB after the title are a single line. The next kind has the same
  // links, but a line for each.
  links: (index: number) => `see [the plan ${index}](plan.md) and `,
  lines: (index: number) => `see [the plan ${index}](plan.md) and\n`,
  // About 1.25 million links that begin and never end.
  brackets: () => "[a](",
};

const paragraph = (index: number) =>
  `## Part ${index}\n\nWhat was decided in the meeting of **last week**, see [[Onboarding checklist]] and [the plan](plan.md).\n\n- [ ] 项目计划的第一步\n- [x] second\n\n`;

/**
 * The title comes first because the page's script takes a note for open once the editor's first
 * line ends with its name. The length is in characters, and the last part may exceed it: parts are
 * added whole.
 */
function text(name: string, length: number, part: (index: number) => string = paragraph): string {
  let body = `# ${name}\n\n`;
  for (let index = 0; body.length < length; index += 1) body += part(index);
  return body;
}

/**
 * What the page's script writes into results.md as JSON. Nothing checks it when it is read, so the
 * names here and in the script have to change together.
 */
interface Measured {
  readonly opened: Readonly<Record<string, readonly number[]>>;
  readonly read: Readonly<Record<string, readonly number[]>>;
  readonly tasks: readonly number[];
  readonly huge: Readonly<Record<keyof typeof HUGE, readonly number[]>>;
}

/** Runs in the page by itself: a test driver would be told of every message, which takes longer than the work. */
const measure = (workspaceId: string, repositoryId: string) => `(async () => {
  const { personalWiki } = corvaneDesktop;
  const scope = ${JSON.stringify([workspaceId, repositoryId])};
  const sizes = ${JSON.stringify(SIZES)};
  const wait = (ms) => new Promise((resolve) => setTimeout(resolve, ms));
  const open = (name) => new Promise((resolve) => {
    const start = performance.now();
    const observer = new MutationObserver(() => {
      if (!document.querySelector(".cm-line")?.textContent.endsWith(name)) return;
      observer.disconnect();
      resolve(performance.now() - start);
    });
    observer.observe(document.body, { childList: true, subtree: true });
    [...document.querySelectorAll("[role=treeitem]")].find((row) => row.textContent.endsWith(name)).click();
  });
  // Without the driver the window is small, and would hide the tree.
  document.documentElement.style.zoom = 0.5;
  await wait(3000);
  // The first one also loads the editor's code.
  await open("small 0");
  const [opened, read, tasks] = [{}, {}, []];
  for (const [size, { count }] of Object.entries(sizes)) {
    [opened[size], read[size]] = [[], []];
    for (let note = 1; note < count; note += 1) {
      await wait(500);
      const start = performance.now();
      await personalWiki.readRepositoryDocument(...scope, size + " " + note + ".md");
      read[size].push(performance.now() - start);
      await wait(500);
      opened[size].push(await open(size + " " + note));
    }
  }
  await open("large 0");
  document.querySelector(".cm-content").focus();
  await wait(3000);
  const typing = new PerformanceObserver((list) =>
    tasks.push(...list.getEntries().map(({ duration }) => duration)));
  typing.observe({ type: "longtask" });
  for (let key = 0; key < ${KEYS}; key += 1) {
    document.execCommand("insertText", false, "a");
    // With pauses, so that the note is saved meanwhile too.
    await wait(key % 20 === 19 ? 2000 : 60);
  }
  typing.disconnect();
  const huge = {};
  for (const name of ${JSON.stringify(Object.keys(HUGE))}) {
    await wait(2000);
    huge[name] = [];
    const observer = new PerformanceObserver((list) =>
      huge[name].push(...list.getEntries().map(({ duration }) => duration)));
    observer.observe({ type: "longtask" });
    await open("huge " + name);
    await wait(4000);
    observer.disconnect();
  }
  const results = await personalWiki.readRepositoryDocument(...scope, "results.md");
  const body = JSON.stringify({ opened, read, tasks, huge });
  await personalWiki.saveRepositoryDocument(...scope, "results.md", body, results.modifiedAt);
})()`;

await using app = await startSignedInApplication();
const { page, workspace } = app;
await page.setViewportSize({ width: 1280, height: 1000 });
const { parent, root, repositoryId } = await seedWiki(app);
try {
  // Numbered from 0, and note 0 of each size isn't among the timings: the small one warms up the
  // editor, the large one is typed in. So 9 small notes give 8 timings, and 5 large ones give 4.
  for (const [size, { length, count }] of Object.entries(SIZES))
    for (let note = 0; note < count; note += 1)
      await writeFile(path.join(root, `${size} ${note}.md`), text(`${size} ${note}`, length));
  for (const [name, part] of Object.entries(HUGE))
    await writeFile(path.join(root, `huge ${name}.md`), text(`huge ${name}`, HUGE_LENGTH, part));
  const results = path.join(root, "results.md");
  // Has to exist before the script runs, which reads it first and needs its time of change for
  // saving. Empty means that there are no results yet.
  await writeFile(results, "");
  await app.open("/wiki");
  // The last of the small notes; once it is in the tree, the page has taken in the files written
  // above.
  await page.getByRole("treeitem", { name: "small 8" }).waitFor();
  // With void the expression has no promise to wait for, so the call returns while the script goes
  // on in the page. Otherwise the driver would have to stay until the end.
  await page.evaluate(`void ${measure(workspace.id, repositoryId)}`);
  // Takes the driver away while the page goes on. From here on the file is the only way for
  // results to come back.
  await page.context().browser()?.close();
  // The script saves once, at its very end, and its JSON is never empty.
  while ((await readFile(results, "utf8")) === "") await delay(500);

  const { opened, read, tasks, huge } = JSON.parse(await readFile(results, "utf8")) as Measured;
  // The time for reading the same kind of note through the page's own interface, plus one frame,
  // is the limit for opening it.
  for (const size of Object.keys(SIZES))
    report(
      `personal wiki, opening a ${size} note`,
      median(opened[size] ?? []),
      "ms",
      median(read[size] ?? []) + FRAME_MS,
    );
  // The 0 is for an empty list, whose maximum would be minus infinity. Browsers only report tasks
  // of 50 ms or more as long ones, so no entries at all is the best result.
  report("personal wiki, longest task while typing in 1 MB", Math.max(0, ...tasks), "ms", MAX_TASK_MS);
  console.log(`tasks over 50 ms: ${tasks.map(Math.round).join(", ") || "none"}`);
  for (const [name, durations] of Object.entries(huge))
    report(
      `personal wiki, longest task while opening 5 MB of ${name}`,
      Math.max(0, ...durations),
      "ms",
      MAX_OPENING_TASK_MS,
    );
} finally {
  // Also runs when a step above has failed, so the seeded wiki doesn't stay behind.
  await rm(parent, { recursive: true, force: true });
}
