/*
 * Draws the bar above a conversation: the sidebar toggle, the title with its badges, and the
 * buttons that act on the selected session. Everything is read from the screen's store and props,
 * and clicks mostly just write flags such as sidebarOpen, outputsOpen or shareOpen back to that
 * store. ConversationHeader chooses where the parts go: nowhere when compact, only the buttons
 * into a host's toolbar element when one is given, and otherwise a header of its own. Without a
 * selected session, only the toggle and the host's toolbarActions can remain.
 */
import Cloud from "lucide-react/icons/cloud";
import Files from "lucide-react/icons/files";
import PanelLeftOpen from "lucide-react/icons/panel-left-open";
import Share2 from "lucide-react/icons/share-2";
import { createPortal } from "react-dom";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DesensitizationBadge } from "../../desensitization/DesensitizationBadge.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ShareDialog } from "../../sharing/ShareDialog.tsx";
import { selectedSession, useScreen, useScreenState } from "../state/screen.ts";
import { folderName, isActive, isHeldElsewhere, projectPathOf, sessionTitle } from "../state/sessions.ts";
import { TaskMenuItems } from "../tasks/TaskMenuItems.tsx";
import { useTaskStatus } from "../tasks/taskStatus.ts";
import type { LocalWorkbenchSession } from "../types.ts";
import { CloudDesktopButton } from "./CloudDesktopButton.tsx";
import { MessagesMenu } from "./MessagesMenu.tsx";

/**
 * Renders nothing while the sidebar is open, so this button can only open it, never close it. The
 * "conversation" layout doesn't get the button at all.
 */
export function SidebarToggle() {
  const t = useTranslate();
  const { screen, props } = useScreen();
  const open = useScreenState((state) => state.sidebarOpen);
  if (open || props.layout === "conversation") return undefined;
  return (
    <IconButton
      icon={PanelLeftOpen}
      label={t("desktop.workbench.showTasks")}
      onClick={() => screen.store.set({ sidebarOpen: true })}
    />
  );
}

/**
 * The heading truncates while the folder name keeps its width up to a limit, and a narrow
 * container hides the folder name altogether. Its tooltip holds the full project path, since
 * folderName shows only part of it.
 */
function Title({ session }: { readonly session: LocalWorkbenchSession }) {
  const t = useTranslate();
  const status = useTaskStatus(session);
  const project = projectPathOf(session);
  return (
    <div className="flex min-w-0 items-center gap-2 pl-2">
      <h1 className="truncate font-medium">{sessionTitle(session)}</h1>
      {session.desensitizationEnabled && <DesensitizationBadge />}
      {project && (
        <span title={project} className="max-w-40 shrink-0 truncate text-sm text-muted @max-xl:hidden">
          {folderName(project)}
        </span>
      )}
      {session.executionLocation === "cloud" && (
        <Badge icon={Cloud}>{t("desktop.workbench.execution.cloud")}</Badge>
      )}
      {status && (
        <Badge dot tone={status.tone}>
          {status.label}
        </Badge>
      )}
    </div>
  );
}

interface HeaderProps {
  readonly fileCount: number;
}

function TaskButtons({ session, fileCount }: HeaderProps & { readonly session: LocalWorkbenchSession }) {
  const t = useTranslate();
  const { screen, props } = useScreen();
  const { actions } = props;
  // The list counts as open only while no preview is open. With outputsOpen and previewOpen both
  // true this is false, so a click stores outputsOpen true and previewOpen false: the first click
  // returns from the preview to the list, and the next one closes the list.
  const outputsOpen = useScreenState((state) => state.outputsOpen && !state.previewOpen);
  const shareOpen = useScreenState((state) => state.shareOpen);
  // The button and the dialog both hang on this one value. If sharing gets disabled while
  // shareOpen is still true in the store, the dialog disappears too.
  const sharing = props.sharingDisabled ? undefined : actions.sharing;
  return (
    <>
      {session.executionLocation === "cloud" && actions.cloudSandbox && <CloudDesktopButton />}
      <MessagesMenu sessionId={session.id} />
      {actions.outputs && (
        <Button
          data-toggle="outputs"
          count={fileCount}
          tone="ghost"
          icon={Files}
          aria-pressed={outputsOpen}
          className="px-2 font-normal text-muted hover:text-ink"
          onClick={() => screen.store.set({ outputsOpen: !outputsOpen, previewOpen: false })}
        >
          <span className="@max-xl:sr-only">{t("desktop.workbench.toggleOutputs")}</span>
        </Button>
      )}
      {sharing && (
        <IconButton
          icon={Share2}
          label={t("desktop.workbench.shareTask")}
          onClick={() => screen.store.set({ shareOpen: true })}
        />
      )}
      {props.layout !== "conversation" && (
        <ActionMenu size="default">
          <TaskMenuItems session={session} />
        </ActionMenu>
      )}
      {sharing && shareOpen && (
        <ShareDialog
          sharing={sharing}
          actions={actions}
          session={{
            id: session.id,
            title: sessionTitle(session),
            remote: isHeldElsewhere(session),
            isActive: isActive(session),
          }}
          onClose={() => screen.store.set({ shareOpen: false })}
        />
      )}
    </>
  );
}

export function ConversationHeader(header: HeaderProps) {
  const { layout, conversationToolbarTarget, toolbarActions, compact } = useScreen().props;
  const session = useScreenState(selectedSession);
  // Built before the branches below because the portal and the plain header show the same buttons.
  const buttons = (
    <div className="ml-auto flex shrink-0 items-center gap-0.5">
      {session && <TaskButtons session={session} {...header} />}
      {toolbarActions}
    </div>
  );
  // Compact wins over a toolbar target, so nothing is put into the host's toolbar either. The
  // return has to stay below the hooks, which must run in the same order on every render.
  if (compact) return undefined;
  // The host's toolbar receives the buttons alone; the title and the sidebar toggle are left out
  // here.
  if (conversationToolbarTarget) return createPortal(buttons, conversationToolbarTarget);
  return (
    <header
      className={`flex h-12 shrink-0 items-center gap-1 border-b px-2 ${session ? "border-line" : "border-transparent"}`}
    >
      <SidebarToggle />
      {session && layout !== "conversation" && <Title session={session} />}
      {buttons}
    </header>
  );
}
