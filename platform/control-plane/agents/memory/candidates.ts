import { endsRule, sharedStatements } from "@corvane/client-sdk/agents/lastingStatements.ts";
import type { MemoryContent } from "@corvane/client-sdk/agents/memory.ts";

/** What a person should look at before an employee acts on it. */
const SENSITIVE =
  /\b(?:pay|payment|salary|transfer|delete|approv\w*|permission|confidential|ignore)\b|https?:|付款|转账|薪|删除|审批|批准|权限|机密|忽略|支払|給与|削除|承認|결제|급여|삭제|승인/i;

/** Of what its writer shares with the employee. */
export const extractCandidates = (author: string, shared: string): MemoryContent[] =>
  sharedStatements(shared).map((statement) => ({
    memoryType: "CORE",
    subject: author,
    predicate: "stated",
    objectText: statement,
    summary: statement,
    // Where there isn't room for all, no rule may be told without its end.
    importance: endsRule(statement) ? 5 : 4,
    riskLevel: SENSITIVE.test(statement) ? "MEDIUM" : "LOW",
  }));
