export { isBindableServer, requireBindableServer } from "./store.ts";
