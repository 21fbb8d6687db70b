/** What to do with a message that arrives while a turn is running. */
export type WorkbenchFollowupDecision =
  | { readonly kind: "question"; readonly reply: string }
  | { readonly kind: "stop" | "steer" | "queue" };

/** What people don't want to have done any more. */
const DEED = "(?:做|写|弄|搞|发|查|找|改|画|算|继续)";
const HALT = "停止|停下来|停下|停一下|停|stop(?: it| that)?(?: now)?";
const STOPS = [
  HALT,
  "暂停(?:一下)?|打住|取消(?:发送|一下)?|算了|先别|不用了|不要了|不需要了",
  "停止(?:生成|工作|运行|执行|发送)|(?:停止|取消|终止)(?:当前)?任务",
  `别再?${DEED}了?|(?:不要|不用)再?${DEED}了|(?:别|不要)(?:发送|发出去|发|继续)`,
  "cancel(?: (?:it|that))?|abort|(?:stop|cancel) (?:the|this) task",
  "never ?mind|nvm|forget (?:it|that)|(?:don['’]t|do not) (?:do|send) (?:it|that)|no longer needed",
  "(?:止めて|やめて|停止して|キャンセルして)(?:ください)?|中止|キャンセル|やっぱりいいです",
  String.raw`멈춰(?:\s?줘|\s?주세요)?|(?:중지|취소)(?:해\s?줘|해\s?주세요)?|그만(?:해|하세요)?|됐어요?`,
];
const BEFORE = [
  String.raw`^(?:(?:等等|等一下|等下|不对|错了|wait|no|oh|ok|okay|hold on|sorry|actually)[\s,.!，。！]+)*`,
  String.raw`(?:还是|那就?|请|先|快|please,?\s+)?`,
].join("");
/** Often said twice, as in “算了，不用了” or “Stop! Don't send it!”. */
const STOP = new RegExp(
  [
    String.raw`${BEFORE}(?:(?:${STOPS.join("|")})[吧啊哦哈]?(?:[\s,.!，。！]{1,9}|(?=[^a-z])|$))+`,
    String.raw`(?:please)?(?:[\s,，]*(?:谢谢|thanks|thank you))?[\s.!。！]*$`,
  ].join(""),
  "i",
);
const STOP_ALL = new RegExp(`${BEFORE}(?:${HALT}|暂停)`, "i");
const STOP_FIRST = new RegExp(String.raw`${BEFORE}(?:${HALT})吧?\s*(?:[,!，。！]|\.(?!\w))`, "i");
const CORRECTION = new RegExp(
  `^(?:${[
    String.raw`(?:no|nope|sorry|oops|wait|actually|correction)\s?[,.:!]\s*\S|(?:sorry,?\s+)?i meant?\b`,
    "never ?mind\\b|forget (?:it|that)\\b|(?:please )?(?:don['’]t|do not)\\b",
    "算了|不用|不要|先?别|不对|不是|[写说打发搞弄]?错了|更正|我(?:是说|说的是|的意思是)|应该是|改[成为]|(?:不|等等|等一下|抱歉|不好意思)[，,！!]",
    "やっぱり|いや|いえ|違(?:う|い)|訂正|間違え|아니|틀렸|정정|잘못",
  ].join("|")})`,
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

/** With a quotation, "Cancel it" is about that, and may mean a reminder. */
const isAboutOrders = ({ quoted = "" }: PhoneMessage, orders: readonly string[]) =>
  quoted.trim() === "" || orders.some((order) => order.trim() === quoted.trim());

/** Whether a message says nothing but "Stop!" to what was written before it. */
export const asksToStop = (message: PhoneMessage, orders: readonly string[]): boolean =>
  explicitWorkbenchFollowup(message.text, message.files.length > 0)?.kind === "stop" &&
  isAboutOrders(message, orders);

/** Of what asks to stop: whether that means all of the work. "Never mind" may only refuse the step that is asked about. */
export const stopsAll = (text: string): boolean => STOP_ALL.test(text.trim());

/** Whether it says "Stop!" and then more, as in "Stop! That's the wrong file", which is still to be answered. */
export const stopsFirst = (message: PhoneMessage, orders: readonly string[]): boolean =>
  STOP_FIRST.test(message.text.trim()) && !asksToStop(message, orders) && isAboutOrders(message, orders);

/** Whether the work on what was written before it ends at once. */
export const endsWork = (message: PhoneMessage, orders: readonly string[] = []): boolean =>
  asksToStop(message, orders) || stopsFirst(message, orders);

/**
 * Whether it seems to correct what was written before it, or a part of that, as in "No, to Meier!" or "Never mind, I have
 * found it". To take another message for one does no harm.
 */
export const corrects = (text: string): boolean => CORRECTION.test(text.trim()) && !STOP.test(text.trim());

/** Wraps what goes to an agent at work, so that it amends the task instead of replacing it. The agent may know that. */
export const workbenchFollowupGuidance = (objective: string, prompt: string): string =>
  [
    "The user sent the message below while you were working. Treat it as an amendment: keep what is already done and finish the original task, unless the message says otherwise.",
    ...(objective === "" ? [] : [`Original task: ${JSON.stringify(objective)}`]),
    prompt,
  ].join("\n\n");
