/*
 * Keeps a viewer's latest actor choices in local storage and lifts those still on offer into a
 * leading group. `remember` writes to storage alone and `refresh` reads it into React state, so
 * the groups don't move until `refresh` runs. Both read through the `unsaved` map of the module,
 * which holds the lists that storage refused to take.
 */
import type { ActorOption } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import { isOneOf, isRecord, isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { WORK_ACTOR_TYPES, type WorkActor } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { use, useMemo, useState } from "react";
import { WorkspaceMemberNamesProvider } from "../components/identity/memberDirectory.ts";

const MAX_HISTORY = 20;
const MAX_SHOWN = 5;
const NO_HISTORY: readonly WorkActor[] = [];

/** Histories that local storage refused, by key. */
const unsaved = new Map<string, readonly WorkActor[]>();

export const actorKey = ({ type, id }: WorkActor<string>) => `${type}:${id}`;

const isActor = (value: unknown): value is WorkActor =>
  isRecord(value) && isString(value["id"]) && isOneOf(value["type"], WORK_ACTOR_TYPES);

function readHistory(key: string): readonly WorkActor[] {
  try {
    // A refused list is newer than what storage still holds, so the map is asked first.
    const stored = unsaved.get(key) ?? parseJson(localStorage.getItem(key) ?? "[]");
    return Array.isArray(stored) ? stored.filter(isActor) : NO_HISTORY;
  } catch {
    return NO_HISTORY;
  }
}

export interface ActorGroup {
  readonly type: ActorOption["type"] | "RECENT";
  readonly actors: readonly ActorOption[];
}

/** Moves the recent ones into a group of their own. Only candidates are shown, so nobody who has left is. */
export function withRecentGroup(groups: readonly ActorGroup[], history: readonly WorkActor[]): ActorGroup[] {
  const candidates = new Map(groups.flatMap(({ actors }) => actors.map((actor) => [actorKey(actor), actor])));
  // The cut comes after the matching, so entries no longer on offer take none of the five places:
  // of 7 remembered with 3 gone, the other 4 show.
  const recent = history.flatMap((entry) => candidates.get(actorKey(entry)) ?? []).slice(0, MAX_SHOWN);
  // Built from the shown ones, so a sixth recent actor stays in its own group.
  const moved = new Set(recent.map(actorKey));
  const rest = groups.map(({ type, actors }) => ({
    type,
    actors: actors.filter((actor) => !moved.has(actorKey(actor))),
  }));
  return [{ type: "RECENT" as const, actors: recent }, ...rest].filter(({ actors }) => actors.length > 0);
}

/** The viewer's latest choices, newest first. A remembered one shows after the next `refresh`. */
export function useRecentActors(candidates: readonly ActorGroup[]) {
  const { viewerActorId, recentSelectionScope = viewerActorId } = use(WorkspaceMemberNamesProvider);
  const key = viewerActorId ? `cvn.actor-selection.recent.v1:${recentSelectionScope}` : undefined;
  const [state, setState] = useState({ key, history: NO_HISTORY });
  // After a change of key the state still belongs to the old scope, so it counts as empty until
  // the next `refresh`.
  const history = state.key === key ? state.history : NO_HISTORY;
  return {
    history,
    groups: useMemo(() => withRecentGroup(candidates, history), [candidates, history]),
    refresh(this: void) {
      const current = key ? readHistory(key) : NO_HISTORY;
      setState({ key, history: current });
      return current;
    },
    remember(this: void, { type, id }: WorkActor) {
      if (!key) return;
      // Taking out the same type and id first moves a repeated choice to the front instead of
      // listing it twice.
      const others = readHistory(key).filter((entry) => entry.id !== id || entry.type !== type);
      const merged = [{ type, id }, ...others].slice(0, MAX_HISTORY);
      try {
        localStorage.setItem(key, JSON.stringify(merged));
        unsaved.delete(key);
      } catch {
        unsaved.set(key, merged);
      }
    },
  };
}
