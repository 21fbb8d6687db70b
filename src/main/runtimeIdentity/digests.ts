import { hash } from "node:crypto";
import {
  capabilityAttestationText,
  requestIntentText,
  type DesktopRequestIntent,
} from "@corvane/client-sdk/runtimeIdentity/canonical.ts";
import {
  directExecutionIntentText,
  type DirectExecutionBody,
} from "@corvane/client-sdk/runtimeIdentity/directExecution.ts";
import type { RuntimeToolCapability } from "@corvane/client-sdk/runtimeIdentity/metadata.ts";

/** Binds a request to an origin assertion. The control plane recomputes it from the body it receives. */
export const desktopRequestIntentDigest = (values: DesktopRequestIntent): string =>
  hash("sha256", requestIntentText(values));

export const directExecutionIntentDigest = (execution: DirectExecutionBody): string =>
  hash("sha256", directExecutionIntentText(execution));

export const runtimeCapabilityAttestation = (tools: readonly RuntimeToolCapability[]): string =>
  hash("sha256", capabilityAttestationText(tools));
