/*
 * Holds one workspace session together: it subscribes to the session's tab store, derives the
 * shell state from the route on screen and hands both to pages through contexts. Navigation,
 * actions and changing state travel in separate contexts, so a component that only acts is not
 * redrawn by a switch of tabs. Badges and access start empty and are filled in by pages and slots
 * through the actions. The layout is drawn at once, while the services slot waits until the tabs
 * have loaded.
 */
import { DEFAULT_ROUTE, primaryDestinationOf } from "@corvane/client-sdk/navigation/routes.ts";
import { ProductToaster } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect, useMemo, useState, useSyncExternalStore, type ReactNode } from "react";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import type { DesktopFrame } from "../app/desktopFrame.ts";
import type { FrameState } from "../app/frameState.ts";
import { mayLeaveWorkspace } from "../app/leaveGuards.ts";
import { WorkspaceOverlay } from "../app/screens.ts";
import { WindowControls } from "../app/WindowControls.tsx";
import { useAccount, useWorkspace } from "../data/pageContext.ts";
import * as domains from "../domains.ts";
import { createRegistry, RegistryContext, type Registry } from "../routes/registry.tsx";
import { shownRoute } from "../tabs/tabStore.ts";
import { useWindowTitle } from "../tabs/useWindowTitle.ts";
import { createWorkspaceSession } from "../tabs/workspaceSession.ts";
import {
  NavigationContext,
  ShellActionsContext,
  ShellStateContext,
  type ShellActions,
  type ShellState,
} from "./context.ts";
import { ShellLayout } from "./ShellLayout.tsx";
import { Slot } from "./Slot.tsx";

/**
 * Built once when the module loads, so the default registry keeps its identity across renders and
 * shells.
 */
const productRegistry = createRegistry(Object.values(domains));

interface WorkspaceShellProps {
  readonly frame: DesktopFrame;
  readonly state: FrameState;
  readonly onState: (state: DesktopAuthState) => void;
  readonly registry?: Registry;
}

/** The main window in one workspace. Another account or workspace gets a new instance of all of it. */
export function WorkspaceShell({ frame, state, onState, registry = productRegistry }: WorkspaceShellProps) {
  const t = useTranslate();
  const account = useAccount();
  const workspace = useWorkspace();
  const { applicationInfo, workspaceOverlay } = state;

  // The initializer runs at mount only. A different frame or workspace prop would not replace the
  // session; that takes a new instance of the component.
  const [session] = useState(() => createWorkspaceSession(frame, workspace));
  const { store } = session;
  const tabs = useSyncExternalStore(store.subscribe, store.state);
  // What start() returns becomes the effect's cleanup, which ties the session's running time to
  // the mounted shell.
  useEffect(() => session.start(), [session]);
  useWindowTitle(store, tabs);
  const loaded = tabs.snapshot !== undefined;
  // Depends on the boolean rather than the snapshot, so later tab changes do not set the mark
  // again.
  useEffect(() => {
    if (loaded) performance.mark("corvane:workspace-shown");
  }, [loaded]);

  const [badges, setBadges] = useState<ShellState["badges"]>({});
  const [access, setAccess] = useState<ShellState["access"]>({});
  const [firstRunGuideStep, setFirstRunGuideStep] = useState<number>();
  const actions = useMemo<ShellActions>(
    () => ({
      applicationInfo,
      updateAppearance: frame.updateAppearance,
      updateLocale: frame.updateLocale,
      updateProfile: frame.updateProfile,
      updateAuth: onState,
      setFirstRunGuideStep,
      // Asking the guards takes time, so store.isCurrent() is checked after the answer: by then
      // the window may have moved on, and the frame must not be changed from here.
      revisitOnboarding() {
        void mayLeaveWorkspace().then(
          (mayLeave) => mayLeave && store.isCurrent() && frame.change({ replayingPersonalization: true }),
        );
      },
      // Returning the known object for an unchanged count lets React skip the update. Without
      // this, a page that reports the same number in an effect would redraw the shell's consumers
      // each time.
      setBadge: (page, count) =>
        setBadges((known) => (known[page] === count ? known : { ...known, [page]: count })),
      setAccess: (page, isAllowed) =>
        setAccess((known) => (known[page] === isAllowed ? known : { ...known, [page]: isAllowed })),
    }),
    [applicationInfo, frame, onState, store],
  );

  const activeRoute = shownRoute(tabs);
  // While the tabs load there is no route yet, so the default one supplies a destination and the
  // field is never undefined.
  const destination = primaryDestinationOf(activeRoute ?? DEFAULT_ROUTE.route, workspace.role);
  const [feedbackOrigin, setFeedbackOrigin] = useState<string>(DEFAULT_ROUTE.route);
  // Setting state during render makes React repeat this component before its children. The repeat
  // finds both routes equal and stops. Going from `/inbox` to the feedback page leaves `/inbox` in
  // place, because that destination is excluded.
  if (activeRoute && activeRoute !== feedbackOrigin && destination !== "feedback")
    setFeedbackOrigin(activeRoute);
  const { exiting, message } = tabs;
  // Consumers compare by identity, so a new object is made only when one of these fields changes,
  // not on each store update.
  const shellState = useMemo<ShellState>(
    () => ({ activeRoute, destination, feedbackOrigin, exiting, badges, access, message, firstRunGuideStep }),
    [activeRoute, destination, feedbackOrigin, exiting, badges, access, message, firstRunGuideStep],
  );

  // Folding from the right puts the first provider outermost: [A, B] gives A around B around the
  // layout. A provider can therefore use those listed before it, and services can use them all.
  const content = registry.providers.reduceRight<ReactNode>(
    (children, Provider) => <Provider>{children}</Provider>,
    <>
      <ShellLayout
        frame={frame}
        state={state}
        store={store}
        tabs={tabs}
        onRetry={() => void session.retry()}
      />
      {loaded && <Slot name="services" />}
    </>,
  );
  // The toaster and the workspace overlay stand outside the shell contexts and the registry's
  // providers, so they get what they need as props.
  return (
    <>
      <RegistryContext value={registry}>
        <NavigationContext value={session.navigation}>
          <ShellActionsContext value={actions}>
            <ShellStateContext value={shellState}>{content}</ShellStateContext>
          </ShellActionsContext>
        </NavigationContext>
      </RegistryContext>
      <ProductToaster />
      {workspaceOverlay && (
        <>
          <WorkspaceOverlay
            controller={frame.desktop.identity}
            membershipController={frame.desktop.memberships}
            initialMode={workspaceOverlay}
            state={account}
            onState={onState}
            onWorkspaceCreated={frame.workspaceCreated}
            onClose={() => frame.change({ workspaceOverlay: undefined })}
          />
          <WindowControls floating frame={frame} state={state} translate={t} />
        </>
      )}
    </>
  );
}
