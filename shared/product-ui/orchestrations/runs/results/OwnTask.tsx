/*
 * Loads one task and draws the card by which the viewer decides or answers it. A human decision
 * takes precedence and is shown even to a viewer without DECIDE; failing that, the question card
 * needs ANSWER, and otherwise nothing is drawn. Both actions end in a refetch, whether they
 * succeed or fail, so the card follows the task as it is stored. AsyncView waits for the task
 * alone, so the query for the files never holds the card back.
 */
import { AsyncView } from "../../../components/feedback/AsyncView.tsx";
import { DecidedTextContext } from "../../../components/text/decidedText.ts";
import { useQuery } from "../../../data/useQuery.ts";
import { AgentMarkdown } from "../../../transcript/AgentMarkdown.tsx";
import { FullTextNote } from "../../../workItems/detail/FullTextNote.tsx";
import { HumanDecisionCard } from "../../../workItems/detail/HumanDecisionCard.tsx";
import { TaskQuestionCard } from "../../../workItems/detail/TaskQuestionCard.tsx";
import { useOrchestrationsScreen } from "../../context.ts";
import { StepFiles } from "./StepFiles.tsx";

/** What a run wants of the viewer, to be decided or answered where the run is shown. */
export function OwnTask({ taskId }: { readonly taskId: string }) {
  const { tasks, api, actorId, workspaceId } = useOrchestrationsScreen();
  // Both cards keep their drafts under viewer, workspace and task together, so one viewer's
  // unfinished text isn't filed under another's.
  const draftOf = { viewerId: actorId, workspaceId, workItemId: taskId };
  const task = useQuery({
    key: ["orchestrationRuns", "task", taskId],
    load: () => tasks.get(taskId),
    staleMs: 0,
  });
  // Without them, their links in the text still lead there.
  const files = useQuery({
    key: ["orchestrationRuns", "taskFiles", taskId],
    // Renames the fields to those that filesOfStep reads: a fileName of a.pdf with length 5
    // becomes name a.pdf with size 5.
    load: async () =>
      (await tasks.loadResources(taskId)).files.map(({ id, fileName: name, length: size }) => ({
        id,
        name,
        size,
      })),
  }).data;
  // Takes the text as an argument because the description is known only inside AsyncView; the
  // files may still be undefined by then.
  const filesBeside = (text: string) => <StepFiles files={files} text={text} workItemId={taskId} />;
  return (
    <AsyncView query={task}>
      {({ version, description = "", fullText, humanDecision, allowedActions }) =>
        humanDecision ? (
          <>
            <HumanDecisionCard
              isNarrow
              draftOf={draftOf}
              decision={humanDecision}
              fullText={fullText}
              canDecide={allowedActions.includes("DECIDE")}
              // Somebody else may have changed the item: then the card shows how it stands now.
              onDecide={(decision, comment) =>
                tasks.decideHumanDecision(taskId, version, decision, comment).finally(task.refetch)
              }
            />
            {filesBeside(description)}
          </>
        ) : (
          allowedActions.includes("ANSWER") && (
            <>
              <DecidedTextContext value>
                <AgentMarkdown readOnly text={description} className="mb-2" />
              </DecidedTextContext>
              {fullText && <FullTextNote file={fullText} />}
              {filesBeside(description)}
              <TaskQuestionCard
                draftOf={draftOf}
                onAnswer={(response) => api.answerTask(taskId, response).finally(task.refetch)}
              />
            </>
          )
        )
      }
    </AsyncView>
  );
}
