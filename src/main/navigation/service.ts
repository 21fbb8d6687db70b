/*
 * Serves global search and a user's pins by checking input locally and then calling the workspace
 * API. Each operation resolves the workspace scope anew, so no session or client is kept between
 * calls. Search answers with either matches or recently opened resources, depending on whether the
 * query is blank. The pin operations share one path that applies an optional change and then reads
 * the list back.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { WorkspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import {
  MAX_PINS,
  MAX_SEARCH_QUERY_LENGTH,
  RESOURCE_TYPES,
  type NavigationSearchResponse,
  type PinPosition,
  type ResourcePin,
  type ResourceType,
} from "@corvane/client-sdk/navigation/resources.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { boundedString, list, uuid } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";

const RECENT_LIMIT = 20;

const querySchema = boundedString(MAX_SEARCH_QUERY_LENGTH);
const targetSchema = z.object({ targetType: z.enum(RESOURCE_TYPES), targetId: uuid });
const positionsSchema = list(z.object({ pinId: uuid, rank: z.number() }), MAX_PINS);

/**
 * Narrows the API's plain string to the two types used here: whatever is not PROJECT becomes
 * WORK_ITEM, including a type this code does not know.
 */
const resourceType = (type: string): ResourceType => (type === "PROJECT" ? type : "WORK_ITEM");

const parseTarget = (targetType: string, targetId: string) =>
  parse(targetSchema, { targetType, targetId }, "DESKTOP_NAVIGATION_PIN_TARGET_INVALID");

type Pins = Promise<readonly ResourcePin[]>;

/** The global search and the user's pins. */
export class DesktopNavigationService {
  readonly #scopeOf;

  constructor(identity: ScopeIdentity, workspaceClient: (workspaceId: string) => ControlPlaneClient) {
    // Error codes for a malformed workspace id and for a workspace the user has no access to.
    const rules = {
      invalid: "DESKTOP_NAVIGATION_WORKSPACE_ID_INVALID",
      denied: "DESKTOP_NAVIGATION_WORKSPACE_SCOPE_DENIED",
    };
    this.#scopeOf = workspaceScope(identity, rules, workspaceClient);
  }

  async search(workspaceId: string, query: string): Promise<NavigationSearchResponse> {
    // The bound applies to the text as typed, before trimming, so an overlong run of blanks is
    // refused. Bad input fails before the scope is resolved.
    const text = parse(querySchema, query, "DESKTOP_NAVIGATION_QUERY_INVALID").trim();
    const { api } = await this.#scopeOf(workspaceId);
    // A blank query does not search at all; it lists up to 20 recent resources and leaves hasMore
    // unset.
    if (text === "") {
      const found = await api.listRecentResourcesV1(RECENT_LIMIT);
      const recent = found.map(({ id, type, title, accessedAt }) => ({
        id,
        type: resourceType(type),
        title,
        accessedAt,
      }));
      return { results: [], recent };
    }
    const { items, nextCursor } = await api.searchResourcesV1(text, RESOURCE_TYPES.join(","), "");
    const results = items.map(({ id, type, title, snippet, updatedAt }) => ({
      id,
      type: resourceType(type),
      title,
      snippet,
      updatedAt,
    }));
    // Only one page is fetched. The cursor itself is not passed on, just whether there is one.
    return { results, recent: [], hasMore: Boolean(nextCursor) };
  }

  listPins(workspaceId: string): Pins {
    return this.#pinsAfter(workspaceId);
  }

  /**
   * Being async, this turns a parsing error into a rejected promise instead of a direct throw, so
   * callers handle one kind of failure.
   */
  async pin(workspaceId: string, targetType: ResourceType, targetId: string): Pins {
    const target = parseTarget(targetType, targetId);
    return this.#pinsAfter(workspaceId, (api) => api.pinResourceV1(target));
  }

  async unpin(workspaceId: string, targetType: ResourceType, targetId: string): Pins {
    // Called only for its check; the result is dropped because the API takes type and id
    // separately here.
    parseTarget(targetType, targetId);
    return this.#pinsAfter(workspaceId, (api) => api.unpinResourceV1(targetType, targetId));
  }

  async reorderPins(workspaceId: string, order: readonly PinPosition[]): Pins {
    // The list is limited to MAX_PINS entries, and one malformed pin id refuses the whole order.
    const positions = parse(positionsSchema, order, "DESKTOP_NAVIGATION_PIN_ORDER_INVALID");
    return this.#pinsAfter(workspaceId, (api) => api.reorderPinsV1({ positions }));
  }

  /**
   * The change is awaited before the list is read, so the caller gets the pins as they stand after
   * it. If the change fails, the error passes through and nothing is listed. Without a change this
   * is a plain read.
   */
  async #pinsAfter(workspaceId: string, change?: (api: WorkspaceApi) => Promise<void>): Pins {
    const { api } = await this.#scopeOf(workspaceId);
    await change?.(api);
    return api.listPinsV1();
  }
}
