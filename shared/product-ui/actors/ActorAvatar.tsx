/*
 * Shows an actor's avatar, choosing the component by type: members get ProductMemberAvatar, every
 * other type IdentityAvatar, which also needs the type. Both take the name as label and share size
 * and class; the size is "tiny" unless given.
 */
import type { AvatarProps } from "../components/identity/Avatar.tsx";
import { IdentityAvatar } from "../components/identity/IdentityAvatar.tsx";
import { ProductMemberAvatar } from "../components/identity/ProductMemberAvatar.tsx";

interface ActorAvatarProps extends Pick<AvatarProps, "size" | "className"> {
  readonly actor: {
    readonly id: string;
    readonly type: string;
    readonly name: string;
    readonly avatarUrl?: string | undefined;
  };
}

export function ActorAvatar({
  actor: { id, type, name, avatarUrl },
  size = "tiny",
  className,
}: ActorAvatarProps) {
  const shared = { label: name, avatarUrl, size, className };
  return type === "MEMBER" ? (
    <ProductMemberAvatar actorId={id} {...shared} />
  ) : (
    <IdentityAvatar identityType={type} stableId={id} {...shared} />
  );
}
