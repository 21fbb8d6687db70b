/*
 * Lists the issues of the canvas store, one button each, with an alert icon for errors and an info
 * icon for any other severity. Choosing one hands the id of its node to onShow, as a list of one,
 * and the caller decides how to show it. Names come from the session's definition.
 */
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import CircleAlert from "lucide-react/icons/circle-alert";
import CircleCheck from "lucide-react/icons/circle-check";
import Info from "lucide-react/icons/info";
import { EmptyState } from "../../../components/feedback/EmptyState.tsx";
import { decorativeIcon } from "../../../components/icon.tsx";
import { useStore } from "../../../data/store.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useEditor } from "../context.ts";

/** Everything that keeps the graph from being published, and what its author should know. */
export function ProblemsPanel({ onShow }: { readonly onShow: (nodeIds: readonly string[]) => void }) {
  const t = useTranslate();
  const { session, canvas } = useEditor();
  const issues = useStore(canvas.store, (state) => state.issues);
  // Lets each issue find its node by id without searching the whole list again.
  const nodes = new Map(session.definition.nodes.map((node) => [node.id, node]));
  // Stands after the hooks, which have to run whether or not there are issues.
  if (issues.length === 0)
    return <EmptyState icon={CircleCheck} title={t("orchestration.problems.none")} className="m-auto" />;
  return (
    <ul className="min-h-0 grow overflow-y-auto p-2">
      {issues.map(({ id, nodeId, severity, message }) => {
        // Undefined for an issue whose node isn't in the graph. Its message is still listed, but
        // without a name, and the button is disabled.
        const node = nodes.get(nodeId ?? "");
        return (
          <li key={id}>
            <button
              type="button"
              disabled={!node}
              className="flex w-full gap-2.5 rounded-md px-2 py-1.5 text-left enabled:hover:bg-fill"
              onClick={() => node && onShow([node.id])}
            >
              {severity === "error"
                ? decorativeIcon(CircleAlert, "mt-0.75 text-warning-ink")
                : decorativeIcon(Info, "mt-0.75 text-muted")}
              <span className="min-w-0">
                {node && (
                  <span className="block truncate font-medium">
                    {nodeName(node, session.definition.nodes, t)}
                  </span>
                )}
                <span className="text-sm text-muted">{message}</span>
              </span>
            </button>
          </li>
        );
      })}
    </ul>
  );
}
