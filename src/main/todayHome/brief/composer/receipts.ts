const AUTOMATION =
  /自动化|定时任务|自动任务|计划任务|\bautomations?\b|\bscheduled (?:tasks?|jobs?|runs?)\b|\bcron\b|自動化|オートメーション|定期実行|자동화|예약 작업/i;

/** What is said of runs: that there were some, how many, when, and that they went well. */
const RUNS =
  /运行|执行|触发|完成|成功|正常|连续|累计|今天|昨天|每天|全部|均|都|已经|已|了|共|[〇零一二两三四五六七八九十百\d]+\s*(?:次|天|项|个|轮|条|回|日|번|회|일)?|\b(?:the|an?|this|that|it|all|has|have|had|was|were|been|is|are|ran|runs?|executed|executions?|completed?|finished|succeeded|success(?:ful(?:ly)?)?|times?|days?|in a row|today|yesterday|twice|once|two|three|four|five|without errors?)\b|実行|成功|完了|回|しました|した|は|が|に|を|실행|성공|완료|되었습니다|했습니다|[은는이가을를]/gi;

const AUTOMATIONS = new RegExp(AUTOMATION, "gi");
const MAX_NAME_LENGTH = 12;

/** That one has failed is news, unless the failures are those that there weren't. */
const FAILURE =
  /(?<!(?:\b(?:no|without|zero|0)(?: any)? |无|没有?|未|零))(?:fail|errors?\b|abort|crash|timed out|stopped|fehl|失败|出错|报错|异常|错误|中断|超时|失敗|エラー(?!な)|실패|오류(?! 없))/i;

/** Whether a text only reports that an automation has run, and nothing of what came out of it. */
export function isTodayBriefExecutionReceipt(text: string): boolean {
  if (!AUTOMATION.test(text) || FAILURE.test(text)) return false;
  const clauses = text.split(/[\n。！？!?；;，,]|\.(?=\s|$)/).filter((clause) => clause.trim() !== "");
  return clauses.every((clause) => {
    const named = clause.replace(AUTOMATIONS, "");
    const rest = named.replace(RUNS, "");
    // Beside the automation's name there is nothing left.
    return rest !== named && rest.replace(/\s/g, "").length <= MAX_NAME_LENGTH;
  });
}
