import { automationFailureText } from "@corvane/client-sdk/automations/failures.ts";
import { opensWorkspaceConversation } from "@corvane/client-sdk/automations/profile.ts";
import type { Automation } from "@corvane/client-sdk/automations/records.ts";
import { useState, type ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { AutomationDialog } from "./AutomationDialog.tsx";
import { may, useAutomationCommand, useAutomations } from "./context.ts";
import { draftOf, updateForm } from "./draft.ts";

const isAboutDirectory = (code: string) => /DIRECTORY/.test(code);

interface ProblemProps {
  readonly automation: Automation;
  /** False when its folder hasn't been chosen on this desktop. */
  readonly directoryAuthorized?: boolean | undefined;
  /** Where it stands among others. */
  readonly named?: boolean;
}

function ChooseFolder({ automation }: Pick<ProblemProps, "automation">) {
  const t = useTranslate();
  const { pickDirectory } = useAutomations();
  const command = useAutomationCommand();
  async function choose() {
    const directory = await pickDirectory();
    if (directory) command.mutate(updateForm({ ...draftOf(automation), directory }, automation));
  }
  return (
    <Button size="compact" busy={command.isPending} onClick={() => void choose()}>
      {t("automation.form.chooseFolder")}
    </Button>
  );
}

function Edit({ automation }: Pick<ProblemProps, "automation">) {
  const t = useTranslate();
  const [isEditing, setEditing] = useState(false);
  return (
    <>
      <Button size="compact" onClick={() => setEditing(true)}>
        {t("automation.changeSettings")}
      </Button>
      {isEditing && <AutomationDialog automation={automation} onClose={() => setEditing(false)} />}
    </>
  );
}

function Authorize({ automation }: Pick<ProblemProps, "automation">) {
  const t = useTranslate();
  const command = useAutomationCommand();
  return (
    <Button
      size="compact"
      busy={command.isPending}
      onClick={() => command.mutate({ command: "authorize-run", automationId: automation.id })}
    >
      {t("automation.authorize")}
    </Button>
  );
}

/** What keeps it from running, with its remedy. */
export function AutomationProblem({ automation, directoryAuthorized, named = false }: ProblemProps) {
  const t = useTranslate();
  const { pause, title, runAuthorized, profile } = automation;
  const isOwn = may(automation, "UPDATE");
  const usesDirectory = opensWorkspaceConversation(profile);
  const show = (tone: "danger" | "warning", text: string, remedy: ReactNode) => (
    <Alert tone={tone} className="mb-4" action={isOwn && remedy}>
      {text}
    </Alert>
  );
  const chooseFolder = <ChooseFolder automation={automation} />;
  if (pause)
    return show(
      "danger",
      t(named ? "automation.pausedNamed" : "automation.paused", {
        title,
        cause: automationFailureText(pause, t),
      }),
      usesDirectory && isAboutDirectory(pause.code) ? chooseFolder : <Edit automation={automation} />,
    );
  if (!runAuthorized)
    return show("warning", t("automation.notAuthorized"), <Authorize automation={automation} />);
  if (directoryAuthorized === false && usesDirectory && isOwn)
    return show("warning", t("automation.folderNeeded"), chooseFolder);
  return undefined;
}
