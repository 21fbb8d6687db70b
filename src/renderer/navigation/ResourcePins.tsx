import { resourceRoute, type ResourcePin } from "@corvane/client-sdk/navigation/resources.ts";
import { parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { Sheet } from "@corvane/product-ui/components/overlays/Sheet.tsx";
import { ProductResourcePins } from "@corvane/product-ui/navigation/ProductResourcePins.tsx";
import { use, useState } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { RegistryContext } from "../routes/registry.tsx";
import { EmbeddedPage } from "../routes/TabPage.tsx";
import { useNavigation, useShellState } from "../shell/context.ts";

/** A pinned project opens as a page; a pinned work item opens over the page that the user is on. */
export function ResourcePins() {
  const { id: workspaceId } = useWorkspace();
  const { activeRoute = "/" } = useShellState();
  const { navigate, openNewTab } = useNavigation();
  const { pages } = use(RegistryContext);
  const [shown, setShown] = useState<{ readonly pin: ResourcePin; readonly over: string }>();
  if (shown && shown.over !== activeRoute) setShown(undefined);
  if (!pages.has("workItem") && !pages.has("project")) return undefined;
  return (
    <>
      <ProductResourcePins
        currentPath={parseRoute(activeRoute).pathname}
        invalidateOn={[onWorkspaceEvents(workspaceId, ["pin", "work_item", "project"])]}
        onOpen={(pin) =>
          pin.targetType === "PROJECT"
            ? void navigate(resourceRoute("PROJECT", pin.targetId))
            : setShown({ pin, over: activeRoute })
        }
        onOpenInNewTab={(route, title) => void openNewTab(route, title)}
      />
      {shown && (
        <Sheet
          size="wide"
          title={shown.pin.identifier ?? shown.pin.title}
          bodyClassName="p-0!"
          onClose={() => setShown(undefined)}
        >
          <EmbeddedPage key={shown.pin.id} route={resourceRoute("WORK_ITEM", shown.pin.targetId)} />
        </Sheet>
      )}
    </>
  );
}
