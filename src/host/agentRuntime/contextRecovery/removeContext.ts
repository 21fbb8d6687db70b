import { rmSync } from "node:fs";
import path from "node:path";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isAcpSessionId } from "../../acp/protocol.ts";
import { bindingOf, logsOfConversation, outputsOf, type ConversationIds } from "./runtimeLogs.ts";

/** Removes every runtime log of a conversation with the command outputs saved beside it. */
export function removeContext(
  session: ConversationIds,
  owner: WorkbenchOwnerScope,
  privateHome: string,
): void {
  for (const log of logsOfConversation(path.join(privateHome, "sessions"), session, owner)) {
    const id = path.basename(log, ".jsonl");
    if (!isAcpSessionId(id)) continue;
    // The binding goes last: a second attempt finds the rest through it.
    for (const file of [outputsOf(log, id), log, bindingOf(log)])
      rmSync(file, { recursive: true, force: true });
  }
}
