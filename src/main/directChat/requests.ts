/*
 * Declares direct chat as an optional, lazily loaded service of the shell and builds its request
 * rows under the same key.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { directChatRequests } from "../../shared/directChat/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopDirectChatService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly directChat?: Lazy<DesktopDirectChatService>;
  }
}

export const directChatRows = requestRows(directChatRequests, "directChat");
