/*
 * Renders the workbench, either a task list beside a conversation or one conversation alone,
 * around a single screen object that lives as long as the component. Every commit copies the
 * latest props into that screen, effects tie it to outside changes while it is mounted, and the
 * views below read its store. On start the requested or last open task is looked up first. Until
 * that settles, the conversation isn't mounted and changes of the selection aren't reported.
 */
import MonitorOff from "lucide-react/icons/monitor-off";
import { useEffect, useEffectEvent, useImperativeHandle, useLayoutEffect, useMemo, useState } from "react";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import { useStore } from "../data/store.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { PageView } from "../shell/tabs/PageView.tsx";
import { Conversation } from "./conversation/Conversation.tsx";
import { SidebarToggle } from "./conversation/ConversationHeader.tsx";
import { followLaunches } from "./state/launches.ts";
import { NEW_TASK_DRAFT } from "./state/drafts.ts";
import {
  followWindowWidth,
  isNarrowWindow,
  Screen,
  ScreenContext,
  StableScreenContext,
} from "./state/screen.ts";
import { handOver, submitMessage } from "./state/sending.ts";
import { keepCurrent, refreshSessions } from "./state/sync.ts";
import { openTask, showUnlisted } from "./state/tasks.ts";
import { ArchivedTasks } from "./tasks/ArchivedTasks.tsx";
import { RenameTaskDialog } from "./tasks/RenameTaskDialog.tsx";
import { TaskSidebar } from "./tasks/TaskSidebar.tsx";
import type { ProductLocalWorkbenchPageProps } from "./types.ts";

/**
 * Opens the requested task once it is listed, or says that it isn't here. Returns whether the first request is still
 * being looked up.
 */
function useRequestedTask(
  screen: Screen,
  { initialSessionId, fixedSessionId, layout = "workbench" }: ProductLocalWorkbenchPageProps,
): boolean {
  // Read once, on the first render. Only an `initialSessionId` of undefined falls back to the
  // remembered task; null asks for neither a given task nor the last one.
  const [lastOpenId] = useState(() =>
    initialSessionId === undefined ? screen.memory.preferences.get().lastSessionId : undefined,
  );
  const requestedId = fixedSessionId ?? initialSessionId ?? undefined;
  // Starts as true only when there is an id to look up, so a start without one shows the
  // conversation at once.
  const [opening, setOpening] = useState((requestedId ?? lastOpenId) !== undefined);
  // Reads `opening` without making the effect depend on it. The remembered id counts only during
  // the first lookup: if `requestedId` later goes from "a" to undefined, the result is undefined
  // and the last task isn't opened again.
  const takeId = useEffectEvent(() => requestedId ?? (opening ? lastOpenId : undefined));
  useEffect(() => {
    const id = takeId();
    // Remembered so that a lookup that ends late can tell whether the screen has moved on since.
    const { generation } = screen;
    if (id === undefined) return;
    // Leaves out the remembered id and the conversation layout: when a task known only from memory
    // is gone, the lookup ends without a message.
    const linkedId = layout === "workbench" ? requestedId : undefined;
    let refreshed = false;
    let wasRead = false;
    // Called on changes of the store and once more when the refresh ends, so a task that is listed
    // early opens without waiting for the refresh.
    function check() {
      const session = screen.session(id);
      const { sessions, listError } = screen.state;
      // A fixed conversation may be started elsewhere at any time.
      if (refreshed && (sessions || listError)) setOpening(false);
      // Keeps listening while the answer isn't final, that is before the refresh has ended or
      // without a list of sessions. After a list error the page stops waiting, yet a list that
      // arrives later can still open the task. A fixed id waits here until its session exists.
      if (!session && (fixedSessionId || !refreshed || !sessions)) return;
      unsubscribe();
      setOpening(false);
      // Checked after the waiting has ended, so an overtaken request still lets the conversation
      // appear but no longer changes what is selected.
      if (generation !== screen.generation) return;
      if (session) return openTask(screen, session);
      if (linkedId === undefined) return;
      showUnlisted(screen, linkedId, wasRead);
      // Whoever follows the link again is to be answered again.
      screen.props.onSessionChange?.(screen.state.selectedId);
    }
    const unsubscribe = screen.store.subscribe(check);
    // Unsubscribing doesn't cancel the refresh, so this flag keeps a late result from acting for
    // an id that is no longer requested.
    let active = true;
    void refreshSessions(screen, new Set([id])).then((isRead) => {
      refreshed = true;
      wasRead = isRead;
      if (active) check();
    });
    return () => {
      active = false;
      unsubscribe();
    };
  }, [screen, requestedId, fixedSessionId, layout]);
  return opening;
}

