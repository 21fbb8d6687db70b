/** A work item with 1,000 comments in the real window: the page's longest task while it opens, and while all of them load. */
import { createComment } from "../platform/control-plane/workItems/collaboration/comments.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { openWorkItems } from "../tests/support/workItems.ts";
import { report } from "./report.ts";

const COMMENTS = 1000;
const PAGE_SIZE = 50;

await using app = await startSignedInApplication();
const { page, plane } = app;
const { create, callerOf } = openWorkItems(app);
const { id } = create({ title: "A long discussion" });
let previous: string | undefined;
for (let number = 1; number <= COMMENTS; number += 1) {
  const text = `Comment ${number}: revenue grew by **${number}%**, see the [ledger](https://example.com/${number}).\n\n- 南区的增长来自新客户\n- \`north\` stayed flat`;
  const body = { blocks: [{ kind: "PARAGRAPH" as const, text }], mentions: [], attachmentIds: [] };
  previous = createComment(plane, callerOf(), id, number % 5 === 0 ? previous : undefined, body).comment.id;
}

await page.keyboard.press("Control+k");
await page.getByRole("combobox").fill("long discussion");
await page.getByRole("option", { name: "A long discussion" }).hover();
// Only tasks of more than 50 ms are reported.
await page.evaluate(
  `globalThis.longTasks = [], new PerformanceObserver((list) => longTasks.push(...list.getEntries().map((task) => task.duration))).observe({ type: "longtask" })`,
);
// A page that draws no frames may never be given idle time, hence the timeout.
const longestTask = () =>
  page.evaluate<number>(`new Promise((resolve) =>
    requestIdleCallback(() => resolve(Math.max(50, ...longTasks.splice(0))), { timeout: 2000 }))`);
// Playwright's own selectors would be the longest tasks.
const untilShown = (count: number) =>
  page.evaluate(`new Promise((resolve, reject) => { const deadline = Date.now() + 20_000; (function check() {
    if (document.querySelectorAll("article[data-reference]").length >= ${count}) resolve();
    else if (Date.now() > deadline) reject(new Error("The comments did not appear"));
    else setTimeout(check, 20); })() })`);

await page.keyboard.press("Enter");
await untilShown(PAGE_SIZE);
const opening = await longestTask();
for (let shown = PAGE_SIZE; shown < COMMENTS; shown += PAGE_SIZE) {
  await page.evaluate(`document.querySelector('[data-slot="earlier-activity"]').click()`);
  await untilShown(shown + PAGE_SIZE);
}
const loading = await longestTask();
report("longest task while an item with 1,000 comments opens (50 means none)", opening, "ms", 100);
console.log(`       longest task while all its comments are loaded: ${loading.toFixed(0)} ms`);
