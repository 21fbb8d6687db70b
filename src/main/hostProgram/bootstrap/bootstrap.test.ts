/*
 * Exercises version ordering, the repair of the host program and the control of the daemon against
 * in-memory ports. The helpers build ports on which everything succeeds, and each test overrides
 * the one answer it is about.
 */
import { expect, test, vi } from "vitest";
import type { CliDetection } from "../hostPort.ts";
import { CliBootstrap, type CliAsset, type CliBootstrapPort } from "./cliBootstrap.ts";
import { DaemonController, type DaemonPort, type DaemonState } from "./daemonController.ts";
import { compareVersions } from "@corvane/client-sdk/text/versions.ts";

test("versions are ordered by semantic precedence, and loose ones are refused", () => {
  // Numeric parts compare as numbers, so 2 precedes 10, and numbers precede letters. A longer
  // prerelease follows its own prefix, a release follows its prereleases, and 1.10.0 follows
  // 1.9.0.
  const ascending = ["1.9.0-2", "1.9.0-10", "1.9.0-a", "1.9.0-a.1", "1.9.0-b", "1.9.0", "1.10.0"];
  expect(ascending.toReversed().toSorted(compareVersions)).toEqual(ascending);
  // Leading zeros, build metadata and a missing third part are each refused.
  for (const loose of ["01.0.0", "1.0.0-01", "1.0.0+build", "1.0"]) {
    expect(() => compareVersions(loose, "1.0.0")).toThrow("CLI_VERSION_INVALID");
  }
});

/**
 * Exactly the shortest signature that the bootstrap accepts.
 */
const signature = "s".repeat(16);
const asset: CliAsset = {
  platform: "darwin",
  architecture: "arm64",
  version: "2.0.0",
  url: "https://example.com/corvane",
  sha256: "ab".repeat(32),
  signature,
};
const ready = (version: string): CliDetection => ({
  kind: "ready",
  executable: "/bin/corvane",
  version,
  trust: "bundled",
});
const manifestOf =
  (...assets: CliAsset[]) =>
  async () => ({ version: "2.0.0", signature, assets });

function bootstrap(overrides: Partial<CliBootstrapPort> = {}) {
  // Shared by detect and install: after an install, detection reports 2.0.0, which the check at
  // the end of a repair needs.
  let version = "1.0.0";
  const install = vi.fn(async () => void (version = "2.0.0"));
  const subject = new CliBootstrap("darwin", "arm64", {
    detect: async () => ready(version),
    fetchManifest: manifestOf(asset),
    verifyManifest: async () => true,
    verifyAsset: async () => true,
    // Upper case on purpose, as the hashes must match regardless of case.
    download: async () => ({ file: "/downloads/corvane", sha256: asset.sha256.toUpperCase() }),
    verifyDownloadedAsset: async () => true,
    install,
    ...overrides,
  });
  return { subject, install };
}

test("an old program is updated once", async () => {
  const { subject, install } = bootstrap();
  expect(await subject.decide()).toEqual({
    kind: "update-required",
    installed: "1.0.0",
    required: "2.0.0",
    asset,
  });
  // The first repair installs; the second finds 2.0.0 already there and returns before
  // downloading, hence a single install.
  expect(await subject.repair()).toEqual(ready("2.0.0"));
  expect(await subject.repair()).toEqual(ready("2.0.0"));
  expect(install).toHaveBeenCalledOnce();
});

// Each row breaks one step of an otherwise successful repair. Two identical assets count as not
// found because the choice is ambiguous, and an installed 3.0.0 is newer than the manifest's
// 2.0.0.
test.each<[string, Partial<CliBootstrapPort>]>([
  ["CLI_MANIFEST_SIGNATURE_INVALID", { verifyManifest: async () => false }],
  ["CLI_ASSET_NOT_FOUND", { fetchManifest: manifestOf(asset, asset) }],
  ["CLI_ASSET_URL_DENIED", { fetchManifest: manifestOf({ ...asset, url: "https://ann@example.com/" }) }],
  ["CLI_ASSET_SIGNATURE_INVALID", { verifyAsset: async () => false }],
  ["CLI_MANIFEST_ROLLBACK_DENIED", { detect: async () => ready("3.0.0") }],
  ["CLI_ASSET_HASH_MISMATCH", { download: async () => ({ file: "/x", sha256: "0".repeat(64) }) }],
  ["CLI_DOWNLOADED_SIGNATURE_INVALID", { verifyDownloadedAsset: async () => false }],
])("%s installs nothing", async (code, overrides) => {
  const { subject, install } = bootstrap(overrides);
  await expect(subject.repair()).rejects.toThrow(code);
  expect(install).not.toHaveBeenCalled();
});

test("a daemon is controlled only when it is authorised and runs on this platform", async () => {
  const controller = (overrides: Partial<DaemonPort> = {}) => {
    let state: DaemonState = "stopped";
    // The adapter says "windows" and the health answer "win32"; both must count as the same
    // platform.
    return new DaemonController("windows", {
      platform: "windows",
      health: async () => ({ state, platform: "win32" }),
      probeAuthorization: async () => "authorized",
      start: async () => void (state = "running"),
      stop: async () => void (state = "stopped"),
      ...overrides,
    });
  };
  expect(await controller().restart()).toBe("running");
  // A failing stop is reported as a state, not thrown, and the start is not attempted.
  expect(await controller({ stop: () => Promise.reject(new Error("busy")) }).restart()).toBe("failed");
  await expect(controller({ probeAuthorization: async () => "expired" }).start()).rejects.toThrow(
    "DAEMON_AUTH_EXPIRED",
  );
  // The refusal comes from the health answer, before the port is asked to stop anything.
  const foreign = controller({ health: async () => ({ state: "running", platform: "linux" }) });
  await expect(foreign.stop()).rejects.toThrow("DAEMON_EXTERNAL_CONTROL_DENIED");
});
