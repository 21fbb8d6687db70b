import { stat } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { namesAtStart } from "@corvane/client-sdk/text/namedPaths.ts";
import type { Session } from "../../sessions/session.ts";
import { followLinks, isWithin } from "./paths.ts";

const SEPARATOR = process.platform === "win32" ? /[\\/]/ : /\//;

const isThere = (file: string): Promise<boolean> =>
  stat(file).then(
    () => true,
    () => false,
  );

/** Windows has two signs for it, and no case. */
const diskOf = (file: string): string => path.normalize(path.parse(file).root).toLowerCase();

/** As the system writes it, still with the rest of its line. */
function wholePath(root: string, typed: string): string {
  if (/^file:/i.test(typed)) {
    try {
      return fileURLToPath(/^\S*/.exec(typed)?.[0] ?? "");
    } catch {
      return "";
    }
  }
  // Terminals and file managers put them before blanks.
  const plain = process.platform === "win32" ? typed : typed.replace(/\\(?=[ '"()&])/g, "");
  if (plain.startsWith("~")) return homedir() + plain.slice(1);
  return path.isAbsolute(plain) ? plain : `${root}${path.sep}${plain}`;
}

/** What lies there, by the longest name that fits. */
async function findTyped(root: string, typed: string): Promise<string | undefined> {
  const whole = wholePath(root, typed);
  let folder = path.parse(whole).root;
  if (folder === "") return undefined;
  let rest = whole.slice(folder.length);
  for (;;) {
    const end = rest.search(SEPARATOR);
    const next = path.join(folder, rest.slice(0, end));
    if (end < 0 || !(await isThere(next + path.sep))) break;
    folder = next;
    rest = rest.slice(end + 1);
  }
  const [name = ""] = rest.split(SEPARATOR, 1);
  // Windows finds a name with a full stop behind it, too.
  for (const each of namesAtStart(name).filter((each) => process.platform !== "win32" || !each.endsWith(".")))
    if (await isThere(path.join(folder, each))) return path.join(folder, each);
  // Behind a folder's stroke, the sentence may go on.
  return /^(?:$|[^\p{L}\p{N}_.-])/u.test(name) ? folder : undefined;
}

export interface TypedPlace {
  readonly path: string;
  /** Somebody else may have written the message. */
  readonly isUnsure: boolean;
}

/** The places around a file that people have named in this conversation, as links lead there. */
export async function typedPlacesOf(session: Session, root: string, file: string): Promise<TypedPlace[]> {
  const found: TypedPlace[] = [];
  for (const [typed, isUnsure] of session.root.conversation.paths) {
    // Another computer is only asked for what lies there.
    if (diskOf(wholePath(root, typed)) !== diskOf(file)) continue;
    const place = await findTyped(root, typed);
    // Where agents work, they could have put a link.
    if (place === undefined || isWithin(root, place)) continue;
    const real = await followLinks(place).catch(() => undefined);
    if (real !== undefined && isWithin(real, file)) found.push({ path: real, isUnsure });
  }
  return found;
}
