/*
 * Decides from the messages gathered so far whether the next one joins them. The first message
 * fixes the deadline, the latest decides whether plain text may follow, and the files of all count
 * towards the limits.
 */
import type { KeptAttachment } from "../ports.ts";

/** Which messages of a phone belong together: people send a thought, or its pictures, in several. */

export interface CollectWindows {
  readonly text: number;
  readonly attachment: number;
}

/** In milliseconds, from the arrival of the first message. */
export const COLLECT_WINDOWS: CollectWindows = { text: 2500, attachment: 12_000 };
const MAX_MEMBERS = 5;
const MAX_ATTACHMENTS = 5;
const MAX_ATTACHMENT_BYTES = 20 * 1024 * 1024;

/**
 * Any command starts a new topic except `/bind` as a whole word: "/bind 12" passes, "/binder" does
 * not.
 */
const NEW_TOPIC =
  /^(?:\/(?!bind\b)|新任务|新问题|另一个|另外(?:帮我|请|一个|一件)|单独|换个|不相关|再问一个|(?:new task|another task|another question|separately)\b|別件|別の質問|新しい(?:タスク|質問)|새\s*(?:작업|질문)|별개의)/i;

/**
 * Matches only at the start. The `\b` keeps "address" from counting as "add".
 */
const SUPPLEMENT = new RegExp(
  `^(?:${[
    "补充|继续|接着|刚才|这个|这些|这张|这份|这段|它|他们|其中|也|顺便|以及|同时|另外补充|请再",
    "続けて|追加|それ|この|上記|さらに|그리고|추가|이것|위의",
    "上[一条面]|并(?:[且请列把]|说明|加)|还(?:[有要请]|需要)|再[加列说帮给]|按(?:照|这个|上面)",
    "根据(?:它|这个|上面)|对[此它这]|请把[它这]",
    "(?:also|and|continue|following|this|that|these|above|same|add|please\\s+also)\\b",
  ].join("|")})`,
  "i",
);

export interface Collectable {
  readonly text: string;
  readonly attachments: readonly KeptAttachment[];
  readonly receivedAt: number;
}

export const isOnlyFiles = ({ text, attachments }: Collectable) =>
  text.trim() === "" && attachments.length > 0;

/** Until when further messages may join this one. */
export const collectDeadline = (first: Collectable, { text, attachment }: CollectWindows): number =>
  first.receivedAt + (isOnlyFiles(first) ? attachment : text);

/**
 * Four characters hold three bytes. Padding is counted too, so "QQ==" gives 3 for its single byte.
 */
const decodedSize = ({ base64 }: { readonly base64: string }) => Math.floor((base64.length * 3) / 4);

export function canCollect(
  members: readonly [Collectable, ...Collectable[]],
  next: Collectable,
  windows: CollectWindows,
): boolean {
  const latest = members.at(-1) ?? members[0];
  const text = next.text.trim();
  const attachments = [...members, next].flatMap((member) => member.attachments);
  // The deadline never moves: after a text at 0 ms with a window of 2500, a message at 2499 may
  // join and one at 2500 may not. Four members still take a fifth.
  return (
    next.receivedAt < collectDeadline(members[0], windows) &&
    members.length < MAX_MEMBERS &&
    !NEW_TOPIC.test(text) &&
    (isOnlyFiles(latest) || next.attachments.length > 0 || SUPPLEMENT.test(text)) &&
    attachments.length <= MAX_ATTACHMENTS &&
    attachments.reduce((sum, file) => sum + decodedSize(file), 0) <= MAX_ATTACHMENT_BYTES
  );
}
