/*
 * Gathers the requests of all tool modules into one map from method name to ReverseRequest, so
 * that an incoming request can be found by its method. Modules with several tools contribute a
 * list that is spread, the others a single request. The map is built once, when the module is
 * loaded.
 */
import { employeeTools } from "../delegation/employeeTools.ts";
import { receiveAgentDelegateRefreshRequest } from "../delegation/refreshDelegate.ts";
import { receiveAgentRunRequest } from "../delegation/runAgent.ts";
import { receiveMediaAnalysisRequest } from "./analyzeMedia.ts";
import { automationTools } from "./automations.ts";
import { requestCheck } from "./checkRequest.ts";
import { receiveStepCheckRequest } from "./checkStep.ts";
import { companionMemoryTools } from "./companionMemory.ts";
import { receiveChatFileRequest } from "./openChatFile.ts";
import { receiveCloudAttachmentDeliveryRequest } from "./deliverCloudAttachments.ts";
import { receiveEmployeeScreenshotRequest } from "./employeeScreenshot.ts";
import { receiveMediaGenerationRequest } from "./generateMedia.ts";
import { keltTools } from "./kelt.ts";
import { receiveKnowledgeToolRequest } from "./knowledge.ts";
import { receiveOwnLoginsRequest } from "./ownLogins.ts";
import { personalWikiTools } from "./personalWiki.ts";
import type { ReverseRequest } from "./request.ts";
import { skillTools } from "./skills.ts";
import { receiveTodayHomeToolRequest } from "./todayHome.ts";
import { receiveSpeechFileRequest } from "./transcribeAudio.ts";
import { receiveWorkMessageSendRequest } from "./workMessages.ts";
import { receiveWorkbenchUiRequest } from "./workbenchUi.ts";

/**
 * Kept apart from the map because requestCheck is built from this list and then added behind it,
 * so it gets every request but its own. Methods must be unique: a Map keeps the last entry for a
 * key, so a second request with the same method would silently replace the first. Otherwise the
 * order has no effect on a lookup by method.
 */
const requests: readonly ReverseRequest[] = [
  receiveStepCheckRequest,
  receiveOwnLoginsRequest,
  receiveWorkbenchUiRequest,
  receiveSpeechFileRequest,
  receiveMediaAnalysisRequest,
  receiveChatFileRequest,
  receiveMediaGenerationRequest,
  receiveCloudAttachmentDeliveryRequest,
  receiveAgentRunRequest,
  receiveAgentDelegateRefreshRequest,
  ...employeeTools,
  ...automationTools,
  ...companionMemoryTools,
  receiveKnowledgeToolRequest,
  ...personalWikiTools,
  ...skillTools,
  receiveWorkMessageSendRequest,
  receiveTodayHomeToolRequest,
  receiveEmployeeScreenshotRequest,
  ...keltTools,
];

/** Every request that an agent may send to the client, except permissions, which the user answers. */
export const reverseRequests: ReadonlyMap<string, ReverseRequest> = new Map(
  [...requests, requestCheck(requests)].map((request) => [request.method, request]),
);
