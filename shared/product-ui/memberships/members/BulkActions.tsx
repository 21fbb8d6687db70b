/*
 * Offers role change, organization change, export and removal for the selected members. The two
 * changes are submitted from here as one command carrying all selected ids, while removal is
 * handed to a dialog that gets the whole records. A successful change or a removal clears the
 * selection through the parent, which then puts the filters back and so unmounts this bar together
 * with its open dialog.
 */
import { grantableRoles, MAX_BATCH_MEMBERS } from "@corvane/client-sdk/memberships/memberRules.ts";
import type { WorkspaceMember } from "@corvane/client-sdk/memberships/records.ts";
import Network from "lucide-react/icons/network";
import Shield from "lucide-react/icons/shield";
import UserMinus from "lucide-react/icons/user-minus";
import X from "lucide-react/icons/x";
import { useState, type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Toolbar } from "../../components/layout/Page.tsx";
import {
  DropdownMenu,
  DropdownMenuTrigger,
  DropdownMenuContent,
  DropdownMenuItem,
} from "../../components/overlays/DropdownMenu.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useAction, useOrganizationMembers } from "../context.ts";
import { roleLabel } from "../../workspace/roleLabel.ts";
import { Spinner } from "../../components/feedback/Spinner.tsx";
import { OrganizationPicker } from "../pickers.tsx";
import { RemovalDialog } from "./RemovalDialog.tsx";

interface BulkActionsProps {
  /**
   * Whole records instead of ids, because the removal dialog needs them. The batch commands use
   * only the ids.
   */
  readonly members: readonly WorkspaceMember[];
  /**
   * Undefined while the list has no loaded counts; it is passed on unchanged to the removal
   * dialog.
   */
  readonly ownerCount: number | undefined;
  /**
   * Built by the parent and shown as it is, so the batch limit below doesn't disable it.
   */
  readonly exportButton: ReactNode;
  readonly onClear: () => void;
}

/** Takes the place of the list's filters while members are selected. */
export function BulkActions({ members, ownerCount, exportButton, onClear }: BulkActionsProps) {
  const t = useTranslate();
  const { viewer, memberAction } = useOrganizationMembers();
  // A failed change doesn't clear the selection, so it can be tried again with the same members.
  const action = useAction(memberAction, { onSuccess: onClear });
  const [isRemoving, setRemoving] = useState(false);
  // Taken from the current selection on each render, so a submitted command covers the members
  // shown in the count.
  const actorIds = members.map(({ actorId }) => actorId);
  // A selection of exactly MAX_BATCH_MEMBERS is still accepted; one more shows the message at the
  // end of the bar.
  const isTooMany = members.length > MAX_BATCH_MEMBERS;
  // Blocks a second batch while one is running. The clear button stays usable in either case, so
  // an oversized selection can always be dropped.
  const disabled = isTooMany || action.isPending;
  // The organization picker has no current value, since the members may differ in it. Its
  // unassigned choice has an empty value, which is sent as an undefined organizationId.
  return (
    <Toolbar end={<IconButton icon={X} label={t("common.clear")} onClick={onClear} />}>
      <span role="status" className="mr-2 font-medium">
        {t("common.selectedCount", { count: members.length })}
      </span>
      <DropdownMenu>
        <DropdownMenuTrigger variant="field" icon={Shield} disabled={disabled}>
          {t("members.bulk.changeRole")}
        </DropdownMenuTrigger>
        <DropdownMenuContent align="start">
          {grantableRoles(viewer).map((role) => (
            <DropdownMenuItem
              key={role}
              onSelect={() => action.submit({ command: "bulk-change-role", role, actorIds })}
            >
              {roleLabel(role, t)}
            </DropdownMenuItem>
          ))}
        </DropdownMenuContent>
      </DropdownMenu>
      <OrganizationPicker
        trigger={
          <Button icon={Network} disabled={disabled}>
            {t("members.bulk.changeOrganization")}
          </Button>
        }
        extraChoices={[{ value: "", label: t("members.unassigned") }]}
        value={undefined}
        onValueChange={(id) =>
          action.submit({ command: "bulk-change-organization", organizationId: id || undefined, actorIds })
        }
      />
      {exportButton}
      <Button
        icon={UserMinus}
        className="text-danger-ink"
        disabled={disabled}
        onClick={() => setRemoving(true)}
      >
        {t("members.bulk.removeConfirm")}
      </Button>
      {action.isPending && <Spinner />}
      {isTooMany && (
        <span className="text-sm text-danger-ink">
          {t("members.bulk.tooMany", { max: MAX_BATCH_MEMBERS })}
        </span>
      )}
      {isRemoving && (
        <RemovalDialog
          members={members}
          ownerCount={ownerCount}
          onRemoved={onClear}
          onClose={() => setRemoving(false)}
        />
      )}
    </Toolbar>
  );
}
