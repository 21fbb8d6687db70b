import {
  MAX_PINS,
  RESOURCE_TYPES,
  type NavigationSearchResponse,
  type PinPosition,
  type ResourcePin,
} from "@corvane/client-sdk/navigation/resources.ts";
import { request, requestGroup } from "../ipc/contract.ts";
import { argument, oneOf, parsed, recordReader, text } from "../ipc/fields.ts";
import { readNonNegativeInteger, refusePayload } from "../ipc/payload.ts";

const readPosition = recordReader(text("pinId"), argument("rank", readNonNegativeInteger));

const readPositions = (value: unknown): readonly PinPosition[] =>
  Array.isArray(value) && value.length <= MAX_PINS ? Array.from(value, readPosition) : refusePayload();

type Pins = readonly ResourcePin[];

const workspaceId = text("workspaceId");
const pinChange = request(workspaceId, oneOf("targetType", RESOURCE_TYPES), text("targetId")).returns<Pins>();

export const navigationRequests = requestGroup("navigation", {
  search: request(workspaceId, text("query")).returns<NavigationSearchResponse>(),
  listPins: request(workspaceId).returns<Pins>(),
  pin: pinChange,
  unpin: pinChange,
  reorderPins: request(workspaceId, parsed("positions", readPositions)).returns<Pins>(),
});
