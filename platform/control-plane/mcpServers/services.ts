export {
  isUsableIn,
  keepOwnPlaced,
  keepPlaced,
  mayHaveServer,
  placedAnywhere,
  placeServers,
} from "./placements.ts";
export { isTiedToComputer, offeredConnectorUse } from "./runtimeRecords.ts";
export {
  findActiveServer,
  findServer,
  isBindableServer,
  isVisibleTo,
  listOwnServers,
  ownerNameOf,
  requireBindableServer,
} from "./store.ts";
