import { request, requestGroup, text } from "../ipc/contract.ts";
import type { DirectorySelection } from "./types.ts";

/** A pick returns null when the user cancels. */
export const directoriesRequests = requestGroup("directories", {
  pick: request(text("expectedPath")).optionalPayload().returns<DirectorySelection | null>(),
  resolveProject: request(text("path")).returns<DirectorySelection | null>(),
  pickProject: request(text("expectedPath")).optionalPayload().returns<DirectorySelection | null>(),
  createManaged: request().returns<DirectorySelection>(),
});
