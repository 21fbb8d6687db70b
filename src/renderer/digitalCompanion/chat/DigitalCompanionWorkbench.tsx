/*
 * Hosts one companion conversation in the chat window, with the history list laid over it. The
 * session and the list belong to the parent; the functions here first ask the host for a change
 * and only then refresh the list or report a selection. A fresh selection remounts this whole
 * component, which resets its state and gives the page its new starting session. While the current
 * conversation is active, starting a new one or opening another is blocked. Failures of these
 * changes become toasts, and preview failures go to the window's report.
 */
import { IconButton } from "@corvane/product-ui/components/buttons/IconButton.tsx";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import {
  ACTIVE_COMPANION_STATES,
  CompanionConversationHistory,
  type CompanionConversation,
} from "@corvane/product-ui/digitalCompanion/CompanionConversationHistory.tsx";
import { CompanionPanel } from "@corvane/product-ui/digitalCompanion/CompanionPanel.tsx";
import { inTime } from "@corvane/product-ui/data/outgoingText.ts";
import { externalTodoPath } from "@corvane/product-ui/externalTodos/paths.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { PreviewTarget } from "@corvane/product-ui/preview/types.ts";
import { HomeOutcomes } from "@corvane/product-ui/todayHome/companion/HomeOutcomes.tsx";
import { ProductLocalWorkbenchPage } from "@corvane/product-ui/workbench/ProductLocalWorkbenchPage.tsx";
import type {
  ProductLocalWorkbenchPageProps,
  WorkbenchControls,
} from "@corvane/product-ui/workbench/types.ts";
import History from "lucide-react/icons/history";
import Maximize2 from "lucide-react/icons/maximize-2";
import MessageCirclePlus from "lucide-react/icons/message-circle-plus";
import Minimize2 from "lucide-react/icons/minimize-2";
import Minus from "lucide-react/icons/minus";
import X from "lucide-react/icons/x";
import { useEffect, useMemo, useRef, useState } from "react";
import type {
  CompanionConversationSummary,
  DigitalCompanionSnapshot,
} from "../../../shared/digitalCompanion/types.ts";
import type { DesktopOs } from "../../../shared/shell/desktopOs.ts";
import { useAccount, useBridge, useWorkspace } from "../../data/pageContext.ts";
import { useDesktopSendBehavior } from "../../productSettings/sendBehavior.ts";
import { useHomeOutcomes } from "../../todayHome/useHomeOutcomes.ts";
import { useDesktopWorkbenchMentions } from "../../workbench/mentions.ts";
import { createDesktopWorkbenchDictationController } from "../../workbench/models.ts";
import { useCompanionWorkbench } from "../useCompanionWorkbench.ts";
import { companionDirectory, companionPreview, createCompanionActions } from "./actions.ts";
import { useChatWindow } from "./useChatWindow.ts";

/** A window that is closed has to go, whatever the host is doing. */
const HAND_OVER_MS = 2000;

interface DigitalCompanionWorkbenchProps {
  readonly companion: DigitalCompanionSnapshot;
  readonly os: DesktopOs;
  readonly models: Pick<ProductLocalWorkbenchPageProps, "modelOptions" | "knowsModels" | "loadModels">;
  readonly conversations: readonly CompanionConversationSummary[];
  readonly refresh: () => Promise<readonly CompanionConversationSummary[]>;
  readonly sessionId: string | undefined;
  /** `fresh` starts the conversation's screen anew. Keep it stable. */
  readonly onSelect: (sessionId: string | undefined, fresh: boolean) => void;
}

