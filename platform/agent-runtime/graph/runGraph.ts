/*
 * Lets the model split a task into a graph of nodes and have each done in a child conversation.
 * The tool checks the graph, then a GraphRun passes the nodes to runNodes, which decides when each
 * starts. The node objects are the shared state: the run writes status and result into them, and
 * progress reports, dependent nodes and the final text read them there. A failed node leaves
 * independent ones running, while a refusal by the user or the end of the turn stops the whole
 * run.
 */
import { randomUUID } from "node:crypto";
import { earlierText } from "@corvane/client-sdk/text/earlierTexts.ts";
import * as z from "zod/mini";
import { lastAnswer } from "../loop/lastAnswer.ts";
import { GRAPH_LIMITS } from "../protocol/capabilities.ts";
import { runtimeEventUpdate, singleLine } from "../protocol/updates.ts";
import type { Turn } from "../sessions/turn.ts";
import { described, list, optional, record, text } from "../tools/input.ts";
import { RefusedTurn } from "../tools/permits.ts";
import { defineTool, ToolFailure } from "../tools/tool.ts";
import { nodeChannel } from "./nodeChannel.ts";
import { graphProblem, runNodes, type GraphNode, type NodeStatus } from "./schedule.ts";

const NODE_INSTRUCTIONS =
  "You do one part of a larger task; others do the rest, some at the same time. Do only your part. You can't ask the user. End with your result, complete enough to build on.";

/**
 * The last two fields change during the run; the rest stays as the model gave it.
 */
interface TaskNode extends GraphNode {
  readonly title: string;
  readonly task: string;
  status: NodeStatus;
  result: string;
}

/**
 * Trimming drops the line break after the heading when there is no result, as for a blocked node.
 */
const describeNode = ({ title, status, result }: TaskNode) => `## ${title} (${status})\n${result}`.trim();

/** One run of a graph. Each node is worked on in a conversation of its own, in the same folder. */
class GraphRun {
  readonly #id = randomUUID();
  readonly #turn: Turn;
  readonly #nodes: readonly TaskNode[];
  /**
   * Aborted when a node ends in a refusal. The reason is a RefusedTurn, which run() throws on.
   */
  readonly #refused = new AbortController();
  readonly #signal: AbortSignal;
  #sequence = 0;

  constructor(turn: Turn, nodes: readonly TaskNode[]) {
    this.#turn = turn;
    this.#nodes = nodes;
    this.#signal = AbortSignal.any([turn.signal, this.#refused.signal]);
  }

