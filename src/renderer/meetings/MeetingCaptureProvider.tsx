/*
 * Builds the meeting client and the capture once per mount, hands them to the provider, and then
 * works through effects alone. Capture snapshots flow out to the meeting's own window as context
 * updates, while that window's events come back as commands, links to show or a request to end.
 * Leaving and ending pass through the same question about a running recording. Notes left unsent
 * by a closed window are sent from here, and capture problems, unsaved sound and interrupted
 * recordings become toasts.
 */
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useConfirm } from "@corvane/product-ui/components/overlays/useConfirm.tsx";
import { useTranslate, useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { MeetingCapture } from "@corvane/product-ui/meetings/capture/capture.ts";
import { createSoundStore } from "@corvane/product-ui/meetings/capture/soundStore.ts";
import type { CaptureSnapshot } from "@corvane/product-ui/meetings/capture/view.ts";
import { useCapture, type Meetings } from "@corvane/product-ui/meetings/context.ts";
import {
  forgetUnsentNote,
  readUnsentNote,
  restoreUnsentNotes,
  sendNote,
  unsentNotesOf,
} from "@corvane/product-ui/meetings/recording/unsentNotes.ts";
import { meetingErrorText } from "@corvane/product-ui/meetings/queries.ts";
import { useDraftKeys } from "@corvane/product-ui/data/drafts.ts";
import { useStableCallback } from "@corvane/product-ui/data/useStableCallback.ts";
import { meetingErrorKind } from "@corvane/product-ui/meetings/rules/status.ts";
import { useEffect, useEffectEvent, useState } from "react";
import type { MeetingCapturePort } from "../../shared/meetings/capture.ts";
import type {
  MeetingWindowCommand,
  MeetingWindowContext,
  MeetingWindowTarget,
} from "../../shared/meetings/meetingWindow.ts";
import { addLeaveGuard } from "../app/leaveGuards.ts";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useNavigation } from "../shell/context.ts";
import { createDesktopMeetingClient } from "./meetingClient.ts";
import { useMeetingsHolder } from "./MeetingsProvider.tsx";
import { useMinutesTasks } from "./useMinutesTasks.ts";

/** Levels change 15 times a second, which is more than a meter in another window needs. */
const PUBLISH_INTERVAL_MS = 120;

/**
 * The key by which two snapshots count as equal. Levels are left out and time is cut to whole
 * seconds, so 5000 ms and 5999 ms both give 5 and cause no immediate update.
 */
const withoutLevels = ({ levels: _levels, recordedMs, ...rest }: CaptureSnapshot) =>
  JSON.stringify({ ...rest, seconds: Math.floor(recordedMs / 1000) });

const RECOVERY_TOAST = "meeting-recovery";
const UNSAVED_TOAST = "meeting-unsaved";

