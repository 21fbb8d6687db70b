/*
 * Composes a room's avatar from those of its first participants, in the order given. One
 * participant fills the frame, and up to four share it in rows of two.
 */
import { cn } from "../cn.ts";
import { IdentityAvatar } from "./IdentityAvatar.tsx";

/**
 * Two rows of two: in a frame of 32 px each avatar is 15 px wide, so a pair and its gap of 1 px
 * take 31.
 */
const MAX_AVATARS = 4;

export interface GroupAvatarTarget {
  readonly type: string;
  /**
   * Unique together with the type, as the two form the React key.
   */
  readonly id: string;
  readonly avatarObjectId?: string | undefined;
}

interface WorkMessageGroupAvatarProps {
  readonly targets: readonly GroupAvatarTarget[];
  /** Gives a room without targets a stable look. */
  readonly fallbackId: string;
  readonly avatarHref?: ((objectId: string) => string) | undefined;
  readonly className?: string;
}

/** A room's avatar, composed of its first participants. */
export function WorkMessageGroupAvatar({
  targets,
  fallbackId,
  avatarHref,
  className,
}: WorkMessageGroupAvatarProps) {
  const shown: readonly GroupAvatarTarget[] =
    targets.length > 0 ? targets.slice(0, MAX_AVATARS) : [{ type: "SQUAD", id: fallbackId }];
  return (
    <span
      aria-hidden="true"
      className={cn(
        "work-message-group-avatar inline-flex size-8 shrink-0 flex-wrap place-content-center gap-px overflow-clip rounded-[25%] bg-fill align-middle",
        className,
      )}
    >
      {shown.map(({ type, id, avatarObjectId }) => (
        <i key={`${type}:${id}`} className="flex size-[calc(50%-1px)] only:size-full">
          <IdentityAvatar
            identityType={type}
            stableId={id}
            label=""
            avatarObjectId={avatarObjectId}
            avatarHref={avatarHref}
            className="size-full rounded-[25%]"
          />
        </i>
      ))}
    </span>
  );
}
