/*
 * Shows the member list or one member's detail, depending on the route, inside the scope that
 * supplies both with data and actions. The detail runs two independent queries, one for the member
 * and one for the work assigned to them, and takes its tab title from the first. How the work is
 * found depends on the viewer's role.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopWorkItem } from "@corvane/client-sdk/workItems/records.ts";
import { useCursorQuery, useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { MEMBERSHIPS } from "@corvane/product-ui/memberships/context.ts";
import { ProductMemberDetailPage } from "@corvane/product-ui/memberships/members/ProductMemberDetailPage.tsx";
import { ProductMembersPage } from "@corvane/product-ui/memberships/members/ProductMembersPage.tsx";
import { use } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { RegistryContext } from "../routes/registry.tsx";
import { useNavigation, useRoute, useTabTitle } from "../shell/context.ts";
import { OrganizationMembersScope } from "./OrganizationMembersScope.tsx";

function MemberDetail({ actorId }: { readonly actorId: string }) {
  const { memberships, workItems } = useBridge();
  const { id, role } = useWorkspace();
  const { navigate, openNewTab } = useNavigation();
  const { pages } = use(RegistryContext);
  const { embedded } = useRoute();
  const member = useQuery({
    key: [MEMBERSHIPS, "member", actorId],
    async load() {
      // An id from the route that isn't a UUID ends as no member, without a call to the bridge.
      if (!isUuid(actorId)) return undefined;
      return (await memberships.loadMemberDirectoryPage(id, { actorIds: [actorId], page: 1, limit: 10 }))
        .items[0];
    },
  });
  // The role is part of the key because it decides which of the two sources below is read.
  const work = useCursorQuery({
    key: ["workItems", "ofMember", actorId, role],
    async load(cursor) {
      if (!isUuid(actorId)) return { items: [] };
      // Those who manage the workspace search by assignee, page by page. Others get their own list
      // narrowed to the items this member shares, in a single page without a cursor.
      if (canManageWorkspace(role)) return workItems.search(id, { assigneeIds: [actorId], cursor });
      const { items } = await workItems.listMine(id, "all");
      // Looks at the single assignee as well as the list, since either can be absent on an item.
      const isTheirs = ({ assignee, assignees = [] }: DesktopWorkItem) =>
        [assignee, ...assignees].some((each) => each?.id === actorId);
      return { items: items.filter(isTheirs) };
    },
    invalidateOn: [onWorkspaceEvents(id, ["work_item"])],
  });
  useTabTitle(member.data?.displayName);
  return (
    <ProductMemberDetailPage
      member={member}
      work={work}
      onBack={embedded ? undefined : () => void navigate("/members")}
      onOpenMember={(other) => void navigate(`/members/${other}`)}
      onOpenTask={
        pages.has("workItem") ? (item) => void openNewTab(`/issues/${item.id}`, item.title) : undefined
      }
    />
  );
}

export function DesktopMembersPage() {
  const { navigate } = useNavigation();
  // The id goes to the detail in lower case, because the assignee check compares ids exactly. The
  // component key makes a different member start with fresh state.
  const [root, actorId] = useRoute().segments;
  return (
    <OrganizationMembersScope>
      {root === "members" && actorId ? (
        <MemberDetail key={actorId} actorId={actorId.toLowerCase()} />
      ) : (
        <ProductMembersPage onOpenMember={(id) => void navigate(`/members/${id}`)} />
      )}
    </OrganizationMembersScope>
  );
}
