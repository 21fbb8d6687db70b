/*
 * Gathers the environment, paths and identity of the host into the options of one installer. The
 * download policy is worked out first, since a manifest address takes precedence over a catalog
 * address. If working it out throws, the failure is recorded and the installer is still created,
 * with an empty policy.
 */
import path from "node:path";
import { recordDesktopError } from "../../diagnostics/log.ts";
import { applicationEndpoints } from "../../configuration/configuration.ts";
import type { DesktopHost } from "../../lifecycle/host.ts";
import {
  desensitizationDownloadPolicy,
  withoutOrigin,
  type DesensitizationDownloadPolicy,
} from "./downloadPolicy.ts";
import { DesensitizationInstaller } from "./installer.ts";
import { desensitizationStorageRoots } from "./storage.ts";

/** The installer for this computer, with the addresses that the deployment names. Starts no work. */
export function createDesensitizationInstaller(host: DesktopHost): DesensitizationInstaller {
  const { environment, identity, shell } = host;
  const { paths, version } = shell.application;
  const {
    CORVANE_DESENSITIZATION_MANIFEST_URL: manifestUrl,
    CORVANE_DESENSITIZATION_CATALOG_URL: catalogUrl,
    CORVANE_DESENSITIZATION_CATALOG_PUBLIC_KEY: publicKey,
  } = environment;
  const { apiUrl } = host.use(applicationEndpoints);
  const policyOf = (url: string | undefined) => desensitizationDownloadPolicy(url, identity.variant, apiUrl);

  let policy: DesensitizationDownloadPolicy = {};
  try {
    // A catalog alone may name archives anywhere.
    policy = manifestUrl ? policyOf(manifestUrl) : withoutOrigin(policyOf(catalogUrl));
  } catch (failure) {
    // Its downloads will be refused; everything else goes on.
    recordDesktopError("DESENSITIZATION_DOWNLOAD_URL_INVALID", failure);
  }
  const { home, legacyHome } = desensitizationStorageRoots(paths.home, paths.userData, identity.variant);
  // The catalog source needs both its address and its public key; with only one of them it stays
  // undefined. An empty manifest address counts as none, the same as in the choice of policy.
  return new DesensitizationInstaller({
    home,
    legacyHome,
    manifestUrl: manifestUrl || undefined,
    policy,
    bundledDirectory: path.join(paths.resources, "desensitization-engine"),
    diagnosticMetadata: { clientVersion: version, channel: identity.variant },
    catalogSource: catalogUrl && publicKey ? { url: catalogUrl, publicKey } : undefined,
    // The details travel as JSON in the message of a new Error, so the stack that is recorded is
    // that of this callback, not of the failed check.
    onComponentCheckFailure: (failure) =>
      recordDesktopError("DESENSITIZATION_COMPONENT_CHECK_FAILED", new Error(JSON.stringify(failure)), {
        route: "desktop://desensitization/check",
      }),
  });
}
