/*
 * Issues and checks the tokens of both logins, and the short-lived codes that a client redeems to
 * learn who is signed in. It starts at signIn; workflow sessions hang on that login, so they
 * expire and end with it. Logins are kept in the store by the digest of their token and saved on
 * each change, while codes live in this object's memory and are lost on a restart.
 */
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import type { OfficeStore } from "./state.ts";

/**
 * Two logins, as on the real platform: the sign-on, which the browser alone uses, and the workflow session,
 * which only the home page issues and all workflow calls need.
 */

export const SIGN_ON_COOKIE = "CASTGC";
export const WORKFLOW_COOKIE = "TIRVEXID";

const LOGIN_MS = 7 * 24 * 3_600_000;
const CODE_MS = 60_000;

/**
 * The store gets digests only, so the saved state holds no token that could be presented.
 */
const digest = (token: string) => createHash("sha256").update(token).digest("hex");

interface Grant {
  readonly employeeId: string;
  readonly clientId: string;
  readonly redirectUri: string;
  readonly challenge: string;
  readonly expiresAt: number;
}

export class Logins {
  readonly #store: OfficeStore;
  readonly #now: () => number;
  readonly #grants = new Map<string, Grant>();

  constructor(store: OfficeStore, now: () => number) {
    this.#store = store;
    this.#now = now;
  }

  /**
   * Expiry is fixed at sign-in; use does not extend it.
   */
  #loginOf(token: string) {
    const { logins } = this.#store.state;
    const key = digest(token);
    const login = ownValue(logins, key);
    return login && login.expiresAt > this.#now() ? login : undefined;
  }

  signIn(employeeId: string): string {
    const token = `TGT-${randomBytes(24).toString("base64url")}`;
    const login = { employeeId, expiresAt: this.#now() + LOGIN_MS, workflowSessions: [] };
    this.#store.state.logins[digest(token)] = login;
    this.#store.save();
    return token;
  }

  signedIn(token: string | undefined): string | undefined {
    return token === undefined ? undefined : this.#loginOf(token)?.employeeId;
  }

  issueWorkflowSession(signOn: string): string | undefined {
    const token = randomBytes(24).toString("base64url");
    const login = this.#loginOf(signOn);
    if (!login) return undefined;
    login.workflowSessions.push(digest(token));
    this.#store.save();
    return token;
  }

  /**
   * Searches all logins, as a session is recorded only as a digest inside one. It does not look at
   * expiry; workflowUser does.
   */
  #ofWorkflowSession(token: string) {
    const key = digest(token);
    return Object.entries(this.#store.state.logins).find(([, login]) => login.workflowSessions.includes(key));
  }

  workflowUser(token: string | undefined): string | undefined {
    const [, login] = (token !== undefined && this.#ofWorkflowSession(token)) || [];
    return login && login.expiresAt > this.#now() ? login.employeeId : undefined;
  }

  /** Ends the sign-on too, and with it all that it issued. */
  signOut(workflowSession: string): void {
    const [key] = this.#ofWorkflowSession(workflowSession) ?? [];
    if (key === undefined) return;
    delete this.#store.state.logins[key];
    this.#store.save();
  }

  grant(employeeId: string, request: Pick<Grant, "clientId" | "redirectUri" | "challenge">): string {
    const code = randomBytes(24).toString("base64url");
    this.#grants.set(code, { ...request, employeeId, expiresAt: this.#now() + CODE_MS });
    return code;
  }

  /** A code is good for one attempt, right or wrong. */
  redeem(parameters: URLSearchParams): string | undefined {
    const code = parameters.get("code") ?? "";
    const grant = this.#grants.get(code);
    this.#grants.delete(code);
    // The last millisecond still counts: a code issued at 1000 works at 61000 and fails at 61001.
    if (!grant || grant.expiresAt < this.#now()) return undefined;
    // PKCE with S256: the hash of the verifier has to equal the challenge given at grant, which
    // shows that the same client is back.
    const challenge = createHash("sha256")
      .update(parameters.get("code_verifier") ?? "")
      .digest("base64url");
    const [given, expected] = [Buffer.from(challenge), Buffer.from(grant.challenge)];
    // timingSafeEqual throws on different lengths, so these are compared first.
    const isProven = given.length === expected.length && timingSafeEqual(given, expected);
    const isSame =
      parameters.get("client_id") === grant.clientId && parameters.get("redirect_uri") === grant.redirectUri;
    return isProven && isSame ? grant.employeeId : undefined;
  }
}
