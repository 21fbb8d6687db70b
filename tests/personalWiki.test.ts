import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, vi } from "vitest";
import type { PersonalWikiDocument, PersonalWikiLocalSnapshot } from "../src/shared/personalWiki/records.ts";
import type { PersonalWikiIndexResult } from "../src/shared/personalWiki/wikiIndex.ts";
import { journey } from "./support/journey.ts";

journey("a new wiki keeps its notes as files, and shows what other programs write", async ({ app }) => {
  const workspaceId = app.workspace.id;
  const opened = app.page.context().waitForEvent("page");
  const creating = app.invoke<PersonalWikiLocalSnapshot>(
    "personalWiki.createRepository",
    workspaceId,
    "笔记",
  );
  await (await opened).getByRole("button", { name: "在此创建" }).click();
  const { activeRepositoryId: id, repositories } = await creating;
  const root = repositories[0]?.path ?? "";
  expect(path.basename(root)).toBe("笔记");

  const entry = { kind: "MARKDOWN", name: "Plan", parentPath: "" };
  await app.invoke("personalWiki.createRepositoryEntry", workspaceId, id, entry);
  const read = () =>
    app.invoke<PersonalWikiDocument>("personalWiki.readRepositoryDocument", workspaceId, id, "Plan.md");
  const { modifiedAt } = await read();
  await app.invoke("personalWiki.saveRepositoryDocument", workspaceId, id, "Plan.md", "[[周报]]", modifiedAt);
  expect(await readFile(path.join(root, "Plan.md"), "utf8")).toBe("[[周报]]");

  await app.restart();
  await writeFile(path.join(root, "周报.md"), "");
  await vi.waitUntil(async () => {
    const query = { kind: "entry", path: "周报.md" };
    const found = await app.invoke<PersonalWikiIndexResult>(
      "personalWiki.queryRepository",
      workspaceId,
      id,
      query,
    );
    return found.backlinkCount === 1;
  });
});
