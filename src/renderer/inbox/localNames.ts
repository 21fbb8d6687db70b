import type { InboxNotification } from "@corvane/client-sdk/inbox/types.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { workbenchNotificationSessionTitle } from "./notices/workbench.ts";

type Bridge = Pick<DesktopBridgeApi, "digitalCompanion" | "workbench">;

/** The conversation that it is about, also of those which the companion has. */
const sessionIdOf = ({ context }: InboxNotification) => {
  const id = context?.["type"] === "WORKBENCH_SESSION" ? context["sessionId"] : undefined;
  return typeof id === "string" ? id : undefined;
};

/**
 * Titles of conversations that may repeat what was typed stay on this computer, which puts them in here. Those that
 * another one holds keep the control plane's words.
 */
export async function withLocalNames(
  { digitalCompanion, workbench }: Bridge,
  workspaceId: string,
  items: readonly InboxNotification[],
): Promise<InboxNotification[]> {
  const isCompanions = ({ targetType }: InboxNotification) => targetType === "TODAY_COMPANION";
  const named = items.filter((item) => sessionIdOf(item) !== undefined);
  const ids = new Set(named.filter((item) => !isCompanions(item)).map(sessionIdOf));
  const companion = named.some(isCompanions)
    ? digitalCompanion.load(workspaceId).then(
        ({ name }) => name,
        () => undefined,
      )
    : undefined;
  const titles = new Map(
    await Promise.all(
      [...ids].map(async (id = "") => {
        const [session] = await workbench.list(workspaceId, id).catch(() => []);
        return [id, session && workbenchNotificationSessionTitle(session)] as const;
      }),
    ),
  );
  const companionName = await companion;
  return items.map((item) => {
    const name = isCompanions(item) ? companionName : titles.get(sessionIdOf(item) ?? "");
    if (!name) return item;
    // The title names the worker that has answered.
    return item.context?.["workerId"] === undefined ? { ...item, title: name } : { ...item, body: name };
  });
}
