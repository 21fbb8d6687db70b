/*
 * Describes the search for resources, the recent ones, and a member's pins. No path names a
 * workspace, so each operation takes it from a header. Reading declares no role, while pinning,
 * unpinning and reordering ask for VIEWER.
 */
import * as z from "zod/mini";
import {
  MAX_PINS,
  RESOURCE_TYPES,
  type FoundResource,
  type RecentResource,
  type ResourcePin,
} from "../../navigation/resources.ts";
import { list, normalizedUuid } from "../../validation/schemas.ts";
import { body, operation } from "../operation.ts";

/** The control plane may know more types than the desktop shows. */
type OfAnyType<Resource> = Omit<Resource, "type"> & { readonly type: string };

/**
 * Only the listed resource types can be pinned, although a search may return others.
 */
const pinTarget = z.lazy(() => z.object({ targetType: z.enum(RESOURCE_TYPES), targetId: normalizedUuid }));
/**
 * An order is sent as pairs of pin and rank, at most MAX_PINS of them. A rank needn't be whole:
 * 1.5 passes.
 */
const pinOrder = z.lazy(() =>
  z.object({ positions: list(z.object({ pinId: normalizedUuid, rank: z.number() }), MAX_PINS) }),
);

/**
 * Unpinning names the resource by type and id, as pinning does, whereas reordering uses the ids of
 * the pins themselves.
 */
export const navigationOperations = {
  /** `types` is a comma-separated filter; empty means all. */
  searchResourcesV1: operation("GET /v1/search", "query", "types", "cursor")
    .workspaceFrom("header")
    .returns<{ readonly items: readonly OfAnyType<FoundResource>[]; readonly nextCursor?: string }>(),
  listRecentResourcesV1: operation("GET /v1/search/recent", "limit")
    .workspaceFrom("header")
    .returns<readonly OfAnyType<RecentResource>[]>(),
  listPinsV1: operation("GET /v1/pins").workspaceFrom("header").returns<readonly ResourcePin[]>(),
  pinResourceV1: operation("POST /v1/pins", body(pinTarget)).workspaceFrom("header").role("VIEWER"),
  unpinResourceV1: operation("DELETE /v1/pins/{targetType}/{targetId}", "targetType", "targetId")
    .workspaceFrom("header")
    .role("VIEWER"),
  reorderPinsV1: operation("PUT /v1/pins/order", body(pinOrder)).workspaceFrom("header").role("VIEWER"),
};
