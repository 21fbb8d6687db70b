/*
 * Fetches a signed catalog, checks it and puts the engine package that it offers into the home.
 * The envelope's signature is checked first, then the shape, target, expiry and versions of its
 * payload, and the result can be compared with the last accepted catalog and the receipt so that
 * nothing goes backwards. Accepting and storing a catalog is left to the caller. An engine archive
 * passes from download through a check of its listing to a temporary directory, and moves to its
 * final place once its files match the manifest.
 */
import { createPublicKey, verify } from "node:crypto";
import { mkdir } from "node:fs/promises";
import path from "node:path";
import * as z from "zod/mini";
import { isDateString, isRecord } from "@corvane/client-sdk/validation/values.ts";
import { readTextIfPresent } from "../../files/readText.ts";
import { checkArchiveListing, extractArchive, tar, type ArchiveTask } from "./archives.ts";
import { requireDesensitizationDownloadUrl, type DesensitizationDownloadPolicy } from "./downloadPolicy.ts";
import { downloadComponent, removeArchive } from "./downloads.ts";
import { fileDigest } from "./inventories.ts";
import { replaceDirectory } from "./placement.ts";
import { readBundledEngine, type InstallationReceipt } from "./receipts.ts";
import {
  compareVersions,
  dependenciesMatch,
  desktopTarget,
  engineArchiveSchema,
  isSameRecord,
  isThreePartVersion,
  requireNotExpired,
  requireShape,
  requireValid,
  validateBundledEngine,
  validateComponentRelease,
  type ComponentDownload,
  type ComponentRelease,
  type EngineManifest,
  type EnginePackage,
} from "./records.ts";
import { fetchBounded } from "./requests.ts";

const CATALOG_TIMEOUT_MS = 30_000;
const MAX_CATALOG_BYTES = 8 * 2 ** 20;
/**
 * Counted in characters, and half the byte limit of the body. The payload is JSON inside a JSON
 * string, so its quotes arrive escaped and the body is longer than the payload itself.
 */
const MAX_PAYLOAD_LENGTH = 4 * 2 ** 20;
const MAX_ENGINE_FILES = 100_000;
/** Of dependencies that were installed before they had versions. */
export const BASELINE_VERSION = "0.1.0";

export interface ComponentCatalogSource {
  /** May hold "{platform}" and "{architecture}". */
  readonly url: string;
  /** An Ed25519 key in PEM form. */
  readonly publicKey: string;
}

/** The current dependencies and engine for one target, signed by their publisher. */
export interface ComponentCatalog {
  readonly schemaVersion: 1;
  /** Grows with each published catalog. */
  readonly sequence: number;
  readonly target: string;
  readonly expiresAt: string;
  readonly minimumClientVersion: string;
  readonly dependencies: { readonly version: string; readonly release: ComponentRelease };
  readonly engine: { readonly manifest: EngineManifest; readonly archive: ComponentDownload };
}

/** For addresses that serve each target its own document. */
export const targetUrl = (url: string): string =>
  url.replaceAll("{platform}", process.platform).replaceAll("{architecture}", process.arch);

export async function fetchComponentCatalog(
  source: ComponentCatalogSource,
  policy: DesensitizationDownloadPolicy,
  clientVersion: string,
  signal?: AbortSignal,
): Promise<ComponentCatalog> {
  const url = targetUrl(source.url);
  // The policy sees the address with its placeholders filled in, which is the one that is fetched.
  requireDesensitizationDownloadUrl(url, policy);
  const body = await fetchBounded(url, {
    maxBytes: MAX_CATALOG_BYTES,
    timeoutMs: CATALOG_TIMEOUT_MS,
    signal,
  });
  const envelope: unknown = JSON.parse(Buffer.from(body).toString("utf8"));
  return parseComponentCatalog(envelope, source, policy, clientVersion);
}

const envelopeSchema = z.lazy(() =>
  z.looseObject({
    algorithm: z.literal("Ed25519"),
    payload: z.string().check(z.maxLength(MAX_PAYLOAD_LENGTH)),
    signature: z.string().check(z.regex(/^[A-Za-z0-9+/]+={0,2}$/)),
  }),
);

/**
 * Checks the outer fields. The dependency release, the engine manifest and the engine archive pass
 * through here unexamined, and parseComponentCatalog has each validated on its own.
 */
