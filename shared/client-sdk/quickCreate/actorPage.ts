import type { WorkActor, WorkActorType } from "../workItems/vocabulary.ts";

/** Somebody who can be picked. */
export interface ActorOption extends WorkActor {
  readonly name: string;
  /** An email address or a role. */
  readonly description?: string | undefined;
  readonly avatarUrl?: string | undefined;
  readonly disabled?: boolean | undefined;
  /** They can neither change tasks nor comment on them. */
  readonly isViewer?: boolean | undefined;
}

export interface ActorPageRequest {
  readonly category: WorkActorType;
  readonly query: string;
  readonly locale: string;
  /** Counted from 1. */
  readonly page: number;
  readonly pageSize: number;
  readonly organizationId?: string | undefined;
  readonly includeDescendants?: boolean | undefined;
  readonly createdByMe?: boolean | undefined;
  /** What the user must be allowed to do with an agent or a squad; "USE" by default. */
  readonly action?: string | undefined;
  readonly excludedWorkerId?: string | undefined;
  readonly recentIds?: readonly string[] | undefined;
}

export interface ActorPage {
  readonly items: readonly ActorOption[];
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
  /** Those of `recentIds` that can still be picked. */
  readonly recent?: readonly ActorOption[] | undefined;
}