/** Holds the window's one recording, and keeps the meeting's own window informed of it. */
export function DesktopMeetingCapture() {
  const t = useTranslate();
  const locale = useLocale();
  const bridge = useBridge();
  const { actorId, appearance } = useAccount();
  const { id: workspaceId, tenantId } = useWorkspace();
  const { openRecordingDetail, openNewTab } = useNavigation();
  const createTask = useMinutesTasks();
  const { provide } = useMeetingsHolder();
  const { meetingWindow } = bridge;

  const context = useStableCallback((): MeetingWindowContext => ({
    scope: { tenantId, workspaceId, actorId },
    locale,
    appearance,
  }));
  // If the separate window can't be opened, the recording's detail is opened in this one, so the
  // user still reaches it.
  const openLive = useStableCallback((id: string): void => {
    meetingWindow
      .request({ action: "open", id, title: t("meetingClient.title"), context: context() })
      .catch(() => {
        productToast.error(t("meetingClient.operationFailed"));
        openRecordingDetail(id);
      });
  });
  const showFailure = useStableCallback((error: unknown) => {
    productToast.error(t("meetingClient.captureFailed"), { description: meetingErrorText(error, t) });
  });
  const currentLocale = useStableCallback(() => locale);
  // The initializer keeps one client and one capture across renders, both bound to the workspace
  // and account of the first. Locale is handed over as a function because the capture outlives a
  // change of language.
  const [{ capture, meetings }] = useState(() => {
    const client = createDesktopMeetingClient(bridge.meetings, workspaceId, actorId);
    const capture = new MeetingCapture({
      port: ((command) => bridge.meetings.capture(workspaceId, command)) as MeetingCapturePort,
      locale: currentLocale,
      onStarted: openLive,
      onFailed: showFailure,
      store: createSoundStore(client.cacheKey),
    });
    return { capture, meetings: { client, capture, openLive } satisfies Meetings };
  });

  // Providing comes first, since pages show a loading state until the holder has a value. Loading
  // and restoring run in the background, and their failure leaves the page usable. On cleanup the
  // listener goes before the capture it refers to is disposed.
  useEffect(() => {
    provide(meetings);
    capture.load().catch(() => undefined);
    restoreUnsentNotes(meetings.client).catch(() => undefined);
    const stopListening = meetings.client.subscribeChanges(({ kind, meetingId, stop }) => {
      // Stop requests arrive for the workspace's meetings, so one that names another meeting must
      // not stop this recording.
      if (kind === "capture.stop.requested" && meetingId === capture.get().meetingId) capture.request(stop);
    });
    return () => {
      stopListening();
      capture.dispose();
    };
  }, [capture, meetings, provide]);

  const confirm = useConfirm();
  // Answers whether the recording may be ended, for both the leave guard and the meeting window's
  // release. With nothing active or starting it is true without a question. A start that still
  // holds sound, say heldMs 4000 while not active, gets the unsaved wording. Agreement alone is
  // not enough: the result of capture.leave() decides.
  const mayEnd = useStableCallback(async () => {
    const { active, busy, heldMs } = capture.get();
    if (!active && busy !== "start") return true;
    const isSure = await confirm({
      title: t("meetingClient.leave.title"),
      description: t(
        active || heldMs === 0 ? "meetingClient.leave.description" : "meetingClient.leave.unsaved",
      ),
      cancelLabel: t("meetingClient.leave.stay"),
      confirmLabel: t("meetingClient.leave.end"),
    });
    return isSure && capture.leave();
  });
  useEffect(() => addLeaveGuard(mayEnd), [mayEnd]);

  const publish = useEffectEvent((snapshot: CaptureSnapshot) => {
    meetingWindow
      .request({ action: "update", context: { ...context(), capture: snapshot } })
      .catch(() => undefined);
  });
  // Locale and appearance are dependencies so that a change of either runs the effect again, which
  // resets what was published and sends the new context at once.
  useEffect(() => {
    // The serialized state is never an empty string, so the first update always goes out.
    let published = { at: 0, state: "" };
    const update = () => {
      const snapshot = capture.get();
      const [now, state] = [performance.now(), withoutLevels(snapshot)];
      // A changed state is sent at once; a change of levels alone waits for the interval. After a
      // publish at 1000 ms, new levels at 1080 are dropped and those at 1130 are sent. Nothing is
      // scheduled for a dropped one, the next notification replaces it.
      if (state === published.state && now - published.at < PUBLISH_INTERVAL_MS) return;
      published = { at: now, state };
      publish(snapshot);
    };
    update();
    return capture.subscribe(update);
  }, [capture, locale, appearance]);

  const carryOut = useEffectEvent((id: string, command: MeetingWindowCommand) => {
    const { active, meetingId, recoveryId } = capture.get();
    // A command counts only for the meeting that is being recorded or, when none is, for the one
    // that can be recovered. A late command from another meeting's window therefore does nothing.
    if (id !== (active ? meetingId : recoveryId)) return;
    // Recovering goes through start(), as the recovery toast's continue button does. In the last
    // branch, "pause" pauses and whatever command remains resumes.
    if (command === "finish") void capture.stop();
    else if (command === "recover") void capture.start();
    else if (command === "finishRecovery") void capture.finishRecovery();
    else void capture.setCapturePaused(command === "pause");
  });
  const showTarget = useEffectEvent((target: MeetingWindowTarget) => {
    if ("route" in target) void openNewTab(target.route);
    else createTask(target, { title: target.meetingTitle });
  });
  // The release is requested only after mayEnd agrees; if the user stays, nothing is sent and the
  // recording goes on.
  const release = useEffectEvent(async () => {
    if (await mayEnd()) await meetingWindow.request({ action: "release" });
  });
  const tellOfRecording = useEffectEvent(() => {
    const key = capture.get().paused ? "windowRecordingPaused" : "windowRecordingContinues";
    productToast.info(t(`meetingClient.${key}`));
  });
  useEffect(() => {
    let hasTold = false;
    return meetingWindow.onEvent((event) => {
      if (event.type === "command") carryOut(event.id, event.action);
      if (event.type === "show") showTarget(event.target);
      if (event.type === "ending") void release();
      // The hint that recording goes on appears once per subscription, and only when the hidden
      // window belongs to the current recording.
      if (event.type !== "hidden" || hasTold || event.id !== capture.get().meetingId) return;
      hasTold = true;
      tellOfRecording();
    });
  }, [meetingWindow, capture]);

  const unsentNotes = useDraftKeys(unsentNotesOf(meetings.client));
  const sendUnsent = useEffectEvent((draftKey: string) => {
    // Read before sending, because the draft may be gone by the time the toast wants to show its
    // text.
    const text = readUnsentNote(draftKey)?.text;
    sendNote(meetings.client, draftKey).catch((error: unknown) => {
      // Whoever has to sign in first still has it afterwards.
      if (!["notFound", "requestFailed"].includes(meetingErrorKind(error))) return;
      // Reached for a missing meeting or a refused request. The draft is dropped and its text
      // shown, so the user can still copy the words.
      forgetUnsentNote(draftKey);
      productToast.error(meetingErrorText(error, t), { description: text });
    });
  });
  // Remembers which drafts were already handed to sendUnsent. The list can change while a request
  // is running, and without this set the effect would send the same note again.
  const [sentNotes] = useState(() => new Set<string>());
  useEffect(() => {
    for (const draftKey of unsentNotes) {
      if (!sentNotes.has(draftKey)) sendUnsent(draftKey);
      sentNotes.add(draftKey);
    }
  }, [unsentNotes, sentNotes]);

  const problem = useCapture(capture, (snapshot) => snapshot.problem);
  useEffect(() => {
    if (problem) productToast.error(t(`meetingClient.problem.${problem}`));
  }, [problem, t]);

  // Reduced to a boolean so that growing heldMs doesn't run the effect again; the toast stays
  // until the start succeeds or is given up.
  const isUnsaved = useCapture(capture, ({ busy, heldMs }) => busy === "start" && heldMs > 0);
  useEffect(() => {
    if (!isUnsaved) return;
    productToast.warning(t("meetingClient.unsaved.title"), {
      id: UNSAVED_TOAST,
      description: t("meetingClient.unsaved.hint"),
      duration: Infinity,
      cancel: { label: t("meetingClient.unsaved.giveUp"), onClick: () => capture.giveUp() },
    });
    return () => void productToast.dismiss(UNSAVED_TOAST);
  }, [isUnsaved, capture, t]);

  // Hidden while the capture is busy, so choosing either button takes the toast away through the
  // cleanup, and it returns if the recording is still recoverable afterwards.
  const recoveryId = useCapture(capture, (snapshot) => (snapshot.busy ? undefined : snapshot.recoveryId));
  useEffect(() => {
    if (recoveryId === undefined) return;
    productToast.warning(t("meetingClient.recovery.title"), {
      id: RECOVERY_TOAST,
      description: t("meetingClient.recovery.hint"),
      duration: Infinity,
      closeButton: true,
      action: { label: t("meetingClient.continue"), onClick: () => void capture.start() },
      cancel: { label: t("meetingClient.finish"), onClick: () => void capture.finishRecovery() },
    });
    return () => void productToast.dismiss(RECOVERY_TOAST);
  }, [recoveryId, capture, t]);
  return undefined;
}
