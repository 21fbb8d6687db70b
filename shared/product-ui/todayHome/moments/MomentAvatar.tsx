/*
 * Draws the companion's round picture in one of two sizes and falls back to the first character of
 * its name once the picture has failed to load.
 */
import type { DigitalPartnerAvatar } from "@corvane/client-sdk/agents/digitalPartner.ts";
import { useState } from "react";
import { assetPath } from "../../components/assetPath.ts";
import { cn } from "../../components/cn.ts";

interface MomentAvatarProps {
  readonly avatar: DigitalPartnerAvatar;
  readonly name: string;
  /** In the header of the feed. */
  readonly isProfile?: boolean;
}

/** The companion's picture, or the first letter of its name where there is none. */
export function MomentAvatar({ avatar, name, isProfile = false }: MomentAvatarProps) {
  // Remembers which picture failed instead of a mere yes or no, so a different avatar is tried
  // afresh without any reset.
  const [failed, setFailed] = useState<DigitalPartnerAvatar>();
  const size = isProfile ? "size-14" : "size-9";
  // The pattern's u flag keeps a character outside the basic plane whole, where name[0] would cut
  // it in half. An empty name leaves the circle blank.
  if (failed === avatar)
    return (
      <span
        aria-hidden="true"
        className={cn("cvn-type-body grid shrink-0 place-items-center rounded-full bg-fill", size)}
      >
        {/^./su.exec(name)?.[0]}
      </span>
    );
  return (
    <img
      src={assetPath(`digital-companions/${avatar}.png`)}
      alt=""
      aria-hidden="true"
      draggable={false}
      decoding="async"
      className={cn(
        isProfile ? "today-moments-profile-avatar" : "today-moments-avatar",
        "shrink-0 rounded-full",
        size,
      )}
      onError={() => setFailed(avatar)}
    />
  );
}
