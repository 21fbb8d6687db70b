import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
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

const resourceType = (type: string): ResourceType => (type === "PROJECT" ? type : "WORK_ITEM");

const parseTarget = (targetType: string, targetId: string) =>
  parse(targetSchema, { targetType, targetId }, "DESKTOP_NAVIGATION_PIN_TARGET_INVALID");

type Pins = Promise<readonly ResourcePin[]>;

/** The global search and the user's pins. */
export class DesktopNavigationService {
  readonly #scopeOf;
  readonly #clientFor;

  constructor(identity: ScopeIdentity, clientFor: (workspaceId: string) => ControlPlaneClient) {
    this.#scopeOf = workspaceScope(identity, {
      invalid: "DESKTOP_NAVIGATION_WORKSPACE_ID_INVALID",
      denied: "DESKTOP_NAVIGATION_WORKSPACE_SCOPE_DENIED",
    });
    this.#clientFor = clientFor;
  }

  async search(workspaceId: string, query: string): Promise<NavigationSearchResponse> {
    const text = parse(querySchema, query, "DESKTOP_NAVIGATION_QUERY_INVALID").trim();
    const { bearer } = await this.#scopeOf(workspaceId);
    const client = this.#clientFor(workspaceId);
    if (text === "") {
      const found = await client.listRecentResourcesV1(RECENT_LIMIT, bearer);
      const recent = found.map(({ id, type, title, accessedAt }) => ({
        id,
        type: resourceType(type),
        title,
        accessedAt,
      }));
      return { results: [], recent };
    }
    const { items } = await client.searchResourcesV1(text, RESOURCE_TYPES.join(","), "", bearer);
    const results = items.map(({ id, type, title, snippet, updatedAt }) => ({
      id,
      type: resourceType(type),
      title,
      snippet,
      updatedAt,
    }));
    return { results, recent: [] };
  }

  listPins(workspaceId: string): Pins {
    return this.#pinsAfter(workspaceId);
  }

  async pin(workspaceId: string, targetType: ResourceType, targetId: string): Pins {
    const target = parseTarget(targetType, targetId);
    return this.#pinsAfter(workspaceId, (client, bearer) => client.pinResourceV1(target, bearer));
  }

  async unpin(workspaceId: string, targetType: ResourceType, targetId: string): Pins {
    parseTarget(targetType, targetId);
    return this.#pinsAfter(workspaceId, (client, bearer) =>
      client.unpinResourceV1(targetType, targetId, bearer),
    );
  }

  async reorderPins(workspaceId: string, order: readonly PinPosition[]): Pins {
    const positions = parse(positionsSchema, order, "DESKTOP_NAVIGATION_PIN_ORDER_INVALID");
    return this.#pinsAfter(workspaceId, (client, bearer) => client.reorderPinsV1({ positions }, bearer));
  }

  async #pinsAfter(
    workspaceId: string,
    change?: (client: ControlPlaneClient, bearer: string) => Promise<void>,
  ): Pins {
    const { bearer } = await this.#scopeOf(workspaceId);
    const client = this.#clientFor(workspaceId);
    await change?.(client, bearer);
    return client.listPinsV1(bearer);
  }
}
