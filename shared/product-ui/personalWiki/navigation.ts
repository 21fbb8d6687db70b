/*
 * Remembers in localStorage which note is selected and which folders are open. The hook builds a
 * key from its options, restores the state stored under it, and starts over from storage during
 * render when the key or the preferred path changes. Its setters touch only React state; an effect
 * then writes that state back.
 */
import { isRecord, isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { useCallback, useEffect, useState } from "react";
import type { PersonalWikiLocalSnapshot } from "./types.ts";

export interface WikiNavigationState {
  readonly selectedPath?: string;
  readonly expandedPaths: readonly string[];
}

/** What was selected and open in the tree when the wiki was last left. */
export function readWikiNavigationState(key?: string): WikiNavigationState {
  const stored = key === undefined ? undefined : parseJson(localStorage.getItem(key) ?? "null");
  if (!isRecord(stored)) return { expandedPaths: [] };
  const { selectedPath, expandedPaths } = stored;
  // Each field is checked by itself, so one bad value does not cost the rest: a selectedPath of 5
  // beside expandedPaths of ["a", 7] gives just { expandedPaths: ["a"] }.
  return {
    ...(isString(selectedPath) && { selectedPath }),
    expandedPaths: Array.isArray(expandedPaths) ? expandedPaths.filter(isString) : [],
  };
}

interface WikiNavigationOptions {
  readonly actorId: string | undefined;
  readonly workspaceId: string;
  readonly platform: "desktop";
  readonly snapshot: PersonalWikiLocalSnapshot | undefined;
  /** Wins over what was selected last. */
  readonly preferredPath: string | undefined;
  readonly enabled: boolean;
}

/** The selection and the expanded folders of the active repository, kept between visits. */
export function usePersonalWikiNavigation(options: WikiNavigationOptions) {
  const { actorId, workspaceId, platform, snapshot, preferredPath, enabled } = options;
  const repositoryId = snapshot?.activeRepositoryId;
  // Without a key nothing is read or written, and the state lives in memory alone. A missing actor
  // leaves its place empty, as in cvn.wiki.v1:desktop::w1:r1, so the other parts keep their
  // positions.
  const key =
    enabled && repositoryId
      ? `cvn.wiki.v1:${[platform, actorId ?? "", workspaceId, repositoryId].join(":")}`
      : undefined;
  const restored = () => {
    const state = readWikiNavigationState(key);
    return { key, preferredPath, ...state, ...(key && preferredPath && { selectedPath: preferredPath }) };
  };
  const [kept, setKept] = useState(restored);
  let state = kept;
  // The key travels inside the state, so the effect writes a selection under the key it was
  // restored for. Assigning the local variable as well lets this very render use the restored
  // values.
  if (kept.key !== key || kept.preferredPath !== preferredPath) {
    state = restored();
    setKept(state);
  }
  useEffect(() => {
    if (state.key === undefined) return;
    const { selectedPath, expandedPaths } = state;
    try {
      localStorage.setItem(state.key, JSON.stringify({ selectedPath, expandedPaths }));
    } catch {
      // The next visit then begins at the top.
    }
  }, [state]);
  return {
    selectedPath: state.selectedPath,
    expandedPaths: state.expandedPaths,
    setSelectedPath: useCallback(
      (selectedPath: string | undefined) =>
        setKept(({ selectedPath: _last, ...rest }) => ({
          ...rest,
          ...(selectedPath !== undefined && { selectedPath }),
        })),
      [],
    ),
    setExpandedPaths: useCallback(
      (expandedPaths: readonly string[]) => setKept((last) => ({ ...last, expandedPaths })),
      [],
    ),
  };
}
