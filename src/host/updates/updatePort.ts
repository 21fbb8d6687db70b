/*
 * Fetches the update manifest, downloads the installer it names and hands that installer to the
 * platform's own installation code. The steps build on each other: the manifest gives the address
 * and version for the download, and the download leaves a digest in memory with which install
 * compares the file once more. The manifest's address and the installer's both pass releaseUrl
 * before use. A successful hand-off ends with the request to quit.
 */
import { randomUUID } from "node:crypto";
import { lstat } from "node:fs/promises";
import path from "node:path";
import {
  parseUpdateManifest,
  releaseUrl,
  type ReleaseAddressRule,
  type UpdateManifest,
} from "../../main/updates/manifest.ts";
import type { UpdatePort } from "../../main/updates/updater.ts";
import type { UpdateChannel } from "../../shared/updates/types.ts";
import { readResponseLimited } from "@corvane/client-sdk/files/readResponse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { sha256 } from "../files/digests.ts";
import { allowedInstallerExtension, installerName, removeOldInstallers, type UpdateSystem } from "./cache.ts";
import { downloadUpdateInstaller, type UpdateDownloadFailure } from "./download.ts";

/**
 * Covers the request and the reading of the body together, since one signal serves both.
 */
const MANIFEST_TIMEOUT_MS = 20_000;
/** With the longest notes in all languages it is half as long. */
const MAX_MANIFEST_BYTES = 4 * 1024 * 1024;
/**
 * Doubles as a marker: fetchManifest passes a failure with this message on unchanged and wraps the
 * others of the transfer.
 */
const MANIFEST_INVALID = "UPDATE_MANIFEST_INVALID";
const UPDATE_MANIFEST_SCHEMA_VERSION = 2;

interface UpdatePortOptions extends UpdateSystem, ReleaseAddressRule {
  /** The bundle on macOS, elsewhere the executable. */
  readonly applicationPath: string;
  /**
   * Installers lie directly in this folder; install refuses a file from anywhere else.
   */
  readonly cacheRoot: string;
  readonly currentVersion: string;
  readonly manifestUrl: string;
  readonly expectedVariant: "production" | "development";
  readonly verifySharedCli: boolean;
  readonly installAttemptId: () => string | undefined;
  /** Ends the application, so that the installation can begin. */
  readonly scheduleQuit: () => void;
  readonly onDownloadFailure: (failure: UpdateDownloadFailure) => void;
}

type ManifestRequest = Pick<
  UpdatePortOptions,
  "manifestUrl" | "currentVersion" | "platform" | "architecture" | "allowInsecureHttp"
>;

/** An address that names channel, platform and architecture itself is that of a static file. */
export function manifestRequestUrl(channel: UpdateChannel, request: ManifestRequest): URL {
  const { architecture, currentVersion, platform } = request;
  const template = request.manifestUrl.trim();
  if (template === "") throw new Error("UPDATE_MANIFEST_URL_REQUIRED");
  const target = { channel, platform, architecture };
  const tokens = Object.entries(target).map(([name, value]) => [`{${name}}`, value] as const);
  // A template that ends in {platform}-{architecture}.json becomes win32-x64.json. The encoding
  // keeps a value from adding a slash or a query of its own.
  const address = tokens.reduce(
    (text, [token, value]) => text.replaceAll(token, encodeURIComponent(value)),
    template,
  );
  const url = releaseUrl(address, request);
  if (!url) throw new Error("UPDATE_MANIFEST_URL_DENIED");
  // Looks at the template, because the address has its placeholders filled in already. A template
  // with only one or two of them still gets the whole query.
  if (tokens.every(([token]) => template.includes(token))) return url;
  const parameters = {
    ...target,
    currentVersion,
    manifestSchemaVersion: String(UPDATE_MANIFEST_SCHEMA_VERSION),
  };
  // Replaces a parameter of the same name in the configured address and leaves its other
  // parameters alone.
  for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value);
  return url;
}

/** The updater's only way to the network, the disk and the system. No page supplies an address or a path. */
export class ShellUpdatePort implements UpdatePort {
  readonly #options: UpdatePortOptions;
  /** Of the verified installers. */
  readonly #digests = new Map<string, string>();

  constructor(options: UpdatePortOptions) {
    this.#options = options;
  }

