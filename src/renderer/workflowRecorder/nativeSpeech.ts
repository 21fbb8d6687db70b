import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { NativeSpeech } from "./capture/speech.ts";

/** The host's speech recognition, in the form that a capture uses. */
export const createNativeSpeech = (speech: DesktopBridgeApi["workflowRecorderSpeech"]): NativeSpeech => ({
  async start(sessionId, language, onResult, onError) {
    const unsubscribe = speech.onEvent((event) => {
      if (event.sessionId !== sessionId) return;
      if (event.type === "result") onResult(event.text, event.confidence);
      if (event.type === "error") onError(new Error(event.code));
    });
    try {
      const { available } = await speech.start(sessionId, language);
      if (!available) throw new Error("WORKFLOW_RECORDER_SPEECH_NATIVE_UNAVAILABLE");
    } catch (failure) {
      unsubscribe();
      throw failure;
    }
    return async () => {
      unsubscribe();
      await speech.stop(sessionId);
    };
  },
});
