/*
 * Shows the buttons for leaving and deleting a workspace, and below them the question that the
 * pressed button opens. Nothing happens on the first press except that `choose` sets `danger`,
 * which makes the form appear. Submitting the form calls `onConfirm`, and the parent does the work
 * and reports it through `busy`. Leaving needs only that second press, while deleting also needs
 * the workspace's name typed in.
 */
import type { WorkspaceLifecycleCapabilities } from "@corvane/client-sdk/identity/workspaceRules.ts";
import type { Translate } from "@corvane/localization";
import { useState } from "react";
import { Actions } from "../components/buttons/Actions.tsx";
import { Button } from "../components/buttons/Button.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input } from "../components/forms/Input.tsx";

export type WorkspaceDanger = "leave" | "delete";

interface WorkspaceDangerZoneProps {
  readonly workspaceName: string;
  readonly isOwner: boolean;
  /**
   * `showLeave` and `showDelete` decide whether a button appears, `canLeave` and `canDelete`
   * whether it can be pressed, so a button may be visible yet disabled.
   */
  readonly capabilities: WorkspaceLifecycleCapabilities;
  readonly busy: boolean;
  readonly onConfirm: (danger: WorkspaceDanger) => void;
  readonly translate: Translate;
}

/**
 * Keyed by `WorkspaceDanger`, so that the open question finds its heading and its confirm label
 * through `texts[danger]`.
 */
const texts = {
  leave: {
    action: "desktop.workspace.leave",
    title: "desktop.workspace.leaveTitle",
    confirm: "desktop.workspace.confirmLeave",
  },
  delete: {
    action: "desktop.workspace.delete",
    title: "desktop.workspace.deleteTitle",
    confirm: "desktop.workspace.confirmDelete",
  },
} as const;

/** Leaving the workspace, and deleting it for everybody. Each is confirmed twice, the second time by typing its name. */
export function WorkspaceDangerZone({
  workspaceName,
  isOwner,
  capabilities: { showLeave, canLeave, showDelete, canDelete },
  busy,
  onConfirm,
  translate: t,
}: WorkspaceDangerZoneProps) {
  // Undefined while no question is open. It is also the form's `key`, so switching from leaving to
  // deleting builds a new form, and autofocus and the animation run again.
  const [danger, setDanger] = useState<WorkspaceDanger>();
  const [typedName, setTypedName] = useState("");
  // Has to stand below the hooks, because React needs the same hooks to run in the same order on
  // every render.
  if (!showLeave && !showDelete) return undefined;

  // Emptying the typed name with each change means that cancelling and asking again starts from
  // nothing, not from a name that already confirms the deletion.
  const choose = (next: WorkspaceDanger | undefined) => {
    setDanger(next);
    setTypedName("");
  };
  // Used only where leaving is shown; with deletion alone, the paragraph describes the deletion
  // instead.
  const leaveHint = isOwner ? "desktop.workspace.ownerLeaveHint" : "desktop.workspace.memberLeaveHint";
  // The comparison is exact: for a workspace called `Acme`, typing `acme` leaves the confirm
  // button disabled.
  const confirmed = danger === "leave" || (danger === "delete" && typedName === workspaceName);
  return (
    <section className="mt-8 border-t border-line pt-6">
      <h3 className="font-semibold">{t("desktop.workspace.danger")}</h3>
      <p className="mt-1 text-muted">{t(showLeave ? leaveHint : "settings.general.deleteDescription")}</p>
      <div className="mt-4 flex flex-wrap gap-2.5">
        {showLeave && (
          <Button tone="danger" disabled={!canLeave || busy} onClick={() => choose("leave")}>
            {t(texts.leave.action)}
          </Button>
        )}
        {showDelete && (
          <Button tone="danger" disabled={!canDelete || busy} onClick={() => choose("delete")}>
            {t(texts.delete.action)}
          </Button>
        )}
      </div>
      {danger && (
        <form
          key={danger}
          className="mt-4 rounded-lg bg-danger-soft p-4 animate-appear"
          onSubmit={(event) => {
            // Keeps the browser from sending the form itself, which would load the page anew.
            event.preventDefault();
            // Repeats the conditions of the submit button, so that `onConfirm` depends on them
            // however the submit event came about.
            if (confirmed && !busy) onConfirm(danger);
          }}
        >
          <h4 className="font-semibold">{t(texts[danger].title)}</h4>
          {danger === "leave" ? (
            <p className="mt-1">{t("settings.general.leaveConfirm", { name: workspaceName })}</p>
          ) : (
            <>
              <p className="mt-1 mb-3">{t("settings.general.deleteDescription")}</p>
              <Field label={t("desktop.workspace.confirmName", { name: workspaceName })}>
                <Input
                  autoFocus
                  autoComplete="off"
                  spellCheck={false}
                  disabled={busy}
                  value={typedName}
                  onChange={(event) => setTypedName(event.target.value)}
                />
              </Field>
            </>
          )}
          <Actions className="mt-4">
            {/* The question may stand below the window's edge. */}
            <Button autoFocus={danger === "leave"} disabled={busy} onClick={() => choose(undefined)}>
              {t("common.cancel")}
            </Button>
            <Button type="submit" tone="danger" busy={busy} disabled={!confirmed}>
              {t(texts[danger].confirm)}
            </Button>
          </Actions>
        </form>
      )}
    </section>
  );
}
