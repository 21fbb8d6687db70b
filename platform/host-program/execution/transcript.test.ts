/*
 * Feeds agent text updates to a transcript whose lease only collects what is appended, then checks
 * both results of the same updates: the final response, and the log after consecutive messages are
 * merged. The sequence numbers follow the order of appending, as the merge gets them.
 */
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import type { ReportedMessage } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { mergeConsecutiveExecutionMessages } from "@corvane/client-sdk/executions/transcript.ts";
import { expect, test } from "vitest";
import { agentText } from "../../agent-runtime/protocol/updates.ts";
import { Transcript } from "./transcript.ts";

test("an answer that broke off and came again stands in the log once, after what was said before it", () => {
  const reported: ReportedMessage[] = [];
  const ignore = () => undefined;
  const lease = {
    append: (message: ReportedMessage) => void reported.push(message),
    count: ignore,
    summarize: ignore,
  };
  const transcript = new Transcript(lease);
  const say = (...update: Parameters<typeof agentText>) => transcript.receive({ ...agentText(...update) });
  say("1", "It is long, ");
  say("1", "", "final_answer");
  say("2", "and it en");
  // Drops message 2, then appends a PROGRESS marker and "It is long, " again, since message 1 has
  // a phase. With the last answer, the log holds five entries.
  say("2", "", "discarded");
  say("3", "and it ends.");
  say("3", "", "final_answer");
  expect(transcript.response).toBe("It is long, and it ends.");
  const log = reported.map((message, index): ExecutionMessage => ({
    ...message,
    seq: index + 1,
    occurredAt: "",
  }));
  expect(mergeConsecutiveExecutionMessages(log)).toMatchObject([{ content: "It is long, and it ends." }]);
});
