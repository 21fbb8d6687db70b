import { MODEL_COMPATIBILITY_PROFILES } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import { choiceReader, readStringArrayAllowEmpty } from "../ipc/payload.ts";

export const readSpeechMode = choiceReader("speechMode", ["STREAMING", "BATCH"]);

export const readModelCompatibilityProfile = choiceReader(
  "compatibilityProfile",
  MODEL_COMPATIBILITY_PROFILES,
);

export const readModelList = (payload: unknown, key = "models") =>
  readStringArrayAllowEmpty(payload, key, 1000);
