import { execFile } from "node:child_process";
import { promisify } from "node:util";

/** The language tag of a POSIX locale such as `zh_CN.UTF-8`; none for the locale without a language. */
function languageTag(locale: string): string | undefined {
  const name = locale.replace(/[.@].*$/, "").replaceAll("_", "-");
  if (name === "" || name === "C" || name === "POSIX") return undefined;
  try {
    return Intl.getCanonicalLocales(name)[0];
  } catch {
    return undefined;
  }
}

/** In the order in which translations are looked up on a POSIX desktop. */
export function posixLanguages(environment: NodeJS.ProcessEnv): string[] {
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = environment;
  const locale = LC_ALL || LC_MESSAGES || LANG || "";
  const first = languageTag(locale);
  // Without a locale the language list is ignored.
  if (first === undefined) return [];
  const wanted = (LANGUAGE ?? "").split(":").map(languageTag);
  return [...new Set([...wanted, first])].filter((tag) => tag !== undefined);
}

/** Every platform request needs the languages and must not spawn a process each time. */
const SYSTEM_LANGUAGES_AGE_MS = 60_000;

/** The user's languages, in order of preference. */
export class PreferredLanguages {
  readonly #platform: NodeJS.Platform;
  readonly #own: readonly string[];
  /** macOS exposes them only through one of its own tools. */
  #system: readonly string[] = [];
  #readAt = -Infinity;

  constructor(platform: NodeJS.Platform, environment: NodeJS.ProcessEnv) {
    this.#platform = platform;
    this.#own = platform === "win32" ? [] : posixLanguages(environment);
  }

  list(): readonly string[] {
    if (this.#platform === "darwin") {
      // Refreshes the cache for the next call, in case the user changes them.
      if (performance.now() - this.#readAt > SYSTEM_LANGUAGES_AGE_MS) void this.read();
      if (this.#system.length > 0) return this.#system;
    }
    return this.#own.length > 0 ? this.#own : [navigator.language];
  }

  async read(): Promise<void> {
    if (this.#platform !== "darwin") return;
    this.#readAt = performance.now();
    try {
      const { stdout } = await promisify(execFile)("/usr/bin/defaults", ["read", "-g", "AppleLanguages"]);
      this.#system = stdout.match(/[A-Za-z][\w-]+/g) ?? [];
    } catch {
      // The languages known before stay.
    }
  }
}
