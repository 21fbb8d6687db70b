/*
 * Declares every `identity` request as data: its arguments in order, the channel action where it
 * differs from the method's name, and the type of its answer. The small readers at the top take a
 * field or a whole payload as unknown and either return a narrowed value or throw, so a request's
 * arguments never hold a half-checked value from them. They are wrapped into arguments, some
 * gathered into a shared record first, and the group at the end puts them to use. Nothing here
 * keeps state or does the work of a request.
 */
import type { VisibleOnboarding } from "@corvane/client-sdk/onboarding.ts";
import type {
  LoginPolicy,
  PasswordPuzzle,
  PuzzleAnswer,
  PuzzleVerification,
  RecoveryChallenge,
  RememberedLogin,
} from "@corvane/client-sdk/passwordLogin/types.ts";
import type { ProductPersonalInvitation } from "@corvane/client-sdk/personalInvitations.ts";
import { isPersonalTokenScopes } from "@corvane/client-sdk/personalTokens.ts";
import { appearances, isAvatarPreset, profileGenders } from "@corvane/client-sdk/profile.ts";
import { hasExactKeys, textOf } from "@corvane/client-sdk/values.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import type { DesktopAuthState } from "../authState.ts";
import {
  PERSONAL_TOKEN_DAYS,
  type DesktopAccountPreferences,
  type DesktopAccountProfile,
  type DesktopAccountSettings,
  type DesktopEmailCodeChallenge,
  type DesktopInvitation,
  type DesktopIssuedPersonalToken,
  type DesktopPasswordLoginResult,
} from "../identity.ts";
import { readOnboardingStep } from "../onboarding.ts";
import {
  readNonNegativeInteger,
  readNumber,
  readRecord,
  readString,
  readStringArray,
  refusePayload,
} from "../payload.ts";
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
  whole,
  wholeRecord,
} from "./contract.ts";
import { readWorkspaceCreate } from "./readers.ts";

/**
 * Anchored at both ends, so the whole text must be four to six ASCII letters or digits: "aB12"
 * passes, "aB1" and "aB 12" do not.
 */
const isPuzzleCode = textOf(/^[A-Za-z0-9]{4,6}$/);

/** The puzzle's answer is refused in words of its own. */
function readPuzzleAnswer(payload: unknown): PuzzleAnswer {
  const answer = readRecord(payload);
  const hasCode = Object.hasOwn(answer, "code");
  // The third key expected depends on what came: `code` if the answer has that key, else `offset`.
  // An answer with both has a key too many, and one with neither lacks `offset`, so both are
  // refused here.
  if (!hasExactKeys(answer, ["username", "challengeId", hasCode ? "code" : "offset"])) refusePayload();
  const given = { username: readString(answer, "username"), challengeId: readString(answer, "challengeId") };
  // For an offset answer `code` is undefined, so it fails the pattern below and control goes on to
  // the offset test.
  const { code, offset } = answer;
  if (isPuzzleCode(code)) return { ...given, code };
  // `!hasCode` keeps a malformed code from being taken for an offset answer. The finite test shuts
  // out NaN and the infinities, which are also of type number; 0 and negative offsets pass.
  if (!hasCode && typeof offset === "number" && Number.isFinite(offset)) return { ...given, offset };
  // Reached when the keys were right but the value was not: with the code "12", the pattern fails,
  // `hasCode` bars the offset branch, and this throws.
  throw new Error("DESKTOP_IPC_PAYLOAD_INVALID");
}

/**
 * Shared by the profile and workspace updates. The avatar may be left out as a whole, but one that
 * is sent needs all three of its texts.
 */
const avatar = optional(record("avatar", text("fileName"), text("mediaType"), text("content")));

/**
 * Wrapped in `optional` below, so it runs only when the payload holds the key. A preset that is
 * present but unknown is therefore refused, not treated as left out.
 */
function readAvatarPreset(payload: unknown, key: string): string {
  const preset = readString(payload, key);
  return preset === "" || isAvatarPreset(preset) ? preset : refusePayload();
}

/**
 * Only `displayName` must be sent. The other fields are optional, but one that is present still
 * has to pass its own reader, so a locale outside `supportedLocales` fails the whole update.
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
 * Reads a list of strings first, then has the list judged as a whole, which also narrows its type.
 * A list that fails is refused, not cut down to the scopes that would pass.
 */
function readScopes(payload: unknown, key: string) {
  const scopes = readStringArray(payload, key);
  return isPersonalTokenScopes(scopes) ? scopes : refusePayload();
}

/**
 * Returns the entry found in `PERSONAL_TOKEN_DAYS` and not `days` itself, because the entry has
 * the list's type while `days` is just a number. A number outside the list finds nothing and is
 * refused; there is no rounding to the nearest allowed term.
 */