const payloadSchema = z.lazy(() =>
  z.looseObject({
    schemaVersion: z.literal(1),
    sequence: z.int().check(z.gte(1)),
    target: z.string(),
    expiresAt: z.string().check(z.refine(isDateString)),
    minimumClientVersion: z.string().check(z.refine(isThreePartVersion)),
    dependencies: z.looseObject({
      version: z.string().check(z.regex(/^(?:0|[1-9]\d*)(?:\.(?:0|[1-9]\d*)){2}$/)),
    }),
    engine: z.custom<object>(isRecord),
  }),
);

/** Reads nothing of the payload before its signature has been checked. */
export function verifiedPayload(envelope: unknown, publicKey: string): unknown {
  requireShape<{ payload: string; signature: string }>(envelopeSchema, envelope);
  const key = createPublicKey(publicKey);
  const signature = Buffer.from(envelope.signature, "base64");
  // Ed25519 takes no separate digest, hence the null. The signature covers the UTF-8 bytes of the
  // payload string, so that same string must be parsed afterwards; a payload that was parsed and
  // written again could differ in its bytes.
  if (key.asymmetricKeyType !== "ed25519" || !verify(null, Buffer.from(envelope.payload), key, signature)) {
    throw new Error("DESENSITIZATION_CHECKSUM_INVALID");
  }
  return JSON.parse(envelope.payload);
}

/**
 * Throws at the first check that fails, and otherwise returns the payload itself. The target and
 * the expiry come before the client's version, so a catalog for another platform or one that has
 * expired isn't reported as a need to update.
 */
export function parseComponentCatalog(
  envelope: unknown,
  { publicKey }: ComponentCatalogSource,
  policy: DesensitizationDownloadPolicy,
  clientVersion: string,
  target: string = desktopTarget,
): ComponentCatalog {
  const catalog = verifiedPayload(envelope, publicKey);
  requireShape<ComponentCatalog>(payloadSchema, catalog);
  const { dependencies, engine, minimumClientVersion } = catalog;
  requireValid(catalog.target === target);
  requireNotExpired(catalog.expiresAt);
  // A client version that doesn't have three parts can't be compared, and is treated like one that
  // is too old.
  if (!isThreePartVersion(clientVersion) || compareVersions(clientVersion, minimumClientVersion) < 0) {
    throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
  }
  const { schemaVersion, runtimeCompatibility } = validateComponentRelease(
    dependencies.release,
    true,
    policy,
    target,
  );
  const manifest = validateBundledEngine(engine.manifest, target);
  // With schema 4 the dependencies name the runtime that they fit, and the engine in the same
  // catalog must name the same one. Releases with other schema numbers skip this comparison.
  if (schemaVersion === 4 && runtimeCompatibility !== manifest.runtimeCompatibility) {
    throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
  }
  requireShape<ComponentDownload>(engineArchiveSchema, engine.archive);
  requireDesensitizationDownloadUrl(engine.archive.url, policy);
  return catalog;
}

/** One part's step from what was accepted or installed to what the catalog offers. */
const isStepBack = (offered: string, known: string, isSame: boolean): boolean => {
  // With 1.3.0 known, an offer of 1.2.0 is a step back, and so is 1.3.0 with other content. An
  // offer of 1.4.0 isn't, whatever it holds.
  const order = compareVersions(offered, known);
  return order < 0 || (order === 0 && !isSame);
};

/** Refuses a catalog that would take the installation back, or gives a known version other content. */
export function requireCatalogProgression(
  catalog: ComponentCatalog,
  accepted: ComponentCatalog | undefined,
  receipt: InstallationReceipt | undefined,
): void {
  const { dependencies, engine } = catalog;
  const { id, version } = engine.manifest;
  // The same sequence is fine if the whole catalog is the same, so fetching an unchanged catalog
  // again passes. A higher sequence isn't enough by itself: neither the engine nor the
  // dependencies may step back either.
  const isOlder =
    accepted !== undefined &&
    (catalog.sequence < accepted.sequence ||
      (catalog.sequence === accepted.sequence && !isSameRecord(catalog, accepted)) ||
      isStepBack(version, accepted.engine.manifest.version, id === accepted.engine.manifest.id) ||
      isStepBack(
        dependencies.version,
        accepted.dependencies.version,
        dependenciesMatch(dependencies.release, accepted.dependencies.release),
      ));
  // The receipt is compared as well, since what is installed can be newer than the accepted
  // catalog, or there may be no accepted catalog. A receipt without an engine record can't show a
  // difference in content, so an equal version passes; one without a dependencies version counts
  // as 0.1.0.
  const isBehindInstalled =
    receipt !== undefined &&
    (isStepBack(version, receipt.version, !receipt.engine || receipt.engine.id === id) ||
      isStepBack(
        dependencies.version,
        receipt.dependenciesVersion ?? BASELINE_VERSION,
        dependenciesMatch(dependencies.release, receipt.release),
      ));
  if (isOlder || isBehindInstalled) throw new Error("DESENSITIZATION_DOWNGRADE_DENIED");
}

