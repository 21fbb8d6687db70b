import type { OrchestrationTemplateGraph } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { useMemo, useState } from "react";
import { useOrchestrationsScreen } from "../context.ts";
import type { useResources } from "../inspector/useResources.ts";
import { OrchestrationEditor } from "./OrchestrationEditor.tsx";
import { GraphSession } from "./session/session.ts";

const never = () => new Promise<never>(() => undefined);

interface GraphPreviewProps {
  readonly id: string;
  readonly name: string;
  readonly description?: string;
  readonly graph: OrchestrationTemplateGraph;
  readonly updatedAt: string;
  /** Remembers where the canvas was left. */
  readonly viewportKey: string;
  /** Name what the settings refer to, unless it may be another workspace's. */
  readonly resources?: Pick<ReturnType<typeof useResources>, "inspector" | "names">;
}

/** A graph to look into; nothing in it can be changed. */
export function GraphPreview({
  id,
  name,
  description = "",
  graph,
  updatedAt,
  viewportKey,
  resources,
}: GraphPreviewProps) {
  const { workspaceId } = useOrchestrationsScreen();
  const unknown = useMemo(
    () => ({
      // What it doesn't know, editors do.
      scope: `preview:${workspaceId}`,
      // Undefined is unknown; an empty list would make what is chosen look deleted.
      loadChoices: () => Promise.resolve(undefined),
      loadTools: () => Promise.resolve([]),
    }),
    [workspaceId],
  );
  const [session] = useState(
    () =>
      new GraphSession(
        {
          id,
          name,
          description,
          version: 0,
          ...graph,
          selectedNodeIds: [],
          undoCount: 0,
          redoCount: 0,
          createdAt: updatedAt,
          updatedAt,
        },
        { send: never, loadLatest: never },
      ),
  );
  return (
    <OrchestrationEditor
      session={session}
      viewportKey={`${workspaceId}:${viewportKey}`}
      isEditable={false}
      catalog={undefined}
      inspector={resources?.inspector ?? unknown}
      {...(resources && { resourceNames: resources.names })}
      validation={{}}
      memberName={() => undefined}
      problemText={String}
      panel={undefined}
      onPanelClose={() => undefined}
      onShowProblems={() => undefined}
    />
  );
}
