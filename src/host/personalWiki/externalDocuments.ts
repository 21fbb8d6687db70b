/*
 * Lets Markdown files outside the wikis be read, saved, copied and shown by a random id. Entries
 * come from `register` alone, which resolves the real path and checks it against the allowed
 * folders; reading, saving, showing and following links then look the file up again through
 * `find`. The entries live in memory, so an id is valid only for the object that gave it out.
 */
import { randomUUID } from "node:crypto";
import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import { markdownDocumentLinkPath } from "@corvane/client-sdk/text/markdownLinks.ts";
import { localMarkdown, requireDateTime, requireUuid } from "../../main/personalWiki/inputs.ts";
import type { ExternalMarkdownDocuments } from "../../main/personalWiki/ports.ts";
import { isMarkdownPath } from "@corvane/client-sdk/personalWiki/paths.ts";
import type { ExternalMarkdownDocument } from "../../shared/personalWiki/records.ts";
import { isInside } from "../files/containment.ts";
import type { ShellExternalMarkdownWindowManager } from "./externalMarkdownWindow.ts";
import { writeNoteCopy } from "./repository/notes.ts";
import { readMarkdownFile, saveMarkdownFile, type MarkdownFile } from "./markdownFiles.ts";

const INVALID = "DESKTOP_PERSONAL_WIKI_EXTERNAL_DOCUMENT_INVALID";
const DENIED = "DESKTOP_PERSONAL_WIKI_EXTERNAL_DOCUMENT_DENIED";

interface Source {
  readonly path: string;
  /** The folders inside which its links may lead. */
  readonly roots: Set<string>;
}

/**
 * A root isn't below itself, so a folder never counts as a file inside it.
 */
const isBelow = (root: string, file: string) => root !== file && isInside(root, file);

function requireFile(isFile: boolean): void {
  if (!isFile) throw new Error(INVALID);
}

/** Markdown files outside every wiki. Following links never widens what can be read. */
export function createExternalMarkdownDocuments(
  window: Pick<ShellExternalMarkdownWindowManager, "open" | "reportUnsavedText">,
): ExternalMarkdownDocuments {
  const sources = new Map<string, Source>();

  async function register(file: string, roots?: readonly string[]): Promise<string> {
    requireFile(path.isAbsolute(file) && isMarkdownPath(file));
    const real = await realpath(file);
    // The real path is checked again, since a link named `note.md` may lead to a file of another
    // kind.
    requireFile(isMarkdownPath(real) && (await stat(real)).isFile());
    const allowed = roots ?? [path.dirname(real)];
    // Tests where the file really lies, so a link inside an allowed folder can't lead out of it.
    if (!allowed.some((root) => isBelow(root, real))) throw new Error(DENIED);
    // A file that is already known keeps its id and gains the new roots. If `/docs/a/x.md` was
    // opened directly, it has `/docs/a`; reached by a link from `/docs/y.md`, it has `/docs` as
    // well.
    const [id, known] = [...sources].find(([, source]) => source.path === real) ?? [randomUUID()];
    sources.set(id, { path: real, roots: new Set([...(known?.roots ?? []), ...allowed]) });
    return id;
  }

  async function find(sourceId: string): Promise<Source> {
    requireUuid(sourceId);
    const source = sources.get(sourceId);
    // Something else may have taken the file's place, such as a link.
    if (!source || (await realpath(source.path)) !== source.path) throw new Error(DENIED);
    return source;
  }

  const describe = (sourceId: string, file: string, content: MarkdownFile): ExternalMarkdownDocument => ({
    ...content,
    sourceId,
    repositoryId: `external:${sourceId}`,
    path: file,
  });

  async function read(sourceId: string): Promise<ExternalMarkdownDocument> {
    const { path: file } = await find(sourceId);
    return describe(sourceId, file, await readMarkdownFile(file, INVALID));
  }

  return {
    authorize: (file) => register(file),

    async authorizeLink(sourceId, href) {
      const source = await find(sourceId);
      const linked = markdownDocumentLinkPath(href);
      if (linked === undefined) throw new Error(INVALID);
      const target = path.resolve(path.dirname(source.path), linked);
      // Only the roots that hold the target are passed on, so a linked file never gets more than
      // its source had. From `/docs/y.md` with the root `/docs`, `a/x.md` is allowed, while
      // `../x.md` resolves to `/x.md` and is denied.
      const roots = [...source.roots].filter((root) => isBelow(root, target));
      if (roots.length === 0) throw new Error(DENIED);
      const id = await register(target, roots);
      // One that can't be shown opens no window.
      await read(id);
      return id;
    },

    read,

    async save(sourceId, bodyMarkdown, expectedModifiedAt) {
      const { path: file } = await find(sourceId);
      const saved = await saveMarkdownFile(
        file,
        localMarkdown(bodyMarkdown),
        requireDateTime(expectedModifiedAt),
      );
      return describe(sourceId, file, saved);
    },

    async saveCopy(sourceId, title, bodyMarkdown) {
      requireUuid(sourceId);
      const source = sources.get(sourceId);
      // For an unknown id this is ".", which is never looked up, as the check below stops at the
      // missing source first.
      const folder = path.dirname(source?.path ?? "");
      // The file itself may be gone.
      if (!source || (await realpath(folder)) !== folder) throw new Error(DENIED);
      const name = await writeNoteCopy(folder, { title, bodyMarkdown: localMarkdown(bodyMarkdown) });
      // The copy takes over all roots, so its links lead as far as those of the original.
      return register(path.join(folder, name), [...source.roots]);
    },

    async show(sourceId) {
      // The lookup comes first, so a file that was moved or replaced opens no window.
      await window.open(sourceId, path.basename((await find(sourceId)).path));
    },

    reportUnsavedText: (hasUnsavedText) => window.reportUnsavedText(hasUnsavedText),
  };
}
