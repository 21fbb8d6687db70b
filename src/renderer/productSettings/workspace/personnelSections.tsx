import type { PersonnelKind } from "@corvane/client-sdk/productSettings/personnel.ts";
import {
  WorkspacePersonnelPage,
  type PersonnelTransport,
} from "@corvane/product-ui/productSettings/workspace/WorkspacePersonnelPage.tsx";
import { useWorkspaceBridge } from "../../data/pageContext.ts";

function PersonnelSection({ kind }: { readonly kind: PersonnelKind }) {
  const { productSettings, memberships } = useWorkspaceBridge();
  async function loadMembers() {
    const { members } = await memberships.load();
    return members.map(({ actorId, displayName, email }) => ({
      value: actorId,
      label: displayName,
      description: email,
    }));
  }
  const transport = productSettings.workspacePersonnel as PersonnelTransport;
  return <WorkspacePersonnelPage kind={kind} transport={transport} loadMembers={loadMembers} />;
}

export const PositionsSection = () => <PersonnelSection kind="positions" />;
export const GroupsSection = () => <PersonnelSection kind="groups" />;
