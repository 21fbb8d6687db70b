import type { ConversationShare, ConversationShareSnapshot } from "@corvane/client-sdk/sharing/types.ts";
import { notDerived, parsed, request, requestGroup, sentAs, text } from "../ipc/contract.ts";

const sessionKey = text("sessionKey");

/** The service validates it. */
const snapshot = sentAs(
  (given: ConversationShareSnapshot): unknown => given,
  parsed("snapshot", (value) => value),
);

/** `workbench.shares` */
export const conversationShareRequests = notDerived(
  requestGroup(
    "workbench",
    {
      create: request(sessionKey, snapshot).returns<ConversationShare>(),
      list: request(sessionKey).returns<readonly ConversationShare[]>(),
      revoke: request(text("id")),
      url: request(text("id")).returns<string>(),
      copy: request(text("url")),
      open: request(text("url")),
    },
    "share-",
  ),
);
