/*
 * Reads the provider and the verification code of a channel request, each from the whole payload
 * because the code is valid only together with its provider.
 */
import { choiceReader, readRecord, refusePayload } from "../ipc/payload.ts";

const readChannelProvider = choiceReader("provider", ["WECOM", "WEIXIN", "FEISHU"]);

/** The key may miss or hold nothing. */
export const readAssistantChannelProvider = (payload: unknown) =>
  readRecord(payload)["provider"] === undefined ? "WECOM" : readChannelProvider(payload);

/** Only WeChat asks for one. */
export function readAssistantVerificationCode(payload: unknown): string {
  // A missing provider does not become WECOM here, so a code without one is refused. The code
  // stays a string of 1 to 16 digits, which keeps the leading zeros of "0042".
  const { verificationCode, provider } = readRecord(payload);
  return provider === "WEIXIN" &&
    typeof verificationCode === "string" &&
    /^[0-9]{1,16}$/.test(verificationCode)
    ? verificationCode
    : refusePayload();
}
