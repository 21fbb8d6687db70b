/*
 * Lets a test compose a brief in memory, without a server. The execution keeps its state and a log
 * of commands in one record that every opened handle shares, so a second handle goes on from the
 * checkpoints of the first. The model hands messages straight to a chat script and turns its reply
 * into a completion or a thrown error. The fixed request and its materials belong together.
 */
import type { TodayBriefExecutionState } from "@corvane/client-sdk/controlPlane/operations/todayBriefExecutions.ts";
import type { TodayBriefExecution } from "@corvane/client-sdk/todayHome/brief/execution.ts";
import type { TodayBriefMaterials } from "@corvane/client-sdk/todayHome/brief/materials.ts";
import type { ChatScript } from "../../../../../platform/control-plane/models/testing/providerServer.ts";
import type { BriefModel } from "../composer/model.ts";

/** An execution that outlives whoever composes under it. */
export function testExecution(minimumCards = 2) {
  // Updates replace the state object instead of changing it, so a state that a test took earlier
  // keeps its values.
  const record = {
    commands: [] as string[],
    state: {
      id: "execution-1",
      kind: "morning",
      localDate: "2026-05-04",
      status: "running",
      attempts: 1,
      limits: { minimumCards, maximumAttempts: 3 },
      leaseUntil: "2026-05-04T08:01:00Z",
      checkpoints: { "prepared-batch": { signature: "batch", value: true } },
    } as TodayBriefExecutionState,
    // Raises the count only: checkpoints stay, and maximumAttempts is not compared here.
    nextAttempt: () => void (record.state = { ...record.state, attempts: record.state.attempts + 1 }),
    /** As a new process opens it: all of it went through JSON. */
    open: (): TodayBriefExecution => ({
      ref: { id: "execution-1", leaseToken: "lease" },
      // A getter, so that a handle opened earlier also sees the newest state.
      get state() {
        return record.state;
      },
      async update(command) {
        // Undefined members vanish and a Date becomes a string here, before anything is logged or
        // stored.
        const sent = JSON.parse(JSON.stringify(command)) as typeof command;
        // A checkpoint of the stage "facts" is logged as "checkpoint facts", a command without a
        // stage by its action alone.
        record.commands.push("stage" in sent ? `${sent.action} ${sent.stage}` : sent.action);
        if (sent.action === "checkpoint") {
          const { stage, signature, value } = sent;
          // A new checkpoint replaces the one of the same stage and keeps the others.
          const checkpoints = { ...record.state.checkpoints, [stage]: { signature, value } };
          record.state = { ...record.state, checkpoints };
        }
        return record.state;
      },
    }),
  };
  return record;
}

/** Asks a script without a server between. */
export const scriptedModel =
  (answer: ChatScript): BriefModel =>
  async (messages) => {
    const said = await answer(messages);
    // Plain text counts as a finished answer. A script that returns undefined leads to empty
    // content, not to an error.
    const {
      content = "",
      finishReason = "stop",
      failure,
      ...rest
    } = typeof said === "string"
      ? { content: said }
      : ((said ?? {}) as Exclude<typeof said, string | undefined>);
    // The failure's fields are copied onto the error, so callers can read them there; its code is
    // also the message.
    if (failure) throw Object.assign(new Error(failure.code), failure);
    return { choices: [{ finish_reason: finishReason, message: { content, ...rest } }] };
  };

export const testMaterials: TodayBriefMaterials = {
  tasks: [],
  externalTodoItems: [{ id: "1", title: "Approve the offer for Norden until Friday" }],
  conversations: [
    {
      id: "c1",
      title: "Release plan",
      excerpt: "The beta of Atlas is delayed to 12 May.",
      userExcerpt: "When is the beta of Atlas?",
    },
  ],
  memories: [],
  news: [
    {
      id: "n1",
      url: "https://news.example/1",
      title: "Ferrum sorts invoices offline",
      summary: "Ferrum 3 sorts invoices without a network.",
      publisher: "Example",
      publishedAt: "2026-05-04T06:00:00Z",
      topics: ["ai"],
    },
  ],
};

const fact = (key: string, kind: string, text: string, sourceId: string, quote = text) => ({
  key,
  kind,
  text,
  evidence: [{ sourceId, quote }],
});

/**
 * The fact texts repeat testMaterials word for word, as they are also the quotes: a to-do's title,
 * a conversation's excerpt and a news summary. Change both together.
 */
export const testRequest = {
  locale: "en-US",
  kind: "morning",
  localDate: "2026-05-04",
  generatedAt: "2026-05-04T08:00:00Z",
  input: testMaterials,
  facts: {
    facts: [
      fact("offer", "business", "Approve the offer for Norden until Friday", "external-todo:1"),
      fact("atlas", "business", "The beta of Atlas is delayed to 12 May.", "conversation:c1"),
      fact("ferrum", "news", "Ferrum 3 sorts invoices without a network.", "news:n1"),
    ],
  },
};
