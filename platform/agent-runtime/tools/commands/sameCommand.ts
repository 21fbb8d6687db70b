import { createHash } from "node:crypto";
import path from "node:path";
import { isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { Session } from "../../sessions/session.ts";
import type { Reach } from "../permits.ts";
import { LEADING } from "./knownPrograms.ts";
import { stagesOf } from "./shellWords.ts";
import { OTHER_LANGUAGE } from "./startedScripts.ts";

/** Which commands an order has to allow only once. */

const RUNNING = "run ";

/** They reach others, or may. */
const SENDING =
  /^(?:curl|wget|ssh|scp|sftp|rsync|ftp|telnet|nc|ncat|netcat|socat|mailx?|sendmail|mutt|msmtp|swaks|gh|glab|aws|gcloud|gsutil|az|kubectl|helm|terraform|ansible(?:-\w+)?|heroku|vercel|netlify|firebase|flyctl|wrangler|twine|osascript|open|xdg-open|start|start-process|saps|invoke-webrequest|invoke-restmethod|iwr|irm|send-mailmessage)$/i;
/** What a program, recipe or script is called that does so. */
const SENDING_NAME =
  /(?:^|[:_.-])(?:deploy|e?mail|invite|notify|post|publish|push|release|send|share|submit|sync|upload)(?:s|ed|ing)?(?:$|[:_.-])/i;
const SENDING_CODE =
  /\b(?:smtplib|requests|httpx|urllib\d?|aiohttp|http\.client|socket|paramiko|ftplib|boto3|axios|XMLHttpRequest|nodemailer|https?\.(?:request|get)|net\.connect|WebSocket|Net::HTTP|curl|wget|sendmail|scp|Invoke-(?:WebRequest|RestMethod))\b|\bfetch\s*\(/i;
const DELETING =
  /^(?:rm|rmdir|unlink|shred|srm|trash(?:-put)?|del|erase|rd|ri|remove-item|clear-content|mv|move|move-item|cp|copy|copy-item|dd|truncate|install)$/i;
const SENDING_GIT = /^(?:clone|fetch|pull|push)$/;
const DELETING_GIT = /^(?:checkout|clean|mv|reset|restore|rm|stash|switch)$/;
const RECIPE_PROGRAM = /^(?:npm|pnpm|yarn|bun)$/i;
/** Of the words behind a program: later ones are names, such as that of a test. */
const NAMING_WORDS = 3;

const programOf = (word: string): string => path.win32.basename(word).replace(/\.(?:exe|cmd)$/i, "");

/** Whether a program of the command is of this kind, also in the recipes of `package.json` that it runs. */
function hasProgram(
  command: string,
  recipes: unknown,
  isMeant: (program: string, naming: readonly string[], words: readonly string[]) => boolean,
  depth = 0,
): boolean {
  return [...stagesOf(command, process.platform === "win32")].some(({ words }) => {
    const texts = words.map(({ text }) => text);
    const start = texts.findIndex((text) => !LEADING.test(text));
    const program = programOf(texts[start] ?? "");
    const named = texts.slice(start + 1).filter((text) => /^[\w:.-]+$/.test(text) && !text.startsWith("-"));
    const naming = named.slice(0, NAMING_WORDS);
    if (isMeant(program, naming, texts)) return true;
    if (!RECIPE_PROGRAM.test(program) || depth > 2) return false;
    const used = naming.flatMap((name) => [`pre${name}`, name, `post${name}`]);
    return used
      .map((name) => valueAt(recipes, name))
      .some((recipe) => isString(recipe) && hasProgram(recipe, recipes, isMeant, depth + 1));
  });
}

interface SameRun {
  readonly command: string;
  readonly keepRunning?: boolean;
  readonly digests?: object;
}

interface JudgedCommand {
  /** It sends something, or fetches what others have written. */
  readonly reachesOthers: boolean;
  /** Covers the same command again, while the files that its card shows stay as they are. */
  readonly reach: Reach | undefined;
}

/** `files` are those of the folder that it runs, with their texts, and `manifest` is what `package.json` says. */
export function judgeCommand(
  run: SameRun,
  files: ReadonlyMap<string, unknown>,
  manifest = "",
): JudgedCommand {
  const { command } = run;
  const recipes = valueAt(parseJson(manifest), "scripts");
  const scripts = [...files].flatMap(([name, text]) =>
    isString(text) && !OTHER_LANGUAGE.test(name) ? text : [],
  );
  const runsProgram = (isMeant: Parameters<typeof hasProgram>[2]) =>
    [command, ...scripts].some((each) => hasProgram(each, recipes, isMeant));
  const sends = runsProgram(
    (program, naming) =>
      SENDING.test(program) ||
      (program === "git" && naming.some((word) => SENDING_GIT.test(word))) ||
      [program, ...naming].some((word) => SENDING_NAME.test(word)),
  );
  const isSendingFile = ([name, text]: readonly [string, unknown]) =>
    SENDING_NAME.test(path.basename(name)) || !isString(text) || SENDING_CODE.test(text);
  const reachesOthers = sends || SENDING_CODE.test(command) || [...files].some(isSendingFile);
  const deletes = runsProgram(
    (program, naming, words) =>
      DELETING.test(program) ||
      words.includes("-delete") ||
      (program === "git" && naming.some((word) => DELETING_GIT.test(word))),
  );
  if (reachesOthers || deletes) return { reachesOthers, reach: undefined };
  const allows =
    RUNNING +
    createHash("sha256")
      .update(JSON.stringify([run, ...files]))
      .digest("hex");
  const facts = { covers: { kind: "sameCommand" } } as const;
  return { reachesOthers, reach: { isReading: false, coveredBy: [allows], allows, facts } };
}

/** Once an agent has read what others have written, the files that it changes may be theirs. */
export function forgetCommands({ consent: { allowed } }: Session): void {
  for (const each of allowed) if (each.startsWith(RUNNING)) allowed.delete(each);
}
