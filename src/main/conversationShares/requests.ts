/*
 * Binds the conversation share requests to the `conversationShares` service and adds that
 * optional, lazy key to the shell's dependencies so the rows can name it.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { conversationShareRequests } from "../../shared/conversationShares/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopConversationShares } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly conversationShares?: Lazy<DesktopConversationShares>;
  }
}

export const conversationShareRows = requestRows(conversationShareRequests, "conversationShares");
