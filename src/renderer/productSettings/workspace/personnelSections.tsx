/*
 * Shows the positions and groups tabs, which are one shared page given a different kind. Both
 * kinds listen to the events of positions and of member groups, so a change to either refreshes
 * whichever tab is open.
 */
import type { PersonnelKind } from "@corvane/client-sdk/productSettings/personnel.ts";
import {
  WorkspacePersonnelPage,
  type PersonnelTransport,
} from "@corvane/product-ui/productSettings/workspace/WorkspacePersonnelPage.tsx";
import { useWorkspace, useWorkspaceBridge } from "../../data/pageContext.ts";
import { onWorkspaceEvents } from "../../realtime/invalidation.ts";

function PersonnelSection({ kind }: { readonly kind: PersonnelKind }) {
  const { productSettings, memberships } = useWorkspaceBridge();
  const { id } = useWorkspace();
  // Turns members into options for a picker. The actor id is the value, so two members with the
  // same display name stay distinct.
  async function loadMembers() {
    const { members } = await memberships.load();
    return members.map(({ actorId, displayName, email }) => ({
      value: actorId,
      label: displayName,
      description: email,
    }));
  }
  const transport = productSettings.workspacePersonnel as PersonnelTransport;
  return (
    <WorkspacePersonnelPage
      kind={kind}
      transport={transport}
      loadMembers={loadMembers}
      invalidateOn={[onWorkspaceEvents(id, ["position", "member_group"])]}
    />
  );
}

export const PositionsSection = () => <PersonnelSection kind="positions" />;
export const GroupsSection = () => <PersonnelSection kind="groups" />;
