import {
  isMarkdownPath,
  joinWikiPath,
  nameOfWikiPath,
  parentOfWikiPath,
  stemOfWikiName,
} from "@corvane/client-sdk/personalWiki/paths.ts";
import type { PersonalWikiEntry } from "./types.ts";

const PREVIEWED =
  /^(?:image|audio|video|text)\/|^application\/(?:pdf|json|xml|msword|rtf|vnd\.(?:ms-(?:excel|powerpoint)|openxmlformats-officedocument\.))/;
const EMBEDDED = /^(?:image|audio|video)\/|^application\/pdf$/;

/** Whether the page can show it. Everything else opens with the system's application. */
export const isWikiPreviewableFile = ({ kind, mediaType }: PersonalWikiEntry): boolean =>
  kind === "FILE" && PREVIEWED.test(mediaType);

/** Whether a note can show it between its lines. */
export const isWikiEmbeddableFile = ({ kind, mediaType }: PersonalWikiEntry): boolean =>
  kind === "FILE" && EMBEDDED.test(mediaType);

/** As people call it: notes go without their ending. */
export const wikiEntryTitle = ({ kind, name }: Pick<PersonalWikiEntry, "kind" | "name">): string =>
  kind === "MARKDOWN" ? stemOfWikiName(name) : name;

export const wikiPathTitle = (path: string): string =>
  isMarkdownPath(path) ? stemOfWikiName(nameOfWikiPath(path)) : nameOfWikiPath(path);

export const wikiFolderText = (path: string): string => parentOfWikiPath(path).replaceAll("/", " / ");

/** Where a renamed entry is found. Notes keep an ending. */
export function renamedWikiPath({ kind, parentPath }: PersonalWikiEntry, name: string): string {
  return joinWikiPath(parentPath, kind === "MARKDOWN" && !isMarkdownPath(name) ? `${name}.md` : name);
}

/** The outermost first. */
export const foldersAbove = (path: string): readonly string[] =>
  path
    .split("/")
    .slice(0, -1)
    .map((_name, index, names) => names.slice(0, index + 1).join("/"));