  async fetchManifest(channel: UpdateChannel): Promise<UpdateManifest> {
    const url = manifestRequestUrl(channel, this.#options);
    let body: Uint8Array;
    try {
      const signal = AbortSignal.timeout(MANIFEST_TIMEOUT_MS);
      // A redirect counts as a failure, since releaseUrl has checked this address and not the one
      // behind it.
      const response = await fetch(url, { cache: "no-store", redirect: "error", signal });
      if (!response.ok) throw new Error(`HTTP_${response.status}`);
      body = await readResponseLimited(response, MAX_MANIFEST_BYTES, MANIFEST_INVALID);
    } catch (failure) {
      if (failure instanceof Error && failure.message === MANIFEST_INVALID) throw failure;
      throw new Error("UPDATE_MANIFEST_FETCH_FAILED", { cause: failure });
    }
    // Parsed outside the try, so that a malformed manifest is not reported as a failed fetch.
    const manifest = parseUpdateManifest(parseJson(Buffer.from(body).toString()), this.#options);
    // Only old production servers name no variant.
    const variant = manifest.variant ?? "production";
    // Keeps a development build from taking a production installer, and the reverse.
    if (variant !== this.#options.expectedVariant) throw new Error(MANIFEST_INVALID);
    return manifest;
  }

  async download(manifest: UpdateManifest, onProgress: (percentage: number) => void) {
    const { onDownloadFailure, platform } = this.#options;
    const cacheRoot = path.resolve(this.#options.cacheRoot);
    const url = releaseUrl(manifest.assetUrl, this.#options);
    if (!url) throw new Error(MANIFEST_INVALID);
    // The result is not used: the call matters for what it throws, before anything is downloaded.
    allowedInstallerExtension(platform, url.pathname);
    const file = path.join(cacheRoot, installerName(manifest.version, this.#options));
    const downloaded = await downloadUpdateInstaller(manifest, file, {
      onProgress,
      onFailure: onDownloadFailure,
    });
    // The key must equal the resolved path that install computes, or the digest would not be found
    // there. That is why cacheRoot is resolved in both methods.
    this.#digests.set(file, downloaded.sha256);
    await removeOldInstallers(cacheRoot, manifest.version, this.#options, path.basename(file));
    return downloaded;
  }

  async install(file: string, targetVersion: string): Promise<void> {
    const { installAttemptId, platform, scheduleQuit, verifySharedCli } = this.#options;
    const { applicationPath, currentVersion } = this.#options;
    const cacheRoot = path.resolve(this.#options.cacheRoot);
    const installer = path.resolve(file);
    // lstat does not follow a symbolic link, so a link fails here just as a folder does. A file in
    // a subfolder fails by its parent.
    if (path.dirname(installer) !== cacheRoot || !(await lstat(installer)).isFile()) {
      throw new Error("UPDATE_FILE_INVALID");
    }
    // It may have waited here for weeks.
    const digest = this.#digests.get(installer);
    if (digest !== undefined && (await sha256(installer)) !== digest) throw new Error("UPDATE_HASH_MISMATCH");
    // On Windows the id names a folder that must not exist yet, so the fallback has to differ from
    // call to call.
    const attempt = {
      applicationPath,
      attemptId: installAttemptId() ?? randomUUID(),
      cacheRoot,
      currentVersion,
      targetVersion,
      processId: process.pid,
    };
    // The installation code is imported on demand, so a Mac does not load the Windows hand-off
    // here, nor the reverse.
    if (platform === "win32") {
      const { scheduleWindowsInstall } = await import("./windows/handOff.ts");
      await scheduleWindowsInstall({ ...attempt, installer, verifySharedCli });
    } else if (platform === "darwin" && path.extname(installer).toLowerCase() === ".dmg") {
      const { scheduleMacDmgInstall } = await import("./macos/install.ts");
      await scheduleMacDmgInstall({ ...attempt, image: installer });
    } else {
      throw new Error("UPDATE_INSTALL_PLATFORM_UNSUPPORTED");
    }
    // Reached only when the hand-off has resolved; a failure above leaves the application running.
    scheduleQuit();
  }

  /** Would need two installations side by side, and a launcher that chooses between them. */
  async rollback(): Promise<void> {
    throw new Error("UPDATE_ROLLBACK_ADAPTER_REQUIRED");
  }
}
