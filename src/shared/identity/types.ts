import type { Appearance, AvatarReference, DesktopAuthState, Gender } from "./authState.ts";
import type { PersonalTokenScope } from "@corvane/client-sdk/identity/personalTokens.ts";
import type { Locale } from "@corvane/localization/locales.ts";

/** Account types shared by pages and the host, besides the signed-in state. */

/** A code on its way to an e-mail address. */
export interface DesktopEmailCodeChallenge {
  readonly challengeId: string;
  readonly email: string;
  readonly expiresAt: string;
  /** When another one may be requested. */
  readonly resendAt: string;
  /** Only where no real mail is sent. */
  readonly developmentCode?: string;
  /** No mail is sent: whoever runs the control plane sees the code and passes it on. */
  readonly isPassedOn?: true;
}

/** The account must choose a new password before it can sign in. */
export interface PasswordChangeRequired {
  readonly changeRequired: true;
}

export type DesktopPasswordLoginResult = DesktopAuthState | PasswordChangeRequired;

/** An image as the page read it, its content in Base64. */
export interface DesktopAvatarUpload {
  readonly fileName: string;
  readonly mediaType: string;
  readonly content: string;
}

export interface DesktopAccountProfile {
  readonly id: string;
  readonly tenantId?: string;
  /** The saved name, which may be empty. */
  readonly displayName: string;
  readonly locale: Locale;
  readonly appearance: Appearance;
  readonly gender: Gender;
  readonly avatarPreset?: string;
  readonly avatar?: AvatarReference;
  /** From here on only of a profile in a workspace. */
  readonly workspaceId?: string;
  readonly memberVersion?: number;
  readonly phoneNumber?: string;
  readonly employeeNumber?: string;
}

export interface DesktopProfileUpdate {
  readonly displayName: string;
  readonly workspaceId?: string;
  /** Of the membership whose name the page has shown. */
  readonly memberVersion?: number;
  readonly locale?: Locale;
  readonly appearance?: Appearance;
  readonly gender?: Gender;
  /** Empty for none. */
  readonly avatarPreset?: string;
  readonly avatar?: DesktopAvatarUpload;
}

export interface DesktopAccountPreferences extends DesktopAccountProfile {
  readonly sendBehavior?: "COMMAND_ENTER" | "ENTER";
  /** The same as long as nothing has changed. */
  readonly syncKey: string;
}

export const PERSONAL_TOKEN_DAYS = [30, 90, 365] as const;

export interface DesktopPersonalTokenRequest {
  readonly name: string;
  readonly scopes: readonly PersonalTokenScope[];
  readonly expiryDays: (typeof PERSONAL_TOKEN_DAYS)[number];
}

export interface DesktopPersonalToken {
  readonly id: string;
  readonly name: string;
  readonly scopes: readonly PersonalTokenScope[];
  readonly expiresAt: string;
  readonly createdAt: string;
  readonly lastUsedAt?: string;
  readonly revokedAt?: string;
  readonly version: number;
}

/** The only place where the token's value is ever exposed. */
export interface DesktopIssuedPersonalToken {
  readonly id: string;
  readonly token: string;
  readonly scopes: readonly PersonalTokenScope[];
  readonly expiresAt: string;
  readonly version: number;
}

export interface DesktopAccountSettings {
  readonly profile: DesktopAccountProfile;
  readonly tokens: readonly DesktopPersonalToken[];
}

export const invitationStatuses = ["OPEN", "ACCEPTED", "REJECTED", "REVOKED", "EXPIRED"] as const;

export interface DesktopInvitation {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly email: string;
  readonly role: string;
  readonly loginAccount?: string;
  readonly status: (typeof invitationStatuses)[number];
  readonly expiresAt: string;
}
