/*
 * Renders the dialog for a new squad and feeds it, through `SquadsContext`, the squad API and the
 * agent options of the workspace bridge. An id that the dialog asks to open goes to `onCreated`.
 */
import { SquadsContext } from "@corvane/product-ui/squads/context.ts";
import { CreateSquadDialog } from "@corvane/product-ui/squads/editor/CreateSquadDialog.tsx";
import { useWorkspaceBridge } from "../data/pageContext.ts";

interface SquadCreationProps {
  readonly onCreated: (id: string) => void;
  readonly onClose: () => void;
}

export function SquadCreation({ onCreated, onClose }: SquadCreationProps) {
  const { squads, agents } = useWorkspaceBridge();
  return (
    <SquadsContext
      value={{
        api: squads,
        canCreate: true,
        loadAgentEditorOptions: () => agents.loadEditorOptions("agents"),
        openSquad: onCreated,
        renderWorkerDetail: () => null,
      }}
    >
      <CreateSquadDialog onClose={onClose} />
    </SquadsContext>
  );
}
