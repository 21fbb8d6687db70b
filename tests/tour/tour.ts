import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { ACCOUNT_PREFERENCES_UPDATED_EVENT } from "@corvane/client-sdk/identity/accountPreferenceSync.ts";
import { isProductHomeRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { isSupportedLocale, type Locale } from "@corvane/localization";
import { loadMessages, messageTable } from "@corvane/localization/messageTables.ts";
import type { ConsoleMessage, Page } from "playwright-core";
import { onTestFinished } from "vitest";
import type { WorkspaceTabsSnapshot } from "../../src/shared/tabs/types.ts";
import { journey } from "../support/journey.ts";
import type { SignedInApplication } from "../support/signedInApplication.ts";
import { until } from "../support/workbench.ts";
import { problemsOnScreen, settle } from "./inspect.ts";
import { leftovers } from "./leftovers.ts";

export interface TourStop {
  /** Names the screenshots, and selects the stop in `CORVANE_TOUR`. */
  readonly name: string;
  readonly route: string;
  /** Waits for the content, or opens a dialog. It runs in both languages, so avoid translated texts. */
  readonly prepare?: (page: Page) => Promise<unknown>;
}

const shots = process.env["CORVANE_TOUR_SHOTS"];
const USUAL_SIZE = { width: 1280, height: 820 };
const sizes = (process.env["CORVANE_TOUR_SIZES"] ?? "1280x820").split(",").map((size) => {
  const [width = USUAL_SIZE.width, height = USUAL_SIZE.height] = size.split("x").map(Number);
  return { size, width, height };
});
const selection = process.env["CORVANE_TOUR"]?.split(",");
const looks = (process.env["CORVANE_TOUR_LOCALES"] ?? "zh-CN,en-US")
  .split(",")
  .filter(isSupportedLocale)
  .map((locale) => ({ locale, colorScheme: locale === "en-US" ? "dark" : "light" }) as const);

/** On a busy machine a page may take long to read its texts and data in another language. */
const FOLLOW_MS = 60_000;

const OVERLAY = '[role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"]';

await loadMessages("en-US");
export const keyPrefixes = new Set(Object.keys(messageTable("en-US")).map((key) => key.replace(/\..*/, "")));

/** Never shown. The last tab can't be closed, and one outside the tab bar is not preferred to the next stop. */
const SPARE_TAB = { id: "tour", route: "/settings", title: "/settings" };

/**
 * Shows the next stop in place of the one before, which is far cheaper than a reload: the page takes over
 * the host's tabs as it closes its own. Returns whether the page then shows nothing but that stop.
 */
async function replaceTab(app: SignedInApplication, tabId: string): Promise<boolean> {
  const { page } = app;
  const load = () => app.invoke<WorkspaceTabsSnapshot>("tabs.load", app.workspace.id);
  // A question would stay above the next page, or keep the tab open.
  const isAsked = () => page.locator('[role="alertdialog"]').first().isVisible();
  // A toast would fade out above the next page.
  if ((await isAsked()) || (await page.locator("[data-sonner-toast]").first().isVisible())) return false;
  const before = await load();
  await page.evaluate('document.querySelector("[data-tab-active]").dataset.left = ""');
  await page.keyboard.press("Control+w");
  const { activeTabId } = await until("a tab is closed", async () => {
    const after = await load();
    return (after.tabs.length < before.tabs.length || (await isAsked())) && after;
  });
  if (await isAsked())
    throw new Error("A page asks before it is left, though nobody has changed anything there");
  // The page may have shown the new tab already, as it renamed its own, and then has closed that one.
  if (activeTabId !== tabId) return false;
  await page.locator("[data-tab-active]:not([data-left])").waitFor();
  return !(await page.locator(OVERLAY).first().isVisible());
}

/** The page follows, as if the account's other desktop had changed it. */
async function speak({ accessToken, actorId, client, page }: SignedInApplication, locale: Locale) {
  const token = accessToken();
  const { version } = await client.getProfileV1(token);
  await client.updateUserV1(`"${version}"`, actorId, { locale }, token);
  await page.evaluate(`dispatchEvent(new Event("${ACCOUNT_PREFERENCES_UPDATED_EVENT}"))`);
  await page.locator(`html[lang^="${locale.slice(0, 2)}"]`).waitFor({ state: "attached" });
}

/** Shows one stop after the other, each in a new tab. */
async function* visit(app: SignedInApplication, stops: readonly TourStop[]): AsyncGenerator<TourStop> {
  await app.invoke("tabs.apply", app.workspace.id, { kind: "add", tab: SPARE_TAB });
  let previous: TourStop | undefined;
  for (const stop of stops) {
    const tab = { id: `tour-${stop.name}`, route: stop.route, title: stop.route.slice(0, 200) };
    await app.invoke("tabs.apply", app.workspace.id, { kind: "add", tab });
    // The home page is shown without a tab, and a tab of the same page may be taken for the one that is left.
    const canReplace =
      previous &&
      previous.route !== stop.route &&
      ![previous, stop].some(({ route }) => isProductHomeRoute(route));
    if (!canReplace || !(await replaceTab(app, tab.id))) await app.open(stop.route);
    yield stop;
    previous = stop;
  }
}

/**
 * Fills an empty workspace with realistic data, visits its pages and fails on page errors, missing
 * messages, texts that stay in the language before a change, and serious accessibility violations.
 *
 *     CORVANE_TOUR=projects,agents/detail    only these domains, or one stop of a domain
 *     CORVANE_TOUR_SHOTS=FOLDER              saves each stop in zh-CN light and in en-US dark
 *     CORVANE_TOUR_SIZES=1024x700,1920x1080  saves it once for each of these window sizes
 *     CORVANE_TOUR_LOCALES=ja-JP,ko-KR       visits them in these languages instead
 */
export function tour(
  domain: string,
  fill: (app: SignedInApplication) => readonly TourStop[] | Promise<readonly TourStop[]>,
): void {
  const isSelected = (stop: string) =>
    selection?.some((each) => each === domain || each === `${domain}/${stop}`) ?? true;
  const isWanted = selection?.some((each) => each.split("/")[0] === domain) ?? true;

  for (const { locale, colorScheme } of shots ? looks : looks.slice(0, 1)) {
    journey.runIf(isWanted)(`the pages of ${domain} in ${locale}`, async ({ applicationIn, expect }) => {
      // Stops find buttons by their Chinese and English names: other languages are chosen once a stop is ready.
      const preparedIn = locale === "zh-CN" ? locale : "en-US";
      const app = await applicationIn(locale);
      const { page } = app;
      const errors: string[] = [];
      const onPageError = (error: Error) => void errors.push(`page error: ${error.message}`);
      const onConsole = (message: ConsoleMessage) => {
        const text = message.text();
        if (text.startsWith("DESKTOP_PAGE_RENDER_FAILED")) errors.push(text.slice(0, 400));
      };
      page.on("pageerror", onPageError).on("console", onConsole);
      onTestFinished(() => void page.off("pageerror", onPageError).off("console", onConsole));

      await page.setViewportSize(USUAL_SIZE);
      await page.emulateMedia({ colorScheme });
      onTestFinished(() => page.emulateMedia({ colorScheme: null }));
      // The first stop reloads the page.
      await app.selectNewWorkspace("Acme");
      const stops = (await fill(app)).filter(({ name }) => isSelected(name));
      let spoken = locale;
      /** Whatever a stop shows follows its reader's language at once. */
      async function changeLanguage(): Promise<string[]> {
        const before = spoken;
        spoken = before === "zh-CN" ? "en-US" : "zh-CN";
        await speak(app, spoken);
        // The texts are read first, and then some of the data.
        for (const until = Date.now() + FOLLOW_MS; ; await delay(100)) {
          const found = await leftovers(page, before, spoken);
          if (found.length === 0 || Date.now() > until) return found.map((text) => `still says ${text}`);
        }
      }
      onTestFinished(async () => {
        if (spoken !== locale) await speak(app, locale);
      });
      for await (const { name, prepare } of visit(app, stops)) {
        await page.setViewportSize(USUAL_SIZE);
        if (locale !== preparedIn) await speak(app, preparedIn);
        await prepare?.(page);
        await settle(page);
        const remaining = shots ? [] : await changeLanguage();
        if (locale !== preparedIn) await speak(app, locale);
        await settle(page);
        for (const { size, width, height } of shots ? sizes : []) {
          await page.setViewportSize({ width, height });
          await settle(page);
          const file = `${domain}-${name}.${locale}${sizes.length > 1 ? `.${size}` : ""}.png`;
          await app.screenshot(path.join(shots ?? "", file), { colorScheme, width, height });
        }
        let onScreen = await problemsOnScreen(page, keyPrefixes);
        if (onScreen.length > 0) {
          // A notice that has just faded in or out is too pale for a moment. What is wrong for good stays.
          await settle(page);
          onScreen = await problemsOnScreen(page, keyPrefixes);
        }
        const problems = [...onScreen, ...errors.splice(0), ...remaining];
        expect.soft({ name, problems }).toEqual({ name, problems: [] });
      }
    });
  }
}
