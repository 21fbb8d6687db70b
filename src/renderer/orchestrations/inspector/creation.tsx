/*
 * Opens the existing creation dialogs for workers and squads from within the inspector. Each is
 * wrapped in the context it expects, with the step that would open the new entry's page replaced
 * by `onCreated`.
 */
import type { WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import { AgentsScreenContext } from "@corvane/product-ui/agents/context.ts";
import { CreateWorkerDialog } from "@corvane/product-ui/agents/form/CreateWorkerDialog.tsx";
import { SquadsContext } from "@corvane/product-ui/squads/context.ts";
import { CreateSquadDialog } from "@corvane/product-ui/squads/editor/CreateSquadDialog.tsx";
import { useWorkspaceBridge } from "../../data/pageContext.ts";
import { useAgentsScreenValue } from "../../agents/useAgentsScreenValue.tsx";

interface CreationProps {
  readonly onCreated: (id: string) => void;
  readonly onClose: () => void;
}

/** The directory's own dialog, which here doesn't lead to the new worker's page but hands its id over. */
export function WorkerCreation({ kind, onCreated, onClose }: CreationProps & { readonly kind: WorkerKind }) {
  const screen = useAgentsScreenValue(kind);
  // The dialog reports success by navigating, so the id is read from the last part of the route:
  // "/agents/a%20b" gives "a b". It stands after `...screen` below to replace the real navigation.
  const navigate = (route: string) => onCreated(decodeURIComponent(route.split("/").at(-1) ?? ""));
  return (
    <AgentsScreenContext value={{ ...screen, navigate }}>
      <CreateWorkerDialog onClose={onClose} />
    </AgentsScreenContext>
  );
}

export function SquadCreation({ onCreated, onClose }: CreationProps) {
  const { squads, agents } = useWorkspaceBridge();
  return (
    <SquadsContext
      value={{
        api: squads,
        canCreate: true,
        // Wrapped, so the options are only loaded when the dialog asks for them.
        loadAgentEditorOptions: () => agents.loadEditorOptions("agents"),
        openSquad: onCreated,
        // The context requires it, but no worker details are shown here.
        renderWorkerDetail: () => null,
      }}
    >
      <CreateSquadDialog onClose={onClose} />
    </SquadsContext>
  );
}
