/*
 * Renders one meeting from state that the main window publishes, and sends every action back to it
 * as a request. useWindowState splits each message: the fast-changing capture goes to a store, the
 * rest to React state. WindowContent builds the meetings object from that store and the bridge, so
 * the shared page works as it does elsewhere while control commands are carried out by the main
 * window. Until the first state arrives the frame shows loading, or an error if the first read
 * fails.
 */
import { ErrorState, LoadingState } from "@corvane/product-ui/components/feedback/AsyncView.tsx";
import { ProductToaster, productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { LocaleProvider } from "@corvane/product-ui/i18n/LocaleProvider.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { createStore } from "@corvane/product-ui/data/store.ts";
import {
  IDLE_CAPTURE,
  type CaptureSnapshot,
  type MeetingCaptureView,
} from "@corvane/product-ui/meetings/capture/view.ts";
import type { Meetings } from "@corvane/product-ui/meetings/context.ts";
import { use, useEffect, useMemo, useState } from "react";
import type {
  MeetingWindowCommand,
  MeetingWindowState,
  MeetingWindowTarget,
} from "../../shared/meetings/meetingWindow.ts";
import { applyAppearance, onSystemThemeChange } from "../app/appearance.ts";
import { htmlLanguage } from "../app/documentLanguage.ts";
import { AccountContext, useBridge } from "../data/pageContext.ts";
import { canWriteWork } from "../workItems/lists/useWorkBrowser.tsx";
import { DesktopMeetingContent } from "./DesktopMeetingContent.tsx";
import { createDesktopMeetingClient } from "./meetingClient.ts";
import { wikiNoteSave } from "../personalWiki/wikiDestinations.ts";

/** The state as the main window publishes it, many times a second while it records. */
function useWindowState() {
  const { meetingWindow } = useBridge();
  // Kept apart from the React state so that a new capture reaches only the store's subscribers and
  // doesn't render the whole window again.
  const [store] = useState(() => createStore<{ readonly capture?: CaptureSnapshot | undefined }>({}));
  const [state, setState] = useState<Omit<MeetingWindowState, "capture">>();
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    // Set by the first state to arrive, by event or by answer; from then on the first read can
    // neither replace it nor report a failure.
    let isKnown = false;
    function take({ capture, id, scope, locale, appearance }: MeetingWindowState): void {
      isKnown = true;
      // Fields missing from the message take their idle values. With no capture at all the store
      // holds undefined, and get() answers IDLE_CAPTURE.
      store.set({
        capture:
          capture && ({ ...IDLE_CAPTURE, ...(capture as Partial<CaptureSnapshot>) } as CaptureSnapshot),
      });
      // Returning the same object lets React skip the render. The scope is compared as JSON
      // because an equal one may arrive as a new object.
      setState((last) =>
        last?.id === id &&
        last.locale === locale &&
        last.appearance === appearance &&
        JSON.stringify(last.scope) === JSON.stringify(scope)
          ? last
          : { id, scope, locale, appearance },
      );
    }
    // Subscribed before the read, so that a state published in between isn't missed.
    const stop = meetingWindow.onEvent((event) => event.type === "state" && take(event.state));
    meetingWindow.request({ action: "read" }).then(
      (answer) => {
        // An event came first, and the answer may be older than it.
        if (isKnown) return;
        // An empty answer counts as a failure, but a later event still brings the content up, as
        // the frame looks at the state before hasFailed.
        if (answer) take(answer as MeetingWindowState);
        else setFailed(true);
      },
      () => isKnown || setFailed(true),
    );
    return stop;
  }, [meetingWindow, store]);
  return { state, store, hasFailed };
}

interface WindowContentProps extends Pick<ReturnType<typeof useWindowState>, "store"> {
  readonly state: Omit<MeetingWindowState, "capture">;
}

