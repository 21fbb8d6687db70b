import { isRecord } from "@corvane/client-sdk/validation/values.ts";

export interface ChannelCredential {
  /** ISO 8601. */
  readonly connectedAt: string;
  /** Another host runs the channel; "TOLD" once the person has heard so. */
  readonly left?: "SILENT" | "TOLD" | undefined;
  /** Epoch milliseconds. What was written before was written while another host ran the channel. */
  readonly returnedAt?: number;
  /** Of this host's latest turn, as the snapshot has it. */
  readonly hostCount?: number | undefined;
}

export interface WeComCredential extends ChannelCredential {
  readonly botId: string;
  readonly secret: string;
  /** The one person whom the bot answers. */
  readonly boundSenderId?: string;
}

export interface WeixinCredential extends ChannelCredential {
  readonly botId: string;
  readonly token: string;
  /** Who has scanned the code: the one person whom the bot answers. */
  readonly userId: string;
  readonly baseUrl: string;
  /** Everything before it has been received. */
  readonly cursor?: string;
  /** Of the person's last message: the service takes nothing without it. */
  readonly replyContext?: string;
  /** The latest messages, which an old cursor may bring again. */
  readonly handledIds?: readonly string[];
}

export interface FeishuCredential extends ChannelCredential {
  readonly appId: string;
  readonly appSecret: string;
  /** The one person whom the bot answers. */
  readonly boundSenderId?: string;
}

export const MAX_HANDLED_IDS = 512;
const MAX_CURSOR_LENGTH = 1_048_576;

const isShortText = (value: unknown, maximum = 512): value is string =>
  typeof value === "string" && value.length >= 1 && value.length <= maximum;

const isTime = (value: unknown) => typeof value === "string" && !Number.isNaN(Date.parse(value));

export const validCredential = (value: unknown): value is WeComCredential =>
  isRecord(value) &&
  isShortText(value["botId"]) &&
  isShortText(value["secret"], 2048) &&
  (value["boundSenderId"] === undefined || isShortText(value["boundSenderId"])) &&
  isTime(value["connectedAt"]);

export const validFeishuAssistantCredential = (value: unknown): value is FeishuCredential =>
  isRecord(value) &&
  isShortText(value["appId"]) &&
  isShortText(value["appSecret"], 2048) &&
  (value["boundSenderId"] === undefined || isShortText(value["boundSenderId"])) &&
  isTime(value["connectedAt"]);

const isLoopback = (hostname: string) => hostname === "127.0.0.1" || hostname === "localhost";

/** The service moves accounts between its hosts; the token goes to no others. */
export function weixinApiOrigin(baseUrl: string): string {
  const { protocol, hostname, origin, username, password } = new URL(baseUrl);
  const isOfService =
    protocol === "https:" && (hostname === "weixin.qq.com" || hostname.endsWith(".weixin.qq.com"));
  const isAllowed = isOfService || (protocol === "http:" && isLoopback(hostname));
  if (!isAllowed || username !== "" || password !== "") throw new Error("WEIXIN_API_ORIGIN_INVALID");
  return origin;
}

function isNormalOrigin(value: unknown): boolean {
  try {
    return typeof value === "string" && weixinApiOrigin(value) === value;
  } catch {
    return false;
  }
}

export const validWeixinCredential = (value: unknown): value is WeixinCredential =>
  isRecord(value) &&
  isShortText(value["botId"]) &&
  isShortText(value["token"], 4096) &&
  isShortText(value["userId"]) &&
  isNormalOrigin(value["baseUrl"]) &&
  isTime(value["connectedAt"]) &&
  (value["cursor"] === undefined ||
    (typeof value["cursor"] === "string" && value["cursor"].length <= MAX_CURSOR_LENGTH)) &&
  (value["handledIds"] === undefined ||
    (Array.isArray(value["handledIds"]) &&
      value["handledIds"].length <= MAX_HANDLED_IDS &&
      value["handledIds"].every((id) => typeof id === "string" && id.length <= 512)));
