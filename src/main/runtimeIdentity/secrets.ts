import {
  issuedAssertionSchema,
  readiness,
  secretToken,
  type IssuedOriginAssertion,
} from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { parse, withCode } from "@corvane/client-sdk/validation/parse.ts";
import { compact, count, integer, timestamp, uuid } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";

/** Credentials and tokens exist only inside these holders, whose string and JSON forms hide them. */

const summarySchema = z.lazy(() => {
  const scopeId = withCode(uuid, "RUNTIME_IDENTITY_SCOPE_INVALID");
  return compact(
    z.object({
      tenantId: scopeId,
      workspaceId: scopeId,
      actorId: scopeId,
      logicalRuntimeId: uuid,
      registrationId: uuid,
      machineIdentityId: uuid,
      processBootId: uuid,
      credentialGeneration: integer(1),
      readiness,
      registeredAt: timestamp,
      resourceVersion: z.optional(count),
    }),
  );
});

export type RuntimeRegistrationSummary = Readonly<z.infer<typeof summarySchema>>;

export class RuntimeRegistrationSecret {
  readonly summary: RuntimeRegistrationSummary;
  readonly #credential: string;

  constructor(summary: unknown, credential: string) {
    this.summary = Object.freeze(parse(summarySchema, summary, "RUNTIME_REGISTRATION_STATE_INVALID"));
    this.#credential = parse(secretToken, credential, "RUNTIME_REGISTRATION_CREDENTIAL_INVALID");
  }

  useCredential<Result>(consumer: (credential: string) => Result): Result {
    return consumer(this.#credential);
  }

  withSummary(summary: RuntimeRegistrationSummary): RuntimeRegistrationSecret {
    return new RuntimeRegistrationSecret(summary, this.#credential);
  }

  toString(): string {
    return `RuntimeRegistrationSecret[registrationId=${this.summary.registrationId},credential=REDACTED]`;
  }

  toJSON() {
    return { ...this.summary, credential: "REDACTED" };
  }
}

export class OriginAssertionSecret {
  readonly assertionId: string;
  readonly expiresAt: string;
  readonly #token: string;

  constructor(issued: unknown) {
    const assertion = parse(issuedAssertionSchema, issued, "DESKTOP_ORIGIN_ASSERTION_INVALID");
    this.assertionId = assertion.assertionId;
    this.expiresAt = assertion.expiresAt;
    this.#token = assertion.token;
  }

  useToken<Result>(consumer: (token: string) => Result): Result {
    return consumer(this.#token);
  }

  toString(): string {
    return `OriginAssertionSecret[assertionId=${this.assertionId},token=REDACTED]`;
  }

  toJSON(): IssuedOriginAssertion {
    return { assertionId: this.assertionId, token: "REDACTED", expiresAt: this.expiresAt };
  }
}
