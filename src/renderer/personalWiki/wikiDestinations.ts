/*
 * Builds the callbacks with which a save dialog picks a wiki folder, saves into it and opens the
 * result. The bridge calls are bound to one workspace, so the dialog passes no workspace id;
 * wikiNoteSave extends the shared destination callbacks with the actual write.
 */
import type { WikiNoteSave, WikiSave } from "@corvane/product-ui/personalWiki/dialogs/SaveToWikiDialog.tsx";
import type { DesktopBridgeApi } from "../../bridge/api.ts";

/**
 * Both parts are encoded so that a path cannot break the query: "a&b/c.md" becomes "a%26b%2Fc.md".
 */
const wikiEntryRoute = (repositoryId: string, path: string): string =>
  `/wiki?repository=${encodeURIComponent(repositoryId)}&path=${encodeURIComponent(path)}`;

/** How the member chooses the folder of their wiki in which something is saved, and gets to it afterwards. */
export const wikiDestinations = (
  personalWiki: DesktopBridgeApi["personalWiki"],
  workspaceId: string,
  openRoute: (route: string) => unknown,
): Omit<WikiSave, "save"> => ({
  openRepository: () => personalWiki.openRepository(workspaceId),
  loadDestination: () => personalWiki.listWorkbenchWikiDirectories(workspaceId),
  queryDirectories: (...wanted) => personalWiki.queryRepository(workspaceId, ...wanted),
  openSaved: (repositoryId, path) => void openRoute(wikiEntryRoute(repositoryId, path)),
});

export const wikiNoteSave = (
  personalWiki: DesktopBridgeApi["personalWiki"],
  workspaceId: string,
  openRoute: (route: string) => unknown,
): WikiNoteSave => ({
  ...wikiDestinations(personalWiki, workspaceId, openRoute),
  // The chosen parentPath is spread last, so it wins over a field of that name in the note.
  saveNote: (note, { repositoryId, parentPath }) =>
    personalWiki.addReplyToRepository(workspaceId, repositoryId, { ...note, parentPath }),
});
