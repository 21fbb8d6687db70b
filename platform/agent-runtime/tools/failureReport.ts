import type { ToolFailureOutput } from "@corvane/client-sdk/workbench/toolFailures.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";
import { toolFailureMessages } from "@corvane/localization/messages/toolFailure.ts";
import type { ToolReport } from "../protocol/updates.ts";
import type { Turn } from "../sessions/turn.ts";
import type { ToolFailure } from "./tool.ts";

/** Pages translate the code; the text is for readers that do not. */
export function failureReport({ locale }: Turn, { code, hostCode }: ToolFailure): ToolReport {
  return {
    status: "failed",
    text: formatMessage(toolFailureMessages[`toolFailure.${code}`], locale),
    output: { errorCode: code, hostCode } satisfies ToolFailureOutput,
  };
}
