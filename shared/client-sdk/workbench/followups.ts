/** What to do with a message that arrives while a turn is running. */
export type WorkbenchFollowupDecision =
  | { readonly kind: "question"; readonly reply: string }
  | { readonly kind: "stop" | "steer" | "queue" };

/** What people don't want to have done any more. */
const DEED = "(?:做|写|弄|搞|发|查|找|改|画|算|继续)";
const STOPS = [
  "停+|停止|停下|停下来|停一下|取消|算了|先别|不用了|不要了|不需要了|(?:停止|取消|终止)(?:当前)?任务",
  `别再?${DEED}了?|(?:不要|不用)再?${DEED}了`,
  "stop(?: (?:it|that|now))?|cancel(?: (?:it|that))?|abort|(?:stop|cancel) (?:the|this) task",
  "never ?mind|nvm|forget (?:it|that)|don['’]t do (?:it|that)|no longer needed",
  "(?:止めて|やめて|停止して|キャンセルして)(?:ください)?|中止|キャンセル|やっぱりいいです",
  String.raw`멈춰(?:\s?줘|\s?주세요)?|(?:중지|취소)(?:해\s?줘|해\s?주세요)?|그만(?:해|하세요)?|됐어요?`,
];
const STOP = new RegExp(
  [
    String.raw`^(?:(?:等等|等一下|等下|不对|wait|no|oh|ok|okay|hold on)[\s,.!，。！]+)*(?:请|先|快|please,?\s+)?`,
    `(?:${STOPS.join("|")})`,
    String.raw`(?:吧|,?\s+please)?(?:[\s,，]*(?:谢谢|thanks|thank you))?[\s.!。！]*$`,
  ].join(""),
  "i",
);
const QUEUE =
  /^(?:(?:做完|完成|结束)(?:之|以)?后|(?:when|once|after) you(?:'re| are) (?:done|finished)|終わったら|끝나면)/i;

/** Decides a follow-up without a model when its wording leaves no doubt. */
export function explicitWorkbenchFollowup(
  prompt: string,
  hasAttachments: boolean,
): WorkbenchFollowupDecision | undefined {
  // The classifier cannot read files, so they wait for a turn that can.
  if (hasAttachments || QUEUE.test(prompt.trim())) return { kind: "queue" };
  return STOP.test(prompt.trim()) ? { kind: "stop" } : undefined;
}

interface PhoneMessage {
  readonly text: string;
  readonly files: readonly unknown[];
  readonly quoted?: string | undefined;
}

/**
 * Whether a message says nothing but "Stop!" to what was written before it. With a quotation, "Cancel it" is about that, and
 * may mean a reminder.
 */
export const asksToStop = ({ text, files, quoted = "" }: PhoneMessage, orders: readonly string[]): boolean =>
  explicitWorkbenchFollowup(text, files.length > 0)?.kind === "stop" &&
  (quoted.trim() === "" || orders.some((order) => order.trim() === quoted.trim()));

/** Wraps a follow-up that goes to the agent, so that it amends the task instead of replacing it. */
export const workbenchFollowupGuidance = (objective: string, prompt: string): string =>
  [
    "The user sent the message below while you were working. Treat it as an amendment: keep what is already done and finish the original task, unless the message says otherwise.",
    `Original task: ${JSON.stringify(objective)}`,
    prompt,
  ].join("\n\n");
