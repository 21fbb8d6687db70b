/*
 * Seeds knowledge documents of several kinds and visits the pages that list, search, show, share,
 * edit and review them. The ids returned by the seed form the routes, and most waits look for a
 * phrase from the seeded text, which ties the two together: changing a phrase in the seed means
 * changing it here.
 */
import { expect } from "vitest";
import { seedKnowledgeDocuments } from "../seeds/knowledgeDocuments.ts";
import { tour } from "../tour.ts";

/**
 * Encoded because the query holds Chinese characters and a space.
 */
const query = encodeURIComponent("供应商 付款");

tour("knowledge", async (app) => {
  const { manual, agreement, policy, recording, notes, questions } = await seedKnowledgeDocuments(app);
  return [
    {
      name: "home",
      route: "/knowledge",
      prepare: (page) => page.locator("[data-document]").nth(3).waitFor(),
    },
    {
      name: "search",
      route: `/knowledge/search?query=${query}`,
      async prepare(page) {
        // Index 3 is the fourth hit, so the list has to hold at least four before the manual is
        // opened.
        await page.locator("[data-document]").nth(3).waitFor();
        await page.locator(`[data-document="${manual}"]`).click();
        await page.getByText("逾期超过十个工作日的").first().waitFor();
      },
    },
    {
      name: "recording",
      route: `/knowledge/documents/${recording}?passage=2`,
      prepare: (page) => page.getByText("第一步是收货").waitFor(),
    },
    {
      name: "document",
      route: `/knowledge/documents/${agreement}`,
      async prepare(page) {
        await page.locator("iframe").waitFor();
        // Looks in the frame attached last. The result is undefined while there is no frame or
        // image, and 0 until the image has loaded.
        const drawnWidth = () =>
          page.frames().at(-1)?.evaluate(`document.querySelector("img")?.naturalWidth`);
        // The iframe is there before its picture is, so the width is polled until it is positive.
        await expect.poll(drawnWidth).toBeGreaterThan(0);
      },
    },
    {
      name: "sharing",
      route: `/knowledge/documents/${notes}`,
      async prepare(page) {
        await page.getByRole("button", { name: /^(共享|Share)$/ }).click();
        await page.getByRole("dialog").getByText("Maya Okafor").waitFor();
      },
    },
    {
      name: "edit",
      route: `/knowledge/documents/${questions}/edit`,
      prepare: (page) => page.getByRole("textbox", { name: /^Northwind renewal/ }).waitFor(),
    },
    {
      name: "personal",
      route: "/knowledge/personal",
      prepare: (page) => page.getByText("走访记录").first().waitFor(),
    },
    {
      name: "shared",
      route: "/knowledge/collaborations",
      prepare: (page) => page.getByText("2027 年度采购计划").first().waitFor(),
    },
    {
      name: "reviews",
      route: `/knowledge/reviews/${policy}`,
      prepare: (page) => page.locator("[data-slot=text-compare]").getByText("600 元").waitFor(),
    },
  ];
});