function WindowContent({ state: { id, scope }, store }: WindowContentProps) {
  const t = useTranslate();
  const { meetings: bridge, meetingWindow, personalWiki } = useBridge();
  const { workspaceId, actorId } = scope;
  // Undefined without an account or when the workspace isn't among its own; canWriteWork is then
  // asked with an empty role.
  const role = use(AccountContext)?.workspaces.find(({ id: each }) => each === workspaceId)?.role;
  const meetings = useMemo((): Meetings => {
    // Never rejects: a refused command shows a toast and gives false, which the capture view
    // passes on to its caller.
    async function control(command: MeetingWindowCommand): Promise<boolean> {
      try {
        await meetingWindow.request({ action: "control", command });
        return true;
      } catch {
        productToast.error(t("meetingClient.captureFailed"));
        return false;
      }
    }
    const show = (target: MeetingWindowTarget) =>
      meetingWindow
        .request({ action: "show", target })
        .catch(() => productToast.error(t("meetingClient.operationFailed")));
    const get = () => store.get().capture ?? IDLE_CAPTURE;
    const capture: MeetingCaptureView = {
      get,
      subscribe: store.subscribe,
      // Can only resume a recording that is left to recover, and gives its id on success. Without
      // a recoveryId, or when isCurrent() says no, it gives false and sends no command.
      async start(isCurrent = () => true) {
        const { recoveryId } = get();
        return recoveryId !== undefined && isCurrent() && (await control("recover")) && recoveryId;
      },
      setCapturePaused: (paused) => control(paused ? "pause" : "resume"),
      stop: () => control("finish"),
      finishRecovery: () => control("finishRecovery"),
    };
    return {
      client: createDesktopMeetingClient(bridge, workspaceId, actorId, meetingWindow),
      capture,
      wikiSave: wikiNoteSave(personalWiki, workspaceId, (route) => show({ route })),
      ...(canWriteWork(role ?? "") && {
        // The key is absent when the role may not write work, since spreading false adds nothing.
        // The task isn't created here: its text, owner and due date go to the main window with the
        // meeting's title.
        onCreateTask: ({ text, owner, due }, { title: meetingTitle }) =>
          void show({ meetingTitle, text, owner, due }),
      }),
    };
  }, [bridge, meetingWindow, personalWiki, store, t, workspaceId, actorId, role]);
  // The meeting id comes only from the published state, so a selection in the page closes this
  // window instead of changing the meeting in it.
  return (
    <DesktopMeetingContent
      alone
      scope={scope}
      meetings={meetings}
      meetingId={id}
      onSelect={() => void meetingWindow.request({ action: "close" })}
      onEnded={() => void meetingWindow.request({ action: "ended" })}
    />
  );
}

/**
 * A component of its own because useTranslate has to run beneath the LocaleProvider that
 * DesktopMeetingWindow renders.
 */
function WindowFrame({ state, store, hasFailed }: ReturnType<typeof useWindowState>) {
  const t = useTranslate();
  const title = t("meetingClient.title");
  useEffect(() => {
    document.title = title;
  }, [title]);
  return (
    <main aria-label={title} className="h-dvh bg-surface">
      {state && <WindowContent state={state} store={store} />}
      {!state &&
        (hasFailed ? (
          <ErrorState message={t("desktop.shell.loadFailed")} />
        ) : (
          <LoadingState>
            <p className="p-6 text-muted">{t("desktop.shell.checkingSession")}</p>
          </LoadingState>
        ))}
      <ProductToaster />
    </main>
  );
}

/** The page of a meeting's own window. The main one has the microphone, and decides on everything shown here. */
export function DesktopMeetingWindow() {
  const { state, store, hasFailed } = useWindowState();
  // These hold until the first state arrives, so the loading text is shown in the default locale.
  const { locale = "zh-CN", appearance = "system" } = state ?? {};
  useEffect(() => {
    document.documentElement.lang = htmlLanguage(locale);
    applyAppearance(appearance);
    // The cleanup drops the listener with the old appearance; otherwise a change of the system
    // theme would apply that one again.
    return onSystemThemeChange(() => applyAppearance(appearance));
  }, [locale, appearance]);
  return (
    <LocaleProvider locale={locale}>
      <WindowFrame state={state} store={store} hasFailed={hasFailed} />
    </LocaleProvider>
  );
}
