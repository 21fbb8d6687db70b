import { existsSync } from "node:fs";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import {
  DEVELOPMENT_PACKAGE_NAME,
  DEVELOPMENT_PATCH_NAME,
} from "@corvane/client-sdk/quickCreate/development.ts";
import {
  parseDevelopmentPackage,
  type DevelopmentPackage,
} from "@corvane/client-sdk/quickCreate/developmentPackage.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import { applyEarlierChanges, type EarlierChanges } from "./earlierChanges.ts";

export const REPOSITORY_FOLDER = "repository";

export interface Repository {
  /** Of the package. */
  readonly fileId: string;
  /** Kept, since the agent can change or remove the file that it came from. */
  readonly source: DevelopmentPackage;
  readonly folder: string;
  readonly name: string;
  readonly baseCommit: string;
  /** By absolute path, so that only what the agent changes is delivered. */
  readonly digests: ReadonlyMap<string, string>;
  readonly earlierChanges?: EarlierChanges | undefined;
}

/**
 * Unpacks the working tree of the newest development package, with what agents have changed in it since. A
 * file that only has its name stays an input.
 */
export async function unpackRepository(
  inputs: readonly Readonly<Record<"fileId" | "fileName" | "path", string>>[],
  workspace: string,
): Promise<Repository | undefined> {
  const input = inputs.findLast(({ fileName }) => fileName === DEVELOPMENT_PACKAGE_NAME);
  const source =
    input &&
    (await readFile(input.path)
      .then(parseDevelopmentPackage)
      .catch(() => undefined));
  if (!input || !source) return undefined;
  const folder = path.join(workspace, REPOSITORY_FOLDER);
  const earlierRecord = path.join(path.dirname(workspace), "earlier-changes.json");
  if (!existsSync(folder)) {
    const partial = path.join(path.dirname(workspace), "unpacking");
    await rm(partial, { recursive: true, force: true });
    await mkdir(partial);
    for (const { path: relative, sha256, executable } of source.workspace) {
      const file = path.join(partial, relative);
      await mkdir(path.dirname(file), { recursive: true });
      await writeFile(file, source.contents[sha256] ?? "", {
        encoding: "base64",
        mode: executable ? 0o755 : 0o644,
      });
    }
    const patches = inputs
      .slice(inputs.indexOf(input))
      .filter(({ fileName }) => fileName === DEVELOPMENT_PATCH_NAME);
    const changes = await applyEarlierChanges(
      partial,
      patches.map((patch) => patch.path),
    );
    if (changes) await writeFile(earlierRecord, JSON.stringify(changes));
    await moveWhenFree(partial, folder);
  }
  const earlierChanges = parseJson(await readFile(earlierRecord, "utf8").catch(() => "")) as
    | EarlierChanges
    | undefined;
  const digests = source.workspace.map((entry) => [entry.path, entry.sha256] as const);
  return {
    fileId: input.fileId,
    source,
    folder,
    name: source.repositoryRef,
    baseCommit: source.baseCommit,
    digests: new Map(
      [...digests, ...Object.entries(earlierChanges?.digests ?? {})].map(([name, sha256]) => [
        path.join(folder, name),
        sha256,
      ]),
    ),
    earlierChanges,
  };
}
