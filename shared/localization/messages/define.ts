/** One message in zh-CN, en-US, ja-JP and ko-KR; `{name}` marks a placeholder. */
export type Message = readonly [chinese: string, english: string, japanese: string, korean: string];

/** An area's messages under their full dotted keys: a key without all four texts does not compile. */
export const defineMessages = <const Messages extends Readonly<Record<string, Message>>>(
  messages: Messages,
): Messages => messages;
