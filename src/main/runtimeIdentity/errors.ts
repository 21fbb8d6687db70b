import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import {
  DAMAGED_MACHINE_IDENTITY_CODES,
  DAMAGED_REGISTRATION_CODES,
} from "@corvane/client-sdk/runtimeIdentity/damage.ts";
import { isBoundedErrorCode } from "@corvane/client-sdk/validation/values.ts";

/** A failed exchange with the control plane. It never holds a body, a signature or a credential. */
export class RuntimeIdentityRequestError extends Error {
  override readonly name = "RuntimeIdentityRequestError";
  readonly code: string;
  /** 0 for a network failure, 401 for an authentication failure before any response. */
  readonly status: number;
  readonly retryable: boolean;

  constructor(code: string, status: number, retryable: boolean) {
    super(code);
    this.code = code;
    this.status = status;
    this.retryable = retryable;
  }

  override toString(): string {
    return `${this.name}[code=${this.code},status=${this.status}]`;
  }
}

const isRequestError = (error: unknown) => error instanceof RuntimeIdentityRequestError;

/** Only code-shaped messages are taken, so raw error text never reaches a snapshot. */
export const failureCode = (error: unknown, fallback: string): string =>
  error instanceof Error && isBoundedErrorCode(error.message) ? error.message : fallback;

export const isTransient = (error: unknown): boolean => isRequestError(error) && error.retryable;

export const isCasConflict = (error: unknown): boolean =>
  isRequestError(error) && (error.status === 409 || /VERSION_CONFLICT|RESOURCE_VERSION/.test(error.code));

export const isRegistrationNotFound = (error: unknown): boolean =>
  isRequestError(error) && error.code === "RUNTIME_REGISTRATION_NOT_FOUND";

export function problemCode(value: unknown): string | undefined {
  const code = failureField(value, "code");
  return isBoundedErrorCode(code) ? code : undefined;
}

export function runtimeIdentityAuthenticationFailureCode(error: unknown): string | undefined {
  const code = problemCode(error) ?? failureCode(error, "");
  return /AUTH_REQUIRED|TOKEN_INVALID|SESSION_REQUIRED|UNAUTHORIZED|HTTP_401/.test(code) ? code : undefined;
}

/** The stored record was read but cannot be used, and will not be until it is quarantined. */
export const isDamagedRegistration = (error: unknown): boolean =>
  DAMAGED_REGISTRATION_CODES.has(failureCode(error, ""));

export const isDamagedMachineIdentity = (error: unknown): boolean =>
  DAMAGED_MACHINE_IDENTITY_CODES.has(failureCode(error, ""));
