import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { boundedString, line, list, uuid } from "../validation/schemas.ts";
import { isEmailAddress, textOf } from "../validation/values.ts";
import { INVITATION_ROLES } from "./records.ts";

/** How a member signs in. */
export interface MemberAccount {
  readonly actorId: string;
  readonly loginAccount: string;
  readonly hasPassword: boolean;
  /** The workspace created it and nobody else has a claim to it, so administrators may rename it and reset its password. */
  readonly isManaged: boolean;
}

/** No "@", so that a name is never somebody's address. */
export const isLoginName = textOf(/^[a-z0-9][a-z0-9._-]{2,63}$/i);

const loginName = () => z.string().check(z.trim(), z.toLowerCase(), z.refine(isLoginName));

export const accountCreation = z.lazy(() =>
  z.strictObject({
    email: line(254).check(z.toLowerCase(), z.refine(isEmailAddress)),
    loginAccount: loginName(),
    displayName: line(100),
    role: z.enum(INVITATION_ROLES),
    /** Must be changed at the first sign-in. */
    password: boundedString(1000),
  }),
);

export const accountChange = z.lazy(() =>
  z.strictObject({ loginAccount: loginName(), password: z.optional(boundedString(1000)) }),
);

const memberAccountCommand = z.lazy(() =>
  z.discriminatedUnion("kind", [
    z.strictObject({ kind: z.literal("policy") }),
    z.strictObject({ kind: z.literal("preflight"), emails: list(line(320), 100) }),
    z.strictObject({ kind: z.literal("query"), actorIds: list(uuid, 10_000) }),
    z.strictObject({ kind: z.literal("create"), input: accountCreation }),
    z.strictObject({ kind: z.literal("update"), actorId: uuid, input: accountChange }),
    z.strictObject({
      kind: z.literal("change"),
      /** Empty for an account that has no password yet. */
      currentPassword: boundedString(1000),
      newPassword: boundedString(1000),
    }),
  ]),
);

export type MemberAccountCommand = z.infer<typeof memberAccountCommand>;

export interface MemberAccountResults {
  readonly policy: { readonly minimumLength: number; readonly maximumLength: number };
  /** Somebody who already has an account must be invited instead. */
  readonly preflight: readonly {
    readonly email: string;
    readonly status: "AVAILABLE" | "MEMBER" | "REGISTERED";
  }[];
  /** By actor id: the caller's own, and for administrators everybody's. */
  readonly query: Readonly<Record<string, MemberAccount>>;
  readonly create: MemberAccount;
  readonly update: MemberAccount;
  /** Other sessions always end; `sessionEnded` says whether the caller's did too. */
  readonly change: { readonly sessionEnded: boolean };
}

export type AccountCommandRunner = <Command extends MemberAccountCommand>(
  command: Command,
) => Promise<MemberAccountResults[Command["kind"]]>;

export const parseMemberAccountCommand = (
  value: unknown,
  code = "IDENTITY_ACCOUNT_INPUT_INVALID",
): MemberAccountCommand => parse(memberAccountCommand, value, code);
