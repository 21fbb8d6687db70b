/*
 * Reads the record of download sources and digests, and builds the names, addresses and tree
 * digest that installs are checked with. The record comes from release.json in the resources
 * folder and must fit the schema before a caller sees it. Versions are constants here rather than
 * part of that record, so a new version has to be matched by new digests there.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import * as z from "zod/mini";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { count, sha256Hex } from "@corvane/client-sdk/validation/schemas.ts";
import { sha256Bytes } from "../../files/digests.ts";
import { INSTALL_INTEGRITY } from "./codes.ts";

export const LARK_VERSION = "1.0.96";
export const WECOM_CLI_VERSION = "1.3.0";
export const ZSXQ_CLI_VERSION = "0.5.1";
export const TRAIN_VERSION = "0.3.10";

/**
 * The schema is built when it is first used, not when the module loads.
 */
const releaseSchema = z.lazy(() => {
  const url = z.string().check(z.startsWith("https://"));
  const digests = { archive: sha256Hex, binary: sha256Hex };
  // Assets are keyed by platform and architecture, such as "darwin-arm64".
  return z.object({
    lark: z.object({ repository: url, assets: z.record(z.string(), sha256Hex) }),
    wecom: z.object({ registry: url, assets: z.record(z.string(), z.object(digests)) }),
    zsxq: z.object({ registry: url, assets: z.record(z.string(), z.object({ ...digests, size: count })) }),
    zsxqSkill: z.object({
      repository: url,
      revision: z.string().check(z.regex(/^[0-9a-f]{40}$/)),
      size: count,
      sha256: sha256Hex,
      tree: sha256Hex,
    }),
  });
});

/** Where the outside tools come from, and the digests that they must have. The build writes it. */
export type ManagedRelease = z.infer<typeof releaseSchema>;

/**
 * A record that doesn't fit the schema is reported as INSTALL_INTEGRITY, the same code as a wrong
 * digest.
 */
export const readRelease = async (resources: string): Promise<ManagedRelease> =>
  parse(
    releaseSchema,
    JSON.parse(await readFile(path.join(resources, "release.json"), "utf8")),
    INSTALL_INTEGRITY,
  );

export function larkArchiveName(platformKey: string): string {
  // "darwin-x64" gives "lark-cli-1.0.96-darwin-amd64.tar.gz". A key without the ending "-x64"
  // counts as arm64, and one without the start "win32-" as darwin.
  const architecture = platformKey.endsWith("-x64") ? "amd64" : "arm64";
  return platformKey.startsWith("win32-")
    ? `lark-cli-${LARK_VERSION}-windows-${architecture}.zip`
    : `lark-cli-${LARK_VERSION}-darwin-${architecture}.tar.gz`;
}

export const larkArchiveUrl = (repository: string, platformKey: string): string =>
  `${repository}/releases/download/v${LARK_VERSION}/${larkArchiveName(platformKey)}`;

export const packageUrl = (registry: string, vendor: string, platformKey: string, version: string): string =>
  `${registry}/@${vendor}/cli-${platformKey}/-/cli-${platformKey}-${version}.tgz`;

/**
 * Sorting makes the result independent of the order in which files are passed, and plain string
 * comparison keeps it independent of the machine's language. A path can't contain NUL, so path and
 * digest can't run into each other. Any change to this format invalidates the pinned tree digests.
 */
export const treeDigest = (files: readonly { path: string; bytes: Uint8Array }[]): string =>
  sha256Bytes(
    files
      .toSorted((one, other) => (one.path < other.path ? -1 : 1))
      .map((file) => `${file.path}\0${sha256Bytes(file.bytes)}\n`)
      .join(""),
  );
