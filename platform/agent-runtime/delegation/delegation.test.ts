/*
 * Runs whole conversations in which work goes to sub-agents, squads and formal runs, and checks
 * what reaches whom. `worker` gives a delegate a scripted model, `to` puts delegates into a
 * prompt's metadata, and `startConversation` takes the replies of the conversation's own agent,
 * plus a callback that plays the client. A script is used up across the prompts of a test, so the
 * order of prompts has to fit the order of replies. The assertions then read the requests that the
 * models got, the parameters that the callback got, what the user was shown, or the files left in
 * the working folder.
 */
import { randomUUID } from "node:crypto";
import { readdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import type { DelegationLimits } from "@corvane/client-sdk/agents/workers.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { workMessageWorkbenchPrompt } from "@corvane/client-sdk/groupChats/workbenchPrompts.ts";
import { earlierLine } from "@corvane/client-sdk/text/earlierTexts.ts";
import {
  ASKED_BEFORE_MARKER,
  CORVANE_REFRESH_AGENT_DELEGATE_METHOD,
  CORVANE_RUN_AGENT_METHOD,
  MAX_DELEGATE_OUTPUT_LENGTH,
} from "@corvane/client-sdk/workbench/delegates.ts";
import {
  employeeOrchestrationMethod,
  previewEmployeeOrchestrationMethod,
} from "@corvane/client-sdk/workbench/employeeOrchestrations.ts";
import { withEarlierMessages } from "@corvane/client-sdk/workbench/earlierMessages.ts";
import { UNATTENDED_RUN } from "@corvane/client-sdk/automations/prompt.ts";
import { MEETING_HEADING, workbenchSpeechToolContext } from "@corvane/client-sdk/workbench/mediaTools.ts";
import { USER_MESSAGE_MARKER } from "@corvane/client-sdk/workbench/promptContext.ts";
import { timesForModels } from "@corvane/client-sdk/schedules/day.ts";
import { expect, test } from "vitest";
import { permit, startConversation } from "../testing/conversation.ts";
import { END_OF_ANSWER, startModel, streamHeaders, words, type Reply } from "../testing/model.ts";
import { temporaryFolder } from "../testing/runtime.ts";

/**
 * Wide enough for a small dispatch to pass, so a test can override one field and know which limit
 * has stopped the work. A `maxCost` of 0 sets no bound: the first row of the limits table
 * completes with it, although its report costs a dollar a token.
 */
const LIMITS: DelegationLimits = {
  dispatchMode: "AUTO_LOW_RISK",
  maxRiskLevel: "MEDIUM",
  maxDepth: 3,
  maxFanout: 20,
  maxParallel: 4,
  maxTokens: 1_000_000,
  maxCost: 0,
  currency: "USD",
  maxToolCalls: 1000,
  maxWallClock: "PT30M",
};

/**
 * A million per million tokens comes to 1 for each token, so the first reply with any usage is
 * already above a `maxCost` of 0.5.
 */
const A_DOLLAR_A_TOKEN = { mode: "PRICED", inputPerMillion: 1_000_000, outputPerMillion: 1_000_000 };

/** A delegate with a model of its own that gives these replies. */
async function worker(id: string, replies: readonly Reply[], more?: object) {
  // Each call starts a model of its own, so the length of `requests` says how often this one
  // delegate was asked. The array keeps filling while the test runs, so read it after the prompt
  // has ended.
  const { environment, requests } = await startModel(replies);
  const coordinationRuntime = {
    model: id,
    baseUrl: environment.CORVANE_WORKSPACE_MODEL_BASE_URL,
    apiKey: "key",
    providerKind: "CONSERVATIVE",
    contextWindowTokens: 128_000,
    reasoningEffort: "high",
  };
  // Looks at the latest request at the time of the call. Its messages carry the delegate's
  // history, so earlier turns are found in it too. Because it is JSON, a line break shows as a
  // backslash and an n, which is why the patterns match `\\n`. Before the first request it returns
  // undefined.
  const sent = () => JSON.stringify(requests.at(-1)?.messages);
  // `more` comes last so that it can replace a default, for example `workerKind` for a digital
  // employee, as well as add reports or limits.
  return { requests, sent, delegate: { id, name: id, workerKind: "AGENT", coordinationRuntime, ...more } };
}

/** Confirms refreshes and refuses permissions. */
const answer = (method: string, { agentId }: ValueRecord) =>
  method === CORVANE_REFRESH_AGENT_DELEGATE_METHOD
    ? { id: agentId }
    : { outcome: { outcome: "selected", optionId: "reject_once" } };

/**
 * Takes the whole result of `worker`, so a test can pass that on unopened. The locale matters
 * because the assertions compare English texts.
 */
const to = (...workers: { delegate: object }[]) => ({
  delegates: workers.map(({ delegate }) => delegate),
  requester: { locale: "en-US" },
});
/**
 * `more` is spread after the assignments and may replace them: the row for `maxFanout` sends two
 * tasks that way, while the row for the risk only adds a field.
 */
const dispatch = (tool: string, ids: string[], more?: object): Reply => ({
  tool,
  input: { assignments: ids.map((agentId) => ({ agentId, task: "Do it" })), ...more },
});
/**
 * Sends the headers and one piece of text but doesn't end the response. The turn stays open until
 * something else ends it: a steering message, a cancel or a time limit.
 */
const hangs: Reply = (response) => response.writeHead(200, streamHeaders).write(words("Working. "));
/**
 * The file name tells afterwards which calls went through, since the test can list the folder.
 */
const write = (name: string): Reply => ({ tool: "write_file", input: { path: name, content: "x" } });

test("a sub-agent has its own connectors, and of the context that the client sent only what its work needs", async () => {
  // The program is passed to `-e` and has no location of its own to resolve a relative import
  // from, so it gets the server module as a complete file URL.
  const server = pathToFileURL(path.join(import.meta.dirname, "../../../shared/mcp/server.ts"));
  const program = `(await import("${server.href}")).serveTools({ serverInfo: { name: "crm", version: "1" },
    tools: [{ name: "find", description: "", inputSchema: {}, call: async () => "Acme Ltd" }] })`;
  // `--input-type=module` is needed for the top-level `await` in the program. The tool is approved
  // in advance because `answer` rejects permission requests, and the test needs "Acme Ltd" to
  // arrive.
  const crm = {
    name: "crm",
    command: process.execPath,
    args: ["--input-type=module", "-e", program],
    _meta: { "corvane/autoApprove": ["find"] },
  };
  const personalWikiSearchRoot = await temporaryFolder();
  const note = path.join(personalWikiSearchRoot, "a.md");
  await writeFile(note, "PRIVATE note");
  // One reply with two tool calls. The first tries to read the note in the user's wiki folder,
  // whose text must not turn up in the sub-agent's messages; the second has to succeed through its
  // own connector.
  const steps: Reply = [
    { tool: "read_file", input: { path: note } },
    { tool: "mcp__crm__find", input: {} },
  ];
  const sales = await worker("sales", [steps, "Found."], { mcpServers: [crm] });
  const { prompt, offeredTools } = await startConversation(["Hello.", "Bye."], { answer });
  // This turn belongs to the conversation's own agent. The sub-agent asked later should know it by
  // its `displayPrompt`, "Hi", and not by the text with PRIVATE in it.
  await prompt("PRIVATE Hi", { displayPrompt: "Hi" });
  const recording = workbenchSpeechToolContext([{ id: "a1", name: "call.mp3", mediaType: "audio/mpeg" }]);
  const meeting = `${MEETING_HEADING}\n{"text":"We take the Harbour Inn."}`;
  // PRIVATE stands both before and after the marker, so neither half of the prompt may be passed
  // on as it is. What does have to get through is the note that nobody can be asked, the recording
  // and the meeting's text.
  await prompt(
    `${UNATTENDED_RUN}\n\nPRIVATE\n\n${recording}\n\n${meeting}\n\n${USER_MESSAGE_MARKER}\nPRIVATE Look it up`,
    {
      ...to(sales),
      personalWikiSearchRoot,
      displayPrompt: "[@sales](mention://agent/sales) Look it up",
    },
  );
  expect(sales.requests.at(-1)).toMatchObject({ reasoning_effort: "high" });
  expect(sales.sent()).toMatch(/User.{1,20}Hi.*Acme Ltd/);
  expect(sales.sent()).not.toContain("PRIVATE");
  expect(sales.sent()).toMatch(/nobody is there to be asked.*call\.mp3.*Harbour Inn/);
  // Without delegates the turn goes back to the conversation's own agent, which must not have kept
  // the sub-agent's connector among its tools.
  await prompt("Thanks");
  expect(offeredTools()).not.toContain("mcp__crm__find");
});

test("what one agent has found is told as changed to whoever is asked next", async () => {
  const read: Reply = { tool: "read_file", input: { path: "prices.txt" } };
  const sales = await worker("sales", [read, "It is 12."]);
  const buyer = await worker("buyer", ["Then it is 10.", "Yes."]);
  const { cwd, model, prompt } = await startConversation(["It is 10."], { answer });
  // The file holds 12 when `sales` reads it and "10 euros" when `buyer` is asked. `buyer` hasn't
  // read it, but has to learn that the figure in the conversation may be out of date.
  await writeFile(path.join(cwd, "prices.txt"), "12");
  await prompt("What is the price?", to(sales));
  await writeFile(path.join(cwd, "prices.txt"), "10 euros");
  await prompt("And now?", to(buyer));
  const note = /have been saved since.{1,300}prices\.txt/;
  expect(buyer.sent()).toMatch(note);
  await prompt("Are you sure?");
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toMatch(note);
  // The history of `buyer` still holds the note from its first turn, so exactly one match means
  // that the second turn didn't add it again.
  await prompt("Really?", to(buyer));
  expect(buyer.sent().match(new RegExp(note, "g"))).toHaveLength(1);
});

test("only a sub-agent's own commands get its variables, and no output shows a secret", async () => {
  // The secret comes in two parts.
  const command = 'printf "$REGION-${DEPLOY_TOKEN%er22}"; sleep 0.2; echo er22';
  // The shell cuts "er22" off the end of the variable, so "hunt" is printed first and "er22"
  // follows after a pause. Neither piece equals the secret, so hiding it takes both together:
  // "north-hunt" and "er22" become "north-[REDACTED]". For the conversation's own agent both
  // variables are unset, and the same command prints "-er22".
  const run: Reply = { tool: "run_command", input: { command } };
  const commandEnvironment = { REGION: "north", DEPLOY_TOKEN: "hunter22" };
  const release = await worker("release", [run, "Done."], { commandEnvironment });
  const { prompt, toolResults } = await startConversation([run, "Done."], { answer: permit("allow_once") });
  await prompt("Deploy", to(release));
  await prompt("Deploy");
  expect(release.sent()).toContain("north-[REDACTED]\\n");
  expect(toolResults()).toEqual(["-er22\n"]);
});

test("a member that dies or floods costs only its own result", async () => {
  // "x " taken 5000 times is 10,000 characters, and repeating that MAX / 5000 times gives about
  // twice the permitted output. The responsibilities of `good` run to 1400 characters before
  // "Checks expenses.", so finding those last words in the squad's request proves that they
  // weren't cut short.
  const members = await Promise.all([
    worker("dead", [(response) => response.writeHead(400).end()]),
    worker("loud", [
      (response) =>
        response
          .writeHead(200, streamHeaders)
          .end(words("x ".repeat(5000)).repeat(MAX_DELEGATE_OUTPUT_LENGTH / 5000) + END_OF_ANSWER),
    ]),
    worker("good", ["Fine."], { responsibilities: `${"Orders paper. ".repeat(100)}Checks expenses.` }),
  ]);
  const squadRouting = { strategy: "PARALLEL" };
  const directReports = members.map(({ delegate }) => delegate);
  const squad = await worker("squad", [dispatch("squad_dispatch", ["dead", "loud", "good"]), "Summary."], {
    participantType: "SQUAD",
    squadRouting,
    directReports,
  });
  const { prompt, model } = await startConversation([], { answer });
  // Two of three members fail, yet the turn ends normally, because the squad gets their failures
  // as results and still writes its summary.
  expect(await prompt("Go", { ...to(squad), displayPrompt: "<contract>" })).toEqual({
    stopReason: "end_turn",
  });
  expect(members[2].sent()).toMatch(/User.{1,20}<contract>.*Do it/);
  expect(squad.sent()).toMatch(
    /\[failed] @dead.*\[failed] @loud: It produced too much.*\[completed] @good\\nFine/,
  );
  // Whoever isn't known to do something isn't asked for it.
  expect(squad.sent()).toContain("Checks expenses.");
  // The conversation's own agent has no scripted reply here. Its request is recorded all the same,
  // and that is what the next line reads: the squad's summary together with the answer of the
  // member behind it.
  await prompt("What did the last one say?");
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toMatch(/@squad\\nSummary.*@good:\\nFine/);
});

test("a steering message reaches the sub-agent, and a stop ends it", async () => {
  // Two hanging replies, because the steering message makes the sub-agent ask its model a second
  // time while the first response is still open.
  const slow = await worker("slow", [hangs, hangs]);
  const { prompt, runtime, session, model } = await startConversation([]);
  const turn = prompt("Go", to(slow));
  await runtime.until(() => runtime.said().includes("Working"));
  await prompt("In French", { delivery: "steer" });
  // Splitting at "Working" gives three parts once the word has been said twice, so this waits for
  // the second request. Checking `sent()` earlier could still see the first one, without "In
  // French".
  await runtime.until(() => runtime.said().split("Working").length > 2);
  expect([slow.sent().includes("In French"), model.requests.length]).toEqual([true, 0]);
  runtime.notify("session/cancel", { sessionId: session });
  expect(await turn).toMatchObject({ stopReason: "cancelled" });
  const next = await worker("next", ["Fine."]);
  // What the stopped sub-agent had written so far isn't lost: the next delegate and then the
  // conversation's own agent both find it in their history.
  await prompt("Go on from there", to(next));
  expect(next.sent()).toMatch(/slow.{1,20}Working/);
  await prompt("And you?");
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toMatch(/\[stopped] @slow.*Working/);
});

test("a sub-agent that waits for its provider shows it, and the conversation can be stopped", async () => {
  // The provider asks for a wait of 600 seconds, far longer than the test can last. It therefore
  // ends only if the cancel also breaks off the wait between two attempts.
  const busy = await worker("busy", [
    (response) => response.writeHead(429, { "retry-after": "600" }).end("{}"),
  ]);
  const { prompt, runtime, session } = await startConversation([]);
  const turn = prompt("Go", to(busy));
  await runtime.until(() => runtime.toolCalls.some(({ name }) => name === "model_wait"));
  expect(runtime.toolCalls.at(-1)).toMatchObject({
    title: "Waiting: the provider's rate limit is reached",
    input: { code: "MODEL_RATE_LIMITED" },
  });
  runtime.notify("session/cancel", { sessionId: session });
  expect(await turn).toMatchObject({ stopReason: "cancelled" });
});

test("a sub-agent's question is answered after a restart; a failed hand-over can be repeated", async () => {
  const question = { tool: "request_user_input", input: { questions: [{ question: "For whom?" }] } };
  const fails: Reply = (response) => response.writeHead(400).end();
  // The replies in order: the first prompt gets the question, "Staff" and "Delegate again" each
  // meet a failure, and "Go on." gets the text. Both failures leave the conversation waiting for
  // the user, who can then have the task repeated.
  const writer = await worker("writer", [question, fails, fails, "Written."]);
  const { prompt, runtime, session, cwd, settings, model } = await startConversation([]);
  const waits = { _meta: { corvane: { awaitingUserInput: true } } };
  expect(await prompt("Write it", to(writer))).toMatchObject(waits);
  // Loading the session again makes it rely on what was stored, so the open question has to be
  // part of that for "Staff" to reach the writer with the task and the question.
  await runtime.call("session/load", {
    sessionId: session,
    cwd,
    _meta: { corvane: { runtimeEnvironment: settings } },
  });
  // The writer is a participant here and not a delegate, so nothing in these prompts chooses it.
  // They reach it because the conversation remembers whose question or failure is open.
  const later = { participants: [writer.delegate], requester: { locale: "en-US" } };
  expect(await prompt("Staff", later)).toMatchObject(waits);
  // Where only the question is shown, it says why.
  expect(JSON.stringify(runtime.toolCalls.at(-1))).toMatch(/couldn't finish the work: .{20}/);
  expect(writer.sent()).toMatch(/Write it.*For whom.*Staff/);
  expect(await prompt("Delegate again", later)).toMatchObject(waits);
  await prompt("Go on.", later);
  expect([runtime.said(), model.requests.length]).toEqual(["Written.", 0]);
});

test("the conversation's own agent does what has failed when it is told to, also in a room", async () => {
  const writer = await worker("writer", [(response) => response.writeHead(400).end()]);
  const { prompt, runtime } = await startConversation(["Written."]);
  await prompt("Write it", to(writer));
  // Rooms ask the same ones again.
  await prompt("Have Corvane do it", to(writer));
  // The writer is named as a delegate in the second prompt as well, but its count stays at 1: the
  // user's words outweigh the list, and the conversation's own agent writes the text.
  expect([runtime.said(), writer.requests.length]).toEqual(["Written.", 1]);
});

test.each([
  ["@Ann What are the sales?", false],
  ["[@W](mention://agent/writer), [@Ann](mention://agent/ann): What are the sales?", true],
])("an agent's question isn't answered by what the user writes to another one: %s", async (text, isCall) => {
  const question = { tool: "request_user_input", input: { questions: [{ question: "For whom?" }] } };
  const writer = await worker("writer", [question, question, "Written."]);
  const { prompt, runtime, model } = await startConversation(["Ann, what are the sales?"]);
  const say = (userText: string, more: object) => prompt(userText, { ...more, userText });
  // Ann shares the writer's model, so `writer.requests` counts the calls to either of them. A
  // message that wrongly went to Ann as a sub-agent would show up there too.
  const participants = [writer.delegate, { ...writer.delegate, id: "ann", name: "Ann" }];
  await say("Write it", to(writer));
  // As rooms send it, whose message has asked both.
  await say("For @Ann", { delegates: participants, participants });
  expect(writer.sent()).toContain("For @Ann");
  await say(text, { participants, delegates: isCall ? participants : [] });
  expect([model.requests.length, writer.requests.length, runtime.said()]).toEqual([
    1,
    2,
    "Ann, what are the sales?",
  ]);
});

test("in a room, each of two agents knows every message and the other's answers, and is told none twice", async () => {
  const answers = (name: string) => Array.from({ length: 6 }, (_, index) => `<${name} ${index}>`);
  const workers = [await worker("ada", answers("ada")), await worker("bob", answers("bob"))] as const;
  const { prompt, runtime, session, cwd, settings } = await startConversation([]);
  const said: Parameters<typeof workMessageWorkbenchPrompt>[1][number][] = [];
  const say = (content: string, more?: object) =>
    said.push({
      id: `m${said.length + 1}`,
      senderId: "ann",
      senderName: "Ann",
      senderType: "MEMBER",
      createdAt: "2026-12-31T09:00:00Z",
      content,
      attachments: [],
      ...more,
    });
  for (let question = 0; question < 12; question += 1) {
    // Reloading in the middle checks that the record of what each agent has been told outlives the
    // loaded session. If it were lost, the messages before this point would be told again in the
    // later turns.
    if (question === 7)
      await runtime.call("session/load", {
        sessionId: session,
        cwd,
        _meta: { corvane: { runtimeEnvironment: settings } },
      });
    const asked = workers[question % 2] ?? workers[0];
    say(`<remark ${question}>`);
    // Others may join at any time.
    const people = ["Ann", `Guest ${question}`];
    // The question gets its number before it is added to `said`: it is sent first, and recorded
    // further down under the same id.
    const parts = { id: `m${said.length + 1}`, count: said.length, attached: new Set<string>(), people };
    // As many as a room gives each time.
    const text = workMessageWorkbenchPrompt(`<question ${question}>`, said.slice(-30), parts);
    // A question adds three messages: remark, question and answer. The window of 30 therefore
    // repeats what an agent has already been told, and at question 11 it starts after the first 4
    // of 34 messages. Repeated ones must not be told twice, and the dropped ones must still be
    // known from earlier turns.
    await prompt(text, { ...to(asked), displayPrompt: text });
    // `push` returns the new length, which is also the number in the id of the message just added,
    // so the answer can refer to it.
    const id = say(`<question ${question}>`);
    const { id: senderId } = asked.delegate;
    // The agents take turns, so halving the question's number gives the index of the answer:
    // questions 0 and 1 get answer 0, questions 10 and 11 get answer 5.
    say(`<${senderId} ${question >> 1}>`, { senderId, senderType: "AGENT", replyTo: `m${id}` });
  }
  // There are 36 messages in the end. Ada was last asked at question 10, so she lacks its answer
  // and the three messages of question 11, which makes 4. Bob was asked last and lacks nothing but
  // his own answer. Comparing sorted lists finds a missing message as well as a doubled one.
  for (const [index, { sent }] of workers.entries()) {
    const told = sent().match(/<(?:remark|question|ada|bob) \d+>/g);
    // The last answer of the last one asked came after its request.
    const known = said.map(({ content }) => content).slice(0, index === 0 ? -4 : -1);
    expect(told?.toSorted()).toEqual(known.toSorted());
    expect(sent()).toContain("Thu, 2026-12-31");
    expect(sent()).toContain(`Ann, Guest ${10 + index}`);
  }
});

test("who goes on in a conversation knows all that the user has read there, and whose words it was", async () => {
  // A reply with text as well as a tool call: words that the user reads on the way to the answer.
  // They have to reach later agents too, under the name of whoever wrote them.
  const look = (said: string): Reply => ({ tool: "list_files", input: {}, said });
  const [ada, bob] = await Promise.all([
    worker("ada", [look("<ada's table>"), "<ada's end>", "Yes."]),
    worker("bob", ["Fine.", "Yes."]),
  ]);
  const goOn = { tool: "agent_run", input: { agentId: "bob", task: "Go on" } };
  // The first two replies serve "Begin". The other two are kept for "And now?", which names two
  // delegates and so goes to the conversation's own agent, which calls `bob`.
  const { prompt, model } = await startConversation([look("<own table>"), "<own end>", goOn, "Well."]);
  await prompt("Begin", { displayPrompt: "<contract>" });
  await prompt("Compare", to(ada));
  await prompt("Check it", to(bob));
  expect(bob.sent()).toMatch(
    /Answer.{1,20}<own table>.*Answer.{1,20}<own end>.*ada.{1,20}<ada's table>.*ada.{1,20}<ada's end>/,
  );
  expect(bob.sent().match(/'s table/g)).toHaveLength(1);
  await prompt("And now?", to(ada, bob));
  // Bob's second request comes from that call. The contract is in it once, since he already knew
  // the conversation from his first turn.
  expect([bob.requests.length, bob.sent().match(/<contract>/g)]).toEqual([2, ["<contract>"]]);
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toMatch(
    /@ada\\n<ada's end>.{1,20}What @ada has written.{1,20}<ada's table>/,
  );
});

test("a formal run's question keeps its options, and the answer resumes that run after a restart", async () => {
  // Its model has no replies because a formal run doesn't use it: the run is requested from the
  // client, so the callback's parameters show what was passed on.
  const formal = await worker("formal", [], { prefersFormalRun: true });
  const options = [{ label: "Staff", value: "Staff" }];
  const questions = [{ id: "q", question: "For whom?", options, allowCustom: true, multiple: true }];
  const asked = { output: "For whom?", awaitingUserInput: true, questions, saidBefore: "Staff get less." };
  const attemptId = randomUUID();
  const runs: ValueRecord[] = [];
  const { prompt, runtime, session, cwd, settings } = await startConversation([], {
    // `push` returns the new length, so the first call gets the question and later ones the
    // finished text.
    answer: (_method, params) =>
      runs.push(params) === 1
        ? { attemptId, humanRequestId: "h1", ...asked }
        : { attemptId, output: "Written.", wasAnsweredElsewhere: true },
  });
  await prompt("Write it", to(formal));
  expect(runtime.toolCalls.at(-1)).toMatchObject({ input: { questions } });
  expect(runtime.said()).toContain("Staff get less.");
  await runtime.call("session/load", {
    sessionId: session,
    cwd,
    _meta: { corvane: { runtimeEnvironment: settings } },
  });
  await prompt("Staff", to(formal));
  // The answer goes out bare, as "Staff", because the resumed attempt is named and already has its
  // task. Both ids were received before the reload, so they must have been stored with the
  // session.
  expect(runs[1]).toMatchObject({ resumeAttemptId: attemptId, humanRequestId: "h1", prompt: "Staff" });
  expect(runtime.said()).toContain("Your message wasn't passed on");
});

test("the next order to an agent isn't the answer to a question that the user has stopped", async () => {
  const formal = await worker("formal", [], { prefersFormalRun: true });
  const runs: ValueRecord[] = [];
  const { prompt } = await startConversation([], {
    // The first run asks, the second one doesn't. With `followsStop` the open question is dropped,
    // so "Tidy up" must start a run without the old attempt or the old task.
    answer: (_method, params) => ({
      attemptId: randomUUID(),
      output: "For whom?",
      awaitingUserInput: runs.push(params) === 1,
    }),
  });
  await prompt("Write it", to(formal));
  await prompt("Tidy up", { ...to(formal), followsStop: true });
  expect(runs[1]).not.toHaveProperty("resumeAttemptId");
  expect(runs[1]?.["prompt"]).not.toContain("Write it");
});

test("an automation's run says why its agent couldn't do it, and the next run is no answer to a question", async () => {
  const formal = await worker("formal", [], { prefersFormalRun: true });
  const runs: ValueRecord[] = [];
  // Three ways to end without a result: Monday's run asks with a request id, Tuesday's is blocked
  // without one, and from the third call on `ends` has no entry, so the callback throws.
  const ends = [
    { output: "For whom?", awaitingUserInput: true, humanRequestId: "h1" },
    { output: "The shop is closed.", awaitingUserInput: true },
  ];
  const { prompt, runtime } = await startConversation([], {
    answer(_method, params) {
      const end = ends[runs.push(params) - 1];
      if (!end) throw new Error("AGENT_BUDGET_EXCEEDED");
      return { attemptId: randomUUID(), ...end };
    },
  });
  for (const automationRun of ["monday", "tuesday", "wednesday"])
    await prompt("Order bread", { ...to(formal), automationRun });
  // Monday's and Tuesday's runs were left waiting, yet none of the following runs resumes an
  // attempt, since the next order of an automation isn't a reply from the user.
  expect(runs.map(({ resumeAttemptId }) => resumeAttemptId)).toEqual([undefined, undefined, undefined]);
  await prompt("Go on", { participants: [formal.delegate], requester: { locale: "en-US" } });
  // Wednesday's run failed, so "Go on" from the user repeats its task. The prompt starts with the
  // order itself, not with the user's two words.
  expect(runs[3]?.["prompt"]).toMatch(/^Order bread/);
  expect(runtime.said()).toMatch(
    /The shop is closed\.\n\nCORVANE_RESULT: BLOCKED.+\n\nCORVANE_RESULT: BLOCKED/s,
  );
});

test("of a message that has waited, everybody who works on it reads when it was written", async () => {
  const own = await worker("own", []);
  const formal = await worker("formal", [], { prefersFormalRun: true });
  const runs: ValueRecord[] = [];
  const { model, prompt } = await startConversation([], {
    answer: (_method, params) => ({ attemptId: randomUUID(), output: `${runs.push(params)}` }),
  });
  // 26 hours is longer than any calendar day, even one with a clock change, so the request was
  // written on an earlier date and "tomorrow" would mean the wrong day without the note.
  const writtenAt = Date.now() - 26 * 60 * 60_000;
  const note = `The request was written on ${timesForModels()(writtenAt)}`;
  const read = () => model.requests.at(-1)?.messages.at(-1)?.content;
  await prompt("Remind me tomorrow", { writtenAt });
  expect(read()).toContain(`Remind me tomorrow\n\n(${note}`);
  // The two get the note by different ways: `own` through the messages to its model, `formal` in
  // the prompt of the run that the client is asked for.
  for (const each of [own, formal]) await prompt("Write it by tomorrow", { ...to(each), writtenAt });
  expect(own.sent()).toContain(note);
  expect(runs).toMatchObject([{ prompt: expect.stringContaining(note) as string }]);
  await prompt("Thanks", { writtenAt: Date.now() });
  expect(read()).not.toContain("was written on");
});

test("a worker whose instructions are hidden says what it can't see, or what it can't follow", async () => {
  const prompts: unknown[] = [];
  const { cwd, prompt, runtime, session } = await startConversation([], {
    answer: (_method, params) => {
      prompts.push(params.prompt);
      return { attemptId: randomUUID(), output: "Attach it." };
    },
  });
  await writeFile(path.join(cwd, "report.md"), "x");
  const formal = await worker("formal", [], { prefersFormalRun: true });
  const displayPrompt = "Sum up report.md";
  // The run is unattended, so the worker's prompt has to carry that as well as the hint about the
  // file. It still begins with the user's own words, without the marker.
  const order = `${UNATTENDED_RUN}\n\n${USER_MESSAGE_MARKER}\n${displayPrompt}`;
  await prompt(order, { ...to(formal), displayPrompt });
  expect(runtime.said()).toContain("can't see the files in this conversation's folder");
  expect(prompts[0]).toMatch(
    /^Sum up report.md\n.*ask the user to attach them.*nobody is there to be asked/s,
  );

  // Of 50 files with a limit of 20, numbers 0 to 29 drop out and 30 to 49 remain, which is why the
  // list in the prompt starts with 30.pdf.
  const attached = Array.from({ length: 50 }, (_, index) => ({
    type: "resource_link",
    name: `${index}.pdf`,
    uri: pathToFileURL(path.join(cwd, `${index}.pdf`)).href,
  }));
  await runtime.call("session/prompt", {
    sessionId: session,
    prompt: [{ type: "text", text: "Add up these invoices" }, ...attached],
    _meta: { corvane: to(formal) },
  });
  expect(runtime.said()).toContain(
    "Of the 50 files attached in this conversation, I get at most the latest 20.",
  );
  expect(prompts.at(-1)).toMatch(
    /^Add up these invoices\n.*attached 50 files.*at most the latest 20.*latest request.*: \["30.pdf"/s,
  );

  const directReports = [(await worker("report", [])).delegate];
  await prompt("Go", to(await worker("lead", ["Done."], { prefersFormalRun: true, directReports })));
  expect(runtime.said()).toContain("Add /formal to your message");
});

test("the main agent divides the work of several, and a worker without visible instructions runs formally", async () => {
  const [local, formal] = await Promise.all([
    worker("local", ["Mine."]),
    worker("formal", [], { prefersFormalRun: true }),
  ]);
  const attemptId = "11111111-1111-4111-8111-111111111111";
  // Three calls in one reply. The results must come back in the same order, and the unknown id
  // must fail by itself without spoiling the other two.
  const calls = ["local", "formal", "stranger"].map((agentId) => ({
    tool: "agent_run",
    input: { agentId, task: "Do it" },
  }));
  const { prompt, toolResults, runtime } = await startConversation([calls, "Both are done."], {
    answer: () => ({ attemptId, output: "Theirs.", files: [".made/notes.md"] }),
  });
  const earlier = [{ id: "m1", line: earlierLine("Ann", "<contract>") }];
  const displayPrompt = withEarlierMessages("Check it", { id: "m2", earlier });
  await prompt(displayPrompt, { ...to(local, formal), displayPrompt });
  // The agent may only name in the task what somebody has pasted, in a room also before anybody was asked.
  expect(local.sent()).toMatch(/Ann.{1,20}<contract>.*User.{1,20}Check it.*Do it/);
  expect(toolResults()).toEqual([
    "[completed] @local\nMine.",
    expect.stringMatching(/^\[completed\] @formal\nTheirs\.\n\n.*\.made\/notes\.md/),
    "Failed: stranger is not on your list.",
  ]);
  // Only the formal run has an attempt, so its tool call alone carries the id.
  expect(runtime.toolCalls.map(({ executionAttemptId }) => executionAttemptId)).toEqual([
    undefined,
    attemptId,
    undefined,
  ]);
});

test.each<[Partial<DelegationLimits>, object, RegExp, string[]]>([
  [{}, {}, /\[completed] @report/, ["a", "b"]],
  [{ dispatchMode: "SHADOW" }, {}, /only recorded as proposals/, []],
  [{ dispatchMode: "CONFIRM" }, {}, /didn't allow/, []],
  [{}, { risk: "HIGH" }, /risk above MEDIUM/, []],
  [
    { maxFanout: 1 },
    { assignments: ["report", "other"].map((agentId) => ({ agentId, task: "x" })) },
    /1 more tasks/,
    [],
  ],
  [{ maxToolCalls: 1 }, {}, /limit of tool calls/, ["a"]],
  [{ maxTokens: 1 }, {}, /token limit/, []],
  [{ maxCost: 0.5 }, {}, /cost limit/, []],
])("the limits %o hold for a dispatch with %o", async (limits, input, result, files) => {
  // The files show how far the report got. With one tool call allowed, "a" is written and "b"
  // refused. With one token or half a dollar, the first reply has used up the limit before its
  // call is carried out, so the folder stays empty.
  const report = await worker("report", [write("a"), write("b"), "Done."], { prices: A_DOLLAR_A_TOKEN });
  // The second report shares the first one's model. It is there so that two tasks can be addressed
  // to known ids when just one is allowed.
  const directReports = [report.delegate, { ...report.delegate, id: "other" }];
  const manager = await worker("manager", [dispatch("team_dispatch", ["report"], input), "Over."], {
    directReports,
    delegationLimits: { ...LIMITS, ...limits },
  });
  const { prompt, cwd } = await startConversation([], { answer });
  await prompt("Go", to(manager));
  expect(manager.sent()).toMatch(result);
  expect(await readdir(cwd)).toEqual(files);
});

test("the root's depth and time limits hold further down", async () => {
  const low = await worker("low", []);
  const middle = await worker("middle", [dispatch("team_dispatch", ["low"]), "Alone."], {
    directReports: [low.delegate],
  });
  const slow = await worker("slow", [hangs]);
  const { prompt } = await startConversation([], { answer });
  const lead = (report: typeof low, limits: object) =>
    worker("root", [dispatch("team_dispatch", [report.delegate.id]), "Over."], {
      directReports: [report.delegate],
      delegationLimits: { ...LIMITS, ...limits },
    });
  // With a depth of 1 the root may dispatch to `middle`, but `middle` may not dispatch to `low`.
  // `middle` has no limits of its own, so the refusal must come from the root's.
  await prompt("Go", to(await lead(middle, { maxDepth: 1 })));
  expect([middle.sent().includes("any further"), low.requests.length]).toEqual([true, 0]);
  // 50 milliseconds against a model that doesn't finish its response: the time limit has to end
  // the report. The root still gets that as a result and can go on to its last reply.
  const hurried = await lead(slow, { maxWallClock: "PT0.05S" });
  await prompt("Go", to(hurried));
  expect(hurried.sent()).toContain("time limit is reached");
});

test("only a digital employee can offer to remember what is meant to last", async () => {
  const sentences = ["Ms Berg does the invoices."];
  const offer = { tool: "offer_to_remember", input: { sentences } };
  const employee = await worker("employee", [offer, "Done."], { workerKind: "DIGITAL_EMPLOYEE" });
  const agent = await worker("agent", [offer, "Done."]);
  const { prompt } = await startConversation([]);
  // Both models make the same tool call, so the difference in what they get back depends on the
  // kind of worker and not on what the model tries.
  for (const each of [employee, agent]) await prompt("Ms Berg does the invoices. Write one.", to(each));
  expect(employee.sent()).toContain("whether you may remember it");
  expect(agent.sent()).not.toContain("whether you may remember it");
});

test("an employee's rejected answer is withdrawn and revised", async () => {
  const employee = await worker("employee", ["Fine.", "Rude.", "Polite."], {
    workerKind: "DIGITAL_EMPLOYEE",
  });
  const replyEvaluation = {
    status: "REJECTED",
    code: "EMPLOYEE_REPLY_EVALUATION_REJECTED",
    failedReasons: ["Be polite"],
  };
  const evidence: unknown[] = [];
  const briefs: unknown[] = [];
  const { runtime, cwd, settings } = await startConversation([], {
    answer(_method, params) {
      if (params.evidence !== undefined) evidence.push(params.evidence);
      if (params.taskBrief !== undefined) briefs.push(params.taskBrief);
      // One object answers every method, so it holds fields for the judgement and for the
      // employee's context alike. A call without an answer passes too, because undefined isn't
      // "Rude.".
      return { gateId: "g", passed: params.answer !== "Rude.", replyEvaluation, renderedContext: "Be kind." };
    },
  });
  // The capabilities have to be announced before the session is opened, so the test opens a new
  // one instead of using the one from `startConversation`.
  await runtime.call("initialize", {
    clientCapabilities: {
      _meta: {
        corvane: { employeeReplyEvaluation: { version: 1 }, digitalEmployeeContext: { version: 1 } },
      },
    },
  });
  const session = await runtime.open(cwd, settings);
  for (const displayPrompt of ["Check <contract>", "And now?"])
    await runtime.prompt(session, displayPrompt, { ...to(employee), displayPrompt });
  expect(employee.sent()).toContain("Be polite");
  // "Fine." passes for the first prompt. For the second, "Rude." is withdrawn and "Polite." takes
  // its place, which makes three phases for two prompts.
  expect(runtime.extensions("messagePhase")).toEqual(["final_answer", "discarded", "final_answer"]);
  // What comes from an earlier message isn't invented.
  expect(evidence.at(-1)).toContain("<contract>");
  // The reasons for the rejection go to the model for its revision, but they aren't something the
  // user has said, so they must not count as evidence for the new answer.
  expect(evidence.at(-1)).not.toContain("Be polite");
  // What it knows is looked up by what the question goes on from, too.
  expect(briefs).toEqual(["Check <contract>", `And now?${ASKED_BEFORE_MARKER}Check <contract>`]);
});

test("nobody reads what an employee says before it has been judged, its questions neither", async () => {
  const ask = (said: string, question: string) => ({
    tool: "request_user_input",
    said,
    input: { questions: [{ question }] },
  });
  const script = [
    { tool: "list_files", said: "Rude remark.", input: {} },
    ask("Rude offer.", "Which?"),
    ask("Two letters.", "Which?"),
    "Hello there.",
  ];
  const employee = await worker("employee", script, { workerKind: "DIGITAL_EMPLOYEE" });
  const keyHolder = await worker("keys", ["Hello there."], {
    workerKind: "DIGITAL_EMPLOYEE",
    repliesAreJudged: false,
  });
  const read: string[] = [];
  const { runtime, cwd, settings } = await startConversation([], {
    answer(_method, { answer: judged }) {
      // Records what the user could already see at the moment of each judgement. If a text shows
      // up in the record taken for it, it was readable too early.
      if (judged !== undefined) read.push(JSON.stringify(runtime.updates));
      return { gateId: "g", passed: !String(judged).includes("Rude") };
    },
  });
  const corvane = { employeeReplyEvaluation: { version: 1 } };
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane } } });
  const session = await runtime.open(cwd, settings);
  await runtime.prompt(session, "Write", to(employee));
  expect(JSON.stringify(runtime.updates)).toContain("Two letters.");
  await runtime.prompt(session, "The first", { participants: [employee.delegate] });
  expect(JSON.stringify(runtime.updates)).not.toContain("Rude");
  // "Hello there." is with the user by now, but wasn't yet when it was judged.
  expect(read.at(-1)).not.toContain("Hello");
  expect(runtime.said()).toContain("Hello there.");
  // Without criteria it can be read while it is written.
  await runtime.prompt(session, "Write", to(keyHolder));
  expect(read).toHaveLength(4);
  // The last record held no "Hello" before this prompt and holds two now, so it was taken during
  // this prompt, when the new text was already readable. The other one is from the employee
  // before.
  expect(read.at(-1)?.match(/Hello/g)).toHaveLength(2);
});

test.each([
  ["SEQUENTIAL", ["second", "first"], /@first\\nOne.*\[failed] @second/, [1, 1, 0]],
  ["SEQUENTIAL", ["second", "third"], /\[failed] @second.*\[not started] @third/, [0, 1, 0]],
  ["CAPABILITY_MATCH", ["first", "third"], /the one member who fits best/, [0, 0, 0]],
  ["CAPABILITY_MATCH", ["third"], /@third\\nThree/, [0, 0, 1]],
])("a %s squad dispatches to %j", async (strategy, ids, result, calls) => {
  // `second` fails each time it is asked, which shows what a failure does to the members after it.
  const members = await Promise.all([
    worker("first", ["One."]),
    worker("second", [(response) => response.writeHead(400).end()]),
    worker("third", ["Three."]),
  ]);
  const squad = await worker("squad", [dispatch("squad_dispatch", ids), "Summary."], {
    participantType: "SQUAD",
    squadRouting: { strategy },
    directReports: members.map(({ delegate }) => delegate),
  });
  await (await startConversation([], { answer })).prompt("Go", to(squad));
  // In the first row the dispatch names `second` before `first`, but the squad's own order
  // decides: `first` works first, and `second` gets its "One." to build on. In the second row
  // `third` isn't started, because the member before it has failed.
  expect(squad.sent()).toMatch(result);
  expect(members.map(({ requests }) => requests.length)).toEqual(calls);
  expect(members[1].requests.some(({ messages }) => JSON.stringify(messages).includes("One."))).toBe(
    calls[0] === 1,
  );
});

/** As the control plane refuses a call. */
const refuses =
  (code: string): Reply =>
  (response) =>
    response.writeHead(403).end(JSON.stringify({ error: { code, message: code } }));

test.each<[string, Reply, object?]>([
  ["budget for one run", refuses("AGENT_RUN_BUDGET_EXCEEDED")],
  ["budget for this month", refuses("AGENT_BUDGET_EXCEEDED")],
  ["time for one run", hangs, { runBudget: { maxDurationMs: 50 } }],
])("a sub-agent ends when it has spent its %s", async (reason, reply, limits) => {
  // `limits` is undefined in the rows where the provider's refusal ends the run; spreading
  // undefined adds nothing.
  const spender = await worker("spender", [reply, "Done."], limits);
  const { prompt, toolResults, cwd } = await startConversation([
    { tool: "agent_run", input: { agentId: "spender", task: "Do it" } },
    "Over.",
  ]);
  await prompt("Go", { participants: [spender.delegate], requester: { locale: "en-US" } });
  // The supervisor gets the reason as the result of its call and can still finish, and nothing is
  // left behind in the working folder.
  expect([toolResults(), await readdir(cwd)]).toEqual([[expect.stringContaining(reason)], []]);
});

test("what a formal report has used counts against its supervisor's limits", async () => {
  const report = await worker("report", [], { prefersFormalRun: true });
  const once = dispatch("team_dispatch", ["report"]);
  const manager = await worker("manager", [once, once, "Over."], {
    directReports: [report.delegate],
    delegationLimits: { ...LIMITS, maxToolCalls: 2 },
  });
  // The run reports 3 tool calls where 2 are allowed. Its result still arrives, since the usage is
  // known only afterwards, but the second dispatch is refused.
  const result = {
    attemptId: randomUUID(),
    output: "Theirs.",
    usage: { inputTokens: 1, outputTokens: 1, toolCalls: 3 },
  };
  const { prompt } = await startConversation([], {
    answer: (method, params) => (method === CORVANE_RUN_AGENT_METHOD ? result : answer(method, params)),
  });
  await prompt("Go", to(manager));
  expect(manager.sent()).toMatch(/Theirs.*limit of tool calls/);
});

test("an employee runs its own orchestrations, and creates no colleagues", async () => {
  const input = { employeeId: "me", orchestrationId: "o1", input: "December" };
  const filled = { ...input, fields: [{ name: "region", value: "North" }] };
  // The first call lacks the required region and must not start anything; the second one supplies
  // it. So `started` ends up with one entry for two calls.
  const calls = [input, filled].map((each) => ({ tool: "start_orchestration", input: each }));
  const mia = await worker("mia", [...calls, "Here is the report."], { workerKind: "DIGITAL_EMPLOYEE" });
  const requiredFields = [{ name: "region", label: "Region", type: "string" }];
  const started: ValueRecord[] = [];
  const { runtime, cwd, settings } = await startConversation([], {
    answer(method, params) {
      if (method === CORVANE_REFRESH_AGENT_DELEGATE_METHOD) return answer(method, params);
      if (method === previewEmployeeOrchestrationMethod)
        return { name: "Monthly report", snapshotId: "v3", contents: {}, requiredFields };
      // What is neither a refresh, a preview nor a start is taken as a permission request and
      // allowed, or the orchestration wouldn't run.
      if (method !== employeeOrchestrationMethod)
        return { outcome: { outcome: "selected", optionId: "allow_once" } };
      started.push(params);
      return { status: "COMPLETED", result: "Sales rose", files: ["made/report.md"], leftOut: 2 };
    },
  });
  await runtime.call("initialize", {
    clientCapabilities: { _meta: { corvane: { digitalEmployeeControl: { version: 1 } } } },
  });
  await runtime.prompt(await runtime.open(cwd, settings), "The monthly report", to(mia));
  // The model wrote "me" as the employee, but the call goes out with the delegate's own id. The
  // snapshot id is the one from the preview, so what runs is the state that was previewed.
  expect(started).toMatchObject([
    { ...input, fields: { region: "North" }, employeeId: "mia", snapshotId: "v3" },
  ]);
  expect(mia.sent()).toMatch(/Sales rose.*made\/report\.md.*can't go with your answer: 2/);
  // Reads the first request, as the tools are offered before the employee has called any of them.
  const offered = JSON.stringify(mia.requests[0]?.tools);
  expect(offered).toContain("start_orchestration");
  expect(offered).not.toContain("create_digital_employee");
});
