/**
 * Passwords that are there to be passed on: of a meeting, shared files, a guest network or a door. Who has an invitation
 * written needs them as they are.
 */

/** Pages where somebody signs in, such as `/my/login` and `/s/admin/panel`. */
const SIGN_IN = String.raw`[^\s?]{0,300}\/(?:log-?in|sign-?in|auth|account|admin|user)s?(?:[/?.]|$)`;

/** `https://zoom.us/j/812345678?pwd=`, also behind other parameters, but none that says who signs in. */
const LINK = [
  String.raw`https?:\/\/[^\s/?#@"'\x60<>]{1,200}\/(?!${SIGN_IN})(?:j|w|wc|my|s|share)(?:\/[\w%.~-]{1,200}){1,3}\?`,
  String.raw`(?:(?!u=|[\w-]{0,40}(?:user|uid|login|account|mail|name|token|secret|key))[\w.-]{1,40}=[^\s&#"'\x60<>]{0,200}&(?:amp;)?){0,5}pwd`,
].join("");

const INVITED = new RegExp(
  [
    LINK,
    String.raw`(?:会议|入会|参会|提取|分享|访客|门禁|大门|无线(?:网络)?|Wi-?Fi|WLAN)\s?密码`,
    // `Wi-Fi名称：Guests，密码：`, but not who signs in by mail address
    String.raw`(?:Wi-?Fi|WLAN|无线网络?)(?:名称|网络|账号)?\s?[:：]\s?[^\s:：，,;；。/@\\]{1,32}[\s，,;；。]{1,4}密码`,
    // Below the meeting's number.
    String.raw`(?:会议\s?(?:号|ID)|회의\s?ID)\s?[:：]\s?\d[\d -]{7,14}\s{1,4}(?:密码|암호)`,
  ]
    .map((invitation) => `(?:${invitation})$`)
    .join("|"),
  "i",
);

/** As much as may stand before such a password. */
export const MAX_INVITATION_LENGTH = 600;

/** Whether the name that ends there is that of such a password. */
export const endsInvitation = (text: string, end: number): boolean =>
  INVITED.test(text.slice(Math.max(end - MAX_INVITATION_LENGTH, 0), end));
