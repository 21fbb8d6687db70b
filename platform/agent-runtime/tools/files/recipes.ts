import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { Session } from "../../sessions/session.ts";
import { fileKey, sharedFolder } from "./allowedFiles.ts";

/** Files that tell programs what to run, without being named in the command. */
const RECIPE = /^(?:package\.json|(?:gnu)?makefile|.+\.mk)$/i;
/** Programs load them, though the command may name only the one that does. */
const MODULE = /\.(?:py|[cm]?[jt]sx?|rb|p[lm]|php|lua)$/i;
const AT_TOP = ["package.json", "GNUmakefile", "makefile", "Makefile"];

/** By their names from the working folder, what was in them before. */
export type Originals = ReadonlyMap<string, string>;

const folderOf = (session: Session): string => sharedFolder(session, "recipes");

const readText = (file: string): Promise<string> => readFile(file, "utf8").catch(() => "");

/** Keeps how such a file was before the conversation's agents first changed it, for later answers too. */
export async function keepRecipe(session: Session, name: string, read: () => Promise<string>): Promise<void> {
  if (![RECIPE, MODULE].some((kind) => kind.test(path.basename(name)))) return;
  const kept = path.join(folderOf(session), fileKey(name.toLowerCase()));
  await mkdir(folderOf(session), { recursive: true, mode: 0o700 });
  const content = JSON.stringify({ name, original: await read() });
  await writeFile(kept, content, { flag: "wx", mode: 0o600 }).catch((failure: unknown) => {
    if (failureCode(failure) !== "EEXIST") throw failure;
  });
}

async function readKept(session: Session, kind: RegExp): Promise<Originals> {
  const names = await readdir(folderOf(session)).catch(() => []);
  const kept = await Promise.all(names.map((name) => readText(path.join(folderOf(session), name))));
  return new Map(
    kept.flatMap((content): [string, string][] => {
      const recipe = parseJson(content);
      const [name, original] = [valueAt(recipe, "name"), valueAt(recipe, "original")];
      return isString(name) && isString(original) && kind.test(path.basename(name)) ? [[name, original]] : [];
    }),
  );
}

/** All into which agents have written in this conversation. */
export const keptRecipes = (session: Session): Promise<Originals> => readKept(session, RECIPE);
export const keptModules = (session: Session): Promise<Originals> => readKept(session, MODULE);

/** Call before a command, and what this returns once it has run: programs write into these files, too. */
export async function watchRecipes(session: Session): Promise<() => Promise<void>> {
  const readAll = () => Promise.all(AT_TOP.map((name) => readText(path.join(session.cwd, name))));
  const before = await readAll();
  return async () => {
    const after = await readAll();
    for (const [index, name] of AT_TOP.entries()) {
      const original = before[index] ?? "";
      if (after[index] !== original) await keepRecipe(session, name, async () => original);
    }
  };
}
