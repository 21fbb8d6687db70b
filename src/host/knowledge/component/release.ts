/*
 * Turns a signed release envelope into a typed description of a capture component, or throws. The
 * signature comes first, then the payload's shape, then what a schema can't compare: the client's
 * version, the expiry and whether the named programs stand in the inventory. The archive's address
 * is held against the download policy last, so a caller gets a release back only after every step
 * has passed.
 */
import * as z from "zod/mini";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { isDateString } from "@corvane/client-sdk/validation/values.ts";
import { isDigest } from "../../desensitization/installer/storage.ts";
import { verifiedPayload } from "../../desensitization/installer/catalog.ts";
import {
  requireDesensitizationDownloadUrl,
  type DesensitizationDownloadPolicy,
} from "../../desensitization/installer/downloadPolicy.ts";
import {
  compareVersions,
  isThreePartVersion,
  safeComponentPath,
} from "../../desensitization/installer/records.ts";

const EXECUTABLE = 0o755;
const DRIVER_VERSION = "1.61.1";

export interface CaptureReleaseSource {
  /** Of the signed release. May hold "{platform}" and "{architecture}". */
  readonly url: string;
  /** An Ed25519 key in PEM form. */
  readonly publicKey: string;
  readonly clientVersion: string;
  readonly policy: DesensitizationDownloadPolicy;
}

const invalid = () => new Error("sourceComponentInvalid");

/**
 * Built at the first parse, not on import. `target` takes only this process's own platform and
 * architecture, such as "darwin-arm64", so a release for another kind of computer fails here.
 */
const releaseSchema = z.lazy(() => {
  const version = z.string().check(z.refine(isThreePartVersion));
  const digest = z.string().check(z.refine(isDigest));
  const componentPath = z.string().check(z.refine(safeComponentPath));
  const common = {
    schemaVersion: z.literal(1),
    target: z.literal(`${process.platform}-${process.arch}`),
    version,
    minimumClientVersion: version,
    sequence: z.int().check(z.gte(1)),
    expiresAt: z.string().check(z.refine(isDateString)),
    archive: z.looseObject({ url: z.string(), sha256: digest, bytes: z.int().check(z.gte(1)) }),
    inventory: z.record(
      componentPath,
      z.looseObject({ sha256: digest, bytes: z.int().check(z.gte(0)), mode: z.literal([0o644, EXECUTABLE]) }),
    ),
    node: componentPath,
    entry: z.literal("app/src/cli.mjs"),
  };
  const browser = z.looseObject({
    executable: componentPath.check(z.startsWith("browser/")),
    driverVersion: z.literal(DRIVER_VERSION),
  });
  // Protocol 1 must come without a browser and protocol 2 must bring one, so a `browser` that is
  // set is enough to tell them apart later.
  return z.discriminatedUnion("protocol", [
    z.looseObject({
      ...common,
      protocol: z.literal(1),
      component: z.literal("knowledge-static-capture"),
      browser: z.optional(z.undefined()),
    }),
    z.looseObject({
      ...common,
      protocol: z.literal(2),
      component: z.literal("knowledge-web-capture"),
      browser,
    }),
  ]);
});

export type CaptureRelease = z.infer<typeof releaseSchema>;

/** Reads nothing of a release before its signature has been checked. `offline` takes one that has expired. */
export function parseCaptureRelease(
  envelope: unknown,
  { publicKey, clientVersion, policy }: CaptureReleaseSource,
  offline = false,
): CaptureRelease {
  // A private key would do as well, and must not lie around in a configuration.
  if (!publicKey.trim().startsWith("-----BEGIN PUBLIC KEY-----") || publicKey.includes("PRIVATE KEY"))
    throw invalid();
  let payload: unknown;
  try {
    payload = verifiedPayload(envelope, publicKey.trim());
  } catch (cause) {
    throw new Error("sourceComponentInvalid", { cause });
  }
  const release = parse(releaseSchema, payload, "sourceComponentInvalid");
  const { inventory, node, entry, browser } = release;
  // Being listed is not enough for something that will be run: a file with mode 0o644 fails.
  const isExecutable = (name: string) =>
    Object.hasOwn(inventory, name) && inventory[name]?.mode === EXECUTABLE;
  // A client exactly at the minimum version passes, while a release expiring at this very
  // millisecond does not. The entry may have either mode; node and the browser must be executable.
  if (
    compareVersions(clientVersion, release.minimumClientVersion) < 0 ||
    (!offline && Date.parse(release.expiresAt) <= Date.now()) ||
    !isExecutable(node) ||
    !Object.hasOwn(inventory, entry) ||
    (browser && !isExecutable(browser.executable))
  )
    throw invalid();
  requireDesensitizationDownloadUrl(release.archive.url, policy);
  return release;
}
