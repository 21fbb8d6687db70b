import { readFileSync } from "node:fs";
import type { AxeResults } from "axe-core";
import type { Page } from "playwright-core";

const BUSY = '[data-tab-active] :is(.loading-state, [aria-busy="true"], [data-slot="skeleton"])';
const AXE_SOURCE = readFileSync(new URL(import.meta.resolve("axe-core/axe.min.js")), "utf8");

/** Waits until the page has loaded its code and data, and has stopped fading in. */
export async function settle(page: Page): Promise<void> {
  // What has loaded fades in, and what shows then may have to load too.
  for (let round = 0; round < 5; round += 1) {
    await page.locator(BUSY).first().waitFor({ state: "hidden" });
    // Not `waitForFunction`: it evaluates a string inside the page, which the content security policy forbids.
    const faded = await page.evaluate(`Promise.allSettled(
      document.getAnimations()
        .filter(({ effect, playState }) => playState === "running" && effect.getTiming().iterations !== Infinity)
        .map(({ finished }) => finished),
    ).then(({ length }) => length)`);
    if (faded === 0) return;
  }
}

/** What is wrong with what the window shows. `keyPrefixes` are the first words of all message keys. */
export async function problemsOnScreen(page: Page, keyPrefixes: ReadonlySet<string>): Promise<string[]> {
  const problems: string[] = [];
  if (await page.locator(".page-error-state").count()) problems.push("the error boundary is shown");

  const texts = await page.evaluate<string[]>(`[
    document.body.innerText,
    ...[...document.querySelectorAll("[aria-label], [placeholder]")].map((each) => each.ariaLabel ?? each.getAttribute("placeholder")),
  ]`);
  // An untranslated key stands on a line of its own; a file name such as "settings.json" is none.
  for (const line of texts.flatMap((text) => text.split(/[\n\t]/))) {
    const prefix = /^([a-z][A-Za-z]*)\.(?:\w+\.[\w.]+|\w*[A-Z]\w*|\w{5,})$/.exec(line.trim())?.[1];
    if (prefix && keyPrefixes.has(prefix)) problems.push(`missing message ${line.trim()}`);
  }

  // Half the cost of `page.evaluate` for a script of this size.
  const devTools = await page.context().newCDPSession(page);
  await devTools.send("Runtime.evaluate", { expression: AXE_SOURCE });
  await devTools.detach();
  const violations = await page.evaluate<AxeResults["violations"]>(
    'axe.run({ resultTypes: ["violations"], iframes: false }).then(({ violations }) => violations)',
  );
  for (const { id, impact, nodes } of violations) {
    if (impact === "serious" || impact === "critical")
      problems.push(`${id}: ${nodes[0]?.html.slice(0, 200)}`);
  }
  return problems;
}
