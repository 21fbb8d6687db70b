import type { MemberReadState } from "@corvane/client-sdk/memberships/memberRefresh.ts";
import { createContext, use } from "react";

export interface MemberProfile {
  readonly displayName?: string | undefined;
  readonly avatarUrl?: string | undefined;
  readonly avatarPreset?: string | undefined;
  readonly gender?: string | undefined;
}

export interface MemberDirectory {
  readonly viewerActorId?: string;
  /** Keys the actor picker's recent choices. */
  readonly recentSelectionScope?: string;
  /** By actor id. */
  readonly profiles: ReadonlyMap<string, MemberProfile>;
  readonly readState?: MemberReadState;
  readonly retry?: () => void;
  readonly memberAvatarHref?: (objectId: string) => string;
}

/** The current profiles of the workspace's members, which are newer than those embedded in records. */
export const WorkspaceMemberNamesProvider = createContext<MemberDirectory>({ profiles: new Map() });

export const useMemberProfile = (actorId: string): MemberProfile | undefined =>
  use(WorkspaceMemberNamesProvider).profiles.get(actorId);

/** Returns a function that gives a member's current name, or the fallback for somebody who isn't listed. */
export function useMemberNames(): (actorId: string | undefined, fallback?: string) => string {
  const { profiles } = use(WorkspaceMemberNamesProvider);
  return (actorId, fallback = "") => profiles.get(actorId ?? "")?.displayName ?? fallback;
}
