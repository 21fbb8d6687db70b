/*
 * Creates, renews and revokes personal tokens, and turns token records of the control plane into
 * the shapes that pages receive. Renewing and revoking go through `find`, which reads the token
 * list anew, so the check for revocation and the version sent along come from a fresh record.
 * Input is checked before a write is requested, and the records that come back are checked field
 * by field. The token text itself is in the results of creating and renewing, not in a summary.
 */
import type {
  IssuedTokenRecord,
  PersonalTokenRecord,
} from "@corvane/client-sdk/controlPlane/operations/account.ts";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import {
  isPersonalTokenScopes,
  type PersonalTokenScope,
} from "@corvane/client-sdk/identity/personalTokens.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { count, identifier, line } from "@corvane/client-sdk/validation/schemas.ts";
import { isDateString } from "@corvane/client-sdk/validation/values.ts";
import {
  PERSONAL_TOKEN_DAYS,
  type DesktopIssuedPersonalToken,
  type DesktopPersonalToken,
  type DesktopPersonalTokenRequest,
} from "../../../../shared/identity/types.ts";
import type { DesktopAuthCore } from "../core.ts";
import { isToken, versionTag } from "../records.ts";

const RESPONSE_INVALID = "DESKTOP_PERSONAL_TOKEN_RESPONSE_INVALID";
const DAY_MS = 86_400_000;
const RENEWAL_DAYS = 30;

/**
 * Serves requests and answers alike, so bad scopes in a record also throw the scope code and not
 * `RESPONSE_INVALID`.
 */
function requireScopes(scopes: readonly string[]): readonly PersonalTokenScope[] {
  if (!isPersonalTokenScopes(scopes)) throw new Error("DESKTOP_PERSONAL_TOKEN_SCOPE_INVALID");
  return scopes;
}

function requireDate(value: unknown): string {
  if (!isDateString(value)) throw new Error(RESPONSE_INVALID);
  return value;
}

/** What a token and its summary have in common. */
function tokenFields({ id, scopes, expiresAt, version: number }: PersonalTokenRecord | IssuedTokenRecord) {
  parse(identifier, id, RESPONSE_INVALID);
  return {
    id,
    scopes: requireScopes(scopes),
    expiresAt: requireDate(expiresAt),
    version: parse(count, number, RESPONSE_INVALID),
  };
}

export function personalTokenSummary(token: PersonalTokenRecord): DesktopPersonalToken {
  // Both are left out unless they are strings, so a null becomes a missing field. That is why
  // `revokedAt !== undefined` is enough to recognise a revoked token further down.
  const { lastUsedAt, revokedAt } = token;
  return {
    ...tokenFields(token),
    name: parse(line(100), token.name, RESPONSE_INVALID),
    createdAt: requireDate(token.createdAt),
    ...(typeof lastUsedAt === "string" && { lastUsedAt: requireDate(lastUsedAt) }),
    ...(typeof revokedAt === "string" && { revokedAt: requireDate(revokedAt) }),
  };
}

function issuedPersonalToken(issued: IssuedTokenRecord): DesktopIssuedPersonalToken {
  const { token } = issued;
  // A length of 4096 still passes, 4097 does not; the lower limit of 16 is in `isToken`.
  if (!isToken(token) || token.length > 4096) throw new Error(RESPONSE_INVALID);
  return { ...tokenFields(issued), token };
}

/** Tokens with which programs act for the account. */
export function personalTokens(core: DesktopAuthCore) {
  const { client } = core;

  // Counts from the clock of `core` at the moment of the call. With `now()` at 0, 30 days give
  // 1970-01-31T00:00:00.000Z.
  const expiry = (days: number) => new Date(core.now() + days * DAY_MS).toISOString();

  // Returns the login as well, so that the write that follows uses the same one as the list.
  async function find(tokenId: string): Promise<{ session: LoginSession; token: DesktopPersonalToken }> {
    parse(identifier, tokenId, "DESKTOP_PERSONAL_TOKEN_ID_INVALID");
    const session = await core.requireSession();
    const tokens = await client.listPersonalTokensV1(session.accessToken);
    const token = tokens.find(({ id }) => id === tokenId);
    if (!token) throw new Error("DESKTOP_PERSONAL_TOKEN_NOT_FOUND");
    // Just the token that was asked for is checked; a malformed neighbour in the list does not
    // block it.
    return { session, token: personalTokenSummary(token) };
  }

  return {
    async createPersonalToken(request: DesktopPersonalTokenRequest): Promise<DesktopIssuedPersonalToken> {
      const { accessToken } = await core.requireSession();
      const name = parse(line(100), request.name, "DESKTOP_PERSONAL_TOKEN_NAME_INVALID");
      const scopes = requireScopes(request.scopes);
      if (!PERSONAL_TOKEN_DAYS.includes(request.expiryDays))
        throw new Error("DESKTOP_PERSONAL_TOKEN_EXPIRY_INVALID");
      const expiresAt = expiry(request.expiryDays);
      return issuedPersonalToken(
        await client.createPersonalTokenV1({ name, scopes, expiresAt }, accessToken),
      );
    },

    async renewPersonalToken(tokenId: string): Promise<DesktopIssuedPersonalToken> {
      const { session, token } = await find(tokenId);
      if (token.revokedAt !== undefined) throw new Error("DESKTOP_PERSONAL_TOKEN_REVOKED");
      // The new term starts now and is not added to the old one: a token with 10 days left gets
      // 30, not 40.
      const issued = await client.renewPersonalTokenV1(
        tokenId,
        versionTag(token.version),
        { expiresAt: expiry(RENEWAL_DAYS) },
        session.accessToken,
      );
      return issuedPersonalToken(issued);
    },

    async revokePersonalToken(tokenId: string): Promise<void> {
      const { session, token } = await find(tokenId);
      // Revoking twice succeeds without a second write, whereas renewing a revoked token throws.
      if (token.revokedAt !== undefined) return;
      await client.revokePersonalTokenV1(tokenId, versionTag(token.version), session.accessToken);
    },
  };
}
