// Adds a line to one note after the other, as a page would save it, and reports each line that was saved.
import { setTimeout as sleep } from "node:timers/promises";
import type { ScopedWikiRepository } from "../../src/main/personalWiki/ports.ts";
import {
  createRepositoryPort,
  type RepositoryPortOptions,
} from "../../src/host/personalWiki/repository/port.ts";

const [root = "", count = "1", start = "0"] = process.argv.slice(2);
const rules = { platform: process.platform, environment: {} };
const port = createRepositoryPort({ rules } as unknown as RepositoryPortOptions);
const repository = { bookmark: "selection:", path: root, id: "wiki" } as unknown as ScopedWikiRepository;

for (let save = Number(start); ; save += 1) {
  const name = `note ${save % Number(count)}.md`;
  try {
    const { bodyMarkdown, modifiedAt } = await port.readDocument(repository, name);
    await port.saveDocument(repository, name, `${bodyMarkdown}own ${save}\n`, modifiedAt);
    process.send?.({ save, name });
  } catch (failure) {
    process.send?.({ failure: (failure as Error).message });
    await sleep(1);
  }
}
