/*
 * Declares the requests with which pages sign in, manage workspaces, answer invitations, go
 * through onboarding and look after the account. The readers above the group turn an untyped
 * payload field into a typed value or throw, and the group names them in its argument lists. From
 * each declaration the contract derives the page's method, the channel, the payload and the
 * handler's parameters, so changing the order of arguments changes it for both sides. Many of the
 * requests answer with the whole signed-in state, which the page can take in place of the one it
 * holds.
 */
import type { VisibleOnboarding } from "@corvane/client-sdk/identity/onboarding.ts";
import type {
  LoginPolicy,
  PasswordPuzzle,
  PuzzleAnswer,
  PuzzleVerification,
  RecoveryChallenge,
  RememberedLogin,
} from "@corvane/client-sdk/passwordLogin/types.ts";
import type { ProductPersonalInvitation } from "@corvane/client-sdk/identity/personalInvitations.ts";
import {
  isPersonalTokenScopes,
  type PersonalTokenScope,
} from "@corvane/client-sdk/identity/personalTokens.ts";
import { appearances, isAvatarPreset, profileGenders } from "@corvane/client-sdk/identity/profile.ts";
import { hasExactKeys, textOf } from "@corvane/client-sdk/validation/values.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import type { DesktopAuthState } from "./authState.ts";
import {
  PERSONAL_TOKEN_DAYS,
  type DesktopAccountPreferences,
  type DesktopAccountProfile,
  type DesktopAccountSettings,
  type DesktopEmailCodeChallenge,
  type DesktopInvitation,
  type DesktopIssuedPersonalToken,
  type DesktopPasswordLoginResult,
} from "./types.ts";
import { readOnboardingStep } from "./onboarding.ts";
import {
  readNonNegativeInteger,
  readNumber,
  readRecord,
  readString,
  readStringArray,
  refusePayload,
} from "../ipc/payload.ts";
import {
  argument,
  first,
  flag,
  oneOf,
  optional,
  record,
  request,
  requestGroup,
  spread,
  text,
  rawPayload,
  wholeRecord,
} from "../ipc/contract.ts";
import { readWorkspaceCreate } from "./payloadFields.ts";

/**
 * Four to six ASCII letters or digits: "A1b2" fits, "A1b" does not.
 */
const isPuzzleCode = textOf(/^[A-Za-z0-9]{4,6}$/);

/** An invalid puzzle answer is rejected with its own error. */
function readPuzzleAnswer(payload: unknown): PuzzleAnswer {
  const answer = readRecord(payload);
  // The presence of the key decides which form is expected, whatever its value. An answer with
  // both `code` and `offset` is therefore held to the `code` form, where `offset` is one key too
  // many.
  const hasCode = Object.hasOwn(answer, "code");
  if (!hasExactKeys(answer, ["username", "challengeId", hasCode ? "code" : "offset"])) refusePayload();
  const given = { username: readString(answer, "username"), challengeId: readString(answer, "challengeId") };
  // Both values are still unknown here; the two checks below narrow them.
  const { code, offset } = answer;
  if (isPuzzleCode(code)) return { ...given, code };
  // Zero, negative numbers and fractions pass, but NaN and infinity do not. A malformed `code`
  // such as "abc" ends at the error below, since `hasCode` rules this form out.
  if (!hasCode && typeof offset === "number" && Number.isFinite(offset)) return { ...given, offset };
  throw new Error("DESKTOP_IPC_PAYLOAD_INVALID");
}

/**
 * Shared by the profile update and the workspace update, so that both take a picture in the same
 * form.
 */
const avatar = optional(record("avatar", text("fileName"), text("mediaType"), text("content")));

/**
 * `updateWorkspace` uses this list twice, for the new values and for `seen`, so both carry the
 * same five fields. `as const` keeps it a tuple, without which spreading it would lose the type of
 * each position.
 */
const workspaceTexts = [
  text("name"),
  text("slug"),
  text("workItemPrefix"),
  text("description"),
  text("agentContext"),
] as const;

/**
 * An empty text skips the preset check because in a profile update it means no preset. It differs
 * from leaving the field out, which `optional` allows in `profileUpdate`.
 */
function readAvatarPreset(payload: unknown, key: string): string {
  const preset = readString(payload, key);
  return preset === "" || isAvatarPreset(preset) ? preset : refusePayload();
}

/**
 * Only `displayName` is required. `memberVersion` belongs to the membership in `workspaceId`, yet
 * nothing here demands that the two come together.
 */
const profileUpdate = wholeRecord(
  text("displayName"),
  optional(text("workspaceId")),
  optional(argument("memberVersion", readNonNegativeInteger)),
  optional(oneOf("locale", supportedLocales)),
  optional(oneOf("appearance", appearances)),
  optional(oneOf("gender", profileGenders)),
  optional(argument("avatarPreset", readAvatarPreset)),
  avatar,
);

/**
 * The list is judged as a whole: one unknown scope refuses the request instead of being dropped,
 * so a token is not requested with fewer scopes than the page asked for.
 */
function readScopes(payload: unknown, key: string): readonly PersonalTokenScope[] {
  const scopes = readStringArray(payload, key);
  return isPersonalTokenScopes(scopes) ? scopes : refusePayload();
}

