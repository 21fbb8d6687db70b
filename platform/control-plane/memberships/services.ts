import type { OwnedProject } from "@corvane/client-sdk/memberships/removal.ts";
import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import type { WorkspaceScope } from "../storage/records.ts";

export { findMember, getMember, guardOwner, guardSelf } from "./memberStore.ts";

/** Provided by the domain that owns projects: they change hands before their owner is removed. */
export interface MemberProjects {
  ownedBy(scope: WorkspaceScope, actorId: string): readonly OwnedProject[];
  handOver(caller: WorkspaceCaller, projectId: string, recipientId: string): void;
}

export const memberProjects = serviceKey<MemberProjects>("memberProjects");

/** Provided by domains whose records belong to an organization. One that is in use can't be deleted. */
export const organizationUsers =
  serviceKey<(scope: WorkspaceScope, organizationId: string) => boolean>("organizationUsers");

export const STRANDED_KINDS = ["schedule", "automation", "approval", "task"] as const;

/** What has run for somebody by itself, or waits for them, and who has left or become a viewer. */
export interface StrandedWork {
  readonly id: string;
  readonly workspaceId: string;
  readonly actorId: string;
  readonly kind: (typeof STRANDED_KINDS)[number];
  /** Without one, administrators may only know that it is there. */
  readonly name: string | undefined;
  /** A task that the person has themselves. Otherwise one that an agent did for them. */
  readonly isAssigned?: boolean;
  /** Who has asked for it and waits, and what they can open. */
  readonly awaited?: {
    readonly by: string;
    readonly type: "WORK_ITEM" | "KNOWLEDGE_DOCUMENT";
  };
}

export const strandedWork = serviceKey<() => readonly StrandedWork[]>("stranded work");
