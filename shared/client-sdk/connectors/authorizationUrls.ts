/*
 * Decides whether a page may be opened for authorisation, by its host and, for some services, also
 * by its path and query. Each check starts from `httpsUrl`, so the scheme, credentials and port
 * are settled before a host is compared.
 */
import { uuidPattern } from "../validation/values.ts";

const WECOM_HOST = "work.weixin.qq.com";
const WPS_ACCOUNT_HOST = "account.wps.cn";
const WPS_API_HOST = "api.wps.cn";
const ZSXQ_HOST = "wx.zsxq.com";
const TENCENT_DOCS_HOST = "docs.qq.com";

/** Any page of these may be an authorisation page. */
const OTHER_HOSTS = [
  "agent.qcc.com",
  "wj.qq.com",
  "www.tianyancha.com",
  "mcp.tianyancha.com",
  "open.tianyancha.com",
  "accounts.feishu.cn",
  "open.feishu.cn",
  "www.feishu.cn",
  "accounts.larksuite.com",
  "open.larkoffice.com",
];

export const ZSXQ_OAUTH_URL = "https://mcp.zsxq.com/oauth";

/**
 * The parser drops the default port, so ":443" passes while ":8443" is refused. Text that doesn't
 * parse gives undefined.
 */
function httpsUrl(text: string): URL | undefined {
  const url = URL.parse(text);
  return url?.protocol === "https:" && !url.username && !url.password && !url.port ? url : undefined;
}

/** The query of exactly this page, which has these keys once each and no others. */
function queryOf(text: string, host: string, path: string, keys: readonly string[]) {
  const url = httpsUrl(text);
  if (url?.host !== host || url.pathname !== path || url.hash) return undefined;
  const { searchParams } = url;
  // The size counts repeated keys too, so an equal count with every key present leaves no room for
  // duplicates or extras.
  const isExact = searchParams.size === keys.length && keys.every((key) => searchParams.has(key));
  return isExact ? Object.fromEntries(searchParams) : undefined;
}

export function isWecomAuthorizationUrl(text: string): boolean {
  const { scode = "", source } = queryOf(text, WECOM_HOST, "/ai/qc/gen", ["scode", "source"]) ?? {};
  // A missing `scode` becomes empty text, which fails the pattern's minimum of one character.
  return source === "wecom_cli_external" && /^[\w-]{1,512}$/.test(scode);
}

export function isWpsAuthorizationUrl(text: string): boolean {
  const { cb = "" } = queryOf(text, WPS_ACCOUNT_HOST, "/login", ["cb"]) ?? {};
  // `cb` arrives decoded and is itself a full address, so it goes through the same exact check.
  const { code = "" } = queryOf(cb, WPS_API_HOST, "/office/v5/ai/skill_hub/users/callback", ["code"]) ?? {};
  return uuidPattern("4").test(code) && code === code.toLowerCase();
}

export const isZsxqAuthorizationUrl = (text: string): boolean => httpsUrl(text)?.host === ZSXQ_HOST;

/** Whether a connector may send the user to this page. */
export function isSafeMcpAuthorizationUrl(text: string): boolean {
  const url = httpsUrl(text);
  if (!url) return false;
  // This host is decided by its path alone and never reaches the tests below.
  if (url.host === TENCENT_DOCS_HOST) return url.pathname.startsWith("/oauth/");
  return (
    OTHER_HOSTS.includes(url.host) ||
    isWecomAuthorizationUrl(text) ||
    isWpsAuthorizationUrl(text) ||
    isZsxqAuthorizationUrl(text)
  );
}
