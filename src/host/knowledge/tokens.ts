import type { KnowledgeCapture } from "../../main/knowledge/capture/jobs.ts";
import type { DesktopKnowledgeCenterService } from "../../main/knowledge/service.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { serviceToken } from "../lifecycle/host.ts";

export const knowledgeCenterService = serviceToken<Lazy<DesktopKnowledgeCenterService>>(
  "KNOWLEDGE_CENTER_UNAVAILABLE",
);
/** Provided by the capture of web pages. Without it, its resources fail with "sourceComponentUnavailable". */
export const knowledgeCapture = serviceToken<Lazy<KnowledgeCapture>>("sourceComponentUnavailable");
