import { constants, existsSync } from "node:fs";
import { copyFile, mkdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import {
  DEVELOPMENT_PACKAGE_NAME,
  DEVELOPMENT_PATCH_NAME,
  REPOSITORY_FOLDER,
} from "@corvane/client-sdk/quickCreate/development.ts";
import {
  parseDevelopmentPackage,
  type DevelopmentPackage,
} from "@corvane/client-sdk/quickCreate/developmentPackage.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import { applyEarlierChanges, type EarlierChanges } from "./earlierChanges.ts";
import type { PlacedInput } from "./folder.ts";
import { writeChanges } from "./repositoryChanges.ts";
import { digestOf } from "./transfers.ts";

export interface Repository {
  /** Of the package. */
  readonly fileId: string;
  readonly source: DevelopmentPackage;
  readonly folder: string;
  readonly name: string;
  readonly baseCommit: string;
  /** By absolute path, so that only what the agent changes is delivered. Empty for what earlier agents have deleted. */
  readonly digests: ReadonlyMap<string, string>;
  readonly earlierChanges?: EarlierChanges | undefined;
  /** Where these have left the files that they changed. */
  readonly earlierFolder: string;
  /** The package that its user has attached since, with what they have taken over of the earlier changes. */
  readonly newerPackage?: string | undefined;
}

/**
 * Unpacks the working tree of the newest development package, with what agents have changed in it since. Once unpacked, it
 * stays as it is: against a newer package, the patch would take back what the user has changed. A file that only has its
 * name stays an input.
 */
export async function unpackRepository(
  inputs: readonly Pick<PlacedInput, "fileId" | "fileName" | "path" | "sha256">[],
  workspace: string,
): Promise<Repository | undefined> {
  const input = inputs.findLast(({ fileName }) => fileName === DEVELOPMENT_PACKAGE_NAME);
  if (!input) return undefined;
  const root = path.dirname(workspace);
  // The agent can change or remove the file that it came from.
  const unpacked = path.join(root, DEVELOPMENT_PACKAGE_NAME);
  const source = await readFile(existsSync(unpacked) ? unpacked : input.path)
    .then(parseDevelopmentPackage)
    .catch(() => undefined);
  if (!source) return undefined;
  if (!existsSync(unpacked)) {
    const partial = path.join(root, "package");
    await copyFile(input.path, partial, constants.COPYFILE_FICLONE);
    await moveWhenFree(partial, unpacked);
  }
  const folder = path.join(workspace, REPOSITORY_FOLDER);
  const earlierRecord = path.join(root, "earlier-changes.json");
  const earlierFolder = path.join(root, "earlier-changes");
  const { repositoryRef: name, baseCommit } = source;
  if (!existsSync(folder)) {
    const partial = path.join(root, "unpacking");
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
    if (patches.length > 0) {
      const changes = await applyEarlierChanges(
        partial,
        patches.map((patch) => patch.path),
        earlierFolder,
      );
      const patch = path.join(root, DEVELOPMENT_PATCH_NAME);
      await writeChanges({ folder: partial, source, baseCommit }, patch);
      const joinsSeveral = patches.length > 1 && changes.unfitting.length === 0;
      const record: EarlierChanges = { ...changes, sha256: joinsSeveral ? undefined : await digestOf(patch) };
      await writeFile(earlierRecord, JSON.stringify(record));
    }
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
    name,
    baseCommit,
    digests: new Map(
      [...digests, ...Object.entries(earlierChanges?.digests ?? {})].map(([relative, sha256]) => [
        path.join(folder, relative),
        sha256,
      ]),
    ),
    earlierChanges,
    earlierFolder,
    newerPackage: input.sha256 === (await digestOf(unpacked)) ? undefined : input.path,
  };
}
