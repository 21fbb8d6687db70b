/*
 * Seeds a team of workers and plays the model behind them. The seed puts markers such as [writer]
 * into the instructions; the script finds them in the system message and picks its reply by them
 * and by words in the task. It keeps no state, since the step reached follows from the tool
 * results in each request. Names, markers and phrases therefore have to agree between the two
 * functions.
 */
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { DELEGATION_BACKGROUND_MARKER } from "@corvane/client-sdk/workbench/delegates.ts";
import type { ChatRequest, Reply } from "../../platform/agent-runtime/testing/scriptedProvider.ts";
import { connectTestModel } from "../../platform/control-plane/models/testing/connectTestModel.ts";
import { createTestSquad } from "../../platform/control-plane/squads/testing/squads.ts";
import { workspaceScopeOf } from "../../platform/control-plane/workspaces/membership.ts";
import { addKnowledge, createAgent } from "./agents.ts";
import { openExecutions } from "./executions.ts";
import type { SignedInApplication } from "./signedInApplication.ts";
import { SCRIPTED_MODEL } from "./workbench.ts";

export const WRITER_MODEL = "writer-model";
/**
 * At 10_000 per million, each token costs 0.01, so even a short run of 500 tokens comes to 5.
 */
const WRITER_PRICING = {
  mode: "PRICED",
  inputPerMillion: 10_000,
  outputPerMillion: 10_000,
  cacheReadPerMillion: 0,
  cacheWritePerMillion: 0,
};

/** Plays every worker, by the marker in its instructions and the words of its task. */
export function teamScript({ stream, messages, tools = [] }: ChatRequest): Reply {
  if (stream === false) return (response) => response.writeHead(503).end();
  const system = messages[0]?.content ?? "";
  // Without a user message this is -1, and the task below becomes empty.
  const asked = messages.findLastIndex(({ role }) => role === "user");
  // Only the words ahead of the marker count, so background text cannot set off one of the
  // branches.
  const task = messages[asked]?.content.split(DELEGATION_BACKGROUND_MARKER)[0] ?? "";
  // Counting starts at the latest user message, so a further task in the same conversation begins
  // again at its first step.
  const results = messages.slice(asked).filter(({ role }) => role === "tool");
  // With no result the first reply is given, with one the second, and past the end "(no more)".
  // All replies are built on every request, so one that quotes results[0] holds undefined until
  // its turn comes.
  const inOrder = (...replies: Reply[]) => replies[results.length] ?? "(no more)";
  const offers = (name: string) => JSON.stringify(tools).includes(`"name":"${name}"`);
  // Reads the 36 characters of an id beside the member's name, or gives undefined if the system
  // message does not list that member. The name goes into the pattern unescaped, so it must hold
  // no special characters.
  const idOf = (name: string) => new RegExp(`${name} \\(agentId (.{36})\\)`).exec(system)?.[1];

  // Sends an event-stream comment and never ends the response, which keeps the turn running until
  // someone stops it. This and the next branches come before the markers, so any worker can be
  // given such a task.
  if (task.includes("Take your time")) return (response) => response.writeHead(200).write(": working\n\n");
  if (task.includes("Break down"))
    return (response) => response.writeHead(400).end('{"error":{"message":"Bad model"}}');
  if (task.includes("Count"))
    return inOrder(
      { tool: "run_command", input: { command: "echo $((6 * 7))" } },
      `It said ${results[0]?.content}`,
    );
  if (task.includes("Hire")) {
    const input = {
      name: "Noor",
      roleTitle: "Buyer",
      responsibilities: "Buys paper.",
      instructions: "Compare prices.",
    };
    return inOrder({ tool: "create_digital_employee", input }, "Noor has joined.");
  }
  if (task.includes("Read them back")) {
    const told = messages.map(({ content }) => content).join("\n");
    // The path comes from the conversation itself; if no message names a copy, it is an empty
    // string.
    const [, copy = ""] = /in the working folder: \["([^"]+)"/.exec(told) ?? [];
    return inOrder({ tool: "read_file", input: { path: copy } }, `They say: ${results[0]?.content}`);
  }
  if (system.includes("[writer]")) {
    if (task.includes("announcement")) {
      const questions = [
        { question: "Who is the announcement for?", options: [{ label: "Customers" }, { label: "Staff" }] },
      ];
      return { tool: "request_user_input", input: { questions } };
    }
    const notes = { tool: "write_file", input: { path: "notes.md", content: `# Release notes\n\n${task}` } };
    // A writer who has the skill reads it first, which makes three steps instead of two.
    if (system.includes("assigned:house-style"))
      return inOrder(
        { tool: "skill_read", input: { name: "assigned:house-style" } },
        notes,
        "The release notes are in `notes.md`.",
      );
    return inOrder(notes, "The release notes are ready.");
  }
  if (system.includes("[analyst]")) return "Sales grew **13%**, led by the South.";
  const dispatch = ["squad_dispatch", "team_dispatch"].find(offers);
  // A task with "passed on" is answered directly, even by a worker who could dispatch.
  if (dispatch && !task.includes("passed on")) {
    // Members without an id are dropped, so the same list serves the squad, which has both, and
    // the manager, whose only report is Ada Park.
    const assignments = [
      { agentId: idOf("Ada Park"), task: "Check the sales figures" },
      {
        agentId: idOf("Notes writer"),
        task: task.includes("launch") ? "Draft the announcement" : "Draft the notes",
      },
    ].filter(({ agentId }) => agentId);
    return inOrder({ tool: dispatch, input: { assignments } }, "The team is done: the figures hold up.");
  }
  // The phrase comes from the payments.md that the seed uploads, so this answer shows that the
  // knowledge reached the system message.
  return system.includes("thirty days") ? "Suppliers are paid within thirty days." : "All done.";
}

