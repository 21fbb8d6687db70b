/*
 * Lets a user change one member of a squad: edit the responsibility, make it leader, pause, resume
 * or remove it. The menu entries all end in `set`, which turns a small change into a membership
 * command against the current squad. The responsibility text is edited in a dialog whose open
 * state and content are one value.
 */
import { SQUAD_TEXT_LIMITS, type Squad } from "@corvane/client-sdk/squads/records.ts";
import Crown from "lucide-react/icons/crown";
import Pause from "lucide-react/icons/pause";
import Pencil from "lucide-react/icons/pencil";
import Play from "lucide-react/icons/play";
import UserMinus from "lucide-react/icons/user-minus";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useSquadCommand } from "../context.ts";
import { isWorker, membershipCommand, type MemberCommandType, type Membership } from "./membership.ts";

/**
 * Shared with the dialog that creates an agent, so both places apply the same length limit and
 * hint.
 */
export function ResponsibilityField(props: {
  readonly value: string;
  readonly onValueChange: (text: string) => void;
}) {
  const t = useTranslate();
  return (
    <Field label={t("squads.responsibility")} description={t("squads.responsibilityHint")}>
      <Input maxLength={SQUAD_TEXT_LIMITS.responsibility} {...props} />
    </Field>
  );
}

export function MemberMenu({ squad, member }: { readonly squad: Squad; readonly member: Membership }) {
  const t = useTranslate();
  const confirm = useConfirm();
  // Undefined means the dialog is closed. An empty string is a valid text being edited, so the
  // dialog tests for undefined and not for falsiness; otherwise clearing the field would close it.
  const [responsibility, setResponsibility] = useState<string>();
  const update = useSquadCommand<MemberCommandType>({
    successMessage: t("squads.memberUpdated"),
    // Closes the dialog once the change is saved. After a failure the typed text stays, so it can
    // be submitted again.
    onSuccess: () => setResponsibility(undefined),
  });
  // Callers pass just the fields to change, such as `{ status: "PAUSED" }`; the squad and member
  // supply the rest of the command.
  const set = (change: Parameters<typeof membershipCommand>[2]) =>
    update.mutate(membershipCommand(squad, member, change));
  const { name } = member;
  // The leader can't be paused or removed here, so another worker has to be made leader first.
  // People are never offered the leader role, since that entry asks for `isWorker`.
  const leads = isWorker(member) && member.role === "LEADER";
  // An archived or deleted worker can merely be removed. If it is also the leader, no entry is
  // left, which is why the whole menu is disabled for that pair.
  const isGone = isWorker(member) && (member.presence === "ARCHIVED" || member.presence === "DELETED");
  const isPaused = member.status === "PAUSED";
  // Removal is sent as a status change to DISABLED, not as a command of its own kind, and only
  // after the user confirms.
  async function askToRemove() {
    const title = t("squads.removeTitle", { name });
    if (await confirm({ title, confirmLabel: t("common.remove"), dangerous: true }))
      set({ status: "DISABLED" });
  }
  return (
    <>
      <ActionMenu
        label={t("squads.memberActions", { name })}
        busy={update.isPending}
        disabled={leads && isGone}
      >
        {!isGone && (
          <DropdownMenuItem icon={Pencil} onSelect={() => setResponsibility(member.responsibility)}>
            {t("squads.editResponsibility")}
          </DropdownMenuItem>
        )}
        {!leads && !isGone && isWorker(member) && (
          <DropdownMenuItem icon={Crown} onSelect={() => set({ role: "LEADER", status: "ACTIVE" })}>
            {t("squads.makeLeader")}
          </DropdownMenuItem>
        )}
        {!leads && !isGone && (
          <DropdownMenuItem
            icon={isPaused ? Play : Pause}
            onSelect={() => set({ status: isPaused ? "ACTIVE" : "PAUSED" })}
          >
            {t(isPaused ? "squads.resume" : "squads.pause")}
          </DropdownMenuItem>
        )}
        {!leads && (
          <DropdownMenuItem dangerous icon={UserMinus} onSelect={() => void askToRemove()}>
            {t("common.remove")}
          </DropdownMenuItem>
        )}
      </ActionMenu>
      {responsibility !== undefined && (
        <FormDialog
          title={name}
          busy={update.isPending}
          onSubmit={() => set({ responsibility })}
          onClose={() => setResponsibility(undefined)}
        >
          <ResponsibilityField value={responsibility} onValueChange={setResponsibility} />
        </FormDialog>
      )}
    </>
  );
}
