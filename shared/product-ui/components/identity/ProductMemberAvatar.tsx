/*
 * Merges a member's directory profile with the values the caller has at hand, and passes the
 * result to `IdentityAvatar`. Each value is settled separately, so a profile without a gender
 * still lets the given one through.
 */
import { isAvatarPreset } from "@corvane/client-sdk/identity/profile.ts";
import { IdentityAvatar, type IdentityAvatarProps } from "./IdentityAvatar.tsx";
import { useMemberProfile, type MemberProfile } from "./memberDirectory.ts";

interface ProductMemberAvatarProps
  extends Omit<MemberProfile, "displayName">, Pick<IdentityAvatarProps, "label" | "size" | "className"> {
  readonly actorId: string;
}

/**
 * Turns an unknown preset into undefined, so that `??` moves on to the next source.
 */
const validPreset = (preset: string | undefined) => (isAvatarPreset(preset) ? preset : undefined);

/** A member's avatar. The member directory's profile wins over the given values. */
export function ProductMemberAvatar({
  actorId,
  avatarPreset,
  avatarUrl,
  gender,
  ...rest
}: ProductMemberAvatarProps) {
  // Undefined for somebody the directory doesn't list; then the given values are used alone.
  const profile = useMemberProfile(actorId);
  return (
    <IdentityAvatar
      identityType="MEMBER"
      stableId={actorId}
      avatarUrl={profile?.avatarUrl ?? avatarUrl}
      defaultAvatar={
        validPreset(profile?.avatarPreset) ?? (profile?.avatarUrl ? undefined : validPreset(avatarPreset))
      }
      profileGender={profile?.gender ?? gender}
      {...rest}
    />
  );
}