function readExpiryDays(payload: unknown, key: string) {
  const days = readNumber(payload, key);
  return PERSONAL_TOKEN_DAYS.find((allowed) => allowed === days) ?? refusePayload();
}

/**
 * All three fields are required, so a page has to name an expiry; none is filled in here.
 */
const tokenRequest = wholeRecord(
  text("name"),
  argument("scopes", readScopes),
  argument("expiryDays", readExpiryDays),
);

/**
 * A method without `as` gets its action from its name in kebab case: `clearRememberedLogin`
 * travels on `identity:clear-remembered-login`, while `loadLoginPolicy` travels on
 * `identity:login-policy`. Renaming a method without `as` therefore renames its channel. A request
 * without `gives` answers nothing. `gives` changes only the type, so the host's answer is not
 * checked by it. The order of arguments is the order of the page method's parameters.
 */
export const identityRequests = requestGroup("identity", {
  restore: request().gives<DesktopAuthState>(),
  status: request().gives<DesktopAuthState>(),
  logout: request().gives<DesktopAuthState>(),

  loadLoginPolicy: request().as("login-policy").gives<LoginPolicy>(),
  readRememberedLogin: request(optional(text("username")))
    .as("remembered-login")
    .gives<RememberedLogin>(),
  clearRememberedLogin: request(flag("passwordOnly")),
  requestPasswordPuzzle: request(text("username")).as("password-puzzle").gives<PasswordPuzzle>(),
  verifyPasswordPuzzle: request(first(whole(readPuzzleAnswer)))
    .as("password-puzzle-verify")
    .gives<PuzzleVerification>(),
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
    .gives<DesktopPasswordLoginResult>(),
  requestPasswordRecovery: request(text("account")).as("password-recovery").gives<RecoveryChallenge>(),
  verifyPasswordRecovery: request(text("challengeId"), text("proof")).as("password-recovery-verify"),
  completePasswordRecovery: request(spread(text("challengeId"), text("proof"), text("newPassword"))).as(
    "password-recovery-complete",
  ),

  requestCode: request(text("email")).gives<DesktopEmailCodeChallenge>(),
  resendCode: request(text("email")).gives<DesktopEmailCodeChallenge>(),
  verifyCode: request(text("challengeId"), text("proof")).gives<DesktopAuthState>(),

  selectWorkspace: request(text("workspaceId")).gives<DesktopAuthState>(),
  createWorkspace: request(first(whole(readWorkspaceCreate))).gives<DesktopAuthState>(),
  updateWorkspace: request(
    text("workspaceId"),
    spread(
      text("name"),
      text("slug"),
      text("workItemPrefix"),
      text("description"),
      text("agentContext"),
      avatar,
    ),
  ).gives<DesktopAuthState>(),
  leaveWorkspace: request(first(text("workspaceId"))).gives<DesktopAuthState>(),
  deleteWorkspace: request(first(text("workspaceId"))).gives<DesktopAuthState>(),

  checkInvitation: request(text("credential")).gives<DesktopInvitation>(),
  acceptInvitation: request(text("credential"), optional(text("password"))).gives<DesktopAuthState>(),
  rejectInvitation: request(text("credential")).gives<DesktopAuthState>(),
  listPersonalInvitations: request().gives<readonly ProductPersonalInvitation[]>(),
  acceptPersonalInvitations: request(argument("invitationIds", readStringArray)).gives<DesktopAuthState>(),
  rejectPersonalInvitation: request(text("invitationId")),

  resumeOnboarding: request().gives<VisibleOnboarding | null>(),
  answerOnboarding: request(
    argument("step", readOnboardingStep),
    argument("values", readStringArray),
  ).gives<VisibleOnboarding | null>(),
  skipOnboarding: request(argument("step", readOnboardingStep)).gives<VisibleOnboarding | null>(),
  joinCloudWaitlist: request(argument("purposes", readStringArray)).gives<VisibleOnboarding | null>(),
  completeOnboarding: request().gives<DesktopAuthState>(),

  loadAccountSettings: request(text("workspaceId")).orNothing().gives<DesktopAccountSettings>(),
  loadAccountPreferences: request(text("workspaceId")).orNothing().gives<DesktopAccountPreferences>(),
  updateProfile: request(profileUpdate).gives<DesktopAccountProfile>(),
  createPersonalToken: request(tokenRequest).gives<DesktopIssuedPersonalToken>(),
  renewPersonalToken: request(text("tokenId")).gives<DesktopIssuedPersonalToken>(),
  revokePersonalToken: request(text("tokenId")),
  disableAccount: request().gives<DesktopAuthState>(),
  deleteAccount: request().gives<DesktopAuthState>(),
});
