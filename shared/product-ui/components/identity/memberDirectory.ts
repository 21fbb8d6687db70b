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
}

/** The current profiles of the workspace's members, which are newer than those embedded in records. */
export const MemberDirectoryContext = createContext<MemberDirectory>({ profiles: new Map() });

export const useMemberProfile = (actorId: string): MemberProfile | undefined =>
  use(MemberDirectoryContext).profiles.get(actorId);
