import type { MemoryContent } from "@corvane/client-sdk/agents/memory.ts";
import { redactSecrets, memoryRedaction } from "@corvane/client-sdk/text/redaction.ts";

const MAX_CANDIDATES = 5;
const MAX_READ_LENGTH = 20_000;
const MAX_STATEMENT_LENGTH = 1000;
const MIN_REQUEST_LENGTH = 8;

/** Words with which people state something that is meant to last. */
const LASTING =
  /\b(?:remember|always|never|from now on|prefers?|by default|keep in mind)\b|记住|牢记|以后|今后|总是|一律|永远|偏好|喜欢|默认|覚えて|今後|常に|好み|기억|앞으로|항상|선호/i;
/** What a person should look at before an employee acts on it. */
const SENSITIVE =
  /\b(?:pay|payment|salary|transfer|delete|approv\w*|permission|confidential|ignore)\b|https?:|付款|转账|薪|删除|审批|批准|权限|机密|忽略|支払|給与|削除|承認|결제|급여|삭제|승인/i;

const candidate = (subject: string, text: string, isLasting: boolean): MemoryContent => {
  const statement = text.slice(0, MAX_STATEMENT_LENGTH).toWellFormed();
  return {
    memoryType: isLasting ? "CORE" : "SITUATIONAL",
    subject,
    predicate: isLasting ? "stated" : "requested",
    objectText: statement,
    summary: statement,
    importance: isLasting ? 4 : 2,
    riskLevel: isLasting && !SENSITIVE.test(statement) ? "LOW" : "MEDIUM",
  };
};

/** A message's lasting statements, or else the request itself. Nothing that looks like a credential is kept. */
export function extractCandidates(author: string, message: string): MemoryContent[] {
  // As a whole: a private key has many lines, and only the first says what it is.
  const text = redactSecrets(message.slice(0, MAX_READ_LENGTH), memoryRedaction).replace(
    /\[(@?[^\]\n]{1,100})\]\(mention:[^)\n]{1,200}\)/g,
    "$1",
  );
  const sentences = text
    .split(/(?<=[。！？；\n])|(?<=[.!?])\s/)
    .map((sentence) => sentence.trim())
    .filter((sentence) => sentence !== "" && !sentence.includes(memoryRedaction.mask));
  const lasting = sentences.filter((sentence) => LASTING.test(sentence) && !/[?？]$/.test(sentence));
  if (lasting.length > 0)
    return lasting.slice(0, MAX_CANDIDATES).map((each) => candidate(author, each, true));
  const request = sentences.join(" ");
  return request.length < MIN_REQUEST_LENGTH ? [] : [candidate(author, request, false)];
}
