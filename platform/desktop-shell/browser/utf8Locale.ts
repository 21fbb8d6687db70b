import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";

/** Most systems have it here, and asking for all that are installed delays the window. */
const COMMON_LOCALE = { name: "C.utf8", folder: "/usr/lib/locale/C.utf8" };

/** Asked once, and waited for: a later answer would come only after the modules that load meanwhile. */
function askLocale(question: string, environment: NodeJS.ProcessEnv) {
  const { stdout, stderr } = spawnSync("locale", [question], {
    env: environment,
    encoding: "utf8",
    timeout: 2000,
  });
  return { answer: stdout ?? "", isComplete: !stderr };
}

/**
 * On Linux the browser ends when a file whose name its locale can't write is dropped on a window, and a locale
 * that isn't installed counts as plain ASCII. The user's own stays wherever it works: input methods go by it.
 */
export function withUtf8Locale(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LC_MESSAGES, LANG, LANGUAGE } = environment;
  const { answer, isComplete } = askLocale("charmap", environment);
  if (answer.trim() === "UTF-8") {
    // One missing category, such as the dates', makes the browser drop them all.
    return isComplete ? environment : { ...environment, LC_ALL: LC_ALL || LC_CTYPE || LANG };
  }
  const isCommon = environment.LOCPATH === undefined && existsSync(COMMON_LOCALE.folder);
  const installed = (isCommon ? COMMON_LOCALE.name : askLocale("-a", environment).answer)
    .split("\n")
    .filter((name) => /\.utf-?8$/i.test(name));
  return {
    ...environment,
    LC_ALL: installed.find((name) => name.startsWith("C.")) ?? installed[0] ?? "C.UTF-8",
    // The browser's own texts stay in the user's language.
    LANGUAGE: LANGUAGE || LC_ALL || LC_MESSAGES || LANG,
  };
}
