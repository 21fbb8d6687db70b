/*
 * Describes what quick creation can offer, as one list and one load state per category, and folds
 * a newer load into what is already held. The merge goes by the newer states and not by the newer
 * lists, because a list is empty both when a category has nothing and when it wasn't asked for.
 * Everything held belongs to one `scope`.
 */
import type { ActorOption } from "./actorPage.ts";

export const quickCreateCategories = ["agents", "members", "squads", "orchestrations", "projects"] as const;
export type QuickCreateCategory = (typeof quickCreateCategories)[number];

export interface QuickCreateProject {
  readonly id: string;
  readonly name: string;
}

export interface CategoryState {
  readonly status: "ready" | "loading" | "error";
  readonly errorCode?: string | undefined;
}

/** The first page of each kind; the pickers search for the rest. */
export interface QuickCreateCandidates extends Readonly<
  Record<Exclude<QuickCreateCategory, "projects">, readonly ActorOption[]>
> {
  readonly projects: readonly QuickCreateProject[];
  readonly categoryStates: Readonly<Partial<Record<QuickCreateCategory, CategoryState>>>;
  readonly scope: string;
  readonly loadIncomplete: boolean;
}

export const EMPTY_QUICK_CREATE_DATA: QuickCreateCandidates = {
  agents: [],
  members: [],
  squads: [],
  orchestrations: [],
  projects: [],
  categoryStates: {},
  scope: "",
  loadIncomplete: false,
};

/** Whether both lists have come, or failed to. */
export const areWorkersKnown = ({ categoryStates }: QuickCreateCandidates): boolean =>
  [categoryStates.agents, categoryStates.squads].every((state) => state && state.status !== "loading");

/** A category that failed keeps its candidates, unless the user may no longer see them. */
export function mergeQuickCreateCandidates(
  previous: QuickCreateCandidates,
  next: QuickCreateCandidates,
): QuickCreateCandidates {
  // Lists of two scopes must not mix, so the newer load replaces everything, even where it failed.
  if (previous.scope !== next.scope) return next;
  // States of categories that weren't reloaded carry over, so an earlier error still counts in
  // `loadIncomplete` below.
  const categoryStates = { ...previous.categoryStates, ...next.categoryStates };
  const replaced = quickCreateCategories.filter((category) => {
    // A category without a state in the newer load counts as loading, and so keeps its old list.
    const { status = "loading", errorCode } = next.categoryStates[category] ?? {};
    const isDenied = errorCode === "AUTH_REQUIRED" || errorCode === "ACCESS_DENIED";
    return status === "ready" || (status === "error" && isDenied);
  });
  return {
    ...previous,
    ...Object.fromEntries(replaced.map((category) => [category, next[category]])),
    categoryStates,
    loadIncomplete: Object.values(categoryStates).some(({ status }) => status === "error"),
  };
}
