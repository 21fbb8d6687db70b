import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { ProductSkillsPage, SKILL_LAYERS } from "@corvane/product-ui/skills/list/ProductSkillsPage.tsx";
import { use } from "react";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { RegistryContext } from "../routes/registry.tsx";
import { useNavigation, useRoute } from "../shell/context.ts";
import { readListPlace, routeWithListPlace } from "./listPlace.ts";
import { skillChanges, SKILLS_KEY, useSkillActions } from "./useSkillActions.ts";

export function SkillsPage() {
  const { skills } = useBridge();
  const { id: workspaceId } = useWorkspace();
  const { actorId } = useAccount();
  const { route, query } = useRoute();
  const { navigate, openNewTab } = useNavigation();
  const { pages } = use(RegistryContext);
  const actions = useSkillActions();
  const model = useQuery({
    key: [...SKILLS_KEY, "list"],
    load: () => skills.load(workspaceId),
    invalidateOn: skillChanges(workspaceId),
  });
  return (
    <ProductSkillsPage
      key={route}
      query={model}
      actorId={actorId}
      actions={actions}
      initialLayer={SKILL_LAYERS.find((layer) => layer === query.get("tab"))}
      initialPlace={readListPlace(query)}
      initialSkillId={query.get("focus")?.trim() || undefined}
      onOpenSkill={(id, from, inNewTab) =>
        void (inNewTab ? openNewTab : navigate)(routeWithListPlace(`/skills/${id}`, from))
      }
      onOpenConnectors={pages.has("mcpHub") ? () => void navigate("/mcp-hub") : undefined}
      onOpenRecorder={pages.has("workflowRecorder") ? () => void navigate("/skills/recorder") : undefined}
    />
  );
}
