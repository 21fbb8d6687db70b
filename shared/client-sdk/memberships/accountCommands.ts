import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { boundedString, list, uuid } from "../validation/schemas.ts";

/** How a member signs in. */
export interface MemberAccount {
  readonly actorId: string;
  readonly loginAccount: string;
  readonly hasPassword: boolean;
}

const memberAccountCommand = z.lazy(() =>
  z.discriminatedUnion("kind", [
    z.strictObject({ kind: z.literal("policy") }),
    z.strictObject({ kind: z.literal("query"), actorIds: list(uuid, 100) }),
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
  readonly query: readonly MemberAccount[];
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
