/*
 * Seeds a wiki repository on disk and a personal document that is copied into the wiki, then
 * visits the note, its editor features, the graph and the copy. Most stops share one route that
 * names the repository and the note, and they reach their state with the keyboard from the note's
 * text box.
 */
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import { rm } from "node:fs/promises";
import { onTestFinished } from "vitest";
import { knowledgeOf } from "../../support/knowledge.ts";
import { BUDGET_PATH, seedWiki } from "../seeds/wiki.ts";
import { tour } from "../tour.ts";

tour("personalWiki", async (app) => {
  const { parent, repositoryId } = await seedWiki(app);
  // Registered right after seeding, so the folder is removed even if a later step throws. With
  // force, a folder that is already gone is no error.
  onTestFinished(() => rm(parent, { recursive: true, force: true }));
  const { id: workspaceId, tenantId } = app.workspace;
  // Bound to the signed-in actor, so that the document goes into this person's own library.
  const own = knowledgeOf(app.plane, { tenantId, workspaceId, actorId: app.actorId });
  const { id: documentId } = await own.add(
    PERSONAL_LIBRARY,
    "差旅制度.md",
    "# 差旅制度\n\n高铁坐**二等座**。",
  );
  const copy = await own.api.addKnowledgeWikiPage({ documentId });
  // URLSearchParams escapes the path, so slashes, spaces and Chinese characters in it can't break
  // the query.
  const query = new URLSearchParams({ repository: repositoryId, path: BUDGET_PATH });
  const route = `/wiki?${query.toString()}`;
  return [
    {
      name: "note",
      route,
      async prepare(page) {
        await page.getByRole("textbox", { name: "2027 年度市场预算" }).waitFor();
        await page.getByRole("complementary").getByText("12 月经营会").waitFor();
      },
    },
    {
      name: "read",
      route,
      async prepare(page) {
        await page.getByRole("textbox", { name: "2027 年度市场预算" }).press("Control+e");
        await page.getByRole("img", { name: "预算.svg" }).waitFor();
      },
    },
    {
      name: "links",
      route,
      // The link is left open on purpose, since [[pay has to stay unfinished for the suggestions
      // to show. The text goes in at the end of the note, after a space.
      async prepare(page) {
        const editor = page.getByRole("textbox", { name: "2027 年度市场预算" });
        await editor.press("Control+End");
        await editor.pressSequentially(" [[pay");
        await page.getByRole("option", { name: /Payroll/ }).waitFor();
      },
    },
    {
      name: "search",
      route,
      async prepare(page) {
        await page.getByRole("textbox", { name: "2027 年度市场预算" }).press("Control+p");
        await page.keyboard.type("预算");
        await page.getByRole("treeitem", { name: /年度市场预算/ }).waitFor();
      },
    },
    {
      name: "graph",
      route,
      async prepare(page) {
        await page.getByRole("textbox", { name: "2027 年度市场预算" }).press("Control+Shift+g");
        // Index 3 is the fourth node, so the graph counts as drawn once at least four are there.
        await page.locator(".personal-wiki-graph-node").nth(3).waitFor();
      },
    },
    {
      name: "copies",
      route: `/wiki/copies?page=${copy.id}`,
      // The strong element comes from the bold text in the document, so the wait shows that the
      // Markdown has been rendered.
      prepare: (page) => page.getByRole("document", { name: "差旅制度" }).getByRole("strong").waitFor(),
    },
  ];
});
