import { lazy } from "../../../shared/async/lazy.ts";
import { DESKTOP_WORKFLOW_RECORDER_SPEECH_EVENT_CHANNEL } from "../../../shared/ipc/channels.ts";
import type { StartStep } from "../../lifecycle/host.ts";
import { sendToLiveWindow } from "../../window/sendToLiveWindow.ts";

export const workflowRecorderSpeech: StartStep = {
  name: "workflow recorder's speech recognition",
  run({ shell, services, quit }) {
    const speech = lazy(async () => {
      const { WindowsWorkflowRecorderSpeechService } = await import("./speech.ts");
      return new WindowsWorkflowRecorderSpeechService((event) => {
        for (const window of shell.windows())
          sendToLiveWindow(window, DESKTOP_WORKFLOW_RECORDER_SPEECH_EVENT_CHANNEL, event);
      });
    });
    services.workflowRecorderSpeech = speech;
    quit.cleanup.push(() => speech.current?.dispose());
  },
};
