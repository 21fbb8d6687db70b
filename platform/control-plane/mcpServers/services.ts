export { isBindableServer, listOwnServers, requireBindableServer } from "./store.ts";