/**
 * `find` returns the matching list member, which narrows the number to the permitted values
 * without a cast. 90 gives 90; 60 finds nothing and is refused.
 */
function readExpiryDays(payload: unknown, key: string) {
  const days = readNumber(payload, key);
  return PERSONAL_TOKEN_DAYS.find((allowed) => allowed === days) ?? refusePayload();
}

/**
 * All three fields are required, and the two readers above limit scopes and expiry before a
 * handler sees them.
 */
const tokenRequest = wholeRecord(
  text("name"),
  argument("scopes", readScopes),
  argument("expiryDays", readExpiryDays),
);

/**
 * A channel comes from the method's name unless `as` sets the action: `localStatus` becomes
 * `identity:local-status`, while `loadLoginPolicy` uses `identity:login-policy`. Renaming a method
 * without `as` thus renames its channel. Requests without `returns`, such as `expireStatus`,
 * resolve to nothing. Arguments wrapped in `first` are parsed in a pass of their own, apart from
 * the others.
 */
export const identityRequests = requestGroup("identity", {
  restore: request().returns<DesktopAuthState>(),
  status: request().returns<DesktopAuthState>(),
  /** What this computer knows, also without a connection. */
  localStatus: request().returns<DesktopAuthState>(),
  /** Lets the next `status` show what has changed elsewhere a moment ago. */
  expireStatus: request(),
  logout: request().returns<DesktopAuthState>(),

  loadLoginPolicy: request().as("login-policy").returns<LoginPolicy>(),
  readRememberedLogin: request(optional(text("username")))
    .as("remembered-login")
    .returns<RememberedLogin>(),
  clearRememberedLogin: request(flag("passwordOnly")),
  requestPasswordPuzzle: request(text("username")).as("password-puzzle").returns<PasswordPuzzle>(),
  verifyPasswordPuzzle: request(first(rawPayload(readPuzzleAnswer)))
    .as("password-puzzle-verify")
    .returns<PuzzleVerification>(),
  loginWithPassword: request(
    spread(
      text("username"),
      text("password"),
      optional(text("newPassword")),
      optional(text("puzzleTicket")),
      optional(record("remember", flag("account"), flag("password"), optional(flag("useSavedPassword")))),
    ),
  )
    .as("password-login")
    .returns<DesktopPasswordLoginResult>(),
  requestPasswordRecovery: request(text("account")).as("password-recovery").returns<RecoveryChallenge>(),
  verifyPasswordRecovery: request(text("challengeId"), text("proof")).as("password-recovery-verify"),
  completePasswordRecovery: request(spread(text("challengeId"), text("proof"), text("newPassword"))).as(
    "password-recovery-complete",
  ),

  requestCode: request(text("email")).returns<DesktopEmailCodeChallenge>(),
  resendCode: request(text("email")).returns<DesktopEmailCodeChallenge>(),
  verifyCode: request(text("challengeId"), text("proof")).returns<DesktopAuthState>(),

  selectWorkspace: request(text("workspaceId")).returns<DesktopAuthState>(),
  createWorkspace: request(first(rawPayload(readWorkspaceCreate))).returns<DesktopAuthState>(),
  updateWorkspace: request(
    text("workspaceId"),
    spread(...workspaceTexts, avatar),
    record("seen", ...workspaceTexts),
  ).returns<DesktopAuthState>(),
  leaveWorkspace: request(first(text("workspaceId"))).returns<DesktopAuthState>(),
  deleteWorkspace: request(first(text("workspaceId"))).returns<DesktopAuthState>(),

  checkInvitation: request(text("credential")).returns<DesktopInvitation>(),
  acceptInvitation: request(text("credential"), optional(text("password"))).returns<DesktopAuthState>(),
  rejectInvitation: request(text("credential")).returns<DesktopAuthState>(),
  listPersonalInvitations: request().returns<readonly ProductPersonalInvitation[]>(),
  acceptPersonalInvitations: request(argument("invitationIds", readStringArray)).returns<DesktopAuthState>(),
  rejectPersonalInvitation: request(text("invitationId")),

  resumeOnboarding: request().returns<VisibleOnboarding | null>(),
  answerOnboarding: request(
    argument("step", readOnboardingStep),
    argument("values", readStringArray),
  ).returns<VisibleOnboarding | null>(),
  skipOnboarding: request(argument("step", readOnboardingStep)).returns<VisibleOnboarding | null>(),
  joinCloudWaitlist: request(argument("purposes", readStringArray)).returns<VisibleOnboarding | null>(),
  completeOnboarding: request().returns<DesktopAuthState>(),

  loadAccountSettings: request(text("workspaceId")).optionalPayload().returns<DesktopAccountSettings>(),
  loadAccountPreferences: request(text("workspaceId")).optionalPayload().returns<DesktopAccountPreferences>(),
  updateProfile: request(profileUpdate).returns<DesktopAccountProfile>(),
  createPersonalToken: request(tokenRequest).returns<DesktopIssuedPersonalToken>(),
  renewPersonalToken: request(text("tokenId")).returns<DesktopIssuedPersonalToken>(),
  revokePersonalToken: request(text("tokenId")),
  disableAccount: request().returns<DesktopAuthState>(),
  deleteAccount: request().returns<DesktopAuthState>(),
});
