import { choiceReader, readRecord } from "../ipc/payload.ts";

const readChannelProvider = choiceReader("provider", ["WECOM", "WEIXIN", "FEISHU"]);

/** The key may miss or hold nothing. */
export const readAssistantChannelProvider = (payload: unknown) =>
  readRecord(payload)["provider"] === undefined ? "WECOM" : readChannelProvider(payload);
