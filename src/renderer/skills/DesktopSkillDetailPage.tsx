/*
 * Connects the shared skill detail view to the desktop. It takes the skill's id from the route,
 * loads that skill through the bridge and loads it again when skill events arrive for the
 * workspace. The way back rebuilds the list's address from the place carried in the query, with
 * the loaded skill's layer as the tab.
 */
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { ProductSkillDetailPage } from "@corvane/product-ui/skills/detail/ProductSkillDetailPage.tsx";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useNavigation, useRoute, useTabTitle } from "../shell/context.ts";
import { readListPlace, routeWithListPlace } from "./listPlace.ts";
import { skillChanges, SKILLS_KEY, useSkillActions } from "./useSkillActions.ts";

export function DesktopSkillDetailPage() {
  const { skills } = useBridge();
  const { id: workspaceId, role } = useWorkspace();
  const { actorId } = useAccount();
  const { path, query } = useRoute();
  const { navigate } = useNavigation();
  const actions = useSkillActions();
  // The prefix is cut by length and not checked, so this relies on a path below /skills/:
  // "/skills/s1" gives "s1".
  const skillId = path.slice("/skills/".length);
  const skill = useQuery({
    key: [...SKILLS_KEY, "detail", skillId],
    load: () => skills.get(workspaceId, skillId),
    invalidateOn: skillChanges(workspaceId),
  });
  useTabTitle(skill.data?.name);
  return (
    <ProductSkillDetailPage
      key={skillId}
      query={skill}
      draftPrefix={`skill:${actorId}:${workspaceId}`}
      actions={actions}
      canCreate={["OWNER", "ADMIN", "MEMBER"].includes(role)}
      onBack={() => void navigate(routeWithListPlace("/skills", readListPlace(query), skill.data?.layer))}
    />
  );
}
