import {
  metadataSchema,
  type RuntimeRegistrationMetadata,
} from "@corvane/client-sdk/runtimeIdentity/metadata.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { runtimeCapabilityAttestation } from "./digests.ts";

/** Returns the normal form, over whose tools the attestation must have been computed. */
export function validateMetadata(given: RuntimeRegistrationMetadata): RuntimeRegistrationMetadata {
  const metadata = parse(metadataSchema, given, "RUNTIME_REGISTRATION_METADATA_INVALID");
  if (metadata.capabilityAttestation !== runtimeCapabilityAttestation(metadata.tools)) {
    throw new Error("RUNTIME_REGISTRATION_CAPABILITY_ATTESTATION_MISMATCH");
  }
  return Object.freeze(metadata);
}
