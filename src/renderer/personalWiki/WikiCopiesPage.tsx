/*
 * Connects the shared view of wiki copies to the desktop: its actions, saving to the local wiki,
 * workspace events and navigation.
 */
import { routeParameter } from "@corvane/client-sdk/navigation/routes.ts";
import { WikiCopies } from "@corvane/product-ui/personalWiki/copies/WikiCopies.tsx";
import { useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useRouteState, withRouteState } from "../routes/useRouteState.ts";
import { useNavigation } from "../shell/context.ts";
import { wikiNoteSave } from "./wikiDestinations.ts";

export function WikiCopiesPage() {
  const { personalWiki } = useBridge();
  const { id: workspaceId } = useWorkspace();
  const { navigate, openNewTab } = useNavigation();
  // The open copy lives in the route, not in component state. onOpen writes the page parameter and
  // openId reads it back, so the two can't disagree.
  const [route, changeRoute] = useRouteState();
  return (
    <WikiCopies
      actions={useWorkspaceBridge().personalWiki}
      wikiSave={wikiNoteSave(personalWiki, workspaceId, openNewTab)}
      onChanges={onWorkspaceEvents(workspaceId, ["personal_wiki_page"])}
      openId={routeParameter(route, "page")}
      onOpen={(page) => changeRoute(withRouteState(route, { page }))}
      onBack={() => void navigate("/wiki")}
    />
  );
}
