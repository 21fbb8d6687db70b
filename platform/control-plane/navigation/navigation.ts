/*
 * Connects the navigation operations to the functions that search, list recent resources and
 * manage pins. The handlers hold no logic: they pass on the plane and the caller, whose workspace
 * and account scope the pins, and unpack the parsed bodies.
 */
import { navigationOperations } from "@corvane/client-sdk/controlPlane/operations/navigation.ts";
import { controlPlaneModule } from "../module.ts";
import { parsePageSize } from "../storage/paging.ts";
import { listPins, pinResource, pinsMigration, reorderPins, unpinResource } from "./pins.ts";
import { listRecentResources, recentMigration } from "./recent.ts";
import { searchResources } from "./search.ts";

export const navigation = controlPlaneModule({
  name: "navigation",
  operations: navigationOperations,
  migrations: { "create-resource-pins": pinsMigration, "create-recent-resources": recentMigration },
  handlers: (plane) => ({
    searchResourcesV1: (caller, query, types, cursor) => searchResources(plane, caller, query, types, cursor),
    // The limit is a query value and arrives as a string, empty when absent, so it is parsed
    // first.
    listRecentResourcesV1: (caller, limit) => listRecentResources(plane, caller, parsePageSize(limit)),
    listPinsV1: (caller) => listPins(plane, caller),
    pinResourceV1: (caller, { targetType, targetId }) => pinResource(plane, caller, targetType, targetId),
    unpinResourceV1: (caller, targetType, targetId) => unpinResource(plane, caller, targetType, targetId),
    reorderPinsV1: (caller, { positions }) => reorderPins(plane, caller, positions),
  }),
});
