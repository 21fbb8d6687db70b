import { existsSync } from "node:fs";
import { mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { DEVELOPMENT_PACKAGE_NAME } from "@corvane/client-sdk/quickCreate/development.ts";
import {
  parseDevelopmentPackage,
  type DevelopmentPackage,
} from "@corvane/client-sdk/quickCreate/developmentPackage.ts";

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
}

/** Unpacks the working tree of the newest development package. A file that only has its name stays an input. */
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
    await rename(partial, folder);
  }
  return {
    fileId: input.fileId,
    source,
    folder,
    name: source.repositoryRef,
    baseCommit: source.baseCommit,
    digests: new Map(source.workspace.map((entry) => [path.join(folder, entry.path), entry.sha256])),
  };
}
