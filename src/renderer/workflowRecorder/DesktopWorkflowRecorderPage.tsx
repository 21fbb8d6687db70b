/*
 * Connects the shared recorder page to the desktop: it supplies microphones, speech, navigation
 * and the actions that start a capture and import the skill made from it. A capture is started
 * through the shared capture manager, which reports back through callbacks that become toasts.
 * When it stops, the page is mounted anew and the list of recordings is invalidated.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { SkillUploadFile } from "@corvane/client-sdk/skills/files.ts";
import type { WorkflowRecorderStart } from "@corvane/client-sdk/workflowRecorder/recording.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useInvalidate } from "@corvane/product-ui/data/invalidation.ts";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { workflowRecorderErrorKey } from "@corvane/product-ui/workflowRecorder/errors.ts";
import { ProductWorkflowRecorderPage } from "@corvane/product-ui/workflowRecorder/ProductWorkflowRecorderPage.tsx";
import { RECORDER, type Microphone } from "@corvane/product-ui/workflowRecorder/types.ts";
import { useEffect, useState } from "react";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useConfigureModels } from "../modelProviders/useConfigureModels.ts";
import { useNavigation } from "../shell/context.ts";
import { raiseSkillEvent, SKILLS_CHANGED } from "../skills/events.ts";
import { SKILLS_KEY } from "../skills/useSkillActions.ts";
import { DesktopWorkflowCapture } from "./capture/workflowCapture.ts";
import { desktopWorkflowCaptureManager } from "./captureManager.ts";
import { createNativeSpeech } from "./nativeSpeech.ts";
import { createRecorderActions } from "./recorderActions.ts";

/** The recorder's one error notice: a new failure replaces the shown one. */
const WORKFLOW_RECORDER_ERROR_TOAST_ID = "workflow-recorder-error";

/** Microphones, and whether the host hears what is said. Both fail to nothing. */
function useSpeechInput() {
  const t = useTranslate();
  const locale = useLocale();
  const { workflowRecorderSpeech } = useBridge();
  const [microphones, setMicrophones] = useState<readonly Microphone[]>([]);
  const [nativeSpeechAvailable, setNativeSpeechAvailable] = useState(false);
  useEffect(() => {
    // Both lookups are asynchronous and may end after the locale changed or the page closed; the
    // cleanup clears this flag so that a late answer sets no state.
    let isCurrent = true;
    const name = t("workflowRecorder.microphone.device");
    // mediaDevices is undefined outside a secure context, which gives an empty list here. As the
    // function is async, a throw becomes a rejection that the catch below handles.
    const devices = async () => (await navigator.mediaDevices?.enumerateDevices()) ?? [];
    void devices()
      .catch(() => [])
      .then((all) => {
        if (!isCurrent) return;
        const inputs = all.filter(({ kind }) => kind === "audioinput");
        // Browsers leave labels empty until microphone access is granted, so such devices are
        // numbered among the audio inputs: the second one gets the translated name followed by 2.
        setMicrophones(
          inputs.map(({ deviceId, label }, index) => ({ deviceId, label: label || `${name} ${index + 1}` })),
        );
      });
    // The answer depends on the locale, so it is asked again when that changes. The catch stands
    // before the last step, which thus receives a boolean in either case.
    void workflowRecorderSpeech
      .availability(locale)
      .then(({ available }) => available)
      .catch(() => false)
      .then((available) => isCurrent && setNativeSpeechAvailable(available));
    return () => {
      isCurrent = false;
    };
  }, [locale, t, workflowRecorderSpeech]);
  return { microphones, nativeSpeechAvailable };
}

export function DesktopWorkflowRecorderPage() {
  const t = useTranslate();
  const locale = useLocale();
  const bridge = useBridge();
  const { id: workspaceId } = useWorkspace();
  const { actorId } = useAccount();
  const { navigate } = useNavigation();
  const onConfigureModels = useConfigureModels();
  const invalidate = useInvalidate();
  const { microphones, nativeSpeechAvailable } = useSpeechInput();
  // Serves as the page's key. Each stop raises it, which discards the page's state and mounts a
  // fresh one.
  const [captureRevision, setCaptureRevision] = useState(0);
  const errorMessage = (failure: unknown) => t(workflowRecorderErrorKey(failure));

  async function importSkill(recordingId: string, files: readonly SkillUploadFile[]) {
    const skill = await bridge.skills.importUploaded(
      workspaceId,
      "PERSONAL",
      files,
      "RENAME",
      undefined,
      recordingId,
    );
    // Awaited before the event is raised, so listeners that react to it do so after the skill
    // queries were invalidated.
    await invalidate(SKILLS_KEY);
    raiseSkillEvent(SKILLS_CHANGED, workspaceId);
    return skill;
  }

  // nativeSpeechAvailable is read from the render that made this function. If availability is not
  // known by then, the capture starts without native speech, and a later answer does not add it.
  async function startCapture(input: WorkflowRecorderStart, microphoneDeviceId?: string) {
    const { workflowRecorder, workflowRecorderControl, workflowRecorderSpeech } = bridge;
    const { session } = await desktopWorkflowCaptureManager.start(
      workflowRecorder,
      workflowRecorderControl,
      workspaceId,
      input,
      {
        ...(microphoneDeviceId !== undefined && { microphoneDeviceId }),
        speechLanguage: locale,
        onTranscript: () => undefined,
        onError(failure) {
          // Signing out ends a recording, which keeps what it has.
          if (failureText(failure).includes("DESKTOP_AUTH_REQUIRED")) return;
          // The fixed id lets a repeated failure replace the notice instead of piling up, and lets
          // onStopped dismiss it. The warnings below have no such id and stand on their own.
          productToast.error(errorMessage(failure), { id: WORKFLOW_RECORDER_ERROR_TOAST_ID });
        },
        onMicrophoneUnavailable(failure) {
          console.warn("WORKFLOW_RECORDER_MICROPHONE_UNAVAILABLE", failure);
          productToast.warning(t("workflowRecorder.warning.microphoneUnavailable"));
        },
        onSpeechUnavailable: () => productToast.warning(t("workflowRecorder.warning.speechUnavailable")),
        onExternalInputUnavailable: () =>
          productToast.warning(t("workflowRecorder.warning.externalInputUnavailable")),
        ...(nativeSpeechAvailable && { nativeSpeech: createNativeSpeech(workflowRecorderSpeech) }),
        // Takes down the error notice before reporting success, so the two do not show together.
        // The list is refreshed without waiting, since nothing here depends on it.
        onStopped() {
          setCaptureRevision((revision) => revision + 1);
          productToast.dismiss(WORKFLOW_RECORDER_ERROR_TOAST_ID);
          productToast.success(t("workflowRecorder.notice.stopped"));
          void invalidate([RECORDER, "list"]);
        },
      },
    );
    return session;
  }

  return (
    <ProductWorkflowRecorderPage
      key={captureRevision}
      actions={createRecorderActions({
        bridge,
        workspaceId,
        locale,
        importSkill,
        startCapture,
        errorMessage,
      })}
      draftScope={`${actorId}:${workspaceId}`}
      microphones={microphones}
      speechRecognitionAvailable={
        nativeSpeechAvailable || DesktopWorkflowCapture.speechRecognitionAvailable()
      }
      onBack={() => void navigate("/skills")}
      onOpenSkill={(skillId) => void navigate(`/skills/${skillId}`)}
      onConfigureModels={onConfigureModels}
    />
  );
}
