/*
 * Authenticates a runtime's worker by its registration's credential and returns that registration.
 */
import { ApiError, type ControlPlane } from "../module.ts";
import { runtimeRegistry, type RuntimeRegistration } from "./services.ts";

/** The first arguments of every operation that a runtime's worker calls. */
export type RunnerCredentials = readonly [
  tenantId: string,
  runnerId: string,
  registrationId: string,
  credential: string,
];

export function authenticateRunner(
  plane: ControlPlane,
  [tenantId, runnerId, registrationId, credential]: RunnerCredentials,
): RuntimeRegistration {
  const registration = plane.service(runtimeRegistry).authenticate(registrationId, credential);
  // The credential proves the registration alone. The tenant and runner ids are the worker's own
  // claims, so they must match it before callers rely on them.
  if (registration.tenantId !== tenantId || registration.logicalRuntimeId !== runnerId) {
    throw new ApiError(401, "RUNTIME_REGISTRATION_UNAUTHORIZED");
  }
  return registration;
}
