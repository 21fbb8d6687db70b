import type { EmailCodeRefusal } from "./controlPlane/operations/passwordLogin.ts";
import { failureField } from "./failures.ts";

const keys: Readonly<Record<string, string>> = {
  MISMATCH: "login.error.emailCodeMismatch",
  EXHAUSTED: "login.error.emailCodeExhausted",
  EXPIRED: "login.error.emailCodeExpired",
} satisfies Record<EmailCodeRefusal["reason"], string>;

/** The sentence for a refused e-mail code; none for any other failure, or for a refusal that gives no reason. */
export function emailLoginCodeErrorKey(code: string, details: unknown): string | undefined {
  const reason = failureField(details, "reason");
  if (code !== "IDENTITY_CODE_INVALID" || typeof reason !== "string") return undefined;
  return keys[reason] ?? "login.error.emailCodeInvalid";
}
