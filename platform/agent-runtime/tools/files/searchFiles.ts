import { readdir, realpath, stat } from "node:fs/promises";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { copiesFolder } from "../../sessions/attachedFolders.ts";
import type { Session } from "../../sessions/session.ts";
import { choice, flag, optional, text } from "../input.ts";
import { attachedName } from "./attachedName.ts";
import { isWithin } from "./paths.ts";
import { ATTACHMENTS, authorizePath, homeFolder } from "./places.ts";
import { isPrivate } from "./privateFiles.ts";
import { runSearch, type Found } from "./runSearch.ts";
import type { AttachedPlace, SearchOrder } from "./search.thread.ts";
import { MAX_OUTPUT_LENGTH, shortenResult } from "../shortenResult.ts";
import { defineTool, fileFailure, type ToolContext } from "../tool.ts";

/** All that is found, if need be in a file. */
export async function foundText({ turn }: ToolContext, found: readonly Found[]): Promise<string> {
  const lines = found.flatMap((each) => each.lines).join("\n");
  const remarks = found.flatMap((each) => each.remarks);
  const text = await shortenResult(turn.session, lines, MAX_OUTPUT_LENGTH);
  const isPart = found.some((each) => each.left.length > 0);
  return [text || (isPart ? "(Nothing is found so far.)" : "(Nothing is found.)"), ...remarks].join("\n");
}

interface Search {
  readonly query: string;
  readonly inNames: boolean;
  readonly isPattern: boolean;
  readonly path: string;
  readonly files?: string | undefined;
}

async function fileAt(address: string | undefined): Promise<string | undefined> {
  try {
    return address === undefined ? undefined : await realpath(fileURLToPath(address));
  } catch {
    return undefined;
  }
}

interface SearchedAttachment extends AttachedPlace {
  readonly message?: number | undefined;
}

/** The user's attachments that don't lie among the working folder's own files, and are no copies of these. */
async function attachedBeside(root: string, session: Session): Promise<SearchedAttachment[]> {
  const copies = copiesFolder(session);
  const folders = await readdir(copies).catch(() => []);
  const attached = [...session.conversation.attachments].map(async ([address, { source, message }]) => {
    const [file, original] = await Promise.all([fileAt(address), fileAt(source)]);
    const isHere = (each: string | undefined) =>
      each !== undefined && isWithin(root, each) && !ATTACHMENTS.test(each);
    return file === undefined || isHere(file) || isHere(original) ? [] : { path: file, message };
  });
  const inFolders = folders.map((name) => ({ path: path.join(copies, name) }));
  return [...(await Promise.all(attached)).flat(), ...inFolders].map((place) => ({
    ...place,
    name: (isWithin(root, place.path) ? path.relative(root, place.path) : place.path)
      .split(path.sep)
      .join("/"),
  }));
}

/** A contract's new version often has the old one's name, and may not say any more what is found in that. */
function earlierNote(attached: readonly SearchedAttachment[], lines: readonly string[]): string[] {
  const latest = new Map(attached.map((each) => [attachedName(each.path), each]));
  return attached.flatMap((each) => {
    const later = latest.get(attachedName(each.path));
    // Several files of one message may have the same name, too.
    const isEarlier =
      each.message !== undefined && later?.message !== undefined && each.message < later.message;
    return isEarlier && lines.some((line) => line.startsWith(each.name))
      ? `(${each.name} was attached earlier than ${later.name})`
      : [];
  });
}

/** How a command finds and names things. */
interface ExactSearch {
  readonly startName: string;
  readonly isCased: boolean;
  readonly hasNames: boolean;
  readonly hasNumbers: boolean;
}

/** Nothing if an exact search, which finds what a command would, may not look everywhere. */
export async function searchPlace(
  context: ToolContext,
  { path: given, files, ...wanted }: Search,
  exact?: ExactSearch,
): Promise<Found | undefined> {
  const place = await authorizePath(context, given, "read", "search");
  await stat(place.path).catch((failure: unknown) => {
    throw fileFailure(place.name, failure);
  });
  const home = await homeFolder();
  // Whoever is asked about an attached contract looks for its words without naming it.
  const attached = place.name === "." && !exact ? await attachedBeside(place.path, context.turn.session) : [];
  const order: SearchOrder = {
    startName: place.name === "." ? "" : place.name,
    attached,
    isCased: false,
    hasNames: true,
    hasNumbers: true,
    ...exact,
    ...wanted,
    start: place.path,
    files,
    isExact: exact !== undefined,
    locale: context.turn.locale,
    home: isPrivate(home, place.path) ? undefined : home,
  };
  const found = await runSearch(order, context);
  context.signal.throwIfAborted();
  return found && { ...found, remarks: [...found.remarks, ...earlierNote(attached, found.lines)] };
}

export const searchFiles = defineTool({
  name: "search_files",
  kind: "search",
  isReadOnly: true,
  description:
    "Searches all files below a folder, documents too, by what is in them or by their names. In the working folder, it also looks into what the user has attached. Found lines come as they stand there, after the file's name and their number. Capital letters don't matter. Folders of others' files, such as .git and node_modules, and what programs keep in the home folder are only searched when they are named.",
  fields: {
    query: text('The text to find, or a regular expression. For names also as in "*.csv" or "src/*.ts".'),
    in: optional(choice(["contents", "names"], "Where to look; in the contents unless given.")),
    pattern: optional(flag("Whether the query is a regular expression.")),
    path: optional(text("The folder or file to search, from the working folder.")),
    files: optional(text('Only files whose names fit, as in "*.ts" or "docs/**/*.md".')),
  },
  title: ({ query: name }, translate) => translate("search", { name }),
  async run({ query, in: where, pattern = false, path: given = ".", files }, context) {
    const wanted = { query, inNames: where === "names", isPattern: pattern, path: given, files };
    const found = await searchPlace(context, wanted);
    return { text: await foundText(context, found ? [found] : []) };
  },
});
