import type { WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import { AgentsScreenContext } from "@corvane/product-ui/agents/context.ts";
import { CreateWorkerDialog } from "@corvane/product-ui/agents/form/CreateWorkerDialog.tsx";
import { useAgentsScreenValue } from "./useAgentsScreenValue.tsx";

interface WorkerCreationProps {
  readonly kind: WorkerKind;
  readonly onCreated: (id: string) => void;
  readonly onClose: () => void;
}

/** The directory's own dialog, which here doesn't lead to the new worker's page but hands its id over. */
export function WorkerCreation({ kind, onCreated, onClose }: WorkerCreationProps) {
  const screen = useAgentsScreenValue(kind);
  const navigate = (route: string) => onCreated(decodeURIComponent(route.split("/").at(-1) ?? ""));
  return (
    <AgentsScreenContext value={{ ...screen, navigate }}>
      <CreateWorkerDialog onClose={onClose} />
    </AgentsScreenContext>
  );
}
