/*
 * Shows the skill list and turns its view state (layer, search, category and page) into a request
 * to the server. The route only seeds that state when the list mounts; later changes stay in the
 * component. Opening a skill writes the list's place into the link, and the detail page builds its
 * way back from that.
 */
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import {
  ProductSkillsPage,
  SKILL_LAYERS,
  SKILL_PAGE_SIZE,
  type SkillListView,
} from "@corvane/product-ui/skills/list/ProductSkillsPage.tsx";
import { use, useState } from "react";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { RegistryContext } from "../routes/registry.tsx";
import { useNavigation, useRoute } from "../shell/context.ts";
import { readListPlace, routeWithListPlace } from "./listPlace.ts";
import { skillChanges, SKILLS_KEY, useSkillActions } from "./useSkillActions.ts";

/** The built-in skills are known here; only the others' counts are asked for. */
const pageQuery = ({ layer, search, categoryId, page }: SkillListView, focusId: string | undefined) =>
  layer === "builtin"
    ? { layer: "PERSONAL" as const, pageSize: SKILL_PAGE_SIZE }
    : {
        layer: layer && (layer === "personal" ? ("PERSONAL" as const) : ("WORKSPACE" as const)),
        query: search,
        categoryId: layer === "personal" ? "" : categoryId,
        page,
        pageSize: SKILL_PAGE_SIZE,
        focusId,
      };

function SkillList() {
  const { skills } = useBridge();
  const { id: workspaceId } = useWorkspace();
  const { actorId } = useAccount();
  const { query } = useRoute();
  const { navigate, openNewTab } = useNavigation();
  const { pages } = use(RegistryContext);
  const actions = useSkillActions();
  const place = readListPlace(query);
  const focusId = query.get("focus")?.trim() || undefined;
  // A known tab in the query wins. Failing that, a focus id that starts with "builtin:" picks the
  // built-in layer, and otherwise the request names no layer. With a focus id the page stays
  // undefined too, so that the request asks for the skill and not for a page that may not hold it.
  const [view, setView] = useState<SkillListView>({
    layer:
      SKILL_LAYERS.find((layer) => layer === query.get("tab")) ??
      (focusId?.startsWith("builtin:") ? "builtin" : undefined),
    search: place.listState?.query ?? "",
    categoryId: place.listState?.categoryId ?? "",
    page: focusId ? undefined : place.page,
  });
  const request = pageQuery(view, focusId);
  // The key starts with SKILLS_KEY and "list", the prefix that deleteSkill invalidates, and ends
  // with the whole request, so another search or page is another entry.
  const model = useQuery({
    key: [...SKILLS_KEY, "list", request],
    load: () => skills.loadPage(workspaceId, request),
    keepPrevious: "offline",
    invalidateOn: skillChanges(workspaceId),
  });
  return (
    <ProductSkillsPage
      query={model}
      view={view}
      onViewChange={(change) => setView((known) => ({ ...known, ...change }))}
      actorId={actorId}
      actions={actions}
      initialPlace={place}
      initialSkillId={focusId}
      onOpenSkill={(id, from, inNewTab) =>
        void (inNewTab ? openNewTab : navigate)(routeWithListPlace(`/skills/${id}`, from))
      }
      onOpenConnectors={pages.has("mcpHub") ? () => void navigate("/mcp-hub") : undefined}
      onOpenRecorder={pages.has("workflowRecorder") ? () => void navigate("/skills/recorder") : undefined}
    />
  );
}

/**
 * Keyed by the route, so that a new route mounts the list afresh. Without the key, a link with
 * another tab or focus would leave the old view standing.
 */
export const SkillsPage = () => <SkillList key={useRoute().route} />;
