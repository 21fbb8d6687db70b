/*
 * Makes the engine for this machine ready from the release folder and says where its parts are.
 * The catalogue for the platform and architecture names archives; each is unpacked into a folder
 * named by its digest, the data folders are listed in a file, and the paths are returned. Calls
 * that overlap share one installation, and archives unpacked earlier are found again by their
 * folder.
 */
import { execFile } from "node:child_process";
import { mkdir, mkdtemp, readFile, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { isRecord, isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import type { ControlPlane } from "../module.ts";
import { serviceKey } from "../services.ts";
import { releaseFolder } from "./release.ts";

export interface ServerEngine {
  readonly python: string;
  /** Holds `cli.py`. */
  readonly directory: string;
  /** The file that names the folders of the engine's data. */
  readonly resources: string;
}

/** Answers nothing where the release has no engine for this machine. */
export const serverEngine = serviceKey<() => Promise<ServerEngine | undefined>>("redaction engine");

const DATA_COMPONENTS = ["hanlp", "ocr", "office", "fonts"] as const;

/**
 * Follows the names into nested records; a step into anything else gives undefined instead of
 * throwing.
 */
const member = (value: unknown, ...names: readonly string[]): unknown =>
  names.reduce((found, name) => (isRecord(found) ? found[name] : undefined), value);

/** Unpacks an archive of the release once, under its digest. It lies beside the catalogue, whatever its address. */
async function unpack(release: string, home: string, archive: unknown): Promise<string> {
  const [url, digest] = [member(archive, "url"), member(archive, "sha256")];
  if (!isString(url) || !isString(digest) || !/^[0-9a-f]{64}$/.test(digest)) {
    throw new Error("The catalogue of the redaction engine's release names no archive.");
  }
  const folder = path.join(home, digest);
  // The folder gets this name only after `tar` has succeeded, so its presence means that the
  // archive was unpacked to the end.
  if (await stat(folder).catch(() => undefined)) return folder;
  const file = path.join(release, path.posix.basename(new URL(url).pathname));
  const temporary = await mkdtemp(path.join(home, "unpacking-"));
  try {
    await promisify(execFile)("tar", ["-xzpf", file, "-C", temporary]);
    await moveWhenFree(temporary, folder);
  } finally {
    // After a successful move there may be nothing left here, which `force` tolerates; after a
    // failure this clears the partial files.
    await rm(temporary, { recursive: true, force: true });
  }
  return folder;
}

async function install(plane: ControlPlane): Promise<ServerEngine | undefined> {
  const files = path.join(releaseFolder(plane), `${process.platform}-${process.arch}`);
  const envelope = await readFile(path.join(files, "catalog.json"), "utf8").catch(() => undefined);
  // The payload is JSON text within the JSON envelope, hence the second parse.
  const payload = member(parseJson(envelope ?? ""), "payload");
  const catalog = parseJson(isString(payload) ? payload : "");
  if (!isRecord(catalog)) return undefined;
  const home = path.join(plane.dataRoot, "redaction-engine");
  await mkdir(home, { recursive: true, mode: 0o700 });
  const release = member(catalog, "dependencies", "release");
  const component = (name: string) => unpack(files, home, member(release, "components", name, "archive"));
  const folders: Record<string, string> = {};
  for (const name of DATA_COMPONENTS) folders[name] = await component(name);
  const resources = path.join(home, "resources.json");
  await writeFile(resources, JSON.stringify(folders), { mode: 0o600 });
  return {
    python: path.join(await component("python"), String(member(release, "python"))),
    directory: await unpack(files, home, member(catalog, "engine", "archive")),
    resources,
  };
}

/** A new release takes effect without a restart. */
export function createServerEngine(plane: ControlPlane): () => Promise<ServerEngine | undefined> {
  // Held only while an installation runs. A later call reads the catalogue again, and a failure
  // isn't remembered.
  let installing: Promise<ServerEngine | undefined> | undefined;
  return () =>
    (installing ??= install(plane).finally(() => {
      installing = undefined;
    }));
}
