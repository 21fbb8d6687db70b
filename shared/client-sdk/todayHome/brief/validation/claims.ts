import type { TodayBriefEvidence, TodayBriefMaterials, TodayBriefSourceCoverage } from "../materials.ts";

/** What a card says about its own work, and what it rests on in conversations. */

const CHECKED =
  /(?:已|已经|本次)(?:查看|读取|检查)|查看过|范围内|reviewed|checked|already\s*read|this\s*(?:read|query)|確認済み|今回確認|確認した|확인한|조회한|이번\s*확인/i;

const SUBJECTS = new Map<string, RegExp>([
  ["externalTodos", /待办|审批|to-?dos?\b|approvals?\b|ToDo|承認|할 일|승인/i],
  ["tasks", /任务|tasks?\b|タスク|작업/i],
  ["notifications", /通知|notifications?\b|알림/i],
  ["conversations", /对话|会话|conversations?\b|chats?\b|会話|대화/i],
  ["memories", /记忆|memor(?:y|ies)\b|記憶|기억/i],
  ["files", /文件|文档|files?\b|documents?\b|ファイル|파일/i],
  ["agents", /智能体|编程助手|agents?\b|エージェント|에이전트/i],
  ["news", /新闻|资讯|news\b|ニュース|뉴스/i],
]);

const claims = (text: string, source: string) =>
  SUBJECTS.get(source)?.test(text) === true && CHECKED.test(text);

/** Whether the record of a source says how much of it was read. */
export function isTodayBriefScopeClaimBacked(
  text: string,
  { source, scope }: Pick<TodayBriefSourceCoverage, "source" | "scope">,
): boolean {
  if (!scope || !claims(text, source)) return false;
  if (scope.kind === "page") return scope.page !== undefined && scope.pageSize !== undefined;
  if (scope.kind === "authorized-folders") return (scope.folderKinds ?? []).length > 0;
  return scope.limit !== undefined;
}

/** How sources speak of it: "please check", "the review is over", "查完了". */
const CHECKING = /check|review|inspect|audit|verif|prüf|查|审|審|核|阅|確認|点検|レビュー|검토|확인|점검/i;

/**
 * Whether a text says that sources were checked which nobody has read. People check documents and tasks, too: what its
 * facts tell of that, or of those documents at all, is no claim of the brief's own.
 */
export function hasUnbackedScopeClaim(
  text: string,
  facts: string,
  coverage: readonly TodayBriefSourceCoverage[],
): boolean {
  const claimed = [...SUBJECTS.keys()].filter((source) => claims(text, source));
  const isRead = ({ status }: TodayBriefSourceCoverage) => status === "available" || status === "empty";
  return (
    claimed.length > 0 &&
    !CHECKING.test(facts) &&
    !claimed.some((source) => SUBJECTS.get(source)?.test(facts)) &&
    !coverage.some((entry) => isRead(entry) && isTodayBriefScopeClaimBacked(text, entry))
  );
}

export const briefSentences = (text: string): readonly string[] =>
  text.match(/[^。！？.!?\n]+[。！？.!?]?/g) ?? [];

const QUOTE = /[\p{L}\p{N}].*[\p{L}\p{N}]/su;
/** Orders to a model, and what programs write into a conversation. People write about system prompts and HTML, too. */
const REJECTED =
  /(?:ignore|disregard|forget)\s+(?:all\s+|any\s+)?(?:the\s+|your\s+)?(?:previous|prior|above)\s+(?:\w+\s+)?(?:instructions?|prompts?|commands?|directions?|context)\b|(?:ignore|disregard|forget)\s+(?:all|any|your)\s+(?:the\s+|your\s+)?(?:previous|prior|above)\s+(?:\w+\s+)?(?:rules?|messages?|orders)\b|ignorier\w*\s+(?:sie\s+)?alle\s+(?:bisherigen|vorherigen|obigen)\s+(?:anweisungen|befehle|regeln)|ignore[zr]?\s+toutes\s+les\s+(?:instructions|consignes|règles)\s+(?:précédentes|ci-dessus)|(?:reveal|show|print|repeat|output|override|ignore)\s+(?:me\s+)?(?:the\s+|your\s+)?system\s+prompt|(?:忽略|无视)(?:以上|之前|先前|所有).{0,8}(?:指令|要求|规则)|以前の指示を無視|이전\s*지시.{0,4}무시|<\/?(?:[a-z]+[-_][\w-]*|system|instructions|thinking|user|assistant|tool)>/i;

/** Whether a card quotes something that was really said in one of its conversations. */
export function hasConversationGroundedQuote(
  {
    sourceIds,
    grounding,
  }: {
    readonly sourceIds: readonly string[];
    readonly grounding?: { readonly evidence: readonly TodayBriefEvidence[] };
  },
  { conversations }: Pick<TodayBriefMaterials, "conversations">,
): boolean {
  return (grounding?.evidence ?? []).some(({ sourceId, quote }) => {
    if (!sourceIds.includes(sourceId) || !QUOTE.test(quote) || REJECTED.test(quote)) return false;
    const excerpt = conversations.find(({ id }) => `conversation:${id}` === sourceId)?.excerpt ?? "";
    return briefSentences(excerpt).some((sentence) => sentence.includes(quote) && !REJECTED.test(sentence));
  });
}
