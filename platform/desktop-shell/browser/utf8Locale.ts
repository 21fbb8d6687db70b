import { execFile } from "node:child_process";

const askLocale = (question: string, env: NodeJS.ProcessEnv) =>
  new Promise<{ readonly answer: string; readonly isComplete: boolean }>((resolve) => {
    execFile("locale", [question], { env, timeout: 2000 }, (_failure, stdout, stderr) =>
      resolve({ answer: stdout, isComplete: !stderr }),
    );
  });

/**
 * What the browser's environment needs besides the user's own: on Linux it ends when a file whose name its locale
 * can't write is dropped on a window, and a locale that isn't installed counts as plain ASCII. The user's own stays
 * wherever it works: input methods go by it.
 */
export async function utf8Locale(environment: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv> {
  const { LC_ALL, LC_CTYPE, LC_MESSAGES, LANG, LANGUAGE } = environment;
  const { answer, isComplete } = await askLocale("charmap", environment);
  // One missing category, such as the dates', makes the browser drop them all.
  if (answer.trim() === "UTF-8") return isComplete ? {} : { LC_ALL: LC_ALL || LC_CTYPE || LANG };
  const { answer: names } = await askLocale("-a", environment);
  const installed = names.split("\n").filter((name) => /\.utf-?8$/i.test(name));
  return {
    LC_ALL: installed.find((name) => name.startsWith("C.")) ?? installed[0] ?? "C.UTF-8",
    // The browser's own texts stay in the user's language.
    LANGUAGE: LANGUAGE || LC_ALL || LC_MESSAGES || LANG,
  };
}
