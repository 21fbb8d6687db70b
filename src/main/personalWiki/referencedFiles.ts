import { randomUUID } from "node:crypto";
import type { WikiAsset } from "./ports.ts";

interface LocalFile {
  readonly name: string;
  /** The real path, which the resolver has allowed to be read. */
  readonly path: string;
}

interface ReferencedFiles {
  readonly bodyMarkdown: string;
  readonly assets: readonly WikiAsset[];
  readonly assetDirectory?: string;
}

const FENCE = /^ {0,3}(`{3,}|~{3,})/;
const CODE_SPAN = /(?<!`)`([^`\r\n]+)`(?!`)/g;
const LOCAL_PATH = /^(?:[a-z]:[\\/]|\\\\|\/|file:\/\/|\.[\\/])/i;

const linkLabel = (name: string) =>
  name.replaceAll("&", "&amp;").replaceAll("[", "&#91;").replaceAll("]", "&#93;");

/** The lines with the paths that a note names outside code blocks and quotes, and all others. */
function* markdownLines(body: string): Generator<{ readonly line: string; readonly isText: boolean }> {
  let fence = "";
  for (const line of body.split(/(?<=\n)/)) {
    const mark = FENCE.exec(line)?.[1] ?? "";
    const isFence = mark !== "" && (fence === "" || (mark[0] === fence[0] && mark.length >= fence.length));
    yield { line, isText: !isFence && fence === "" && !/^\s*>/.test(line) };
    if (isFence) fence = fence === "" ? mark : "";
  }
}

/**
 * Turns the local files that an agent's note names in code spans into attachments of the note. The resolver
 * decides which may be read; a path that it refuses stays text.
 */
export async function preparePersonalWikiReferencedFiles(
  body: string,
  resolveFile: (path: string) => Promise<LocalFile>,
  existingAssets: readonly WikiAsset[] = [],
  existingDirectory?: string,
): Promise<ReferencedFiles> {
  if (existingAssets.length > 0 && existingDirectory === undefined)
    throw new Error("WORKBENCH_WIKI_ARCHIVE_MEDIA_UNAVAILABLE");
  const assets = [...existingAssets];
  let assetDirectory = existingDirectory;

  async function linkTo(span: string, content: string): Promise<string> {
    const file = await resolveFile(content).catch(() => undefined);
    if (!file) return span;
    let asset = assets.find(({ sourcePath }) => sourcePath === file.path);
    if (!asset) {
      const extension = /\.[a-z0-9]+$/i.exec(file.name)?.[0].toLowerCase() ?? ".bin";
      asset = { sourcePath: file.path, name: `file-${assets.length + 1}${extension}` };
      assets.push(asset);
    }
    assetDirectory ??= `_conversation-assets-${randomUUID()}`;
    return `[${linkLabel(file.name)}](<${assetDirectory}/${asset.name}>)`;
  }

  let text = "";
  for (const { line, isText } of markdownLines(body)) {
    let end = 0;
    for (const { 0: span, 1: content = "", index } of isText ? line.matchAll(CODE_SPAN) : []) {
      const path = content.trim();
      text += line.slice(end, index) + (LOCAL_PATH.test(path) ? await linkTo(span, path) : span);
      end = index + span.length;
    }
    text += line.slice(end);
  }
  return { bodyMarkdown: text, assets, ...(assetDirectory !== undefined && { assetDirectory }) };
}
