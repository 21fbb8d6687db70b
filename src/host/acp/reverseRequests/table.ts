import { employeeTools } from "../delegation/employeeTools.ts";
import { refreshDelegate } from "../delegation/refreshDelegate.ts";
import { runAgent } from "../delegation/runAgent.ts";
import { analyzeMedia } from "./analyzeMedia.ts";
import { automationTools } from "./automations.ts";
import { companionMemoryTools } from "./companionMemory.ts";
import { deliverCloudAttachments } from "./deliverCloudAttachments.ts";
import { employeeScreenshot } from "./employeeScreenshot.ts";
import { generateMedia } from "./generateMedia.ts";
import { keltTools } from "./kelt.ts";
import { knowledgeTool } from "./knowledge.ts";
import { personalWikiTools } from "./personalWiki.ts";
import type { ReverseRequest } from "./request.ts";
import { skillTools } from "./skills.ts";
import { todayHomeTool } from "./todayHome.ts";
import { transcribeAudio } from "./transcribeAudio.ts";
import { sendWorkMessage } from "./workMessages.ts";
import { workbenchUi } from "./workbenchUi.ts";

/** Every request that an agent may send to the client, except permissions, which the user answers. */
export const reverseRequests: ReadonlyMap<string, ReverseRequest> = new Map(
  [
    workbenchUi,
    transcribeAudio,
    analyzeMedia,
    generateMedia,
    deliverCloudAttachments,
    runAgent,
    refreshDelegate,
    ...employeeTools,
    ...automationTools,
    ...companionMemoryTools,
    knowledgeTool,
    ...personalWikiTools,
    ...skillTools,
    sendWorkMessage,
    todayHomeTool,
    employeeScreenshot,
    ...keltTools,
  ].map((request) => [request.method, request]),
);
