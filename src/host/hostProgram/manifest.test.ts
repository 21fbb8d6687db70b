/*
 * Checks the manifest parser against one complete Windows manifest, and then against copies of it
 * with one top-level field replaced. Rejection means `undefined`, not an exception.
 */
import { expect, test } from "vitest";
import { parseBundledManifest, readBundledManifest } from "./manifest.ts";

/**
 * 64 hexadecimal digits in mixed case, so upper-case letters must be accepted and returned
 * unchanged.
 */
const sha256 = "aB".repeat(32);
const manifest = {
  schema: "corvane.desktop-host.v1",
  version: "1.2.3-rc.1",
  sha256,
  platform: "win32",
  architecture: "x64",
  runtimeLibraries: [{ fileName: "libunwind.dll", sha256 }],
  nodeRuntime: { fileName: "node.exe", relativePath: "bin/node.exe", version: "24.14.0", sha256 },
  nativeMachineIdentity: {
    protocolVersion: 1,
    backend: "WINDOWS_CNG",
    callerTrust: {
      kind: "WINDOWS_PUBLISHER_SHA256",
      publisherCertificateSha256: sha256,
      parentExecutableName: "Corvane.exe",
    },
  },
  builtAt: "any",
};
const { nativeMachineIdentity: identity, nodeRuntime } = manifest;

test("a manifest with any invalid field is rejected", async () => {
  // The unchanged manifest has to pass first, otherwise the rejections below would prove nothing
  // about the replaced field.
  expect(parseBundledManifest(manifest)).toEqual(manifest);
  // Among these, the digest is one digit short at 63, the node paths climb out of the folder or
  // are absolute, and the executable name differs only in its capital letter. `darwin` is tried
  // beside fields that still describe Windows.
  const invalidCases = [
    { schema: "corvane.desktop-host.v2" },
    { version: "1.2" },
    { sha256: sha256.slice(1) },
    { architecture: 64 },
    { runtimeLibraries: [{ fileName: "..", sha256 }] },
    { nodeRuntime: { ...nodeRuntime, relativePath: "bin/../../node.exe" } },
    { nodeRuntime: { ...nodeRuntime, relativePath: "/bin/node.exe" } },
    { platform: "darwin" },
    { nativeMachineIdentity: { ...identity, more: 1 } },
    { nativeMachineIdentity: { ...identity, protocolVersion: 2 } },
    {
      nativeMachineIdentity: {
        ...identity,
        callerTrust: { ...identity.callerTrust, parentExecutableName: "corvane.exe" },
      },
    },
  ];
  for (const invalid of invalidCases)
    expect(parseBundledManifest({ ...manifest, ...invalid })).toBeUndefined();
  // A manifest file that is missing gives the same result as an invalid one.
  expect(await readBundledManifest("/no/manifest.json")).toBeUndefined();
});
