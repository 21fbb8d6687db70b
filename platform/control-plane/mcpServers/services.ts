export { isUsableIn, keepOwnPlaced, keepPlaced, mayHaveServer, placeServers } from "./placements.ts";
export {
  findActiveServer,
  findServer,
  isBindableServer,
  isVisibleTo,
  listOwnServers,
  ownerNameOf,
  requireBindableServer,
} from "./store.ts";
