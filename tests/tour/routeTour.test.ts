/**
 * Visits every route in a workspace with realistic data.
 *
 *     CORVANE_TOUR=projects,agents/detail    only these files of `domains/`, or one stop of a file
 *     CORVANE_TOUR_SHOTS=FOLDER              saves each stop in zh-CN light and in en-US dark
 */
import path from "node:path";
import { loadMessages, messageTable } from "@corvane/localization/messageTables.ts";
import { afterAll, beforeAll, describe, test } from "vitest";
import { startSignedInApplication, type SignedInApplication } from "../support/signedInApplication.ts";
import { problemsOnScreen, settle } from "./inspect.ts";
import { loadTour, tourDomains } from "./tour.ts";

/** In one application the tour would outlast all other tests, so several share the domains. */
const DOMAINS_PER_APPLICATION = 8;
/**
 * Setting the folder does two things: each look gets its own lanes, and each stop is saved as a
 * picture.
 */
const shots = process.env["CORVANE_TOUR_SHOTS"];
const selection = process.env["CORVANE_TOUR"]?.split(",");
/**
 * For `agents/detail` the part before the slash is compared, so the domain `agents` stays in.
 * Without a selection the optional chain gives undefined, and all domains stay.
 */
const domains = tourDomains().filter(
  (domain) => selection?.some((each) => each.split("/")[0] === domain) ?? true,
);
/**
 * A bare domain selects all of its stops, while `agents/detail` selects the one stop of that exact
 * name.
 */
const isSelected = (domain: string, stop: string) =>
  selection?.some((each) => each === domain || each === `${domain}/${stop}`) ?? true;

const looks = [
  { locale: "zh-CN", colorScheme: "light" },
  { locale: "en-US", colorScheme: "dark" },
] as const;

/**
 * With 20 domains there are three lanes, and lane 0 takes the domains at 0, 3, 6 and so on. If the
 * selection matches no domain, there is no lane and no application starts.
 */
const laneCount = Math.ceil(domains.length / DOMAINS_PER_APPLICATION);
const lanes = (shots ? looks : looks.slice(0, 1)).flatMap((look) =>
  Array.from({ length: laneCount }, (_, lane) => ({
    ...look,
    laneDomains: domains.filter((_domain, index) => index % laneCount === lane),
  })),
);

await loadMessages("en-US");
/**
 * Reduces a key such as `projects.title` to `projects`, the form in which `problemsOnScreen` looks
 * it up. The messages have to be loaded before this line.
 */
const keyPrefixes = new Set(Object.keys(messageTable("en-US")).map((key) => key.replace(/\..*/, "")));

describe.concurrent.each(lanes)("the route tour in $locale", ({ locale, colorScheme, laneDomains }) => {
  let app: SignedInApplication;
  // Filled by the listeners below and emptied after each stop. Each lane has its own list, as the
  // lanes run at the same time.
  const errors: string[] = [];

  beforeAll(async () => {
    app = await startSignedInApplication({ locale });
    await app.page.setViewportSize({ width: 1280, height: 820 });
    await app.page.emulateMedia({ colorScheme });
    app.page.on("pageerror", (error) => errors.push(`page error: ${error.message}`));
    app.page.on("console", (message) => {
      if (message.text().startsWith("DESKTOP_PAGE_RENDER_FAILED")) errors.push(message.text().slice(0, 400));
    });
  });
  afterAll(() => app[Symbol.asyncDispose]());

  // The domains of a lane share one page and one list of errors, so they have to take turns.
  test.for(laneDomains)("%s", { concurrent: false }, async (domain, { expect }) => {
    if (domain !== laneDomains[0]) await app.enterNewWorkspace(app.workspace.name);
    const stops = await (await loadTour(domain))(app);
    for (const { name, route, prepare } of stops.filter((stop) => isSelected(domain, stop.name))) {
      await app.open(route);
      await prepare?.(app.page);
      await settle(app.page);
      if (shots) await app.screenshot(path.join(shots, `${domain}-${name}.${locale}.png`), { colorScheme });
      // The errors are taken after the page has been inspected, so what fails during the
      // inspection still counts for this stop. Removing them keeps them from being reported again
      // at the next one.
      const problems = [...(await problemsOnScreen(app.page, keyPrefixes)), ...errors.splice(0)];
      expect.soft({ name, problems }).toEqual({ name, problems: [] });
    }
  });
});
