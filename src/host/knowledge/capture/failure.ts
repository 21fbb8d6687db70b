import type { CaptureErrorCode } from "@corvane/client-sdk/knowledge/capture.ts";

/** The message is all that leaves a capture: it names no address, file or server. */
export const captureFailure = (code: CaptureErrorCode): Error => new Error(code);
