import { parseJson, isRecord } from "@corvane/client-sdk/validation/values.ts";

/** Where the messaging services are. None ends with a slash. */
export interface MessengerAddresses {
  readonly wecom: string;
  readonly wecomSocket: string;
  readonly weixin: string;
  readonly weixinFiles: string;
  readonly feishu: string;
  readonly feishuAccounts: string;
}

export const OFFICIAL_MESSENGERS: MessengerAddresses = {
  wecom: "https://work.weixin.qq.com",
  wecomSocket: "wss://openws.work.weixin.qq.com",
  weixin: "https://ilinkai.weixin.qq.com",
  weixinFiles: "https://novac2c.cdn.weixin.qq.com",
  feishu: "https://open.feishu.cn",
  feishuAccounts: "https://accounts.feishu.cn",
};

/** One server that stands for all of them. */
export const messengersAt = (origin: string): MessengerAddresses => ({
  wecom: origin,
  wecomSocket: `${origin.replace(/^http/, "ws")}/wecom`,
  weixin: origin,
  weixinFiles: origin,
  feishu: origin,
  feishuAccounts: origin,
});

/** Settles with the addresses that a setting chooses. */
export type FindMessengers = () => Promise<MessengerAddresses>;

/**
 * `setting` is the address at which a control plane tells where its own messenger server is. Without one, the
 * real services are used.
 */
export function findMessengers(setting: string | undefined): FindMessengers {
  const address = setting?.trim();
  if (!address) return async () => OFFICIAL_MESSENGERS;
  let found: MessengerAddresses | undefined;
  return async () => {
    if (found) return found;
    const response = await fetch(address, { redirect: "error", signal: AbortSignal.timeout(10_000) });
    const answer = parseJson(await response.text());
    if (!isRecord(answer) || typeof answer["origin"] !== "string")
      throw new Error("ASSISTANT_MESSENGERS_UNAVAILABLE");
    return (found = messengersAt(answer["origin"]));
  };
}
