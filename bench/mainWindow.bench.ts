/** Switching among many open tabs, and what the application costs while idle. */
import { setTimeout as delay } from "node:timers/promises";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { median, report } from "./report.ts";
import { reportIdleApplication, untilIdle } from "./support/processTime.ts";

const TABS = 20;
const ROUTES = ["/inbox", "/projects", "/agents", "/skills", "/members"];

await using app = await startSignedInApplication();
for (let index = 0; index < TABS; index += 1) {
  const tab = { id: `bench-${index}`, route: ROUTES[index % ROUTES.length], title: `Tab ${index}` };
  await app.invoke("tabs.apply", app.workspace.id, { kind: "add", tab });
}
await app.open("/inbox");

/** From the click until the frame that shows the tab has been painted. */
const switchTo = (index: number) =>
  app.page.evaluate<number>(`new Promise((resolve) => {
    const start = performance.now();
    document.querySelector('[data-tab-id="bench-${index}"]').click();
    requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - start)));
  })`);

const times: number[] = [];
for (let round = 0; round < 4 * TABS; round += 1) {
  const elapsed = await switchTo(round % TABS);
  // The first visit of each tab loads its page.
  if (round >= TABS) times.push(elapsed);
  await delay(100);
}
report(`switching among ${TABS} tabs`, median(times), "ms", 50);

if (process.platform === "linux") {
  await untilIdle(app.page, "the switching");
  await reportIdleApplication(`idle application with ${TABS} tabs, from 60 s on`);
}
