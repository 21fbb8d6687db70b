import type { MessageKey } from "@corvane/localization";
import { failureCode } from "../errors/failures.ts";
import { executionOriginErrorKey } from "../workItems/errorKeys.ts";

const KEYS: Readonly<Partial<Record<string, MessageKey>>> = {
  WORK_PROJECT_ACCESS_DENIED: "quickActions.privateProjectDenied",
  WORK_PROJECT_ARCHIVED: "quickActions.projectUnavailable",
  WORK_PROJECT_NOT_FOUND: "quickActions.projectUnavailable",
};

export const quickCreateErrorKey = (failure: unknown): MessageKey =>
  KEYS[failureCode(failure) ?? ""] ?? executionOriginErrorKey(failure) ?? "work.notice.operationFailed";
