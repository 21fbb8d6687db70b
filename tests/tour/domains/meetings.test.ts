/*
 * Seeds meetings and visits the list, then one full meeting in several states and one plain
 * meeting. The stops for the full meeting share a route and start from the same view, each opening
 * a different part of it.
 */
import { seedMeetings } from "../seeds/meetings.ts";
import { tour } from "../tour.ts";

tour("meetings", async (app) => {
  const { full, plain } = await seedMeetings(app);
  const meeting = `/meetings?meeting=${full}`;
  return [
    { name: "list", route: "/meetings", prepare: (page) => page.getByRole("listitem").nth(3).waitFor() },
    {
      name: "meeting",
      route: meeting,
      async prepare(page) {
        // The page is too narrow for both.
        await page.getByRole("radio").nth(1).click();
        await page.getByRole("button", { name: /那就定两场/ }).click();
        // Waits until the chosen passage is marked as current, which shows that the player has
        // moved there. Only then is it paused, so the marking stays on this passage.
        await page.locator("[role=button][aria-current]", { hasText: "那就定两场" }).waitFor();
        await page
          .getByRole("group")
          .getByRole("button", { name: /^(暂停|Pause)$/ })
          .click();
      },
    },
    {
      name: "document",
      route: meeting,
      async prepare(page) {
        await page.getByRole("button", { name: /^(查看文档|View document)$/ }).click();
        // A canvas appears when the PDF viewer has made its first page, which is later than the
        // click on the button.
        await page.locator("[data-slot=pdf-pages] canvas").first().waitFor();
      },
    },
    {
      name: "question",
      route: meeting,
      async prepare(page) {
        await page.getByRole("button", { name: /^(提问|Ask about the meeting)$/ }).click();
        await page.getByText("展会为什么留下苏州？").waitFor();
      },
    },
    {
      name: "download",
      route: meeting,
      async prepare(page) {
        // Stops at the choice of formats; no file is fetched.
        await page.getByRole("button", { name: /^(下载|Download)$/ }).click();
        await page.getByText("PDF").first().waitFor();
      },
    },
    {
      name: "notes",
      route: meeting,
      async prepare(page) {
        await page.getByRole("button", { name: /^(笔记|Notes)$/ }).click();
        await page
          .getByRole("button", { name: /问法务/ })
          .first()
          .waitFor();
      },
    },
    {
      name: "without-models",
      route: `/meetings?meeting=${plain}`,
      // Waits for the player's slider alone, since this meeting is the plain one.
      prepare: (page) => page.getByRole("slider").waitFor(),
    },
  ];
});
