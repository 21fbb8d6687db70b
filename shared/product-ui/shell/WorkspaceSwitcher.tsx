/*
 * Shows the current workspace's avatar as a button that opens a popover with the workspace list
 * and, below it, the entries to create and manage workspaces. Only whether the popover is open is
 * kept here; the entries and the current one come from the owner. Opening it calls `onOpen`, and
 * each choice runs through `closeAnd`, which closes the popover before it tells the owner.
 */
import type { Translate } from "@corvane/localization";
import Plus from "lucide-react/icons/plus";
import Settings from "lucide-react/icons/settings";
import { useState } from "react";
import { Avatar } from "../components/identity/Avatar.tsx";
import { Button } from "../components/buttons/Button.tsx";
import { menuItemClass } from "../components/overlays/menuClasses.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../components/overlays/Popover.tsx";
import { WorkspaceList, type WorkspaceEntry } from "../workspace/WorkspaceList.tsx";

interface WorkspaceSwitcherProps {
  readonly workspaces: readonly WorkspaceEntry[];
  /**
   * Compared by `id`, so it need not be the same object as its entry in `workspaces`.
   */
  readonly current: WorkspaceEntry;
  /** Another workspace is being opened. */
  readonly busy: boolean;
  /** The list is about to be seen. */
  readonly onOpen: () => unknown;
  /**
   * Not called for the current workspace: with "a" current, choosing "a" only closes the popover,
   * while choosing "b" closes it and passes "b" on.
   */
  readonly onSelect: (workspaceId: string) => void;
  readonly onManage: () => void;
  /** Absent for those who may not. */
  readonly onCreate?: (() => void) | undefined;
  readonly translate: Translate;
}

/** Says where the user works, and leads to other workspaces. */
export function WorkspaceSwitcher({
  workspaces,
  current,
  busy,
  onOpen,
  onSelect,
  onManage,
  onCreate,
  translate: t,
}: WorkspaceSwitcherProps) {
  const [open, setOpen] = useState(false);
  // Returns a handler and runs nothing yet. `closeAnd(onManage)` can thus go straight to
  // `onClick`, whereas the list's `onSelect` has an id to pass on and calls the result itself,
  // hence the `()` at its end.
  const closeAnd = (action: () => void) => () => {
    setOpen(false);
    action();
  };
  return (
    <Popover
      open={open}
      onOpenChange={(isOpen) => {
        setOpen(isOpen);
        // Closing comes through here too, with `false`. The result of `onOpen` is not awaited, so
        // the popover opens at once with the entries it already has.
        if (isOpen) onOpen();
      }}
    >
      <PopoverTrigger>
        <Button
          tone="ghost"
          busy={busy}
          iconOnly
          size="large"
          title={current.name}
          aria-description=""
          aria-label={t("desktop.shell.workspace", { name: current.name })}
        >
          <Avatar name={current.name} src={current.avatarUrl} shape="square" />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        side="right"
        align="start"
        aria-label={t("desktop.workspace.choose")}
        className="flex max-h-[min(28rem,var(--radix-popover-content-available-height,28rem))] flex-col p-2"
      >
        <WorkspaceList
          workspaces={workspaces}
          currentWorkspaceId={current.id}
          onSelect={(id) => closeAnd(() => id !== current.id && onSelect(id))()}
          translate={t}
        />
        <div className="-mx-2 my-2 h-px shrink-0 bg-line" />
        {onCreate && (
          <button
            type="button"
            className={`shrink-0 hover:bg-fill ${menuItemClass}`}
            onClick={closeAnd(onCreate)}
          >
            <Plus aria-hidden="true" className="size-4 text-muted" />
            {t("desktop.workspace.create")}
          </button>
        )}
        <button
          type="button"
          className={`shrink-0 hover:bg-fill ${menuItemClass}`}
          onClick={closeAnd(onManage)}
        >
          <Settings aria-hidden="true" className="size-4 text-muted" />
          {t("desktop.workspace.manage")}
        </button>
      </PopoverContent>
    </Popover>
  );
}
