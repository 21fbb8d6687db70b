/*
 * Makes the page's methods for moment requests whose failures arrive inside an ordinary response.
 * A call builds its payload from the request's spec, goes through the frame's invokeMomentResult
 * and has its response unwrapped there; where a reader is given, it then parses the unwrapped
 * value.
 */
import { unwrapTodayMomentsActionResult } from "@corvane/client-sdk/todayHome/moments/actionResult.ts";
import { parseTodayMomentArtworkContent } from "@corvane/client-sdk/todayHome/moments/artwork.ts";
import {
  parseTodayMomentContinuityPage,
  parseTodayMomentCorrectionMutation,
  parseTodayMomentCorrectionReceipt,
  parseTodayMomentEvidence,
} from "@corvane/client-sdk/todayHome/moments/evidence.ts";
import { parseTodayMomentImageContent } from "@corvane/client-sdk/todayHome/moments/images.ts";
import { buildPayload, type GroupMethods, type Request } from "../../shared/ipc/contract.ts";
import { todayMomentsRequests as group } from "../../shared/todayHome/momentRequests.ts";
import { bridgeExtension } from "../extension.ts";

/**
 * Derived from the request group, so names and arguments used below are checked against it.
 */
type Methods = GroupMethods<typeof group>;

/** These responses carry a failure as a record, with its status. The page's call fails with that record. */
export const todayMomentsBridge = bridgeExtension("productSettings", ({ frame }) => {
  // The reader gets the call's own arguments after the value, so that it can compare the response
  // with what was asked for, such as a postId. Without a reader the unwrapped value is returned as
  // it is.
  function unwrapped<const Name extends keyof Methods>(
    name: Name,
    read?: (value: unknown, ...values: Parameters<Methods[Name]>) => unknown,
  ): Methods[Name] {
    // Channel and spec are looked up once, when the bridge is made, and shared by all calls of the
    // method.
    const channel = group.channel(name);
    const spec = group.requests[name] as Request;
    const method = (...values: Parameters<Methods[Name]>) =>
      frame.invokeMomentResult(channel, buildPayload(spec, values), (response) => {
        // Must run inside this callback: invokeMomentResult catches what is thrown here, tells the
        // sign-in listeners if the failure calls for it, and throws it on.
        const value = unwrapTodayMomentsActionResult(response);
        return read ? read(value, ...values) : value;
      });
    return method as unknown as Methods[Name];
  }

  // The image and artwork parsers take the call's arguments in their order; the other readers skip
  // the workspace id. For a correction, the page's mutation is parsed only once the host has
  // answered, and the receipt is then read against it.
  return {
    readTodayMomentImageContent: unwrapped("readTodayMomentImageContent", parseTodayMomentImageContent),
    readTodayMomentArtworkContent: unwrapped("readTodayMomentArtworkContent", parseTodayMomentArtworkContent),
    cancelTodayMomentArtworkRead: unwrapped("cancelTodayMomentArtworkRead"),
    getTodayMomentEvidence: unwrapped("getTodayMomentEvidence", (value, _workspaceId, postId) =>
      parseTodayMomentEvidence(value, postId),
    ),
    listTodayMomentContinuity: unwrapped("listTodayMomentContinuity", (value, _workspaceId, postId) =>
      parseTodayMomentContinuityPage(value, postId),
    ),
    confirmTodayMomentCorrection: unwrapped(
      "confirmTodayMomentCorrection",
      (value, _workspaceId, postId, mutation) =>
        parseTodayMomentCorrectionReceipt(value, postId, parseTodayMomentCorrectionMutation(mutation)),
    ),
    updateTodayMomentPublisherFollow: unwrapped("updateTodayMomentPublisherFollow"),
    updateTodayMomentSourceFollow: unwrapped("updateTodayMomentSourceFollow"),
    updateTodayMomentManagedSourceFollow: unwrapped("updateTodayMomentManagedSourceFollow"),
    previewTodayMomentWorkItemAction: unwrapped("previewTodayMomentWorkItemAction"),
    submitTodayMomentWorkItemAction: unwrapped("submitTodayMomentWorkItemAction"),
    updateTodayMomentsPolicy: unwrapped("updateTodayMomentsPolicy"),
  };
});