/** What the user had typed for a new task stays, after the skill. */
function beginWithConnector(screen: Screen): void {
  const id = screen.props.initialCliConnectorId;
  if (!id) return;
  // The trailing space parts the skill from what follows: with a connector named Foo, a draft of
  // "fix it" becomes "/personal:Foo fix it". A draft that already holds the invocation anywhere is
  // left alone, so a second run doesn't add it twice.
  const invocation = `/personal:${screen.t(`connectors.managed.${id}.name`)} `;
  const { text, userText } = screen.draft(NEW_TASK_DRAFT);
  if (!text.includes(invocation))
    screen.changeDraft(NEW_TASK_DRAFT, { text: invocation + text, userText: invocation + userText });
}

/** The task list beside a conversation, or one conversation alone. */
export function ProductLocalWorkbenchPage(props: ProductLocalWorkbenchPageProps) {
  const { actions, layout = "workbench", sections } = props;
  const t = useTranslate();
  const confirm = useConfirm();
  // The initializer runs for the first render only. Later props reach the screen through `update`,
  // never through a new screen.
  const [screen] = useState(() => new Screen({ props, t, confirm }));
  // Has no dependency list on purpose: it runs after every commit and before the passive effects
  // below, which therefore find the current props, translation and confirmation in the screen.
  useLayoutEffect(() => screen.update({ props, t, confirm }));
  // `actions` is listed although only the screen is passed, so a new actions object tears this
  // down and starts it again. An owner that builds that object on each render would restart it
  // each time.
  useEffect(() => keepCurrent(screen), [screen, actions]);
  useEffect(() => (layout === "workbench" ? followLaunches(screen) : undefined), [screen, actions, layout]);
  // Depends on the screen alone, so a connector id that changes after mounting isn't added to the
  // draft.
  useEffect(() => beginWithConnector(screen), [screen]);
  useEffect(() => followWindowWidth(screen), [screen]);
  useImperativeHandle(
    props.controls,
    () => ({
      send: (text, userText) => void submitMessage(screen, { text, userText, attachments: [] }),
      // A new object each time, so asking for the same sequence twice still sets a new focus.
      reveal: (sequence) => screen.store.set({ focus: { sequence } }),
      handOver: () => handOver(screen),
    }),
    [screen],
  );
  const opening = useRequestedTask(screen, props);

  const view = useStore(screen.store, (state) => state.view);
  const selectedId = useStore(screen.store, (state) => state.selectedId);
  const renaming = useStore(screen.store, (state) => state.renaming);
  // Reads the latest `opening` and callback without rerunning the effect. During the first lookup
  // it reports nothing, so the owner doesn't hear of a selection that the requested task is about
  // to replace.
  const reportSelection = useEffectEvent((id: string | undefined) => opening || props.onSessionChange?.(id));
  useEffect(() => void reportSelection(selectedId), [selectedId]);

  // Changes with the props, while the stable context holds the bare screen and so doesn't make its
  // readers render again.
  const context = useMemo(() => ({ screen, props }), [screen, props]);
  // The conversation layout shows the task whatever `view` says. The other views only hide the
  // conversation, which stays mounted; a section is shown when `view` equals its key in
  // `sections`.
  const showsTask = view === "task" || layout === "conversation";
  return (
    <StableScreenContext value={screen}>
      <ScreenContext value={context}>
        <div
          data-slot="local-workbench"
          data-layout={layout}
          className="relative flex size-full min-h-0 bg-surface"
        >
          {layout === "workbench" && <TaskSidebar />}
          <div
            hidden={!showsTask}
            className="min-w-0 grow"
            onPointerDown={() => isNarrowWindow() && screen.store.set({ sidebarOpen: false })}
          >
            {!opening && <Conversation />}
          </div>
          <div hidden={showsTask} className="flex min-w-0 grow">
            <div className="pt-5 pl-2 empty:hidden">{!showsTask && <SidebarToggle />}</div>
            <div className="min-w-0 grow">
              {!showsTask && view === "archived" && (
                <ArchivedTasks actions={actions} projectMemoryScope={props.projectMemoryScope} />
              )}
              {!showsTask && view === "missing" && (
                <EmptyState
                  role="status"
                  className="h-full"
                  icon={MonitorOff}
                  title={t("desktop.workbench.missing.title")}
                  description={t("desktop.workbench.missing.description")}
                />
              )}
              {Object.entries(sections ?? {}).map(([name, section]) => (
                <PageView key={name} isShown={!showsTask && view === name}>
                  {section}
                </PageView>
              ))}
            </div>
          </div>
          {renaming && <RenameTaskDialog session={renaming} />}
        </div>
      </ScreenContext>
    </StableScreenContext>
  );
}
