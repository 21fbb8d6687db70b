/*
 * Draws the companion's picture at the size its caller's classes give it, hidden from screen
 * readers, so a name has to be given in text nearby.
 */
import type { DigitalPartnerAvatar } from "@corvane/client-sdk/agents/digitalPartner.ts";
import { assetPath } from "../components/assetPath.ts";
import { cn } from "../components/cn.ts";

interface DigitalCompanionAvatarProps {
  /**
   * Also the name of the image file: each value needs a PNG of that name under digital-companions.
   */
  readonly avatar: DigitalPartnerAvatar;
  readonly className?: string;
}

/** The companion's picture, which is the same wherever it is seen. */
export const DigitalCompanionAvatar = ({ avatar, className = "" }: DigitalCompanionAvatarProps) => (
  <span
    aria-hidden="true"
    data-avatar={avatar}
    className={cn("digital-companion-avatar block shrink-0", className)}
  >
    <img
      src={assetPath(`digital-companions/${avatar}.png`)}
      alt=""
      draggable={false}
      className="size-full object-contain"
    />
  </span>
);
