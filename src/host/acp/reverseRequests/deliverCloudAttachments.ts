/*
 * Answers the agent's wish to hand over files from the session's cloud sandbox. The params are
 * checked first, then the host's sandbox delivers the paths, and the answer lists the uri, name,
 * media type and size of each file. Where a file has a cloud id, it is noted on the session under
 * the file's uri and left out of the answer.
 */
import { hasOnlyKeys, isFilledText, isTextList } from "@corvane/client-sdk/validation/values.ts";
import {
  CORVANE_DELIVER_CLOUD_ATTACHMENTS_METHOD,
  MAX_CLOUD_DELIVERY_PATHS,
} from "@corvane/client-sdk/cloud/sandbox.ts";
import { refuse } from "../readers.ts";
import { failsWith } from "./failures.ts";
import type { ReverseRequest } from "./request.ts";

const INVALID = "WORKBENCH_CLOUD_ATTACHMENT_DELIVERY_INPUT_INVALID";
const MISMATCH = "WORKBENCH_ACP_SESSION_MISMATCH";
const MAX_PATH_LENGTH = 1024;

const isPath = (path: string) => isFilledText(path) && path.length <= MAX_PATH_LENGTH;

/** Copies files out of the sandbox. Their ids in the cloud stay here, for the message that links them. */
export const receiveCloudAttachmentDeliveryRequest: ReverseRequest = {
  method: CORVANE_DELIVER_CLOUD_ATTACHMENTS_METHOD,
  usersOwn: { tells: "nothing", changes: false },
  kind: "file",
  holdsTurn: true,
  refusals: { invalid: INVALID, foreign: MISMATCH },
  async serve({ session, turn, params, signal }) {
    const { paths } = params;
    if (!hasOnlyKeys(params, ["sessionId", "paths"]) || !isTextList(paths)) return refuse(INVALID);
    // An empty list is refused too, and one bad path refuses the whole request before a file is
    // touched.
    if (paths.length < 1 || paths.length > MAX_CLOUD_DELIVERY_PATHS || !paths.every(isPath))
      return refuse(INVALID);
    const host = session.agentExecutionHost;
    if (!host?.cloudSandbox?.deliverAttachments)
      return refuse("WORKBENCH_CLOUD_ATTACHMENT_DELIVERY_UNAVAILABLE");
    const files = await host.cloudSandbox.deliverAttachments(host.cwd, paths, signal);
    // Delivery takes time, and the turn may have changed meanwhile. Checked before the map is
    // written, so that a late delivery leaves no ids in the session.
    if (session.turn !== turn) return refuse(MISMATCH);
    for (const { uri, cloudFile } of files) if (cloudFile) session.deliveredCloudFiles.set(uri, cloudFile);
    return {
      deliveredFiles: files.map(({ uri, name, mediaType, size }) => ({ uri, name, mediaType, size })),
    };
  },
  failure: failsWith("WORKBENCH_CLOUD_ATTACHMENT_DELIVERY_FAILED"),
};
