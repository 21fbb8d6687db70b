/*
 * Carries what belongs to one open work item down to the components below it through a React
 * context, so that they needn't pass it along as props. It also finds a mentionable entry by id
 * across the groups.
 */
import type { WorkbenchMentionGroup } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { WorkExecutionLocation } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { createContext, use } from "react";
import type { CollaborationFeed } from "./activity/collaborationFeed.ts";
import type { ExecutionFeed } from "./activity/executionFeed.ts";
import type { References } from "./activity/references.ts";

/** What every row of the activity needs. It rarely changes, so that rows rarely render. */
export interface DetailScope {
  readonly workspaceId: string;
  readonly workItemId: string;
  readonly viewerId: string;
  readonly canComment: boolean;
  readonly canModerate: boolean;
  /** A comment starts the item's agents unless its author says otherwise. */
  readonly startsAgents: boolean;
  readonly location: WorkExecutionLocation;
  readonly mentionGroups: readonly WorkbenchMentionGroup[];
  readonly collaboration: CollaborationFeed;
  readonly runs: ExecutionFeed;
  readonly references: References;
}

export const DetailScopeContext = createContext<DetailScope | undefined>(undefined);

export function useDetailScope(): DetailScope {
  const scope = use(DetailScopeContext);
  // The context has no usable default. Failing here points to a missing provider, and callers get
  // a scope without checking for undefined.
  if (!scope) throw new Error("WORK_ITEM_SCOPE_MISSING");
  return scope;
}

/**
 * Searches lazily in group order, so it stops at the first match, and gives undefined if there is
 * none.
 */
export const findMentionable = (groups: readonly WorkbenchMentionGroup[], id: string) =>
  groups
    .values()
    .flatMap(({ values }) => values)
    .find((value) => value.id === id);
