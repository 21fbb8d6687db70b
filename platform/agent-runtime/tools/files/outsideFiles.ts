import { lstat, stat } from "node:fs/promises";
import path from "node:path";
import { isOnOtherComputer } from "@corvane/node/otherComputers.ts";
import type { Session } from "../../sessions/session.ts";
import type { Reach } from "../permits.ts";
import { unwrapCall } from "../toolSearch.ts";
import { isWithin } from "./paths.ts";
import { isPrivate } from "./privateFiles.ts";
import { typedPlacesOf } from "./typedPlaces.ts";

/** What people allow outside the working folder, by naming it or by one answer. All paths are resolved. */

interface Surroundings {
  readonly session: Session;
  /** The working folder. */
  readonly root: string;
  readonly home: string;
  /** A link in the working folder leads there, which may be anybody's. */
  readonly isLinked: boolean;
}

const readingFile = (file: string): string => `read file ${file}`;
const readingFolder = (folder: string): string => `read folder ${folder}`;
const makingFiles = (folder: string): string => `make files in ${folder}`;

function withFoldersAround(file: string): string[] {
  const parent = path.dirname(file);
  return parent === file ? [file] : [file, ...withFoldersAround(parent)];
}

/** The folder that somebody is asked about in a file's place; nothing where that is the file alone. */
async function folderOf({ root, home }: Surroundings, file: string): Promise<string | undefined> {
  // Nothing is looked up on another computer before somebody has agreed.
  const isElsewhere = isOnOtherComputer(root, file);
  const isFolder = isElsewhere
    ? path.extname(file) === ""
    : await stat(file).then(
        (found) => found.isDirectory(),
        () => false,
      );
  const folder = isFolder ? file : path.dirname(file);
  const parent = path.dirname(folder);
  // One file says nothing of all that a disk or a home folder holds.
  if (parent === folder || isWithin(folder, home)) return undefined;
  if (isElsewhere) return folder;
  const [own, outer] = await Promise.all(
    [stat(folder), stat(parent)].map((each) => each.catch(() => undefined)),
  );
  return own && own.dev === outer?.dev ? folder : undefined;
}

/** They name a file on a line of its own. */
const LISTING = ["run_command", "search_files", "list_files"];

/** Whether the agent has the path from what it has read, such as a file, mail or page. */
function isNamedByOthers({ conversation: { messages } }: Session, given: string): boolean {
  const calls = new Map(
    messages.flatMap((message) =>
      message.role === "assistant" ? message.tools.map((call) => [call.id, unwrapCall(call)] as const) : [],
    ),
  );
  const isListed = (text: string) => text.split("\n").some((line) => line.startsWith(given));
  return messages.some((message) => {
    if (message.role !== "tool" || !message.text.includes(given)) return false;
    const { name = "", input = "" } = calls.get(message.id) ?? {};
    const isOwn = input.includes(JSON.stringify(given).slice(1, -1));
    return !isOwn && !(LISTING.includes(name) && isListed(message.text));
  });
}

/** Whether a change there is asked about on its own: only others have named the place, or it is private. */
export const isOwnMatter = (
  { session, home, isLinked }: Surroundings,
  file: string,
  given: string,
): boolean =>
  isLinked || isPrivate(home, file) || [session, session.root].some((each) => isNamedByOthers(each, given));

/** How far a question about reading reaches; nothing where people have named what is read themselves. */
export async function reachOfReading(
  surroundings: Surroundings,
  file: string,
  given: string,
): Promise<Reach | undefined> {
  const { session, root, home, isLinked } = surroundings;
  const named = (await typedPlacesOf(session, root, file)).filter((place) => !isWithin(place.path, home));
  // What programs keep in the home folder is asked about on its own, unless it is named on its own.
  if (isPrivate(home, file)) {
    const isNamed = named.some((place) => !place.isUnsure && place.path === file);
    return isNamed
      ? undefined
      : { isReading: true, coveredBy: [readingFile(file)], allows: readingFile(file) };
  }
  if (named.some(({ isUnsure }) => !isUnsure)) return undefined;
  const isOthers = isLinked || [session, session.root].some((each) => isNamedByOthers(each, given));
  const folder = named[0]?.path ?? (isOthers ? undefined : await folderOf(surroundings, file));
  const coveredBy = [readingFile(file), ...withFoldersAround(file).map(readingFolder)];
  return folder === undefined
    ? { isReading: true, coveredBy, allows: readingFile(file) }
    : {
        isReading: true,
        coveredBy,
        allows: readingFolder(folder),
        facts: { covers: { kind: "reading", folder } },
      };
}

/** How far a question about a new file reaches; nothing for any other change. */
export async function reachOfMaking(
  { root, isLinked }: Surroundings,
  file: string,
): Promise<Reach | undefined> {
  if (isLinked || isOnOtherComputer(root, file)) return undefined;
  const isNew = await lstat(file).then(
    () => false,
    (failure: unknown) => (failure as NodeJS.ErrnoException).code === "ENOENT",
  );
  const folder = path.dirname(file);
  const allows = makingFiles(folder);
  return isNew
    ? { isReading: false, coveredBy: [allows], allows, facts: { covers: { kind: "newFiles", folder } } }
    : undefined;
}

/** Whoever has let an agent write a file has let it see what is in there. */
export const letRead = ({ consent }: Session, file: string): void => {
  consent.allowed.add(readingFile(file));
};
