/*
 * Compares the installed host program with the one asset that a verified manifest offers for this
 * platform, and reports it as ready, outdated or in need of repair. Both public methods go through
 * the same manifest checks and the same decision. A repair then downloads, checks the hash and the
 * signature, installs, and detects again before it reports success. A check that fails throws a
 * coded error, and those before the install leave the installed program alone.
 */
import type { CliDetection, ReadyCli } from "../hostPort.ts";
import { compareVersions, parseVersion } from "@corvane/client-sdk/text/versions.ts";

const MIN_SIGNATURE_LENGTH = 16;

export interface CliAsset {
  readonly platform: string;
  readonly architecture: string;
  readonly version: string;
  readonly url: string;
  readonly sha256: string;
  readonly signature: string;
}

export interface SignedCliManifest {
  readonly version: string;
  readonly signature: string;
  readonly assets: readonly CliAsset[];
}

export interface CliBootstrapPort {
  detect(): Promise<CliDetection>;
  fetchManifest(): Promise<SignedCliManifest>;
  verifyManifest(manifest: SignedCliManifest): Promise<boolean>;
  verifyAsset(asset: CliAsset): Promise<boolean>;
  download(asset: CliAsset): Promise<{ readonly file: string; readonly sha256: string }>;
  verifyDownloadedAsset(file: string, asset: CliAsset): Promise<boolean>;
  install(file: string, asset: CliAsset): Promise<void>;
}

export type CliBootstrapDecision =
  | { readonly kind: "ready"; readonly detection: ReadyCli }
  | {
      readonly kind: "update-required";
      readonly installed: string;
      readonly required: string;
      readonly asset: CliAsset;
    }
  | { readonly kind: "repair-required"; readonly reason: "missing" | "unverified"; readonly asset: CliAsset };

/**
 * Accepts a path such as /bin/corvane or C:\corvane.exe and refuses a bare name, which would
 * depend on the search path. Line breaks and null characters are refused as well.
 */
export function validateReadyDetection({ trust, version, executable }: ReadyCli): void {
  const isAbsolute = /^(?:\/|[A-Za-z]:[\\/])/.test(executable) && !/[\0\r\n]/.test(executable);
  if (!["bundled", "approved"].includes(trust) || !parseVersion(version) || !isAbsolute) {
    throw new Error("CLI_DETECTION_UNVERIFIED");
  }
}

function decideFor(detection: CliDetection, asset: CliAsset): CliBootstrapDecision {
  // Handled first because this kind of detection offers no version to compare.
  if ("message" in detection) return { kind: "repair-required", reason: detection.kind, asset };
  if (detection.kind === "ready") validateReadyDetection(detection);
  const installed = detection.kind === "ready" ? detection.version : detection.installed;
  const difference = compareVersions(installed, asset.version);
  // An old manifest is validly signed too, and could bring back a version with a known hole.
  if (difference > 0) throw new Error("CLI_MANIFEST_ROLLBACK_DENIED");
  // An equal version is not enough: a detection that is not ready still leads to an update, even
  // with the same number.
  if (difference === 0 && detection.kind === "ready") return { kind: "ready", detection };
  return { kind: "update-required", installed, required: asset.version, asset };
}

function isAllowedUrl(text: string): boolean {
  // Gives null for text that is not a URL, where the constructor would throw.
  const url = URL.parse(text);
  return !!url && ["http:", "https:"].includes(url.protocol) && !url.username && !url.password && !url.hash;
}

/** Decides from a signed release manifest whether the host program is current, and repairs it. */
export class CliBootstrap {
  readonly #platform: string;
  readonly #architecture: string;
  readonly #port: CliBootstrapPort;

  constructor(platform: string, architecture: string, port: CliBootstrapPort) {
    this.#platform = platform;
    this.#architecture = architecture;
    this.#port = port;
  }

  async decide(): Promise<CliBootstrapDecision> {
    const detection = await this.#port.detect();
    return decideFor(detection, await this.#verifiedAsset());
  }

  /**
   * Detects afresh instead of taking an earlier decision, so calling it on a current program
   * returns without a download.
   */
  async repair(): Promise<ReadyCli> {
    const port = this.#port;
    const asset = await this.#verifiedAsset();
    const decision = decideFor(await port.detect(), asset);
    if (decision.kind === "ready") return decision.detection;

    const { file, sha256 } = await port.download(asset);
    // Hex digits may differ in case between the manifest and the port.
    if (sha256.toLowerCase() !== asset.sha256.toLowerCase()) throw new Error("CLI_ASSET_HASH_MISMATCH");
    if (!file.trim() || !(await port.verifyDownloadedAsset(file, asset))) {
      throw new Error("CLI_DOWNLOADED_SIGNATURE_INVALID");
    }
    await port.install(file, asset);
    // That install returned is no proof; the program must now be found, ready, in exactly the
    // asset's version.
    const installed = await port.detect();
    if (installed.kind !== "ready" || installed.version !== asset.version) {
      throw new Error("CLI_REPAIR_VERIFICATION_FAILED");
    }
    validateReadyDetection(installed);
    return installed;
  }

  async #verifiedAsset(): Promise<CliAsset> {
    const manifest = await this.#port.fetchManifest();
    const { version, signature, assets } = manifest;
    // Cheap checks of shape come first, so a malformed manifest is refused without asking the port
    // to verify it.
    const isWellFormed =
      parseVersion(version) && signature.length >= MIN_SIGNATURE_LENGTH && assets.length > 0;
    if (!isWellFormed || !(await this.#port.verifyManifest(manifest)))
      throw new Error("CLI_MANIFEST_SIGNATURE_INVALID");

    // An asset must carry the manifest's own version, too. With two matches the second lands in
    // rival, and the manifest is refused rather than one picked by position.
    const [asset, rival] = assets.filter(
      (each) =>
        each.platform === this.#platform &&
        each.architecture === this.#architecture &&
        each.version === version,
    );
    if (!asset || rival) throw new Error("CLI_ASSET_NOT_FOUND");
    // Requires a full 64-digit hash before anything is downloaded, as the repair later compares
    // the download with it.
    if (!/^[0-9a-f]{64}$/i.test(asset.sha256) || asset.signature.length < MIN_SIGNATURE_LENGTH) {
      throw new Error("CLI_ASSET_INVALID");
    }
    if (!isAllowedUrl(asset.url)) throw new Error("CLI_ASSET_URL_DENIED");
    if (!(await this.#port.verifyAsset(asset))) throw new Error("CLI_ASSET_SIGNATURE_INVALID");
    return asset;
  }
}
