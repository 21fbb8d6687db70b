/**
 * One message in zh-CN, en-US, ja-JP and ko-KR. `{name}` is a placeholder. Where a language inflects for
 * number, write `{count, plural, one {# file} other {# files}}`; `=0 {…}` matches an exact value.
 */
export type Message = readonly [chinese: string, english: string, japanese: string, korean: string];

/** For an action whose failure has no known reason. */
export const OPERATION_FAILED: Message = [
  "操作未能完成，请重试。",
  "That didn't work. Try again.",
  "操作を完了できませんでした。もう一度お試しください。",
  "작업을 완료하지 못했습니다. 다시 시도하세요.",
];

/** Stands for the name of somebody who isn't in the workspace any more. */
export const FORMER_MEMBER: Message = ["已离开的成员", "Former member", "退出したメンバー", "이전 구성원"];

type PrefixOf<Key> = Key extends `desktop.${infer Area}.${string}`
  ? `desktop.${Area}`
  : Key extends `${infer Area}.${string}`
    ? Area
    : never;

type IsUnion<Member, All = Member> = Member extends unknown ? ([All] extends [Member] ? false : true) : never;

type SinglePrefix<Prefix> =
  true extends IsUnion<Prefix> ? { readonly "a catalogue holds one key prefix, but found": Prefix } : unknown;

/**
 * A catalogue: messages under their full dotted keys, all with one prefix (`login`, `desktop.shell`).
 * A key without all four texts does not compile.
 */
export const defineMessages = <const Messages extends Readonly<Record<string, Message>>>(
  messages: Messages & SinglePrefix<PrefixOf<keyof Messages>>,
): Messages => messages;
