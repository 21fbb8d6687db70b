import { refuse } from "../readers.ts";
import { failsWith } from "./failures.ts";
import type { ReverseRequest } from "./request.ts";

const UNAVAILABLE = "WORKBENCH_ATTACHMENT_UNAVAILABLE";

/** Fetches what a chat's members have sent, once an agent needs it: a film would hold up every answer. */
export const receiveChatFileRequest: ReverseRequest = {
  method: "corvane/session/open_chat_file",
  usersOwn: { tells: "nothing", changes: false },
  kind: "file",
  refusals: { invalid: UNAVAILABLE, foreign: UNAVAILABLE, late: UNAVAILABLE },
  serve({ turn, params: { fileId } }) {
    const { openChatFile: open } = turn.context;
    return open && typeof fileId === "string" ? open(fileId) : refuse(UNAVAILABLE);
  },
  failure: failsWith("TOOL_FILE_NOT_FOUND"),
};
