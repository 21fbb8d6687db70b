import type { KnowledgeCapture } from "../../main/knowledge/capture/jobs.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { serviceToken } from "../lifecycle/host.ts";

/** Provided by the capture of web pages. Without it, its resources fail with "sourceComponentUnavailable". */
export const knowledgeCapture = serviceToken<Lazy<KnowledgeCapture>>("sourceComponentUnavailable");
