import { chmod, mkdir, readdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { PersonalWikiPage, PersonalWikiSnapshot } from "@corvane/client-sdk/personalWiki/cloudPages.ts";
import { singleLine } from "../../main/personalWiki/inputs.ts";
import { replaceFile } from "../files/atomicWrite.ts";
import { temporaryWikiName } from "./markdownFiles.ts";
import { fittingName } from "./repository/newFiles.ts";

const NOTICE = "此目录由 Corvane 自动维护，供工作台使用 rg/grep 按需检索。请勿直接修改。";

export function vaultPageName({ id, title }: Pick<PersonalWikiPage, "id" | "title">): string {
  const slug = title
    .normalize("NFKC")
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{N}._-]+/gu, "-")
    .replace(/^-+|-+$/g, "")
    .slice(0, 80)
    .toWellFormed();
  return fittingName(slug || "wiki-page", `--${id}.md`);
}

function bodyWithoutTitle({ title, bodyMarkdown }: PersonalWikiPage): string {
  const [heading, text] = /^#[^\S\r\n]+([^\r\n]*)(?:[\r\n]+|$)/.exec(bodyMarkdown) ?? [];
  return (
    heading && text?.trim() === title.trim() ? bodyMarkdown.slice(heading.length) : bodyMarkdown
  ).trim();
}

export function vaultPageMarkdown(page: PersonalWikiPage): string {
  const summary = singleLine(page.summary);
  const lines = [
    "---",
    `id: ${JSON.stringify(page.id)}`,
    `source_file_id: ${JSON.stringify(page.fileId)}`,
    `source_name: ${JSON.stringify(singleLine(page.sourceName))}`,
    `media_type: ${JSON.stringify(singleLine(page.mediaType))}`,
    `status: ${JSON.stringify(page.status)}`,
    `updated_at: ${JSON.stringify(page.updatedAt)}`,
    "---",
    "",
    `# ${singleLine(page.title)}`,
    "",
    summary === "" ? "" : `> ${summary}`,
    "",
    bodyWithoutTitle(page),
    "",
  ];
  return lines.filter((line, index) => line !== "" || lines[index - 1] !== "").join("\n");
}

const vaultIndexMarkdown = (pages: readonly PersonalWikiPage[]) =>
  [
    "# Wiki",
    "",
    NOTICE,
    "",
    ...pages.map(
      (page) =>
        `- [${singleLine(page.title)}](sources/${vaultPageName(page)}) — ${singleLine(page.sourceName)}`,
    ),
    "",
  ].join("\n");

/** Read-only, as a change would be lost with the next synchronisation. */
async function writeVaultFile(file: string, text: string): Promise<void> {
  const temporary = path.join(path.dirname(file), temporaryWikiName());
  try {
    await writeFile(temporary, text, { flag: "wx", mode: 0o600 });
    await chmod(temporary, 0o400);
    // Windows replaces no read-only file.
    await chmod(file, 0o600).catch(() => undefined);
    await replaceFile(temporary, file);
  } catch (failure) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw failure;
  }
}

/** Mirrors the cloud pages as files, which agents can search. */
export async function syncMarkdownVault(root: string, { pages }: PersonalWikiSnapshot): Promise<void> {
  const sources = path.join(root, "sources");
  await mkdir(sources, { recursive: true, mode: 0o700 });
  for (const folder of [root, sources]) await chmod(folder, 0o700);
  const written = new Set<string>();
  for (const page of pages) {
    const name = vaultPageName(page);
    written.add(name);
    await writeVaultFile(path.join(sources, name), vaultPageMarkdown(page));
  }
  for (const entry of await readdir(sources, { withFileTypes: true })) {
    if (entry.isFile() && entry.name.endsWith(".md") && !written.has(entry.name))
      await rm(path.join(sources, entry.name), { force: true });
  }
  await writeVaultFile(path.join(root, "index.md"), vaultIndexMarkdown(pages));
}
