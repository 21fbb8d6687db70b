/*
 * Turns component folders and an engine's sources into a folder of archives, inventories and a
 * signed catalogue for one target. `publishRelease` leads: it reads the previous catalogue, packs
 * the dependencies, lets `writeEngine` settle the engine's version, then validates, signs and
 * swaps the finished folder in. The previous catalogue is the only memory between releases, so
 * numbering continues only while the output folder is kept.
 */
import { spawn } from "node:child_process";
import {
  createHash,
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  sign,
  type KeyObject,
} from "node:crypto";
import { once } from "node:events";
import { cp, lstat, mkdir, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { createWriteStream } from "node:fs";
import { createGzip } from "node:zlib";
import { desensitizationArtifactMediaTypes } from "@corvane/client-sdk/desensitization/formats.ts";
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import {
  compactJson,
  contentHash,
  validateBundledEngine,
  validateComponentRelease,
  type ComponentInventory,
  type ComponentRelease,
  type EngineManifest,
  type ReleaseComponent,
} from "../../src/host/desensitization/installer/records.ts";
import { dependencyNames } from "../../src/host/desensitization/installer/storage.ts";
import { sha256 } from "../../src/host/files/digests.ts";

/** Packs an engine and what it runs on, and signs the catalogue in which desktops find both. */

const YEAR_MS = 365 * 24 * 60 * 60_000;
/** The desktop checks that the interpreter has exactly these versions. */
const REQUIRED_PACKAGES = ["PyMuPDF", "Pillow", "jieba", "numpy"];

export interface ReleaseOptions {
  /** One folder for each component. */
  readonly components: string;
  /**
   * The folder with the engine's sources, whose `__init__.py` must hold a `VERSION = "…"` line.
   */
  readonly engine: string;
  /**
   * A path inside the release, such as "bin/python3.11", not one on this computer.
   */
  readonly interpreter: string;
  /**
   * System and processor, such as "linux-x64"; it also names the folder below `output`.
   */
  readonly target: string;
  /** Where the release is written to, and the address at which it will be served. */
  readonly output: string;
  /**
   * Must end with a slash, or resolving a file name against it would replace its last part.
   */
  readonly url: string;
  readonly key: KeyObject;
}

/**
 * Maps each file's relative path to its digest, size and mode. The names are sorted because ids
 * are hashes of this object's JSON, which follows the order of insertion. Folders are skipped, so
 * an empty one doesn't change an id.
 */
async function takeInventory(folder: string): Promise<ComponentInventory> {
  const inventory: Record<string, ComponentInventory[string]> = {};
  for (const name of (await readdir(folder, { recursive: true })).sort()) {
    const file = path.join(folder, name);
    const stats = await lstat(file);
    if (stats.isSymbolicLink()) throw new Error(`${file} is a link, which a component can't hold.`);
    if (!stats.isFile()) continue;
    // The mask leaves the permissions without the file type: 0o100644 becomes 0o644.
    inventory[name.replaceAll(path.sep, "/")] = {
      sha256: await sha256(file),
      bytes: stats.size,
      mode: stats.mode & 0o777,
    };
  }
  return inventory;
}

const sizeOf = (inventory: ComponentInventory) =>
  Object.values(inventory).reduce((sum, { bytes }) => sum + bytes, 0);

/** Packs a folder so that the same content gives the same bytes; named by their digest. */
async function pack(folder: string, output: string) {
  const temporary = path.join(output, "packing");
  // These fix the order, times and owners, which would otherwise differ between computers and
  // runs.
  const options = ["--sort=name", "--mtime=@0", "--owner=0", "--group=0", "--numeric-owner"];
  // Without a leading "./", which desktops refuse.
  const entries = (await readdir(folder)).sort();
  // The "--" keeps an entry whose name begins with a dash from being read as an option.
  const tar = spawn("tar", [...options, "-C", folder, "-cf", "-", "--", ...entries], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  // Listened for before the streams run: tar may close before the pipeline is done, and a later
  // listener would wait forever.
  const ended = once(tar, "close");
  const digest = createHash("sha256");
  const gzip = createGzip({ level: 6 });
  // The digest is of the compressed bytes, which are what is downloaded.
  gzip.on("data", (chunk: Buffer) => digest.update(chunk));
  await pipeline(tar.stdout, gzip, createWriteStream(temporary));
  const [code] = await ended;
  // When tar fails its output just ends, so the pipeline succeeds and only the exit code shows
  // that the archive is incomplete.
  if (code !== 0) throw new Error(`tar failed for ${folder}.`);
  const sha = digest.digest("hex");
  const name = `${sha}.tar.gz`;
  // The name is known only after the last byte, hence the temporary one.
  await rename(temporary, path.join(output, name));
  return { name, sha256: sha, bytes: (await stat(path.join(output, name))).size };
}

/**
 * "1.0.9" becomes "1.0.10"; a version that doesn't end in a digit comes back unchanged.
 */
const raisePatch = (version: string) => version.replace(/\d+$/, (patch) => String(Number(patch) + 1));

interface Catalog {
  readonly sequence: number;
  readonly dependencies: { readonly version: string; readonly release: ComponentRelease };
  readonly engine: { readonly manifest: EngineManifest };
}

/** The last catalogue in the same place: a version never stands for two contents. */
async function readPrevious(file: string): Promise<Catalog | undefined> {
  const envelope = parseJson(await readFile(file, "utf8").catch(() => ""));
  // The payload is JSON inside a JSON string, so it's parsed a second time. Without a catalogue
  // the result is undefined and numbering starts anew.
  const payload = isRecord(envelope) ? envelope["payload"] : undefined;
  return typeof payload === "string" ? (JSON.parse(payload) as Catalog) : undefined;
}

async function requiredPackages(python: string): Promise<Record<string, string>> {
  const names = await readdir(python, { recursive: true });
  return Object.fromEntries(
    REQUIRED_PACKAGES.map((wanted) => {
      // "numpy-1.24.2.egg-info" gives "1.24.2". The name must begin a path segment, so a package
      // that merely ends in the same word doesn't match.
      const pattern = new RegExp(`(?:^|[\\\\/])${wanted}-([\\w.+]+?)\\.(?:egg|dist)-info$`, "i");
      const version = names.map((name) => pattern.exec(name)?.[1]).find(Boolean);
      if (!version) throw new Error(`The interpreter lacks ${wanted}.`);
      return [wanted, version];
    }),
  );
}

/** Writes the engine's own files with a version that belongs to them alone. */
async function writeEngine(
  { engine, components, target }: ReleaseOptions,
  folder: string,
  previous: EngineManifest | undefined,
) {
  // Bytecode left from running the engine here would change the inventory, and with it the
  // version.
  await cp(engine, folder, { recursive: true, filter: (file) => !/__pycache__|\.pyc$/.test(file) });
  const base = /^VERSION = "(.+)"$/m.exec(
    await readFile(path.join(engine, "src/desensitization_engine/__init__.py"), "utf8"),
  )?.[1];
  if (!base) throw new Error("The engine has no version.");
  const writeVersion = (version: string) =>
    writeFile(
      path.join(folder, "release.json"),
      JSON.stringify({ version, mediaTypes: Object.fromEntries(desensitizationArtifactMediaTypes) }),
    );
  // For base "1.2.0" the line is "1.2.": after a release 1.2.7 it goes on from there, while base
  // "1.3.0" starts at 1.3.0.
  const isSameLine = previous?.version.startsWith(base.replace(/\d+$/, "")) === true;
  let version = isSameLine ? previous.version : base;
  // `release.json` holds the version and belongs to the inventory. It's written with the previous
  // version first, since with a new one the hash would differ even if nothing else had changed.
  await writeVersion(version);
  let inventory = await takeInventory(folder);
  // The same hash as the manifest's `id` below. If it differs, 1.2.0 becomes 1.2.1, and the
  // inventory is taken again because `release.json` has changed.
  if (isSameLine && contentHash(compactJson(inventory)) !== previous.id) {
    version = raisePatch(version);
    await writeVersion(version);
    inventory = await takeInventory(folder);
  }
  const runtimeRequirements = {
    python: "3.11",
    resourceProtocol: 1,
    packages: await requiredPackages(path.join(components, "python")),
  };
  const manifest = {
    schemaVersion: 1,
    id: contentHash(compactJson(inventory)),
    version,
    targets: [target],
    protocolVersion: 2,
    artifactProtocolVersion: 1,
    runtimeCompatibility: contentHash(compactJson(runtimeRequirements)),
    runtimeRequirements,
    inventory,
    installedBytes: sizeOf(inventory),
  };
  // Written after the inventory was taken, as it contains that inventory and couldn't list its own
  // digest.
  await writeFile(path.join(folder, "engine.json"), compactJson(manifest));
  return validateBundledEngine(manifest, target);
}

/** Writes `<target>/catalog.json`, `release.json` for installations without a catalogue, and their files. */
export async function publishRelease(
  options: ReleaseOptions,
): Promise<{ engine: string; dependencies: string }> {
  const { components, target, url, key, interpreter } = options;
  const folder = path.join(options.output, target);
  // All is built beside the published folder, which stays untouched if a step fails; what a failed
  // run left is cleared first.
  const next = `${folder}.next`;
  await rm(next, { recursive: true, force: true });
  await mkdir(next, { recursive: true });
  const address = (name: string) => new URL(`${target}/${name}`, url).href;
  const previous = await readPrevious(path.join(folder, "catalog.json"));

  const released: Record<string, ReleaseComponent> = {};
  for (const name of dependencyNames) {
    const inventory = await takeInventory(path.join(components, name));
    const text = JSON.stringify(inventory);
    // The id serves as the file's name and as its `sha256`, so exactly the hashed text must be
    // written.
    const id = contentHash(text);
    await writeFile(path.join(next, `${id}.json`), text);
    const archive = await pack(path.join(components, name), next);
    released[name] = {
      id,
      target,
      installedBytes: sizeOf(inventory),
      archive: { url: address(archive.name), sha256: archive.sha256, bytes: archive.bytes },
      inventory: { url: address(`${id}.json`), sha256: id, bytes: Buffer.byteLength(text) },
    };
  }

  const engineFolder = path.join(next, "engine");
  const manifest = await writeEngine(options, engineFolder, previous?.engine.manifest);
  const archive = await pack(engineFolder, next);
  // Only the archive is served; the unpacked copy was needed for packing.
  await rm(engineFolder, { recursive: true });

  const last = previous?.dependencies;
  const isUnchanged = dependencyNames.every(
    (name) => last?.release.components[name]?.id === released[name]?.id,
  );
  // One changed component raises 1.0.3 to 1.0.4 for all of them together.
  const version = last ? (isUnchanged ? last.version : raisePatch(last.version)) : "1.0.0";
  // Rises with each release, even when both versions stay.
  const sequence = (previous?.sequence ?? 0) + 1;
  const expiresAt = new Date(Date.now() + YEAR_MS).toISOString();
  const release = {
    schemaVersion: 4,
    version,
    target,
    sequence,
    expiresAt,
    protocolVersion: 2,
    artifactProtocolVersion: 1,
    python: interpreter,
    components: released,
    runtimeCompatibility: manifest.runtimeCompatibility,
  };
  // Checked before signing and before the old folder is removed, so an error here leaves the last
  // release in place.
  validateComponentRelease(release, true, { developmentOrigin: new URL(url).origin }, target);
  // Kept as text in the catalogue, so that the signature is checked over the very bytes that were
  // signed.
  const payload = JSON.stringify({
    schemaVersion: 1,
    sequence,
    target,
    expiresAt,
    minimumClientVersion: "0.1.0",
    dependencies: { version, release },
    engine: {
      manifest,
      archive: { url: address(archive.name), sha256: archive.sha256, bytes: archive.bytes },
    },
  });
  // Ed25519 does its own hashing, so no digest is named.
  const signature = sign(null, Buffer.from(payload), key).toString("base64");
  await writeFile(path.join(next, "release.json"), JSON.stringify(release));
  await writeFile(
    path.join(next, "catalog.json"),
    JSON.stringify({ algorithm: "Ed25519", payload, signature }),
  );
  // A folder can't be renamed onto one that holds files.
  await rm(folder, { recursive: true, force: true });
  await rename(next, folder);
  return { engine: manifest.version, dependencies: version };
}

/** The publisher's key; made at the first release. */
export async function signingKey(file: string): Promise<KeyObject> {
  const existing = await readFile(file, "utf8").catch(() => undefined);
  if (existing !== undefined) return createPrivateKey(existing);
  const { privateKey } = generateKeyPairSync("ed25519");
  await mkdir(path.dirname(file), { recursive: true });
  // Any failed read counts as "no key yet". The "wx" flag then refuses to write over a file that
  // exists but couldn't be read, and the mode lets only its owner read the key.
  await writeFile(file, privateKey.export({ type: "pkcs8", format: "pem" }), { mode: 0o600, flag: "wx" });
  return privateKey;
}

/**
 * Takes the private key and derives the public half from it.
 */
export const publicKeyOf = (key: KeyObject): string =>
  createPublicKey(key).export({ type: "spki", format: "pem" }).toString();
