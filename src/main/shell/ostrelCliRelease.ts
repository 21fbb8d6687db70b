import type { Environment } from "@corvane/client-sdk/connectors/runtimeConfig.ts";

/**
 * Which command-line tool of the office platform is installed, and from where. Without a registry, a version and a
 * digest nothing is: the name alone could be anybody's.
 */
export interface OstrelCliRelease {
  readonly registry: string | undefined;
  readonly version: string | undefined;
  /** As package managers write it: "sha512-" and the digest in Base64. */
  readonly integrity: string | undefined;
  /** The script runtime's official distribution, for users without one. */
  readonly nodeServer: string | undefined;
  /** The SHA-256 of this machine's archive. */
  readonly nodeDigest: string | undefined;
}

export const OSTREL_CLI_VARIABLES = {
  registry: "CORVANE_OSTREL_CLI_REGISTRY",
  version: "CORVANE_OSTREL_CLI_VERSION",
  integrity: "CORVANE_OSTREL_CLI_INTEGRITY",
  nodeServer: "CORVANE_NODE_DISTRIBUTION_URL",
  nodeDigest: "CORVANE_NODE_ARCHIVE_SHA256",
} as const satisfies Record<keyof OstrelCliRelease, string>;

export const ostrelCliRelease = (environment: Environment): OstrelCliRelease => ({
  registry: environment[OSTREL_CLI_VARIABLES.registry],
  version: environment[OSTREL_CLI_VARIABLES.version],
  integrity: environment[OSTREL_CLI_VARIABLES.integrity],
  nodeServer: environment[OSTREL_CLI_VARIABLES.nodeServer],
  nodeDigest: environment[OSTREL_CLI_VARIABLES.nodeDigest],
});
