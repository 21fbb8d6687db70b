export { listRuntimes } from "./store.ts";
