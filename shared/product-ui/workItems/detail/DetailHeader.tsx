/*
 * Builds the top bar of an open work item: a link to its parent, the identifier, a badge that sums
 * up unfinished executions, follow and pin buttons, and a menu of actions. The item and its parent
 * come in as props, while executions and subscribers are read from the stores in the detail scope,
 * so the header has to be rendered below the scope's provider. What the menu offers follows from
 * the item's allowed actions, its status and the unfinished executions. Duplicating and reopening
 * run through one mutation, stopping through another, and deleting calls the command directly
 * after a confirmation.
 */
import { isTerminalExecutionState } from "@corvane/client-sdk/executions/records.ts";
import { executionCountSummary, isWaitingExecutionState } from "@corvane/client-sdk/executions/status.ts";
import type { WorkItemDetail, WorkItemParentRelation } from "@corvane/client-sdk/workItems/records.ts";
import Bell from "lucide-react/icons/bell";
import BellOff from "lucide-react/icons/bell-off";
import ChevronRight from "lucide-react/icons/chevron-right";
import Copy from "lucide-react/icons/copy";
import Hash from "lucide-react/icons/hash";
import MessagesSquare from "lucide-react/icons/messages-square";
import RotateCcw from "lucide-react/icons/rotate-ccw";
import Square from "lucide-react/icons/square";
import Trash from "lucide-react/icons/trash";
import { requestTaskShare } from "../../chats/shareRequests.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useCopyText } from "../../components/text/copyText.ts";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useStore } from "../../data/store.ts";
import { useMutation } from "../../data/useMutation.ts";
import { DesensitizationBadge } from "../../desensitization/DesensitizationBadge.tsx";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { PinButton } from "../../navigation/PinButton.tsx";
import { useCollaborationCommand } from "./activity/useCollaborationCommand.ts";
import { HeaderBar, type FrameActions } from "./HeaderBar.tsx";
import { useWorkItemPorts } from "./ports.ts";
import { useDetailScope } from "./scope.ts";
import type { ItemCommand } from "./useItemCommand.ts";

/**
 * Keeps no follow state of its own: icon, label and the command to send are all derived from the
 * subscriber list on each render, so the button turns over when the store changes.
 */
function FollowButton() {
  const [t, format, nameOf] = [useTranslate(), useFormat(), useMemberNames()];
  const { collaboration, viewerId } = useDetailScope();
  const subscribers = useStore(collaboration.store, (state) => state.subscribers);
  const command = useCollaborationCommand();
  // With an empty list this is false, which gives the plain bell and the "subscribe" command.
  const follows = subscribers.some(({ actorId }) => actorId === viewerId);
  const action = follows ? "unsubscribe" : "subscribe";
  const toggle = useMutation(() => command({ command: action }, { announce: true }));
  // Subscribers without a name in the directory are dropped. If that leaves no text, the label is
  // the action alone; otherwise both parts are joined with a dot.
  const names = format.list(subscribers.map(({ actorId }) => nameOf(actorId)).filter(Boolean));
  return (
    <IconButton
      icon={follows ? BellOff : Bell}
      label={[t(`work.collaboration.${action}`), names && t("work.collaboration.subscribers", { names })]
        .filter(Boolean)
        .join(" · ")}
      busy={toggle.isPending}
      onClick={() => toggle.mutate()}
    />
  );
}

interface DetailHeaderProps extends FrameActions {
  readonly item: WorkItemDetail;
  /**
   * Undefined leaves out both the link and the chevron behind it.
   */
  readonly parent: WorkItemParentRelation | undefined;
  readonly command: ItemCommand;
}

/**
 * Whatever is not named here is the back, open and close callbacks, which go on to the bar
 * untouched.
 */
