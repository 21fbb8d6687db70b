/** The manifests in the resources directory. One that breaks any rule counts as absent. */
import * as z from "zod/mini";
import { matching, sha256Hex } from "../validation/schemas.ts";
import { isVersion } from "../validation/values.ts";

export const HOST_MANIFEST_SCHEMA = "corvane.desktop-host.v1";
export const AGENT_RUNTIME_MANIFEST_SCHEMA = "corvane.agentic-runtime.v1";

/** Where the standalone script runtime lies below the resources directory: a real file, never a link. */
export const NODE_RUNTIME_PATHS = { darwin: "lib/corvane/node/bin/node", win32: "bin/node.exe" } as const;

const FILE_NAME = /^(?!\.{1,2}$)[0-9A-Za-z._-]+$/;

const digest = z.string().check(z.regex(/^[0-9a-f]{64}$/i));
const version = matching(isVersion);
const relativePath = z
  .string()
  .check(z.refine((path) => path.split("/").every((part) => FILE_NAME.test(part))));
const verifiedFile = { fileName: z.string().check(z.regex(FILE_NAME)), sha256: digest };

/** `callerTrust` is the signing identity that the program demands of its parent; only the program reads it. */
export const nativeMachineIdentities = {
  darwin: z.strictObject({
    protocolVersion: z.literal(1),
    backend: z.literal("MACOS_SECKEY"),
    callerTrust: z.strictObject({
      kind: z.literal("MACOS_TEAM_ID"),
      teamIdentifier: z.string().check(z.regex(/^[A-Z0-9]{8,24}$/)),
      parentApplicationIdentifier: z.enum(["com.corvane.desktop", "com.corvane.desktop.dev"]),
    }),
  }),
  win32: z.strictObject({
    protocolVersion: z.literal(1),
    backend: z.literal("WINDOWS_CNG"),
    callerTrust: z.strictObject({
      kind: z.literal("WINDOWS_PUBLISHER_SHA256"),
      publisherCertificateSha256: digest,
      parentExecutableName: z.enum(["Corvane.exe", "Corvane Dev.exe"]),
    }),
  }),
};

export const validBundledNativeMachineIdentity = (value: unknown, platform: string): boolean =>
  (platform === "darwin" || platform === "win32") &&
  nativeMachineIdentities[platform].safeParse(value).success;

/** `bin/manifest.json`. */
export const hostManifest = z
  .looseObject({
    schema: z.literal(HOST_MANIFEST_SCHEMA),
    version,
    /** Of `bin/corvane`. */
    sha256: digest,
    /** As the desktop's services see it: `darwin` in a run from source on Linux. */
    platform: z.string(),
    architecture: z.string(),
    /** Files in `bin/`. */
    runtimeLibraries: z.optional(z.array(z.looseObject(verifiedFile))),
    nodeRuntime: z.optional(z.looseObject({ ...verifiedFile, relativePath, version })),
    nativeMachineIdentity: z.optional(
      z.union([nativeMachineIdentities.darwin, nativeMachineIdentities.win32]),
    ),
  })
  .check(
    z.refine(
      ({ nativeMachineIdentity, platform }) =>
        !nativeMachineIdentity || validBundledNativeMachineIdentity(nativeMachineIdentity, platform),
    ),
  );

export type DesktopHostManifest = z.infer<typeof hostManifest>;

/** `agentic-cli/manifest.json`, as far as the trusted mirror reads it. */
export const agentRuntimeEntry = z.object({
  schema: z.literal(AGENT_RUNTIME_MANIFEST_SCHEMA),
  /** Relative to `agentic-cli/`. */
  entrypoint: relativePath,
  entrypointSha256: digest,
});

/** The same file as terminal provisioning reads it: one digest that stands for the whole runtime. */
export const agentRuntimeDigest = z.object({ sha256: sha256Hex });

export type AgentRuntimeManifest = z.infer<typeof agentRuntimeEntry> & z.infer<typeof agentRuntimeDigest>;
