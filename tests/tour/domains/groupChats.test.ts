/*
 * Seeds two rooms and a direct chat, then visits them as full pages and in the message drawer,
 * which opens over other pages. Steps that act on a room first wait for its last message, so that
 * they do not click while the conversation is still being drawn. The drawer may still be open from
 * an earlier stop, which its helper allows for.
 */
import type { Locator, Page } from "playwright-core";
import { clickHovered } from "../../support/hover.ts";
import { seedChats } from "../seeds/chats.ts";
import { tour } from "../tour.ts";

/** It stays open from page to page, but not through a reload. */
async function openDrawer(page: Page): Promise<Locator> {
  // Its name begins with the count.
  const button = page
    .getByRole("navigation", { name: /^(主导航|Primary navigation)$/ })
    .getByRole("button", { name: /(消息|Messages)$/ });
  // The button is a toggle: clicking it while the drawer is open would close it, so the current
  // state is read first.
  if ((await button.getAttribute("aria-expanded")) !== "true") await button.click();
  return page.getByRole("complementary", { name: /^(消息|Messages)$/ });
}

tour("groupChats", async (app) => {
  const { budget, launch, direct } = await seedChats(app);
  // Returns a locator, which is resolved anew at each use and so also covers messages that arrive
  // later.
  const messages = (page: Page) => page.getByRole("log").getByRole("article");
  const isShown = (page: Page) => messages(page).last().waitFor();
  return [
    { name: "room", route: `/group-chat?room=${budget.id}`, prepare: isShown },
    { name: "pictures", route: `/group-chat?room=${launch.id}`, prepare: isShown },
    {
      name: "details",
      route: `/group-chat?room=${budget.id}`,
      // The pattern has no end anchor, so the button's name may go on after the label.
      async prepare(page) {
        await isShown(page);
        await page.getByRole("button", { name: /^(聊天详情|About this chat)/ }).click();
      },
    },
    { name: "direct", route: `/group-chat?kind=direct&room=${direct.id}`, prepare: isShown },
    {
      name: "collaboration",
      route: `/group-chat?room=${budget.id}`,
      async prepare(page) {
        await isShown(page);
        await page
          .getByRole("button", { name: /^(更多操作|More actions)$/ })
          .first()
          .click();
        // The menu item exists only once the menu is open, hence the click on the button before
        // it.
        await page.getByRole("menuitem", { name: /^(智能体协作|Agents work together)$/ }).click();
        await page.getByRole("dialog").getByRole("combobox").first().waitFor();
      },
    },
    {
      name: "forward",
      route: `/group-chat?room=${budget.id}`,
      async prepare(page) {
        // The button is looked up in the whole log rather than inside the message, and the helper
        // gets both: the message to hover over and the button to click.
        await clickHovered(
          messages(page).last(),
          page.getByRole("log").getByRole("button", { name: /^(转发|Forward)$/ }),
        );
        await page.getByRole("dialog").getByRole("option").first().waitFor();
      },
    },
    {
      name: "drawer",
      route: "/inbox",
      async prepare(page) {
        const drawer = await openDrawer(page);
        await drawer.getByRole("listitem").first().waitFor();
      },
    },
    {
      name: "drawer-room",
      route: "/projects",
      // The room is opened from the drawer's list by its title, so the page underneath stays on
      // projects.
      async prepare(page) {
        const drawer = await openDrawer(page);
        await drawer.getByText(budget.title).click();
        await drawer.getByRole("article").last().waitFor();
      },
    },
  ];
});
