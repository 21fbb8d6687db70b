/*
 * Shows one work item either as a decision to take or as a question to answer. The item is loaded
 * by its id, and whether it has a `humanDecision` picks the card. What the viewer sends goes out
 * through the bridge, and the item is then fetched again.
 */
import { AsyncView } from "@corvane/product-ui/components/feedback/AsyncView.tsx";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { AgentMarkdown } from "@corvane/product-ui/transcript/AgentMarkdown.tsx";
import { HumanDecisionCard } from "@corvane/product-ui/workItems/detail/HumanDecisionCard.tsx";
import { TaskQuestionCard } from "@corvane/product-ui/workItems/detail/TaskQuestionCard.tsx";
import { useWorkspaceBridge } from "../../data/pageContext.ts";

/**
 * Applies to questions: a closed item without a decision shows nothing, while a decision keeps its
 * card whatever the status.
 */
const CLOSED = ["DONE", "CANCELLED"];

/** What a run wants of the viewer, to be decided or answered where the run is shown. */
export function OwnTask({ taskId }: { readonly taskId: string }) {
  const { workItems, orchestrations } = useWorkspaceBridge();
  const task = useQuery({
    key: ["orchestrationRuns", "task", taskId],
    load: () => workItems.get(taskId),
    staleMs: 0,
  });
  // Both cards refetch in `finally`, which runs after a failure too and still passes that failure
  // on to the card. A decision carries the `version` that was on screen, so it refers to the state
  // the viewer saw.
  return (
    <AsyncView query={task}>
      {({ version, status, description = "", humanDecision, allowedActions }) =>
        humanDecision ? (
          <HumanDecisionCard
            decision={humanDecision}
            canDecide={allowedActions.includes("DECIDE")}
            // Somebody else may have changed the item: then the card shows how it stands now.
            onDecide={(decision, comment) =>
              workItems.decideHumanDecision(taskId, version, decision, comment).finally(task.refetch)
            }
          />
        ) : (
          !CLOSED.includes(status) && (
            <>
              <AgentMarkdown readOnly text={description} className="mb-2 [&_p]:whitespace-pre-line" />
              <TaskQuestionCard
                onAnswer={(response) => orchestrations.answerTask(taskId, response).finally(task.refetch)}
              />
            </>
          )
        )
      }
    </AsyncView>
  );
}
