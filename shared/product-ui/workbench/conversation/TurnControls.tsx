import type { ToolEntry } from "@corvane/client-sdk/workbench/history.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { selectedSession, useScreen, useScreenState } from "../state/screen.ts";
import { goOn, sendAnswer } from "../state/sending.ts";
import { isActive, isHeldElsewhere } from "../state/sessions.ts";
import type { LocalWorkbenchSession } from "../types.ts";
import { GoalBar, PlanBar } from "./GoalBar.tsx";
import { MessageQueue } from "./MessageQueue.tsx";
import { OrchestrationLaunches } from "./OrchestrationLaunches.tsx";
import { PermissionCard } from "./PermissionCard.tsx";
import { QuestionCard } from "./QuestionCard.tsx";

/** The assistant answers phones in the cloud too, so its conversation is nobody else's. */
function describeHolder(session: LocalWorkbenchSession | undefined, isAssistants = false) {
  if (!isHeldElsewhere(session) || session?.sessionContext?.dedicated) return undefined;
  if (isAssistants) return isActive(session) ? "assistantChannels.working" : undefined;
  if (isActive(session)) return "cloudSandbox.runningElsewhere";
  // A device that stops another's turn doesn't take the conversation over: then neither holds it.
  return session?.state === "cancelled" ? "cloudSandbox.stopped" : "cloudSandbox.heldElsewhere";
}

/** What the task wants from the user, and what waits for it, above the composer. */
export function TurnControls({ question }: { readonly question: ToolEntry | undefined }) {
  const t = useTranslate();
  const { screen, props } = useScreen();
  const session = useScreenState(selectedSession);
  const submitting = useScreenState(({ pendingRun }) => pendingRun !== undefined);
  const requests = useScreenState(({ permissions, selectedId }) => permissions[selectedId ?? ""]);
  const [request] = requests ?? [];
  const holderNotice = describeHolder(session, props.assistantConversation);
  const hasOpenGoal = session?.mode === "GOAL" && (isActive(session) || session.state === "paused");
  return (
    <>
      {holderNotice && !submitting && <Alert tone="info">{t(holderNotice)}</Alert>}
      {request && props.actions.resolvePermission && (
        <PermissionCard key={request.requestId} request={request} waiting={(requests?.length ?? 1) - 1} />
      )}
      {question && (
        <QuestionCard
          key={`${session?.id}:${question.sequence}`}
          entry={question}
          draftKey={`answer:${props.projectMemoryScope}:${session?.id}:${question.sequence}`}
          onAnswer={(answer) => sendAnswer(screen, session, question, answer)}
        />
      )}
      {hasOpenGoal && props.actions.controlGoal && <GoalBar key={session.id} session={session} />}
      {session?.mode === "PLAN" && session.state === "completed" && !submitting && (
        <PlanBar session={session} />
      )}
      {session?.state === "waiting_external" && !isHeldElsewhere(session) && !submitting && (
        <Alert
          tone="warning"
          action={
            <Button size="compact" onClick={() => void goOn(screen, session)}>
              {t("desktop.workbench.waiting.goOn")}
            </Button>
          }
        >
          {t("desktop.workbench.waiting")}
        </Alert>
      )}
      <OrchestrationLaunches />
      <MessageQueue />
    </>
  );
}
