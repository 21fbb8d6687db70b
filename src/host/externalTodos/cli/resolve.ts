/*
 * Finds the entry script of a usable command-line tool by trying folders of global modules in a
 * fixed order: the managed prefixes, then the directories of the search path, then the answer of
 * `npm root -g`. Each candidate goes through `examine`, which resolves links, checks the manifest
 * and runs the script. A broken candidate doesn't end the search, but it decides which error is
 * thrown when nothing is found. Failures that don't count as broken end the search at once.
 */
import { readFile, realpath, stat } from "node:fs/promises";
import path from "node:path";
import { executeOstrelCli, ostrelCliAuthorizationUrl } from "@corvane/assistant-runtime/ostrel-kelt/cli.ts";
import { isOstrelCliSetupRequired } from "@corvane/assistant-runtime/ostrel-kelt/cliSetup.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { OstrelCliInstallationFailure } from "../../../main/externalTodos/cliInstallation.ts";
import {
  CLI_PACKAGE,
  cliCommand,
  cliEntry,
  globalModules,
  isFile,
  managedEntry,
  pathDirectories,
  prefixOf,
  toolLocations,
  type OstrelCliOptions,
} from "./layout.ts";
import { findUserNpm, PROBE_TIMEOUT_MS } from "./npm.ts";
import { INSTALLATION_INVALID, INSTALLATION_REQUIRED, runStep, versionLines } from "./steps.ts";

/** Reserved for such uses: an address there leads nowhere. */
const PLACEHOLDER_ORIGIN = "https://ostrel-work-cli.invalid";

const MISSING = ["ENOENT", "ENOTDIR"];
const NO_MODULE = ["MODULE_NOT_FOUND", "ERR_MODULE_NOT_FOUND"];

const invalid = () => new Error(INSTALLATION_INVALID);

/**
 * Runs the script twice: it must print a version line, then build an authorization URL on the
 * origin it was given. A script that ignores that origin fails the second check.
 */
async function verifyEntry(entry: string): Promise<void> {
  const { ok, output } = await executeOstrelCli({
    entry,
    args: ["--version"],
    purpose: "desktop-cli-version",
    signal: AbortSignal.timeout(PROBE_TIMEOUT_MS),
  });
  if (!ok || versionLines(output).length === 0) throw invalid();
  const url = await ostrelCliAuthorizationUrl(PLACEHOLDER_ORIGIN, "", entry);
  if (!URL.canParse(url) || new URL(url).origin !== PLACEHOLDER_ORIGIN) throw invalid();
}

/** Nothing where the tool is missing; fails for one that can't be used. */
async function examine(
  options: OstrelCliOptions,
  modules: string,
  prefix?: string,
): Promise<string | undefined> {
  const folder = await realpath(path.join(modules, CLI_PACKAGE)).catch((failure: unknown) => {
    // On Windows an `UNKNOWN` failure counts as absent too. Other codes, such as `EACCES`, are
    // passed on.
    const absent = options.platform === "win32" ? [...MISSING, "UNKNOWN"] : MISSING;
    if (absent.includes(failureCode(failure) ?? "")) return undefined;
    throw failure;
  });
  if (folder === undefined) return undefined;
  const entry = path.join(folder, "dist", "index.js");
  // A link could lead to a program that nobody has installed.
  if (prefix !== undefined && managedEntry(options, await realpath(prefix)) !== entry) throw invalid();
  const manifest = parseJson(await readFile(path.join(folder, "package.json"), "utf8"));
  // `folder` is already resolved, so a link at `dist` or `index.js` makes the two paths differ and
  // the tool is refused.
  const isOurs = valueAt(manifest, "name") === CLI_PACKAGE && (await realpath(entry)) === entry;
  if (!isOurs || !(await stat(entry)).isFile()) throw invalid();
  await verifyEntry(entry);
  return entry;
}

const isBroken = (failure: unknown) =>
  isOstrelCliSetupRequired(failure) ||
  [...MISSING, ...NO_MODULE].includes(failureCode(failure) ?? "") ||
  (failure instanceof Error && failure.message === "OSTREL_KELT_CLI_DEPENDENCY_INVALID");

/**
 * Gives undefined when no npm is found or npm fails for lack of a file or module. An answer that
 * isn't a single absolute path becomes a failure with another reason, which ends the whole search.
 */
async function userModules(options: OstrelCliOptions): Promise<string | undefined> {
  try {
    return await runStep("npm root -g", async () => {
      const npm = await findUserNpm(options);
      const root = await npm?.(["root", "-g"], true);
      if (root !== undefined && (!path.isAbsolute(root) || /[\r\n]/.test(root))) throw invalid();
      return root;
    });
  } catch (failure) {
    const isAbsent =
      failure instanceof OstrelCliInstallationFailure && [...MISSING, ...NO_MODULE].includes(failure.reason);
    if (isAbsent) return undefined;
    throw failure;
  }
}

/** The entry script of an installed tool that works: the product's own first, then the user's. */
export async function resolveInstalledOstrelCli(options: OstrelCliOptions): Promise<string> {
  // Several directories can lead to one module folder. Skipping known ones also keeps a managed
  // folder that failed its prefix check from being tried again through the search path without
  // that check.
  const examined = new Set<string>();
  let isAnyBroken = false;
  async function find(modules: string, prefix?: string): Promise<string | undefined> {
    if (examined.has(modules)) return undefined;
    examined.add(modules);
    try {
      return await examine(options, modules, prefix);
    } catch (failure) {
      if (!isBroken(failure)) throw failure;
      isAnyBroken = true;
      return undefined;
    }
  }

  const { npmPrefix, node } = toolLocations(options) ?? {};
  for (const prefix of [npmPrefix, node]) {
    const entry = prefix && (await find(globalModules(options, prefix), prefix));
    if (entry) return entry;
  }
  for (const directory of pathDirectories(options)) {
    if (!(await isFile(cliCommand(options, directory)))) continue;
    const entry = await find(globalModules(options, prefixOf(options, directory)));
    if (entry) return entry;
  }
  const modules = await userModules(options);
  const entry = modules && (await find(modules));
  if (entry) return entry;
  // Invalid means that a candidate was there but broken, required that none was.
  throw new Error(isAnyBroken ? INSTALLATION_INVALID : INSTALLATION_REQUIRED);
}

/**
 * A failed lookup gives undefined, which equals no entry, so the answer is false. `entry` must
 * already be free of links, as `resolveInstalledOstrelCli` returns it.
 */
export const isEntryOf = async (options: OstrelCliOptions, prefix: string, entry: string) =>
  (await realpath(cliEntry(globalModules(options, prefix))).catch(() => undefined)) === entry;
