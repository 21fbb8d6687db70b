import type { DesktopBridgeApi } from "../../../bridge/api.ts";

/** The companion's conversations outside the home page are in a window of their own. Returns whether this is one. */
export async function openCompanionChat(
  { digitalCompanion }: Pick<DesktopBridgeApi, "digitalCompanion">,
  workspaceId: string,
  sessionId: unknown,
): Promise<boolean> {
  const conversations = await digitalCompanion.listConversations(workspaceId);
  const conversation = conversations.find(({ id }) => id === sessionId);
  if (!conversation) return false;
  await digitalCompanion.openConversation(workspaceId, conversation.id);
  await digitalCompanion.openChat(workspaceId);
  return true;
}
