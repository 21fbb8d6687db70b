import * as z from "zod/mini";
import { isPersonalTokenScopes, type PersonalTokenScope } from "../identity/personalTokens.ts";
import { integer, line, matching, uuid } from "../validation/schemas.ts";

/** A credential for an outside system. It acts as the member who created it, in this workspace only. */
export interface OpenPlatformKey {
  readonly id: string;
  readonly name: string;
  readonly scopes: readonly PersonalTokenScope[];
  readonly actorName: string;
  readonly createdAt: string;
  readonly expiresAt: string;
  readonly lastUsedAt?: string;
}

export const openPlatformCall = z.lazy(() =>
  z.discriminatedUnion("action", [
    z.strictObject({ action: z.literal("configuration") }),
    z.strictObject({ action: z.literal("list") }),
    z.strictObject({
      action: z.literal("create"),
      name: line(100),
      scopes: matching(isPersonalTokenScopes),
      expiryDays: integer(1, 365),
    }),
    z.strictObject({ action: z.literal("revoke"), id: uuid }),
  ]),
);

export type OpenPlatformCall = z.infer<typeof openPlatformCall>;

export interface OpenPlatformResults {
  /** The host fills in what the control plane leaves empty. */
  readonly configuration: { readonly apiBaseUrl: string; readonly documentationUrl?: string };
  readonly list: readonly OpenPlatformKey[];
  /** The only time that the secret is returned. */
  readonly create: { readonly id: string; readonly token: string };
  readonly revoke: void;
}
