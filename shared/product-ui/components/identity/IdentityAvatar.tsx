/*
 * Draws any actor as an `Avatar`, choosing its picture, fallback, shape and tint. A hash of the
 * stable id seeds both the tint and the portrait, so nothing has to be stored for an actor to keep
 * its look. The fallback matters when no picture loads: members get a portrait or their initial,
 * the rest an icon by type.
 */
import { isAvatarPreset } from "@corvane/client-sdk/identity/profile.ts";
import Bot from "lucide-react/icons/bot";
import IdCard from "lucide-react/icons/id-card";
import Users from "lucide-react/icons/users";
import Workflow from "lucide-react/icons/workflow";
import { cn } from "../cn.ts";
import { decorativeIcon, type Icon } from "../icon.tsx";
import { Avatar, type AvatarProps } from "./Avatar.tsx";
import { Portrait, PORTRAIT_COUNT } from "./Portrait.tsx";

const TYPE_ICONS = new Map<string, Icon>([
  ["DIGITAL_EMPLOYEE", IdCard],
  ["ORCHESTRATION", Workflow],
  ["SQUAD", Users],
]);

const TINTS = [
  "bg-accent-soft text-accent-ink",
  "bg-success-soft text-success-ink",
  "bg-warning-soft text-warning-ink",
  "bg-danger-soft text-danger-ink",
];

export interface IdentityAvatarProps extends Pick<AvatarProps, "size" | "className"> {
  /** MEMBER, AGENT, DIGITAL_EMPLOYEE, SQUAD or ORCHESTRATION; others are drawn as agents. */
  readonly identityType: string;
  /** Picks the tint, so that an identity looks the same everywhere. */
  readonly stableId: string;
  readonly label: string;
  readonly avatarUrl?: string | undefined;
  readonly avatarObjectId?: string | undefined;
  /** Turns `avatarObjectId` into a URL. */
  readonly avatarHref?: ((objectId: string) => string) | undefined;
  /** A member's preset, `member-01` to `member-08`. */
  readonly defaultAvatar?: string | undefined;
  readonly profileGender?: string | undefined;
}

/**
 * A small polynomial hash, 0 for empty text. The remainder at each step keeps the sum far below
 * the limit of exact integers. "a1" gives 97 * 31 + 49 = 3056, hence tint 3056 % 4 = 0.
 */
function hash(text: string): number {
  let sum = 0;
  for (let index = 0; index < text.length; index += 1) sum = (sum * 31 + text.charCodeAt(index)) % 65_521;
  return sum;
}

/** Undefined leaves the member's initial. */
function portraitIndex({ defaultAvatar, profileGender, label }: IdentityAvatarProps, seed: number) {
  // Presets count from 1, palettes from 0: `member-03` becomes index 2.
  if (isAvatarPreset(defaultAvatar)) return Number(defaultAvatar.slice(-2)) - 1;
  // Doubling gives an even index as long as PORTRAIT_COUNT is even, and even indexes have short
  // hair. Seed 3 gives 6, and the long-haired neighbour is 7, still in range.
  const shortHaired = (seed * 2) % PORTRAIT_COUNT;
  if (profileGender === "MALE") return shortHaired;
  if (profileGender === "FEMALE") return shortHaired + 1;
  // A blank label has no initial to show, so any of the portraits may stand in.
  return label.trim() === "" ? seed % PORTRAIT_COUNT : undefined;
}

/** The avatar of anybody who can act in a workspace. For members prefer `ProductMemberAvatar`. */
export function IdentityAvatar(props: IdentityAvatarProps) {
  const { identityType, stableId, label, avatarUrl, avatarObjectId, avatarHref, size, className } = props;
  // Lower case first, so that ids differing only in case look the same.
  const seed = hash(stableId.toLowerCase());
  const isMember = identityType === "MEMBER";
  const portrait = portraitIndex(props, seed);
  // Compared with undefined because index 0 is a portrait too. An undefined fallback makes
  // `Avatar` use the initial.
  const memberFallback = portrait === undefined ? undefined : <Portrait index={portrait} />;
  return (
    <Avatar
      name={label}
      src={avatarUrl ?? (avatarObjectId && avatarHref?.(avatarObjectId))}
      fallback={isMember ? memberFallback : decorativeIcon(TYPE_ICONS.get(identityType) ?? Bot, "size-3/5")}
      shape={isMember ? "round" : "square"}
      size={size}
      className={cn(TINTS[seed % TINTS.length], className)}
    />
  );
}
