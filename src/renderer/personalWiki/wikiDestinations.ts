import type { WikiSave } from "@corvane/product-ui/personalWiki/dialogs/SaveToWikiDialog.tsx";
import type { DesktopBridgeApi } from "../../bridge/api.ts";

/** How the member chooses the folder of their wiki in which something is saved. */
export const wikiDestinations = (
  personalWiki: DesktopBridgeApi["personalWiki"],
  workspaceId: string,
): Omit<WikiSave, "save"> => ({
  openRepository: () => personalWiki.openRepository(workspaceId),
  loadDestination: () => personalWiki.listWorkbenchWikiDirectories(workspaceId),
  queryDirectories: (...wanted) => personalWiki.queryRepository(workspaceId, ...wanted),
});
