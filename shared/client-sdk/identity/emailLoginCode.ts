import type { EmailCodeRefusal } from "../controlPlane/operations/login.ts";
import { failureField } from "../errors/failures.ts";

const keys = {
  MISMATCH: "login.error.emailCodeMismatch",
  EXHAUSTED: "login.error.emailCodeExhausted",
  EXPIRED: "login.error.emailCodeExpired",
} satisfies Record<EmailCodeRefusal["reason"], string>;

/** The message explaining why a code was rejected, if the control plane gave a reason. */
export function emailLoginCodeErrorKey(code: string, details: unknown): string | undefined {
  const reason = failureField(details, "reason");
  if (code !== "IDENTITY_CODE_INVALID" || typeof reason !== "string") return undefined;
  return Object.hasOwn(keys, reason) ? keys[reason as keyof typeof keys] : "login.error.emailCodeInvalid";
}
