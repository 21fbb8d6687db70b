import type { TextKind } from "@corvane/client-sdk/text/textKind.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";

export interface SearchableResource {
  readonly id: string;
  readonly title: string;
  /** A key that people type, such as "TEAM-12". */
  readonly identifier?: string | undefined;
  /** The text that snippets are cut from. */
  readonly body?: string | undefined;
  /** Literal unless it says otherwise. */
  readonly bodyKind?: TextKind | undefined;
  readonly updatedAt: string;
}

/**
 * Makes a domain's records searchable, pinnable and part of the recent list. Both methods return only
 * what exists in the caller's workspace and the caller may see, so deleting a record needs no clean-up.
 */
export interface SearchSource {
  /** Such as "WORK_ITEM". */
  readonly type: string;
  /** Records whose title, identifier or body contains the text, ignoring case; matches of the first two first. */
  readonly search: (caller: WorkspaceCaller, text: string, limit: number) => readonly SearchableResource[];
  readonly find: (caller: WorkspaceCaller, id: string) => SearchableResource | undefined;
}

export const searchSources = serviceKey<SearchSource>("search sources");

export const findResource = (plane: ControlPlane, caller: WorkspaceCaller, type: string, id: string) =>
  plane
    .services(searchSources)
    .findLast((source) => source.type === type)
    ?.find(caller, id);
