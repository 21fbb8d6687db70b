/**
 * Every page of the navigation, opened in turn in a full account and in an empty one. A small account tells whether
 * a page is slower because there is more, or because there is anything at all.
 */
import { setTimeout as delay } from "node:timers/promises";
import { startSignedInApplication, type SignedInApplication } from "../tests/support/signedInApplication.ts";
import { median, report } from "./report.ts";
import { fillAccount, FULL_ACCOUNT, SMALL_ACCOUNT } from "./support/fullAccount.ts";

const ROUNDS = 5;
const MAX_RATIO = 1.5;
/** Until what is read in the background has come. */
const SETTLE_MS = 6000;
/** Shows the whole navigation, and isn't part of it. */
const FIRST_ROUTE = "/mcp-hub";
const ENTRIES = "[data-route], [data-destination=home], [data-destination=workbench]";

async function rest(app: SignedInApplication): Promise<void> {
  // The page that was measured last would be open already.
  await app.open(FIRST_ROUTE);
  await app.page.locator("[data-route]").first().waitFor();
  await delay(SETTLE_MS);
}

/** From the click until the page neither loads nor grows any more, in milliseconds. */
async function open({ page }: SignedInApplication, entry: string): Promise<number> {
  const elapsed = await page.evaluate<number>(`new Promise((resolve) => {
    const QUIET_MS = 300;
    const LIMIT_MS = 30_000;
    const busy = ':is(.loading-state, [aria-busy="true"], [data-slot="skeleton"])';
    const chosen = document.querySelector('${entry}');
    const start = performance.now();
    let changedAt = start;
    let grown = false;
    const observer = new MutationObserver(() => (grown = true));
    observer.observe(document.querySelector("main"), { childList: true, subtree: true });
    const look = () => {
      const now = performance.now();
      const shown = document.querySelector("main[aria-busy=false] [data-tab-active]");
      if (grown || !shown || !chosen.ariaCurrent || shown.querySelector(busy)) changedAt = now;
      grown = false;
      if (now - changedAt < QUIET_MS && now - start < LIMIT_MS) return requestAnimationFrame(look);
      observer.disconnect();
      resolve(changedAt - start);
    };
    chosen.click();
    requestAnimationFrame(look);
  })`);
  // The other entries stand beside the pages of the collaboration.
  if (entry.includes("destination")) {
    await page.locator("[data-destination=collaboration]").click();
    await page.locator("[data-route][aria-current]").waitFor();
  }
  return elapsed;
}

await using empty = await startSignedInApplication({ locale: "en-US" });
await using small = await startSignedInApplication({ locale: "en-US" });
await using full = await startSignedInApplication({ locale: "en-US" });
await fillAccount(small, SMALL_ACCOUNT);
await fillAccount(full, FULL_ACCOUNT);

for (const app of [empty, small, full]) {
  await app.page.evaluate(
    `localStorage.setItem("corvane.sidebar.openSections", '["/orchestrations", "/members"]')`,
  );
  await app.open(FIRST_ROUTE);
}
const wanted = process.argv.slice(2);
const entries = (
  await empty.page.evaluate<string[]>(
    `[...document.querySelectorAll("${ENTRIES}")].map(({ dataset: { route, destination } }) =>
      route ? \`[data-route="\${route}"]\` : \`[data-destination=\${destination}]\`)`,
  )
).filter((entry) => wanted.length === 0 || wanted.some((route) => entry.includes(route.slice(1))));

const times = new Map(
  entries.map((entry) => [entry, { empty: [] as number[], small: [] as number[], full: [] as number[] }]),
);
for (let round = 0; round < ROUNDS; round += 1) {
  // Nothing is left of what the last round has read.
  await Promise.all([empty, small, full].map(rest));
  for (const [entry, measured] of times) {
    measured.empty.push(await open(empty, entry));
    measured.small.push(await open(small, entry));
    measured.full.push(await open(full, entry));
  }
}

console.log(
  `       ${Object.entries(FULL_ACCOUNT)
    .map(([what, count]) => `${count} ${what}`)
    .join(", ")}`,
);
for (const [entry, measured] of times) {
  const [without, withFew, withAll] = [measured.empty, measured.small, measured.full].map(median) as [
    number,
    number,
    number,
  ];
  report(
    `${/=\W*([\w-]+)/.exec(entry)?.[1]}, ${withAll.toFixed(0)} ms in a full account against ${without.toFixed(0)} ms (${withFew.toFixed(0)} ms in a small one)`,
    withAll / without,
    "times",
    MAX_RATIO,
  );
}