export function DetailHeader({ item, parent, command, ...frame }: DetailHeaderProps) {
  const [t, locale, confirm] = [useTranslate(), useLocale(), useConfirm()];
  const { executions, onOpenWorkItemDetail } = useWorkItemPorts();
  const { runs, references } = useDetailScope();
  const { id, identifier, title, status, allowedActions } = item;
  // Covers duplicating, reopening and stopping executions. Deleting asks for its own permission,
  // so an item may offer one without the other.
  const canUpdate = allowedActions.includes("UPDATE");
  const isOffline = useStore(runs.store, ({ connection }) => connection === "reconnecting");
  // The selector hands out the stored array and the filter runs outside it. Filtering inside would
  // make a new array on each call, which never equals the last one by reference.
  const active = useStore(runs.store, (state) => state.executions).filter(
    ({ state }) => !isTerminalExecutionState(state),
  );
  // The first waiting execution decides both the badge's tone and where a click leads. With a
  // running A before a waiting B the badge is a warning and scrolls to B; if neither waits, it has
  // the accent tone and scrolls to A.
  const waiting = active.find(({ state }) => isWaitingExecutionState(state));
  // Counts the unfinished executions only. An empty summary removes the badge and its button.
  const summary = executionCountSummary(active, locale, t);
  // Exists for its pending flag, which marks the menu as busy. The delete path calls the command
  // itself and so does not set it.
  const act = useMutation(command);
  // The stop reason is translated here, in the viewer's language, before it is sent. On success
  // the executions are read again; `refresh` is passed as a bare function and must work without
  // `runs` as its `this`.
  const stopAll = useMutation(() => executions.cancelAll(t("work.execution.stopReason")), {
    errors: { fallback: "work.execution.stopFailed" },
    onSuccess: runs.refresh,
  });

  // Nothing is sent until the dialog is accepted. The menu starts this with `void`, since it does
  // not wait for the answer.
  async function confirmStop() {
    const texts = {
      title: t("work.execution.stopAllTitle"),
      description: t("work.execution.stopAllDescription"),
    };
    if (await confirm({ ...texts, confirmLabel: t("work.execution.stopAll"), dangerous: true }))
      stopAll.mutate();
  }
  // The dialog's title names the identifier and the title, so the viewer sees which item is about
  // to go.
  async function confirmDelete() {
    const texts = {
      title: t("work.detail.deleteTitle", { id: identifier, title }),
      description: t("work.detail.deleteDescription"),
    };
    if (!(await confirm({ ...texts, confirmLabel: t("common.delete"), dangerous: true }))) return;
    // Awaited here rather than run through `act`, because the result's message is needed for the
    // toast. The confirmation flag is sent only after the dialog above was accepted.
    const { kind, message } = await command({ command: "delete", deleteConfirmed: "yes" });
    if (kind === "success") productToast.success(message);
  }
  const copy = useCopyText();

  // These children take the place of the bar's own spacer, so the first block has to grow to push
  // the buttons to the right. In the menu, a "DONE" item that may be updated and has one
  // unfinished execution offers duplicate, reopen and stop all; an "UPDATE" permission alone gives
  // just the first.
  return (
    <HeaderBar {...frame}>
      <div className="flex min-w-0 grow items-center gap-1 text-sm">
        {parent && (
          <>
            <Button
              tone="ghost"
              size="compact"
              title={parent.title}
              className="min-w-0 shrink px-2 font-normal text-muted"
              onClick={() => onOpenWorkItemDetail(parent.id)}
            >
              <span className="max-w-48 truncate">{parent.title}</span>
            </Button>
            <ChevronRight aria-hidden="true" className="size-3.5 shrink-0 text-muted" />
          </>
        )}
        <span className="shrink-0 px-2 font-medium">{identifier}</span>
        {item.desensitizationEnabled && <DesensitizationBadge scope="task" />}
        {summary && (
          <button
            type="button"
            className="flex min-w-0 rounded-full"
            onClick={() => references.scrollToReference((waiting ?? active[0])?.id)}
          >
            <Badge dot tone={waiting ? "warning" : "accent"}>
              {summary}
            </Badge>
          </button>
        )}
        {isOffline && <Badge role="status">{t("work.execution.reconnecting")}</Badge>}
      </div>
      <FollowButton />
      <PinButton type="WORK_ITEM" id={id} />
      <ActionMenu size="default" busy={act.isPending || stopAll.isPending}>
        <DropdownMenuItem icon={Hash} onSelect={() => copy(identifier)}>
          {t("work.detail.copyIdentifier")}
        </DropdownMenuItem>
        <DropdownMenuItem icon={MessagesSquare} onSelect={() => requestTaskShare(id)}>
          {t("groupChat.task.send")}
        </DropdownMenuItem>
        {canUpdate && (
          <DropdownMenuItem
            icon={Copy}
            onSelect={() => act.mutate({ command: "duplicate", titleSuffix: "" })}
          >
            {t("work.detail.duplicate")}
          </DropdownMenuItem>
        )}
        {canUpdate && (status === "DONE" || status === "CANCELLED") && (
          <DropdownMenuItem icon={RotateCcw} onSelect={() => act.mutate({ command: "reopen" })}>
            {t("work.detail.reopen")}
          </DropdownMenuItem>
        )}
        {canUpdate && active.length > 0 && (
          <DropdownMenuItem icon={Square} onSelect={() => void confirmStop()}>
            {t("work.execution.stopAll")}
          </DropdownMenuItem>
        )}
        {allowedActions.includes("DELETE") && (
          <>
            <DropdownMenuSeparator />
            <DropdownMenuItem dangerous icon={Trash} onSelect={() => void confirmDelete()}>
              {t("common.delete")}
            </DropdownMenuItem>
          </>
        )}
      </ActionMenu>
    </HeaderBar>
  );
}
