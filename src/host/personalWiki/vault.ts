/*
 * Mirrors a snapshot of cloud wiki pages into a folder: one Markdown file per page name under
 * `sources`, and an `index.md` that links to them. A sync works out names and texts first, writes
 * the files that differ, prunes leftover Markdown files and writes the index last. What was
 * written is remembered in memory by path, so a repeated sync in one process skips files that
 * nobody touched.
 */
import { hash } from "node:crypto";
import { chmod, lstat, mkdir, readdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { PersonalWikiPage, PersonalWikiSnapshot } from "@corvane/client-sdk/personalWiki/cloudPages.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import { singleLine } from "../../main/personalWiki/inputs.ts";
import { temporaryWikiName } from "./markdownFiles.ts";
import { fittingName } from "./repository/newFiles.ts";

const NOTICE = "此目录由 Corvane 自动维护，供工作台使用 rg/grep 按需检索。请勿直接修改。";

/** A search shows an agent no more of a page than its name and the line. */
const OUTDATED = "outdated-copy-of-";

export function vaultPageName({
  id,
  title,
  isOutdated = false,
}: Pick<PersonalWikiPage, "id" | "title" | "isOutdated">): string {
  // "Q3 Plan / Draft!" becomes "q3-plan-draft". The cut at 80 counts UTF-16 units and may split a
  // surrogate pair, which `toWellFormed` then replaces. A title of punctuation like "!!!" leaves
  // nothing, hence the fallback name below.
  const slug = title
    .normalize("NFKC")
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{N}._-]+/gu, "-")
    .replace(/^-+|-+$/g, "")
    .slice(0, 80)
    .toWellFormed();
  return fittingName((isOutdated ? OUTDATED : "") + (slug || "wiki-page"), `--${id}.md`);
}

function bodyWithoutTitle({ title, bodyMarkdown }: PersonalWikiPage): string {
  // Takes a level-one heading at the very start, with the line breaks after it. For the title
  // "Plan", "# Plan\n\nText" loses its first 8 characters, so the title isn't shown twice; a
  // different heading stays.
  const [heading, text] = /^#[^\S\r\n]+([^\r\n]*)(?:[\r\n]+|$)/.exec(bodyMarkdown) ?? [];
  return trimText(
    heading && text?.trim() === title.trim() ? bodyMarkdown.slice(heading.length) : bodyMarkdown,
  );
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
    ...(page.isOutdated
      ? [
          "(The document in the knowledge centre has changed since this was copied. Look there for what holds now.)",
          "",
        ]
      : []),
    summary === "" ? "" : `> ${summary}`,
    "",
    bodyWithoutTitle(page),
    "",
  ];
  // Looks at the unfiltered list, so a run of empty entries shrinks to its first, as when there is
  // no summary. The body is a single entry, so its own blank lines stay.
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

/** How this process has left its files, by path: every message to an agent asks for the mirror again. */
const leftAs = new Map<string, string>();

async function stateOf(file: string, text: string): Promise<string> {
  // The inode and change time reveal a replaced or altered file without reading it; the hash is of
  // the wanted text. `ctimeNs` exists only with `bigint`.
  const { ino, ctimeNs } = await lstat(file, { bigint: true });
  return `${ino} ${ctimeNs} ${hash("sha256", text)}`;
}

async function isUnchanged([file, text]: readonly [string, string]): Promise<boolean> {
  const state = leftAs.get(file);
  // A file that is gone gives undefined, which never equals a recorded state, so it is written
  // again.
  return state !== undefined && state === (await stateOf(file, text).catch(() => undefined));
}

/** Read-only, as a change would be lost with the next synchronisation. */
async function writeVaultFile(file: string, text: string): Promise<void> {
  // In the target's own folder, so that the move stays on one file system and readers don't meet a
  // half-written file.
  const temporary = path.join(path.dirname(file), temporaryWikiName());
  try {
    await writeFile(temporary, text, { flag: "wx", mode: 0o600 });
    await chmod(temporary, 0o400);
    // Windows replaces no read-only file.
    await chmod(file, 0o600).catch(() => undefined);
    await moveWhenFree(temporary, file);
    // Taken after the move, since changing the mode and renaming can alter the change time.
    leftAs.set(file, await stateOf(file, text));
  } catch (failure) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw failure;
  }
}

async function writeChanged(files: readonly (readonly [string, string])[]): Promise<void> {
  const unchanged = await Promise.all(files.map(isUnchanged));
  for (const [index, [file, text]] of files.entries())
    if (!unchanged[index]) await writeVaultFile(file, text);
}

/** Mirrors the cloud pages as files, which agents can search. */
export async function syncMarkdownVault(root: string, { pages }: PersonalWikiSnapshot): Promise<void> {
  const sources = path.join(root, "sources");
  await mkdir(sources, { recursive: true, mode: 0o700 });
  // `mkdir` applies its mode only to folders it creates; this covers those that were there before.
  await Promise.all([root, sources].map((folder) => chmod(folder, 0o700)));
  const texts = new Map(pages.map((page) => [vaultPageName(page), vaultPageMarkdown(page)]));
  await writeChanged([...texts].map(([name, text]) => [path.join(sources, name), text]));
  // Pages that were deleted or renamed leave files behind. A page that becomes outdated changes
  // its name too, so its former file goes here.
  for (const entry of await readdir(sources, { withFileTypes: true })) {
    if (!entry.isFile() || !entry.name.endsWith(".md") || texts.has(entry.name)) continue;
    const file = path.join(sources, entry.name);
    leftAs.delete(file);
    await rm(file, { force: true });
  }
  await writeChanged([[path.join(root, "index.md"), vaultIndexMarkdown(pages)]]);
}