export const acceptedCatalogPath = (home: string): string => path.join(home, "catalog-accepted.json");

/** The last accepted catalog. It was verified then. */
export async function readAcceptedCatalog(home: string): Promise<ComponentCatalog | undefined> {
  const text = await readTextIfPresent(acceptedCatalogPath(home));
  return text === undefined ? undefined : (JSON.parse(text) as ComponentCatalog);
}

export const enginePackagePath = (home: string, id: string): string => path.join(home, "engine-packages", id);

/** Whether a package is what the manifest says, file by file. */
async function isEnginePackage(directory: string, manifest: EngineManifest, signal?: AbortSignal) {
  const { manifest: own } = await readBundledEngine(directory);
  // Comparing the manifests first spares the hashing of files when the package is another one.
  if (!isSameRecord(own, manifest)) return false;
  for (const [name, { sha256, bytes }] of Object.entries(manifest.inventory)) {
    if ((await fileDigest(path.join(directory, name), signal, bytes)) !== sha256) return false;
  }
  return true;
}

/** A package that is there and whole; a damaged one would otherwise stay in use for good. */
export async function findEnginePackage(
  home: string,
  manifest: EngineManifest,
): Promise<EnginePackage | undefined> {
  const directory = enginePackagePath(home, manifest.id);
  // Any failure, be it a directory that isn't there or a file that can't be read, counts as not
  // whole. The caller then downloads the package again instead of failing.
  const isWhole = await isEnginePackage(directory, manifest).catch(() => false);
  return isWhole ? { directory, manifest } : undefined;
}

/** Makes sure that the catalog's engine package is in the home. */
export async function downloadCatalogEngine(
  home: string,
  { engine: { manifest, archive: item } }: ComponentCatalog,
  temporary: string,
  task: ArchiveTask,
  progress: (bytes: number) => void,
  policy: DesensitizationDownloadPolicy,
): Promise<EnginePackage> {
  // A whole package ends the work here, without a download and without a call to progress.
  const found = await findEnginePackage(home, manifest);
  if (found) return found;
  const { signal } = task;
  const archive = await downloadComponent(home, item, signal, progress, policy);
  const seen = new Set<string>();
  checkArchiveListing(
    await tar(task, "-tzf", archive),
    await tar(task, "-tvzf", archive),
    MAX_ENGINE_FILES,
    (name, isDirectory) => {
      // Names arrive without their closing slash, so a directory "lib/" and a file "lib" count as
      // the same name, and the second one is refused. Files must be in the manifest's inventory,
      // apart from engine.json, which is the manifest.
      const isNew = !seen.has(name);
      seen.add(name);
      return isNew && (isDirectory || name === "engine.json" || Object.hasOwn(manifest.inventory, name));
    },
  );
  const directory = path.join(temporary, "downloaded-engine");
  await extractArchive(task, archive, directory);
  // The listing vouched for names, not for content. The digests are checked here, while the files
  // are still in the temporary directory, so a package that doesn't match never reaches its final
  // path.
  if (!(await isEnginePackage(directory, manifest, signal))) {
    throw new Error("DESENSITIZATION_CHECKSUM_INVALID");
  }
  const target = enginePackagePath(home, manifest.id);
  // Creates the parent and not the target, which replaceDirectory puts in place.
  await mkdir(path.dirname(target), { recursive: true, mode: 0o700 });
  await replaceDirectory(directory, target, temporary);
  // Comes last: when an earlier step throws, this removal isn't reached.
  await removeArchive(home, item);
  return { directory: target, manifest };
}
