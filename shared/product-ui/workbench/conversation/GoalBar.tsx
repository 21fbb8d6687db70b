/*
 * Offers two bars for a conversation: one shows a goal's objective with controls to edit, pause,
 * resume or stop it, the other starts a proposed plan. Neither changes the session itself; they
 * hand the screen to the functions in the state folder and show what the session and the store
 * then say. Text passed on is kept apart from the part the user wrote, which travels as userText.
 */
import { othersText, withoutGaps, type WrittenText } from "@corvane/client-sdk/text/ownText.ts";
import ListChecks from "lucide-react/icons/list-checks";
import Pause from "lucide-react/icons/pause";
import Pencil from "lucide-react/icons/pencil";
import Play from "lucide-react/icons/play";
import Target from "lucide-react/icons/target";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { writtenField } from "../../components/forms/whoWrote.ts";
import { decorativeIcon } from "../../components/icon.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useScreen, useScreenState } from "../state/screen.ts";
import { goOn, send } from "../state/sending.ts";
import { controlGoal, stopTask } from "../state/turnControl.ts";
import type { LocalWorkbenchSession } from "../types.ts";

/**
 * Shared by both bars, so that they look alike.
 */
const barClass = "flex min-h-10 shrink-0 items-center gap-2 rounded-lg bg-fill/60 py-1 pr-1.5 pl-3";

/** Shown while a goal runs or is paused. */
export function GoalBar({ session }: { readonly session: LocalWorkbenchSession }) {
  const t = useTranslate();
  const { screen } = useScreen();
  // This flag belongs to the whole screen. While the edit dialog is open, the dialog shows it; the
  // pause button shows it only when there is no draft, so that one action doesn't seem to be two.
  const busy = useScreenState((state) => state.busy);
  // Undefined means that the edit dialog is closed, while a draft with empty text keeps it open
  // with submitting disabled. Saving clears the draft only if controlGoal resolves to a truthy
  // value, so after a failed save that resolves to false the user's wording is still there.
  const [draft, setDraft] = useState<WrittenText>();
  // The prompt stands in only when goalObjective is null or undefined; an empty string would be
  // shown as it is.
  const objective = session.goalObjective ?? session.prompt;
  return (
    <section data-slot="goal-bar" aria-label={t("desktop.workbench.mode.GOAL")} className={barClass}>
      {decorativeIcon(Target, "text-accent-ink")}
      <p title={objective} className="grow truncate">
        {objective}
      </p>
      <IconButton
        size="compact"
        icon={Pencil}
        label={t("desktop.workbench.goal.edit")}
        // Whatever of it the user has typed, the agent knows already.
        onClick={() => setDraft(othersText(objective))}
      />
      {session.state === "paused" ? (
        <>
          <Button tone="ghost" size="compact" onClick={() => void stopTask(screen)}>
            {t("desktop.workbench.composer.stop")}
          </Button>
          <Button size="compact" icon={Play} onClick={() => void goOn(screen, session)}>
            {t("desktop.workbench.goal.resume")}
          </Button>
        </>
      ) : (
        <Button
          size="compact"
          icon={Pause}
          busy={busy && draft === undefined}
          disabled={session.state !== "running"}
          onClick={() => void controlGoal(screen, { action: "pause" })}
        >
          {t("desktop.workbench.goal.pause")}
        </Button>
      )}
      {draft !== undefined && (
        <FormDialog
          title={t("desktop.workbench.goal.edit")}
          busy={busy}
          submitDisabled={draft.text.trim() === ""}
          onSubmit={() =>
            void controlGoal(screen, {
              action: "edit",
              objective: draft.text,
              userText: withoutGaps(draft),
            }).then((saved) => saved && setDraft(undefined))
          }
          onClose={() => setDraft(undefined)}
        >
          <Textarea
            rows={5}
            aria-label={t("desktop.workbench.mode.GOAL")}
            {...writtenField(draft, setDraft)}
          />
        </FormDialog>
      )}
    </section>
  );
}

/** Shown once a plan has been proposed. */
export function PlanBar({ session }: { readonly session: LocalWorkbenchSession }) {
  const t = useTranslate();
  const { screen } = useScreen();
  // The mode goes back to DEFAULT in the store before send is called, so that anything send reads
  // from there is already up to date.
  function execute() {
    screen.store.set({ mode: "DEFAULT" });
    const text = t("desktop.workbench.plan.executePrompt");
    // The prompt comes from the translations and the user typed none of it, hence the empty
    // userText.
    void send(screen, session, { text, userText: "", attachments: [] });
  }
  return (
    <div className={barClass}>
      {decorativeIcon(ListChecks, "text-accent-ink")}
      <p className="grow truncate">{t("desktop.workbench.plan.ready")}</p>
      <Button size="compact" icon={Play} onClick={execute}>
        {t("desktop.workbench.plan.execute")}
      </Button>
    </div>
  );
}
