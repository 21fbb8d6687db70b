import type { EmailCodeRefusal } from "../controlPlane/operations/login.ts";
import { failureField } from "../errors/failures.ts";

const keys = {
  MISMATCH: "login.error.emailCodeMismatch",
  EXHAUSTED: "login.error.emailCodeExhausted",
  EXPIRED: "login.error.emailCodeExpired",
} satisfies Record<EmailCodeRefusal["reason"], string>;

/** The sentence that tells why a code was refused, where the control plane has said why. */
export function emailLoginCodeErrorKey(code: string, details: unknown): string | undefined {
  const reason = failureField(details, "reason");
  if (code !== "IDENTITY_CODE_INVALID" || typeof reason !== "string") return undefined;
  return Object.hasOwn(keys, reason) ? keys[reason as keyof typeof keys] : "login.error.emailCodeInvalid";
}
