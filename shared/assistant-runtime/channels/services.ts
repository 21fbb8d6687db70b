/*
 * Gives each messenger its own service class by handing a protocol object to the shared base
 * constructor, together with the identity, credentials, workbench and address lookup. The classes
 * add no methods, so what differs between messengers comes from the protocol objects and not from
 * here. Of the three, only the WeCom class accepts an authorization.
 */
import { findMessengers, type FindMessengers } from "./addresses.ts";
import type {
  ChannelAuthorization,
  ChannelCredentials,
  ChannelIdentity,
  ChannelMessageWorkbench,
} from "./contract.ts";
import type { FeishuCredential, WeComCredential, WeixinCredential } from "./credentials.ts";
import { feishuProtocol } from "./feishu.ts";
import { BotChannelService } from "./service.ts";
import { wecomProtocol } from "./wecom.ts";
import { weixinProtocol } from "./weixin.ts";

/**
 * Made once when the module loads and shared as the default lookup; a caller's own lookup replaces
 * it for that instance alone.
 */
const official = findMessengers(undefined);

export class DesktopWeComAssistantChannelService extends BotChannelService<WeComCredential> {
  /**
   * Here `messengers` is the fifth argument, not the fourth as in the other classes.
   */
  constructor(
    identity: ChannelIdentity,
    credentials: ChannelCredentials<WeComCredential>,
    workbench: ChannelMessageWorkbench,
    authorization?: ChannelAuthorization,
    messengers: FindMessengers = official,
  ) {
    super(wecomProtocol, { identity, credentials, workbench, authorization, findMessengers: messengers });
  }
}

export class DesktopWeixinAssistantChannelService extends BotChannelService<WeixinCredential> {
  constructor(
    identity: ChannelIdentity,
    credentials: ChannelCredentials<WeixinCredential>,
    workbench: ChannelMessageWorkbench,
    messengers: FindMessengers = official,
  ) {
    super(weixinProtocol, { identity, credentials, workbench, findMessengers: messengers });
  }
}

export class FeishuAssistantChannelService extends BotChannelService<FeishuCredential> {
  constructor(
    identity: ChannelIdentity,
    credentials: ChannelCredentials<FeishuCredential>,
    workbench: ChannelMessageWorkbench,
    messengers: FindMessengers = official,
  ) {
    super(feishuProtocol, { identity, credentials, workbench, findMessengers: messengers });
  }
}