/** One conversation with the companion, and the list of the others over it. */
export function DigitalCompanionWorkbench({
  companion,
  os,
  models,
  conversations,
  refresh,
  sessionId,
  onSelect,
}: DigitalCompanionWorkbenchProps) {
  const t = useTranslate();
  const { actorId } = useAccount();
  const { id: workspaceId, slug } = useWorkspace();
  const { digitalCompanion, modelProviders, productSettings, workbench } = useBridge();
  const chatWindow = useChatWindow();
  const controls = useRef<WorkbenchControls>(null);
  const sendBehavior = useDesktopSendBehavior(productSettings, workspaceId);
  const roster = useDesktopWorkbenchMentions();
  // State, not a ref: the page below needs the panel's toolbar element, and setting it here causes
  // the render that mounts the page.
  const [toolbar, setToolbar] = useState<HTMLDivElement | null>(null);
  const [historyOpen, setHistoryOpen] = useState(false);
  const [openingId, setOpeningId] = useState<string>();
  const [starting, setStarting] = useState(false);
  // Filled once, from the list at mount, and kept as the same Set across renders. The actions and
  // the change listener below share it; ids that come in with a later list are not added here.
  const [known] = useState(() => new Set(conversations.map(({ id }) => id)));
  const context = useCompanionWorkbench(os);
  const outcomes = useHomeOutcomes();

  const current = conversations.find(({ id }) => id === sessionId);
  // A conversation without a session, or one that is not in the list, counts as inactive.
  const active = current !== undefined && ACTIVE_COMPANION_STATES.includes(current.state);
  const { tenantId, runtimeDirectory, runtimeDirectoryBookmark } = companion;
  const directory = useMemo(
    () => companionDirectory({ runtimeDirectory, runtimeDirectoryBookmark }),
    [runtimeDirectory, runtimeDirectoryBookmark],
  );
  const actions = useMemo(
    () =>
      createCompanionActions({
        ...context,
        known,
        directory,
        refresh,
        // The id arrives while the screen is in use. Passing false keeps the generation, so the
        // screen is not mounted anew under the conversation just sent to.
        onSent: (id) => onSelect(id, false),
      }),
    [context, known, directory, refresh, onSelect],
  );
  useEffect(
    () =>
      workbench.onChanged(({ areas, sessionId: changed }) => {
        // Events without the session area, or for ids outside the known set, are skipped. A failed
        // refresh leaves the previous list in place.
        if (areas.includes("session") && known.has(changed)) void refresh().catch(() => undefined);
      }),
    [workbench, refresh, known],
  );
  const dictation = useMemo(
    () => createDesktopWorkbenchDictationController(modelProviders, workspaceId, slug),
    [modelProviders, workspaceId, slug],
  );

  async function startNewConversation(): Promise<void> {
    // Checked here as well as shown on the button, so a call while the first is under way does not
    // ask the host for another conversation.
    if (active || starting) return;
    setStarting(true);
    try {
      await digitalCompanion.newConversation(workspaceId);
      setHistoryOpen(false);
      // The list is refreshed before the selection, because the remount that follows seeds its
      // known set from it.
      await refresh();
      onSelect(undefined, true);
    } catch {
      productToast.error(t("desktop.digitalCompanion.newConversationFailed"));
    } finally {
      setStarting(false);
    }
  }

  async function open({ id }: CompanionConversation): Promise<void> {
    // One opening at a time. During an active conversation only that conversation passes, and for
    // it the next line merely closes the list: with "a" open and active, choosing "b" does
    // nothing, choosing "a" returns to the chat.
    if (openingId !== undefined || (active && id !== sessionId)) return;
    if (id === sessionId) return setHistoryOpen(false);
    setOpeningId(id);
    try {
      await digitalCompanion.openConversation(workspaceId, id);
      setHistoryOpen(false);
      // Reported only after the host has opened it; if that fails, the current conversation stays
      // and the list remains open.
      onSelect(id, true);
    } catch {
      productToast.error(t("desktop.digitalCompanion.historyOpenFailed"));
    } finally {
      // Cleared on failure too, or the guard above would refuse every further choice from the
      // list.
      setOpeningId(undefined);
    }
  }

  async function archive({ id }: CompanionConversation): Promise<void> {
    try {
      await digitalCompanion.archiveConversation(workspaceId, id);
      await refresh();
      // Archiving the open conversation leads to a new, empty screen; archiving another one
      // changes only the list.
      if (id === sessionId) onSelect(undefined, true);
      productToast.success(t("desktop.digitalCompanion.conversationArchived"));
    } catch {
      productToast.error(t("desktop.digitalCompanion.conversationArchiveFailed"));
    }
  }

  async function restore({ id }: CompanionConversation): Promise<void> {
    try {
      await digitalCompanion.restoreConversation(workspaceId, id);
      await refresh();
      productToast.success(t("desktop.digitalCompanion.conversationRestored"));
    } catch {
      productToast.error(t("desktop.digitalCompanion.conversationRestoreFailed"));
    }
  }

  async function close(): Promise<void> {
    // The page's handOver comes before the window closes, since the page goes with it. Before the
    // page has mounted, controls is null and there is nothing to hand over.
    await inTime(controls.current?.handOver() ?? Promise.resolve(), HAND_OVER_MS);
    chatWindow.close();
  }

  // Turns the page's target into the companion's preview form and lets the host open it, instead
  // of showing it beside the chat.
  const preview = (target: PreviewTarget) =>
    void digitalCompanion.openPreview(workspaceId, companionPreview(target)).catch(chatWindow.report);

  const toolbarActions = (
    <>
      <IconButton
        icon={History}
        label={t("desktop.digitalCompanion.history")}
        aria-pressed={historyOpen}
        onClick={() => setHistoryOpen(!historyOpen)}
      />
      <IconButton
        icon={MessageCirclePlus}
        label={t("desktop.digitalCompanion.newConversation")}
        disabled={active}
        busy={starting}
        onClick={() => void startNewConversation()}
      />
      <IconButton icon={Minus} label={t("desktop.shell.minimizeWindow")} onClick={chatWindow.minimize} />
      <IconButton
        icon={chatWindow.maximized ? Minimize2 : Maximize2}
        label={t(`desktop.shell.${chatWindow.maximized ? "restoreWindow" : "maximizeWindow"}`)}
        aria-pressed={chatWindow.maximized}
        onClick={chatWindow.toggleMaximize}
      />
      <IconButton icon={X} label={t("common.close")} onClick={() => void close()} />
    </>
  );
  const { name, avatar } = companion;
  useEffect(() => {
    document.title = name;
  }, [name]);
  const greeting = t("desktop.digitalCompanion.chatGreeting", { name });
  // A full-width mark ends with the space that others need.
  const gap = /[？。]$/.test(greeting) ? "" : " ";
  // An active state wins over the title, and the title over the greeting. A greeting ending in "。"
  // takes the hint directly; one ending in "!" gets a space between.
  const says = active
    ? t("desktop.digitalCompanion.working")
    : (current?.title ?? `${greeting}${gap}${t("desktop.digitalCompanion.chatEmptyHint")}`);
  // The page stays mounted under the open list and is only made inert, so its state survives a
  // look at the history. Its memory scope names tenant, workspace and member, which keeps the
  // scopes of different members or workspaces apart.
  return (
    <main
      aria-label={name}
      data-window-state={chatWindow.maximized ? "maximized" : "windowed"}
      className="contents"
    >
      <CompanionPanel
        avatar={avatar}
        name={name}
        says={says}
        isLarge={sessionId === undefined && !historyOpen}
        toolbar={setToolbar}
        className="h-dvh"
      >
        {toolbar && (
          // The list of the others covers it.
          <div inert={historyOpen} className="contents">
            <HomeOutcomes source={outcomes}>
              <ProductLocalWorkbenchPage
                controls={controls}
                actions={actions}
                layout="conversation"
                projectMemoryScope={`digital-companion:${tenantId}:${workspaceId}:${actorId}`}
                initialDirectory={directory}
                initialSessionId={sessionId ?? null}
                {...models}
                sendBehavior={sendBehavior}
                roster={roster}
                dictation={dictation}
                conversationEmpty={<span />}
                conversationToolbarTarget={toolbar}
                toolbarActions={toolbarActions}
                sharingDisabled={historyOpen}
                onOpenTodo={(id) =>
                  void digitalCompanion.openApplication(externalTodoPath(id)).catch(chatWindow.report)
                }
                onPreviewRequest={preview}
              />
            </HomeOutcomes>
          </div>
        )}
        {historyOpen && (
          <CompanionConversationHistory
            conversations={conversations}
            currentSessionId={sessionId}
            active={active}
            openingConversationId={openingId}
            onOpen={(conversation) => void open(conversation)}
            onArchive={(conversation) => void archive(conversation)}
            onRestore={(conversation) => void restore(conversation)}
            onClose={() => setHistoryOpen(false)}
          />
        )}
      </CompanionPanel>
    </main>
  );
}
