import { lstat, readdir, realpath } from "node:fs/promises";
import path from "node:path";
import { isOnOtherComputer } from "@corvane/node/otherComputers.ts";
import { usualSigns } from "@corvane/client-sdk/text/usualSigns.ts";
import { isWithin } from "./paths.ts";

const HAS_LOOKALIKES = /[\s'"`-]|\P{ASCII}/u;
/** Names that look the same are the same then. Mac computers store "ü" as two signs. */
export const asModelsWrite = (name: string) => usualSigns(name.normalize());

/**
 * Models write the usual blanks, quotes and accents where a name has others, such as the narrow blank before the "PM" of
 * a Mac's screenshots. Of what isn't in the folder, this is the one thing there that looks the same. Only reading may
 * take it for what was meant.
 */
export async function findLookalike(folder: string, given: string): Promise<string | undefined> {
  const root = await realpath(folder);
  const meant = path.resolve(root, given);
  if (!HAS_LOOKALIKES.test(given) || !isWithin(root, meant) || isOnOtherComputer(root, meant))
    return undefined;
  if (await lstat(meant).catch(() => undefined)) return undefined;
  let found = root;
  for (const name of path.relative(root, meant).split(path.sep)) {
    // oxlint-disable-next-line no-await-in-loop -- each folder is in the one before it
    const names = await readdir(found).catch((): string[] => []);
    const alike = names.includes(name)
      ? [name]
      : names.filter((each) => asModelsWrite(each) === asModelsWrite(name));
    if (alike.length !== 1) return undefined;
    found = path.join(found, ...alike);
    // Where a link leads is looked at only once that is allowed.
    // oxlint-disable-next-line no-await-in-loop
    if ((await realpath(found).catch(() => "")) !== found) return undefined;
  }
  return found;
}

/** As tools take it: models can't write its signs otherwise. */
export const spelledOut = (name: string): string =>
  JSON.stringify(name).replace(/[^\p{L}\p{N}\x20-\x7e]/gu, (sign) =>
    sign
      .split("")
      .map((unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`)
      .join(""),
  );