  async run(): Promise<void> {
    // Shows the whole graph as pending before the first node starts; no single node is meant,
    // hence no id.
    this.#report(undefined);
    await runNodes(this.#nodes, {
      maxParallel: this.#turn.prompt.maxParallelNodes,
      signal: this.#signal,
      // runNodes relies on a promise that never rejects. The failure's message becomes the node's
      // result, so the model can read why it failed.
      run: (node) =>
        this.#work(node).catch((failure: Error) => {
          node.result = failure.message;
          return "failed";
        }),
      // The status must be set first, because the report reads it from the node.
      onStatus: (node, status) => {
        node.status = status;
        this.#report(node.id);
      },
    });
    // runNodes settles normally even after an abort. Without this line, a stopped or refused run
    // would return its partial results as if it had ended by itself.
    this.#signal.throwIfAborted();
  }

  async #work(node: TaskNode): Promise<"completed" | "failed" | "cancelled"> {
    const { session, prompt, attachments, remainingMs } = this.#turn;
    // The random prefix keeps the tool calls of different nodes apart within the one turn that
    // shows them.
    const child = session.spawnNode(node.id, nodeChannel(this.#turn, `node:${randomUUID()}:`));
    const cancel = () => child.cancel();
    this.#signal.addEventListener("abort", cancel);
    // These have all completed, or the node would not have been started. They come in the order of
    // the graph, not of dependsOn.
    const inputs = this.#nodes.filter(({ id }) => node.dependsOn.includes(id)).map(describeNode);
    try {
      // The node takes over the settings of the turn's prompt except for those replaced here. It
      // gets only the time that the turn has left, and no delegates.
      const end = await child.prompt({
        ...prompt,
        text: [node.task, ...(inputs.length > 0 ? ["Results to build on:", ...inputs] : [])].join("\n\n"),
        displayText: undefined,
        // Its task is the agent's.
        userText: "",
        attachments,
        mode: "DEFAULT",
        approval: undefined,
        timeLimitMs: remainingMs,
        instructions: [prompt.instructions, NODE_INSTRUCTIONS].filter(Boolean).join("\n\n"),
        delegates: [],
        participants: [],
      });
      if (end.stopReason === "cancelled") return "cancelled";
      // Cancels the other nodes at work and keeps waiting ones from starting. This node still goes
      // on to keep its last answer and counts as failed.
      if (end.stopReason === "refusal") this.#refused.abort(new RefusedTurn(node.title));
      node.result = earlierText(lastAnswer(child.conversation.messages));
      // An answer that ended for another reason, such as its length, is kept as the result but
      // doesn't count as completed, so dependent nodes stay blocked.
      return end.stopReason === "end_turn" && !("recoveryDisposition" in end) ? "completed" : "failed";
    } finally {
      // The signal outlives the node; a listener left behind would go on holding the closed
      // conversation.
      this.#signal.removeEventListener("abort", cancel);
      await child.close();
    }
  }

  /** Each report repeats the whole graph, so the latest one alone shows its progress. */
  #report(nodeId: string | undefined): void {
    const nodes = this.#nodes.map(({ id, title, status }) => ({ id, title, status }));
    // Edges point from a dependency to what needs it: if "sum" depends on "write", the edge is
    // from "write" to "sum".
    const edges = this.#nodes.flatMap(({ id, dependsOn }) => dependsOn.map((from) => ({ from, to: id })));
    this.#turn.update(
      runtimeEventUpdate({
        eventId: randomUUID(),
        sequence: ++this.#sequence,
        occurredAt: new Date().toISOString(),
        sessionId: this.#turn.session.id,
        mode: "GRAPH",
        graphRunId: this.#id,
        nodeId,
        type: "graph.progress",
        payload: { graph: { nodes, edges } },
      }),
    );
  }
}

export const runGraph = defineTool({
  name: "run_graph",
  kind: "think",
  isStep: false,
  isReadOnly: false,
  description:
    "Has the parts of a task done, side by side where they don't depend on each other, and returns their results. A node knows only its own task and the results that it depends on. Nodes that may run together must not change the same file.",
  fields: {
    nodes: list(
      record({
        id: described(z.string().check(z.regex(/^[A-Za-z0-9][\w-]{0,63}$/)), "A short name."),
        title: text("A few words, in the user's language."),
        task: text("What to do, with all that is needed to do it."),
        dependsOn: optional(list(z.string(), "The ids of the nodes whose results it needs.")),
      }),
      "The parts of the task.",
      z.minLength(1),
      z.maxLength(GRAPH_LIMITS.maxNodes),
    ),
  },
  title: (_, translate) => translate("graph"),
  async run(input, { turn }) {
    // Removing duplicates from dependsOn avoids double edges; when it is left out, the list is
    // empty.
    const nodes = input.nodes.map(({ id, title, task, dependsOn }): TaskNode => ({
      id,
      title: singleLine(title),
      task,
      dependsOn: [...new Set(dependsOn)],
      status: "pending",
      result: "",
    }));
    const problem = graphProblem(nodes);
    if (problem) throw new ToolFailure("TOOL_INPUT_INVALID", problem);
    await new GraphRun(turn, nodes).run();
    // Failed and blocked nodes are listed too, in the order given, so the model sees what is left
    // undone.
    return { text: nodes.map(describeNode).join("\n\n") };
  },
});