/** An agent with a model and a skill of its own, two digital employees, and a squad; as mention links. */
export async function seedTeam(app: SignedInApplication, { baseUrl }: { readonly baseUrl: string }) {
  const { id: workspaceId, tenantId } = app.workspace;
  // Both models share one address, but only the writer's is given a price here.
  connectTestModel(app.plane, workspaceScopeOf(app.plane, workspaceId), {
    baseUrl,
    models: [SCRIPTED_MODEL.model, WRITER_MODEL],
    settings: { modelPricing: JSON.stringify({ [WRITER_MODEL]: WRITER_PRICING }) },
  });
  const writer = await createAgent(app, "Notes writer", { instructions: "[writer]", model: WRITER_MODEL });
  const skill = "---\nname: house-style\ndescription: How we write\n---\nUse short sentences.";
  await app.invoke("agents.uploadOwnedSkill", workspaceId, writer, "house-style", "How we write", [
    { path: "SKILL.md", mediaType: "text/markdown", content: Buffer.from(skill).toString("base64") },
  ]);
  const employee = { workerKind: "DIGITAL_EMPLOYEE", delegationPolicy: "DIRECT_REPORTS" } as const;
  const manager = await createAgent(app, "周明", { ...employee, roleTitle: "Purchasing manager" });
  const analyst = await createAgent(app, "Ada Park", {
    ...employee,
    roleTitle: "Analyst",
    instructions: "[analyst]",
    supervisorWorkerId: manager,
  });
  await addKnowledge(app, manager, "payments.md", "text/markdown", "Suppliers are paid within thirty days.");
  // The lead has no marker, so the script passes over the workers' branches and gets to the
  // dispatch.
  const leaderId = await createAgent(app, "Launch lead");
  const scope = { tenantId, workspaceId, accessToken: app.accessToken() };
  const members = { [analyst]: "Figures", [writer]: "Texts" };
  const squad = (await createTestSquad(app.client, scope, { name: "Launch squad", leaderId }, members)).id;
  const { queue } = await openExecutions(app);
  return {
    queue,
    ids: { writer, manager, analyst, squad, leaderId },
    mentions: {
      writer: mentionToken({ id: writer, name: "Notes writer", type: "AGENT" }),
      manager: mentionToken({ id: manager, name: "周明", type: "AGENT" }),
      analyst: mentionToken({ id: analyst, name: "Ada Park", type: "AGENT" }),
      squad: mentionToken({ id: squad, name: "Launch squad", type: "SQUAD" }),
    },
  };
}
