export {
  findActiveServer,
  isBindableServer,
  isVisibleTo,
  listOwnServers,
  requireBindableServer,
} from "./store.ts";
