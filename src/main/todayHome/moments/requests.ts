import { parseTodayMomentCorrectionMutation } from "@corvane/client-sdk/todayHome/moments/evidence.ts";
import { todayMomentsActionResult } from "@corvane/client-sdk/todayHome/moments/actionResult.ts";
import {
  parseTodayMomentContinuityQuery,
  parseTodayMomentsPolicyMutation,
} from "@corvane/client-sdk/todayHome/moments/feed.ts";
import {
  parseTodayMomentPublisherFollowMutation,
  parseTodayMomentSourceFollowMutation,
} from "@corvane/client-sdk/todayHome/moments/follows.ts";
import {
  parseTodayMomentWorkItemActionDraft,
  parseTodayMomentWorkItemActionSubmission,
} from "@corvane/client-sdk/todayHome/moments/workItemActions.ts";
import type { Lazy } from "../../../shared/async/lazy.ts";
import { todayMomentsRequests } from "../../../shared/todayHome/momentRequests.ts";
import { requestRows } from "../../requestRows.ts";
import type { DesktopTodayMomentsService } from "./service.ts";

declare module "../../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly todayMoments?: Lazy<DesktopTodayMomentsService>;
  }
}

type Methods = DesktopTodayMomentsService;
type Handler<Name extends keyof Methods> = (moments: Methods) => Methods[Name];

/**
 * The response carries a failure as a record, so that its status reaches the page. The bridge takes the value
 * out again. What the page passed is checked outside of it: a malformed request fails as any other does.
 */
function enveloped<const Name extends keyof Methods>(
  name: Name,
  parse?: (value: unknown) => unknown,
  index = 2,
): Handler<Name> {
  return (moments) => {
    const method = moments[name] as (...values: readonly unknown[]) => Promise<unknown>;
    return (async (...values: readonly unknown[]) => {
      parse?.(values[index]);
      return todayMomentsActionResult(() => method(...values));
    }) as unknown as Methods[Name];
  };
}

export const todayMomentsRows = requestRows(todayMomentsRequests, "todayMoments", {
  readTodayMomentImageContent: enveloped("readTodayMomentImageContent"),
  readTodayMomentArtworkContent: enveloped("readTodayMomentArtworkContent"),
  cancelTodayMomentArtworkRead: enveloped("cancelTodayMomentArtworkRead"),
  getTodayMomentEvidence: enveloped("getTodayMomentEvidence"),
  listTodayMomentContinuity: enveloped("listTodayMomentContinuity", parseTodayMomentContinuityQuery),
  confirmTodayMomentCorrection: enveloped("confirmTodayMomentCorrection", parseTodayMomentCorrectionMutation),
  updateTodayMomentPublisherFollow: enveloped(
    "updateTodayMomentPublisherFollow",
    parseTodayMomentPublisherFollowMutation,
    1,
  ),
  updateTodayMomentSourceFollow: enveloped(
    "updateTodayMomentSourceFollow",
    parseTodayMomentSourceFollowMutation,
  ),
  updateTodayMomentManagedSourceFollow: enveloped(
    "updateTodayMomentManagedSourceFollow",
    parseTodayMomentSourceFollowMutation,
    1,
  ),
  previewTodayMomentWorkItemAction: enveloped(
    "previewTodayMomentWorkItemAction",
    parseTodayMomentWorkItemActionDraft,
  ),
  submitTodayMomentWorkItemAction: enveloped(
    "submitTodayMomentWorkItemAction",
    parseTodayMomentWorkItemActionSubmission,
  ),
  updateTodayMomentsPolicy: enveloped("updateTodayMomentsPolicy", parseTodayMomentsPolicyMutation, 1),
});
