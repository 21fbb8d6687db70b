import { createHash } from "node:crypto";
import path from "node:path";
import { isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { Session } from "../../sessions/session.ts";
import type { Reach } from "../permits.ts";
import { LEADING } from "./knownPrograms.ts";
import { stagesOf } from "./shellWords.ts";

/** Which commands an order has to allow only once. */

const RUNNING = "run ";

/** They reach others, or may. */
const SENDING =
  /^(?:curl|wget|ssh|scp|sftp|rsync|ftp|telnet|nc|ncat|netcat|socat|mailx?|sendmail|mutt|msmtp|swaks|gh|glab|aws|gcloud|gsutil|az|kubectl|helm|terraform|ansible(?:-\w+)?|heroku|vercel|netlify|firebase|flyctl|wrangler|twine|osascript|open|xdg-open|start|start-process|saps|invoke-webrequest|invoke-restmethod|iwr|irm|send-mailmessage)$/i;
/** What a program, recipe or script is called that does so. */
const SENDING_NAME =
  /(?:^|[:_.-])(?:deploy|e?mail|invite|notify|post|publish|push|release|send|share|submit|sync|upload)(?:s|ed|ing)?(?:$|[:_.-])/i;
const SENDING_CODE =
  /\b(?:smtplib|requests|httpx|urllib\d?|aiohttp|http\.client|socket|paramiko|ftplib|boto3|fetch\s*\(|axios|XMLHttpRequest|nodemailer|https?\.(?:request|get)|net\.connect|WebSocket|Net::HTTP|curl|wget|sendmail|scp|Invoke-(?:WebRequest|RestMethod))\b/i;
const DELETING =
  /^(?:rm|rmdir|unlink|shred|srm|trash(?:-put)?|del|erase|rd|ri|remove-item|clear-content|mv|move|move-item|cp|copy|copy-item|dd|truncate|install)$/i;
const DELETING_GIT = /^(?:checkout|clean|mv|reset|restore|rm|stash|switch)$/;
const RECIPE_PROGRAM = /^(?:npm|pnpm|yarn|bun)$/i;
/** Of the words behind a program: later ones are names, such as that of a test. */
const NAMING_WORDS = 3;

const programOf = (word: string): string => path.win32.basename(word).replace(/\.(?:exe|cmd)$/i, "");

/** Whether each run is a matter of its own, as it sends, deletes or replaces something. */
function isOwnMatter(command: string, recipes: unknown, depth = 0): boolean {
  if (SENDING_CODE.test(command)) return true;
  for (const { words } of stagesOf(command, process.platform === "win32")) {
    const texts = words.map(({ text }) => text);
    const start = texts.findIndex((text) => !LEADING.test(text));
    const program = programOf(texts[start] ?? "");
    const named = texts.slice(start + 1).filter((text) => /^[\w:.-]+$/.test(text) && !text.startsWith("-"));
    const naming = named.slice(0, NAMING_WORDS);
    if (SENDING.test(program) || DELETING.test(program) || texts.includes("-delete")) return true;
    if (program === "git" && naming.some((word) => DELETING_GIT.test(word))) return true;
    if ([program, ...naming].some((word) => SENDING_NAME.test(word))) return true;
    if (!RECIPE_PROGRAM.test(program) || depth > 2) continue;
    const used = naming
      .flatMap((name) => [`pre${name}`, name, `post${name}`])
      .map((name) => valueAt(recipes, name));
    if (used.some((recipe) => isString(recipe) && isOwnMatter(recipe, recipes, depth + 1))) return true;
  }
  return false;
}

/**
 * A yes to a command covers the same one again, while the files that its card shows stay as they are. Nothing for one that is
 * asked about each time.
 */
export function reachOfCommand(
  input: { readonly command: string; readonly keepRunning?: boolean; readonly digests?: object },
  files: ReadonlyMap<string, unknown>,
  manifest: string,
): Reach | undefined {
  if (isOwnMatter(input.command, valueAt(parseJson(manifest), "scripts"))) return undefined;
  for (const [name, text] of files)
    if (SENDING_NAME.test(path.basename(name)) || !isString(text) || SENDING_CODE.test(text))
      return undefined;
  const allows =
    RUNNING +
    createHash("sha256")
      .update(JSON.stringify([input, ...files]))
      .digest("hex");
  return { isReading: false, coveredBy: [allows], allows, facts: { covers: { kind: "sameCommand" } } };
}

/** Once an agent has read what others have written, the files that it changes may be theirs. */
export function forgetCommands({ consent: { allowed } }: Session): void {
  for (const each of allowed) if (each.startsWith(RUNNING)) allowed.delete(each);
}
