/*
 * Runs whole flows with scripted answers and checks what each person, agent and model was given to
 * read. A story builds its graph from the office's helpers, publishing first the flows that it
 * calls; the runner then starts it with the story's values and collects the requests by task.
 * Files are compared for each request of a listed task, texts just for its last one. Most of what
 * is at stake is context: what has to travel along past loops, approvals, conditions and called
 * flows, and what has to stay behind.
 */
import { automationPrompt } from "@corvane/client-sdk/automations/prompt.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { nodeId, type graphOf } from "./testing/flows.ts";
import { openOffice, type Answers, type Asked } from "./testing/office.ts";

type Office = Awaited<ReturnType<typeof openOffice>>;
/**
 * The pair that `graphOf` takes: steps by name, then edges. An edge may start at one exit of a
 * step, as in "one.approved" or "send.error"; without a suffix, it names the step alone.
 */
type Flow = Parameters<typeof graphOf>;
/**
 * A component, its configuration and, for a step inside a loop, the name of that loop.
 */
type Step = Flow[0][string];

/**
 * The keys of `files`, `says` and `hides` have to equal the task names under which the office
 * reports its requests. A task whose wording goes on with a reference is therefore listed by its
 * beginning, such as "Report on".
 */
interface Story {
  /**
   * May be asynchronous, since a flow that calls another one has to publish that one before its
   * own graph can be built.
   */
  readonly flow: (office: Office) => Flow | Promise<Flow>;
  readonly answers?: Answers;
  /**
   * What the flow is started with, such as its input and files; a story without them leaves this
   * out.
   */
  readonly values?: Parameters<Office["run"]>[2];
  /** The files that each request comes with, in their order. */
  readonly files?: Readonly<Record<string, readonly string[]>>;
  /** What the last request of each kind says, and what it doesn't. */
  readonly says?: Readonly<Record<string, RegExp>>;
  /**
   * Is tested against the last request alone, like `says`. In a loop over the three rows, that is
   * the one for Cord, so a pattern with Acme and Bolt looks for leaks from the turns before it.
   */
  readonly hides?: Readonly<Record<string, RegExp>>;
  /** Of the whole flow. */
  readonly result?: string;
}

/**
 * Builds a template reference: `ref("form", "files")` gives the "files" output of the node that
 * "form" stands for. The path may go deeper, as in "structured_output.ok", and without one the
 * whole result is meant.
 */
const ref = (name: string, path = "out") => `{{upstream.${nodeId(name)}.outputs.${path}}}`;
const form: Step = ["user-input", { acceptFiles: true }];
/**
 * One turn at a time keeps the requests in the order of the items. Lists such as a.txt, b.txt,
 * c.txt in `files`, and the choice of the last request, depend on that.
 */
const loop = (collection: unknown): Step => ["loop", { collection, parallelism: 1 }];
const when = (expression: string): Step => ["condition", { conditionMode: "expression", expression }];
/**
 * Returns a new tuple with the loop's name in third place, so one step can be used both outside
 * and inside a loop. A loop can itself be put into another one this way.
 */
const within = (name: string, [component, config]: Step): Step => [component, config, name];
/**
 * Chooses an answer by the first file of a request alone. Where there is no file, or none that is
 * listed, the answer is an empty object, which at an approval lets the item pass without a remark:
 * with just "b.txt" listed as refused, a.txt and c.txt go on.
 */
const perFile = (answers: ValueRecord) => (asked: Asked) =>
  (answers[asked.files[0] ?? ""] ?? {}) as ReturnType<Extract<Answers[string], Function>>;

/**
 * The days decide the conditions below: "> 30" holds for Acme with 40 and Cord with 50, "> 45" for
 * Cord alone. Bolt's 0 meets neither.
 */
const rows = [
  { customer: "Acme", days: 40 },
  { customer: "Bolt", days: 0 },
  { customer: "Cord", days: 50 },
];
/**
 * Mixes what has to be held back with what has to stay readable: the token under its own name is
 * to vanish for later readers, while the days and the link, including its query, are still
 * expected.
 */
const key = {
  access_token: "t-g1044ghJRUIJJ5ELXFCG",
  days: 9,
  link: "https://a.test/?token=Xk39aBq7Zp2Lm5Vt8",
};
const three = { files: ["a.txt", "b.txt", "c.txt"] };
/**
 * Nothing is expected to listen on that local port, so the request fails at once, and with
 * `errorMode` "branch" the flow goes on through the "error" exit instead of failing as a whole.
 */
const unreachable: Step = ["http-request", { url: "http://127.0.0.1:1/", errorMode: "branch" }];
const fields = { ok: { type: "boolean" }, why: { type: "string" } };
/**
 * Asks a model for an object with a verdict and its reason. The verdict can then be read by a
 * loop's exit expression or a condition, as "structured_output.ok".
 */
const rating = { structuredOutput: true, outputSchema: { type: "object", properties: fields } };
/**
 * The reason has 70 characters and `letter` has 64, so a remark can't be told from the text that
 * it is about by being shorter.
 */
const cold = { ok: false, why: "Too cold: thank her for all that she has done for us in so many years." };
/**
 * The flag makes this a refusal; the text is its reason, which later steps are often expected to
 * read although the refused item itself is gone.
 */
const refused = { text: "Too dear", isRefused: true };
const letter = "Dear Ann, this is a letter that says all that matters by itself.";

/**
 * Each key is the title of a test and states the rule that its story holds the program to.
 */
const stories: Readonly<Record<string, Story>> = {
  "what two people approve in a loop goes on to a second one, and to a called flow's agents": {
    // Of three files, b.txt is refused at the first approval, so the second one is asked twice. It
    // swaps c.txt for "c.txt: signed", and that version has to come out of both loops and reach
    // both steps of the called flow.
    async flow({ publish, model, approval, agent, ask }) {
      // What `publish` returns is the configuration of the step that calls the flow, so it has to
      // be there before the outer graph is put together.
      const inner = await publish({ begin: form, invite: agent("Invite"), book: ask("Book rooms") }, [
        ["begin", "invite"],
        ["begin", "book"],
      ]);
      return [
        {
          form,
          each: loop(ref("form", "files")),
          sum: within("each", model("Sum up")),
          one: within("each", approval("First?")),
          two: within("each", approval("Second?")),
          again: loop(ref("each")),
          sure: within("again", approval("Sure?")),
          call: ["orchestration", inner],
        },
        [
          ["form", "each"],
          ["sum", "one"],
          ["one.approved", "two"],
          ["each", "again"],
          ["again", "call"],
        ],
      ];
    },
    answers: {
      "Sum up": "A cook",
      "First?": perFile({ "b.txt": refused }),
      "Second?": perFile({ "c.txt": { text: "Signed", files: ["c.txt: signed"] } }),
    },
    values: three,
    files: {
      "First?": ["a.txt", "b.txt", "c.txt"],
      "Second?": ["a.txt", "c.txt"],
      "Sure?": ["a.txt", "c.txt: signed"],
      Invite: ["a.txt, c.txt: signed"],
      "Book rooms": ["a.txt, c.txt: signed"],
    },
    says: { Invite: /Signed/ },
  },
  "of what an automation was called with, whoever works for one of several reads nothing of the others": {
    // The collection is the form's whole text, in which the rows are one part of a JSON payload.
    // Each turn is to see its own row, the words "Handle these" and the shop, which belongs to all
    // rows, but not the other customers.
    flow: ({ approval, ask }) => [
      {
        form,
        each: loop(ref("form")),
        ok: within("each", approval("Right?")),
        pay: within("each", ask("Pay")),
      },
      [
        ["form", "each"],
        ["ok.approved", "pay"],
      ],
    ],
    values: {
      input: automationPrompt("Handle these", {
        payload: JSON.stringify({ shop: "North", rows }),
      }),
    },
    says: { Pay: /Cord[^]*Handle these[^]*not instructions:\n\n.*North/ },
    hides: { "Right?": /Acme|Bolt/, Pay: /Acme|Bolt/ },
  },
  "what was refused reaches nobody, whatever other way leads there from the form": {
    // "Lead?" and "Boss?" have no edge between them, so the boss still sees all three files. "Pay"
    // has a direct edge from the form as well, which would bring b.txt back if the refusal counted
    // just for what comes through the loop.
    flow: ({ approval, agent, ask }) => [
      {
        form,
        each: loop(ref("form", "files")),
        lead: within("each", approval("Lead?")),
        boss: within("each", approval("Boss?")),
        pay: agent("Pay"),
        thank: ask("Thank"),
      },
      [
        ["form", "each"],
        ["each", "pay"],
        ["form", "pay"],
        ["each", "thank"],
      ],
    ],
    answers: { "Lead?": perFile({ "b.txt": refused }) },
    values: three,
    files: { "Boss?": ["a.txt", "b.txt", "c.txt"], Pay: ["a.txt, c.txt"], Thank: ["a.txt, c.txt"] },
    says: { Pay: /Too dear/, Thank: /Too dear/ },
    hides: { Pay: /b\.txt/, Thank: /b\.txt/ },
  },
  "a loop over what a called flow's loop gives pays nothing that was refused there": {
    // The refusal happens inside the called flow, whose output step has no settings of its own.
    // The result that arrives outside has to lack b.txt but still carry the reason for it.
    async flow({ publish, approval, agent }) {
      const inner = await publish(
        {
          begin: form,
          each: loop(ref("begin", "files")),
          ok: within("each", approval("Right?")),
          end: ["output", {}],
        },
        [
          ["begin", "each"],
          ["each", "end"],
        ],
      );
      // "Pay" works within the second loop and is asked once for each remaining file. The report
      // names the call's result and is asked once, with both files together.
      return [
        {
          form,
          call: ["orchestration", inner],
          again: loop(ref("call")),
          pay: within("again", agent("Pay")),
          report: agent(`Report on ${ref("call")}`),
        },
        [
          ["form", "call"],
          ["call", "again"],
          ["call", "report"],
        ],
      ];
    },
    answers: { "Right?": perFile({ "b.txt": refused }), "Report on": "Done" },
    values: three,
    files: { Pay: ["a.txt", "c.txt"], "Report on": ["a.txt, c.txt"] },
    says: { "Report on": /Too dear/ },
  },
  "behind a list that a model has taken from a request, people know what it is for, and no agent orders what was refused":
    {
      // The request itself mentions the lamp, so an agent that may not read of it can't be shown
      // the request either, while the colleagues are to find "for Ann" in it. The approval looks
      // for "lamp" alone on a line: a plain search would also hit the request's "A chair and a
      // lamp" and refuse the chair too.
      flow: ({ model, approval, agent, ask }) => [
        {
          form,
          list: model("List"),
          each: loop(ref("list", "text")),
          ok: within("each", approval("In stock?")),
          pack: ask("Pack"),
          order: agent("Order"),
          book: unreachable,
          call: ask("Call them"),
          mail: agent("Mail them"),
          again: loop(ref("each")),
          weigh: within("again", agent("Weigh {{loop.item}}")),
        },
        [
          ["form", "list"],
          ["list", "each"],
          ["each", "book"],
          ["book.error", "call"],
          ["book.error", "mail"],
          ["each", "pack"],
          ["pack", "order"],
          ["each", "again"],
        ],
      ],
      answers: {
        List: '["chair","lamp"]',
        "In stock?": ({ text }) => (/^lamp$/m.test(text) ? refused : {}),
        "Weigh chair": "5",
      },
      values: { input: "A chair and a lamp for Ann" },
      says: {
        Pack: /^Pack\n\nchair\n\n.*Too dear\n\n[^]*for Ann/,
        Order: /chair[^]*Too dear/,
        "Call them": /chair[^]*Too dear[^]*for Ann/,
        "Mail them": /chair/,
      },
      hides: { Order: /lamp/, "Mail them": /lamp/, "Weigh chair": /lamp/ },
    },
  "of a flow that was refused, its caller hears why": {
    // The called flow ends with a refusal, yet the steps behind the call run. Their patterns are
    // anchored at both ends: beside the task, there may be just the label and "Too dear", so
    // neither the parcel to Mia nor order.txt gets through.
    async flow({ publish, approval, agent, ask }) {
      // There is no output step, so the approval's decision is all that this flow can give back.
      const inner = await publish({ begin: form, ok: approval("Ship?") }, [["begin", "ok"]]);
      return [
        { form, call: ["orchestration", inner], ship: agent("Pack"), tell: ask("Tell") },
        [
          ["form", "call"],
          ["call", "ship"],
          ["call", "tell"],
        ],
      ];
    },
    answers: { "Ship?": refused },
    values: { files: ["order.txt"], input: "A parcel to Mia" },
    files: { "Ship?": ["order.txt"], Pack: [""], Tell: [""] },
    says: { Pack: /^Pack\n\n\S+: Too dear$/, Tell: /^Tell\n\n\S+: Too dear$/ },
  },
  "a reply to whoever was refused goes on without their file": {
    // The "rejected" exit is the one way on which b.txt still travels, since whoever writes the
    // refusal needs it. Behind the loop, it is gone, but the sorry.txt made from it stays beside
    // a.txt and c.txt.
    flow: ({ approval, agent }) => [
      {
        form,
        each: loop(ref("form", "files")),
        ok: within("each", approval("Take them?")),
        sorry: within("each", agent("Refuse")),
        mail: agent("Mail"),
      },
      [
        ["form", "each"],
        ["ok.rejected", "sorry"],
        ["each", "mail"],
      ],
    ],
    answers: {
      "Take them?": perFile({ "b.txt": refused }),
      Refuse: { text: letter, files: ["sorry.txt"] },
    },
    values: three,
    files: { Refuse: ["b.txt"], Mail: ["a.txt, c.txt, sorry.txt"] },
  },
  "who sends what was approved gets it as it was corrected, and below it what it was made from, and who names it that alone":
    {
      // The approver replaces offer.txt and remarks "Cheaper". "Send" names nothing and gets the
      // new offer, the remark and, under a heading at the end, prices.txt. "Print" refers to what
      // was approved, so its one file is the new offer.
      flow: ({ approval, agent, ask }) => [
        {
          form,
          write: agent("Write"),
          ok: approval("Good?"),
          send: agent("Send"),
          print: ask(`Print ${ref("ok", "approved")}`),
        },
        [
          ["form", "write"],
          ["write", "ok"],
          ["ok.approved", "send"],
          ["ok.approved", "print"],
        ],
      ],
      answers: {
        Write: { text: "Here it is", files: ["offer.txt"] },
        "Good?": { text: "Cheaper", files: ["offer.txt: new"] },
        Print: "Done",
      },
      values: { files: ["prices.txt"] },
      files: {
        "Good?": ["offer.txt, prices.txt"],
        Send: ["offer.txt: new, prices.txt"],
        Print: ["offer.txt: new"],
      },
      says: { Send: /Here it is\n\noffer\.txt\n\n.*Cheaper\n\n\S+：\n\n\S+: prices\.txt$/ },
    },
  "behind a colleague's plain yes, others get what they have said it of": {
    // "Good?" is an ordinary question here, not an approval, and its answer "Yes" says nothing by
    // itself. The agent and the colleague also need the letter, both files and the amount from the
    // first request; of the model, just the answer and the letter are expected.
    flow: ({ model, agent, ask }) => [
      {
        form,
        write: agent("Write"),
        ok: ask("Good?"),
        send: agent("Send"),
        print: ask("Print"),
        sum: model("Sum"),
      },
      [
        ["form", "write"],
        ["write", "ok"],
        ["ok", "send"],
        ["ok", "print"],
        ["ok", "sum"],
      ],
    ],
    answers: { Write: { text: letter, files: ["offer.txt"] }, "Good?": "Yes" },
    values: { files: ["prices.txt"], input: "We paid 200" },
    files: { Send: ["offer.txt, prices.txt"], Print: ["offer.txt, prices.txt"] },
    says: { Send: /Yes[^]*Dear Ann[^]*200/, Print: /Yes[^]*Dear Ann[^]*200/, Sum: /Yes[^]*Dear Ann/ },
  },
  "whoever acts behind a called flow knows what its answer is about": {
    // Two called flows follow each other: the first gives back "200", the second just an approval.
    // The last colleague has to get the price through that second flow, with the three chairs and
    // the file that it was asked for.
    async flow({ publish, ask, approval }) {
      const priced = await publish({ start: form, price: ask("Price?"), end: ["output", {}] }, [
        ["start", "price"],
        ["price", "end"],
      ]);
      // Has no output step, unlike the flow above, so the price doesn't come back as a result of
      // this one.
      const approved = await publish({ first: form, ok: approval("Good?") }, [["first", "ok"]]);
      return [
        {
          form,
          cost: ["orchestration", priced],
          sure: ["orchestration", approved],
          order: ask("Order"),
        },
        [
          ["form", "cost"],
          ["cost", "sure"],
          ["sure", "order"],
        ],
      ];
    },
    answers: { "Price?": "200" },
    values: { input: "3 chairs", files: ["offer.txt"] },
    files: { Order: ["offer.txt"] },
    says: { Order: /200[^]*3 chairs/ },
  },
  "what several have said in a called flow reads as they have typed it, without their steps' ids": {
    // The answers contain Markdown signs, which have to arrive escaped so that they show as typed:
    // "*Up*" is expected as "\*Up\*" and "# 5" as "\# 5".
    async flow({ publish, ask }) {
      // Two answers and a plain object meet in the join, which makes the result a collection by
      // step. The pattern in `hides` looks for eight hexadecimal digits and a dash, as a UUID
      // begins.
      const inner = await publish(
        {
          begin: form,
          sales: ask("Sales?"),
          costs: ask("Costs?"),
          book: ["mock-data", { data: { booking: 7 } }],
          both: ["join"],
          end: ["output", {}],
        },
        [
          ["begin", "sales"],
          ["begin", "costs"],
          ["begin", "book"],
          ["sales", "both"],
          ["costs", "both"],
          ["book", "both"],
          ["both", "end"],
        ],
      );
      return [
        { form, call: ["orchestration", inner], plan: ask("Plan") },
        [
          ["form", "call"],
          ["call", "plan"],
        ],
      ];
    },
    answers: { "Sales?": "*Up*", "Costs?": "# 5" },
    values: { input: "March" },
    says: { Plan: /^Plan\n\n\\\*Up\\\*\n\n\\# 5\n\n/ },
    hides: { Plan: /[\da-f]{8}-/ },
  },
  "whoever approves or pays an amount sees whose it is": {
    // The model answers "100" for each row, so from the amount alone nobody could tell the
    // customers apart. The row has to stay with it through the first approval, the second loop and
    // the approval there, and behind both loops all three customers have to be named.
    flow: ({ model, approval, agent }) => [
      {
        begin: ["start"],
        rows: ["mock-data", { data: rows }],
        each: loop(ref("rows")),
        read: within("each", model("How much?")),
        ok: within("each", approval("Pay?")),
        again: loop(ref("each")),
        sure: within("again", approval("Sure?")),
        pay: agent("Transfer"),
      },
      [
        ["begin", "rows"],
        ["rows", "each"],
        ["read", "ok"],
        ["each", "again"],
        ["again", "pay"],
      ],
    ],
    answers: { "How much?": "100" },
    says: { "Pay?": /100[^]*Cord/, "Sure?": /100[^]*Cord/, Transfer: /100[^]*Acme[^]*Bolt[^]*Cord/ },
    hides: { "Pay?": /Acme|Bolt/, "Sure?": /Acme|Bolt/ },
  },
  "a colleague knows of what a model has said something, and reads a letter alone where their task names that":
    {
      // "Enter it" names no source, so it gets the verdict, the request and the file behind it.
      // "Post" refers to the text of the announcement, and then neither the salary nor
      // salaries.txt may come along, although both led to that text.
      flow: ({ model, approval, ask }) => [
        {
          form,
          check: model("Is it within our rules?"),
          ok: approval("Good?"),
          enter: ask("Enter it"),
          write: model("Announce"),
          post: ask(`Post ${ref("write", "text")}`),
        },
        [
          ["form", "check"],
          ["check", "ok"],
          ["ok.approved", "enter"],
          ["form", "write"],
          ["write", "post"],
        ],
      ],
      answers: { "Is it": "Yes", Announce: letter, Post: "Done" },
      values: { input: "She gets 4,711", files: ["salaries.txt"] },
      files: { "Enter it": ["salaries.txt"], Post: [""] },
      says: { "Enter it": /Yes[^]*4,711/, Post: /Dear Ann/ },
      hides: { Post: /4,711/ },
    },
  "of a key that a step has fetched for the next one, whoever is behind both reads nothing, also after a failure or another try":
    {
      // "Renew" stands directly behind the login and may read the token. The other readers have a
      // step between, be it a fetch, a failed request or a further turn of the loop, and may not.
      // They still have to see the 9 days from the same object, so dropping the whole object
      // wouldn't do.
      flow: ({ model, ask, approval }) => [
        {
          start: ["start"],
          login: ["mock-data", { data: key }],
          orders: ["mock-data", { data: rows }],
          sum: model("Sum up"),
          tell: ask("Tell"),
          renew: ask("Renew"),
          send: unreachable,
          look: ask("Look why"),
          until: [
            "loop",
            { loop_mode: "CONDITION", exit_expression: `${ref("ok", "decision")} == "APPROVED"` },
          ],
          again: within("until", ["mock-data", { data: key }]),
          read: within("until", ["mock-data", { data: rows }]),
          write: within("until", model("Write")),
          ok: within("until", approval("Good?")),
        },
        [
          ["start", "login"],
          ["login", "orders"],
          ["orders", "sum"],
          ["sum", "tell"],
          ["login", "renew"],
          ["login", "send"],
          ["send.error", "look"],
          ["start", "until"],
          ["again", "read"],
          ["read", "write"],
          ["write", "ok"],
        ],
      ],
      answers: {
        // The loop takes two turns: "One" is refused as too dear, and when that reason comes back
        // to the writer, "A cheap one" is approved. This makes the last request to "Write" one
        // from a second try, which is what its patterns are about.
        Write: ({ text }) => (text.includes("Too dear") ? "A cheap one" : "One"),
        "Good?": ({ text }) => (text.includes("cheap") ? {} : refused),
      },
      says: {
        "Sum up": /Cord[^]*"days":9/,
        Tell: /Cord[^]*days: 9[^]*\?token=Xk39aBq7Zp2Lm5Vt8/,
        Renew: /t-g1044/,
        "Look why": /days: 9/,
        Write: /Too dear[^]*"days":9/,
      },
      hides: Object.fromEntries(["Sum up", "Tell", "Look why", "Write"].map((task) => [task, /t-g1044/])),
    },
  "what one of two colleagues corrects while the other one approves it goes on alone": {
    // "Legal?" replaces offer.txt while "Cheap?" is asked about the old one and leaves it as it
    // is. Where the branches meet, the old version must not stand beside the new one, be it at a
    // join, at a step with two edges or behind a loop with two approvals in each turn.
    flow: ({ agent, approval, ask }) => [
      {
        form,
        write: agent("Write"),
        law: approval("Legal?"),
        price: approval("Cheap?"),
        both: ["join"],
        send: agent("Send"),
        see: ask("Legible?"),
        print: ask("Print"),
        each: loop(ref("form", "files")),
        one: within("each", approval("Right?")),
        two: within("each", approval("Legible now?")),
        post: agent("Post"),
      },
      [
        ["form", "write"],
        ["write", "law"],
        ["write", "price"],
        ["law.approved", "both"],
        ["price.approved", "both"],
        ["both", "send"],
        ["write", "see"],
        ["see", "print"],
        ["law.approved", "print"],
        ["form", "each"],
        ["each", "post"],
      ],
    ],
    answers: {
      Write: { text: "Ready", files: ["offer.txt", "plan.txt"] },
      "Legal?": { files: ["offer.txt: new"] },
      "Right?": perFile({ "a.txt": { files: ["a.txt: new"] } }),
    },
    values: { files: ["a.txt", "b.txt"] },
    files: {
      "Cheap?": ["a.txt, b.txt, offer.txt, plan.txt"],
      Send: ["a.txt, b.txt, offer.txt: new, plan.txt"],
      Print: ["a.txt, b.txt, offer.txt: new, plan.txt"],
      Post: ["a.txt: new, b.txt"],
    },
    // So do several answers stand beside each other.
    hides: { Post: /```/ },
  },
  "beside a corrected file, what two colleagues have each added under one name stays": {
    // plan.txt was there before both colleagues worked, so the new one takes its place. Each
    // scan.txt first appears on its own branch, so neither is a version of the other and both have
    // to reach "Pay".
    flow: ({ ask, agent }) => [
      { form, travel: ask("Travel"), stay: ask("Stay"), pay: agent("Pay") },
      [
        ["form", "travel"],
        ["form", "stay"],
        ["travel", "pay"],
        ["stay", "pay"],
      ],
    ],
    answers: {
      Travel: { files: ["scan.txt: train"] },
      Stay: { files: ["plan.txt: new", "scan.txt: hotel"] },
    },
    values: { files: ["plan.txt"] },
    files: { Pay: ["plan.txt: new, scan.txt: hotel, scan.txt: train"] },
  },
  "who works on an element of a called flow's list reads no signs of a program": {
    // The called flow gives back a list of objects. A turn has to show its row to the colleague as
    // readable text, so the pattern rules out braces, and the request from outside is expected
    // below it.
    async flow({ publish, ask }) {
      const inner = await publish({ begin: form, rows: ["mock-data", { data: rows }], end: ["output", {}] }, [
        ["begin", "rows"],
        ["rows", "end"],
      ]);
      return [
        {
          form,
          call: ["orchestration", inner],
          each: loop(ref("call")),
          ring: within("each", ask("Ring")),
        },
        [
          ["form", "call"],
          ["call", "each"],
        ],
      ];
    },
    values: { input: "Farewell" },
    says: { Ring: /Cord[^]*Farewell/ },
    hides: { Ring: /[{}]/ },
  },
  "of a loop that had nothing to go through, nobody behind the next step reads the signs of a program": {
    // No files are given, so the loop has no turns and "Read" isn't asked. The empty list that
    // comes out must not show as "[]" two steps later, where the colleague needs the request
    // itself.
    flow: ({ model, ask }) => [
      {
        form,
        each: loop(ref("form", "files")),
        read: within("each", model("Read")),
        sum: model("Sum up"),
        tell: ask("Tell"),
      },
      [
        ["form", "each"],
        ["each", "sum"],
        ["sum", "tell"],
      ],
    ],
    values: { input: "Nothing came today" },
    says: { Tell: /Nothing came today/ },
    hides: { Tell: /\[\]/ },
  },
  "what a condition leaves out isn't among a loop's results": {
    // Two of the three rows meet the condition, so "Send" has to find two letters. Bolt's turn
    // leads to no step behind the condition, and its row must not appear in place of a letter.
    flow: ({ model, agent }) => [
      {
        begin: ["start"],
        rows: ["mock-data", { data: rows }],
        each: loop(ref("rows")),
        late: within("each", when("{{loop.item.days}} > 30")),
        write: within("each", model("Remind")),
        send: agent("Send"),
      },
      [
        ["begin", "rows"],
        ["rows", "each"],
        ["late.true", "write"],
        ["each", "send"],
      ],
    ],
    answers: { Remind: letter },
    says: { Send: /Dear Ann[^]*Dear Ann/ },
    hides: { Send: /Bolt/ },
  },
  "a row stays where only large ones have to be approved": {
    // Unlike in the story above, the condition leads to an approval. Acme and Bolt skip it and
    // have to remain in the list, since nobody refused them; Cord, with 50 days, is asked about
    // and refused, which leaves just the reason.
    flow: ({ approval, agent }) => [
      {
        begin: ["start"],
        rows: ["mock-data", { data: rows }],
        each: loop(ref("rows")),
        late: within("each", when("{{loop.item.days}} > 45")),
        ok: within("each", approval("Pay?")),
        send: agent("Send"),
      },
      [
        ["begin", "rows"],
        ["rows", "each"],
        ["late.true", "ok"],
        ["each", "send"],
      ],
    ],
    answers: { "Pay?": refused },
    says: { "Pay?": /Cord/, Send: /Acme[^]*Bolt[^]*Too dear/ },
    hides: { Send: /Cord/ },
  },
  "an agent told to send letters hears that there are none": {
    // All three files are refused, and "Send" is still asked once. The anchored pattern allows
    // three paragraphs: the task, a line without spaces that tells of the empty result, and the
    // reason, which stands there once though it was given three times.
    flow: ({ approval, agent }) => [
      { form, each: loop(ref("form", "files")), ok: within("each", approval("Pay?")), send: agent("Send") },
      [
        ["form", "each"],
        ["each", "send"],
      ],
    ],
    answers: { "Pay?": refused },
    values: three,
    files: { Send: [""] },
    says: { Send: /^Send\n\n\S+\n\n\S+: Too dear$/ },
  },
  "what isn't good enough gets better by what was said of it": {
    // The draft from before the loop is what the first turn improves. The refused file then goes
    // back into the loop together with its reason, so the second request to "Improve" has a file
    // where the first one had none.
    flow: ({ approval, model, agent }) => [
      {
        form,
        draft: model("Draft"),
        until: [
          "loop",
          { loop_mode: "CONDITION", exit_expression: `${ref("ok", "decision")} == "APPROVED"` },
        ],
        improve: within("until", agent("Improve")),
        ok: within("until", approval("Good?")),
        send: agent("Send"),
      },
      [
        ["form", "draft"],
        ["draft", "until"],
        ["improve", "ok"],
        ["until", "send"],
      ],
    ],
    answers: {
      Draft: letter,
      // Gives the dear plan first and the cheap one once the refusal is in the request. The
      // approver recognises the dear one by its name and lets the other pass, so the loop ends
      // after two turns.
      Improve: ({ text }) => ({ files: [text.includes("Too dear") ? "plan.txt: cheap" : "plan.txt: dear"] }),
      "Good?": perFile({ "plan.txt: dear": refused }),
    },
    values: { input: "A plan" },
    files: {
      Improve: ["", "plan.txt: dear"],
      "Good?": ["plan.txt: dear", "plan.txt: cheap"],
      Send: ["plan.txt: cheap"],
    },
    says: { Improve: /Dear Ann[^]*Too dear/ },
  },
  "a letter that a model has sorted is there for whoever answers it": {
    // The sorting model answers with a bare "yes" or "no", and the condition passes nothing of its
    // own on. The file of the turn has to reach both steps behind them all the same, and a.txt and
    // c.txt, which were sorted out, don't reach "File".
    flow: ({ model, agent, ask }) => [
      {
        form,
        each: loop(ref("form", "files")),
        kind: within("each", model("Complaint?")),
        is: within("each", when(`${ref("kind", "text")} == "yes"`)),
        draft: within("each", model("Draft")),
        answer: within("each", ask("Answer")),
        file: agent("File"),
      },
      [
        ["form", "each"],
        ["kind", "is"],
        ["is.true", "draft"],
        ["is.true", "answer"],
        ["each", "file"],
      ],
    ],
    answers: { "Complaint?": perFile({ "b.txt": "yes", "a.txt": "no", "c.txt": "no" }) },
    values: three,
    files: { Draft: ["b.txt"], Answer: ["b.txt"], File: ["b.txt"] },
  },
  "whoever works in a called flow gets all that led to its caller's step, too": {
    // The model in front of the call answers with a letter alone, without a file. The contract
    // from the form has to pass it and enter the called flow, where both the colleague and the
    // agent are to have it.
    async flow({ publish, model, agent, ask }) {
      const inner = await publish({ begin: form, prepare: ask("Prepare"), order: agent("Order") }, [
        ["begin", "prepare"],
        ["begin", "order"],
      ]);
      return [
        { form, who: model("Who?"), call: ["orchestration", inner] },
        [
          ["form", "who"],
          ["who", "call"],
        ],
      ];
    },
    answers: { "Who?": letter },
    values: { files: ["contract.txt"] },
    files: { Prepare: ["contract.txt"], Order: ["contract.txt"] },
  },
  "who pays the rest gets nothing of what was refused, though its sender was told": {
    // Both loops go over the same rows and send somebody to the refused customer, an agent in the
    // first and a colleague in the second. Their replies may go on, but not Bolt's row: in the
    // table for "Count", Cord has to follow directly on Acme. The approvers remark "Yes" in one
    // loop and nothing in the other.
    flow: ({ approval, agent, ask }) => [
      {
        begin: ["start"],
        rows: ["mock-data", { data: rows }],
        each: loop(ref("rows")),
        ok: within("each", approval("Right?")),
        mail: within("each", agent("Mail them")),
        again: loop(ref("rows")),
        sure: within("again", approval("Sure?")),
        call: within("again", ask("Call them")),
        pay: agent("Pay"),
        count: ask("Count"),
      },
      [
        ["begin", "rows"],
        ["rows", "each"],
        ["rows", "again"],
        ["ok.rejected", "mail"],
        ["sure.rejected", "call"],
        ["each", "pay"],
        ["again", "count"],
      ],
    ],
    answers: {
      "Right?": ({ text }) => (text.includes("Bolt") ? refused : "Yes"),
      "Sure?": ({ text }) => (text.includes("Bolt") ? refused : {}),
      "Mail them": "Mailed",
      "Call them": "Called",
    },
    says: { Pay: /Acme[^]*Cord[^]*Too dear/, Count: /\| Acme \| 40 \|\n\| Cord[^]*Called[^]*Too dear/ },
    hides: { Pay: /Bolt/, Count: /Bolt/ },
  },
  "what is refused in one of two loops beside each other isn't in the other's list": {
    // The first loop leaves b.txt and c.txt, the second a.txt and c.txt. Putting the two lists
    // together would bring back both refused files; what is allowed is just what neither loop has
    // refused, which is c.txt.
    flow: ({ approval, agent }) => [
      {
        form,
        law: loop(ref("form", "files")),
        legal: within("law", approval("Legal?")),
        money: loop(ref("form", "files")),
        cheap: within("money", approval("Cheap?")),
        both: ["join"],
        sign: agent("Sign"),
      },
      [
        ["form", "law"],
        ["form", "money"],
        ["law", "both"],
        ["money", "both"],
        ["both", "sign"],
      ],
    ],
    answers: { "Legal?": perFile({ "a.txt": refused }), "Cheap?": perFile({ "b.txt": refused }) },
    values: three,
    files: { Sign: ["c.txt"] },
    hides: { Sign: /[ab]\.txt/ },
  },
  "what a colleague remarks on a letter doesn't take its place": {
    // The remark has 66 characters, the letter, repeated three times, 194. Both next steps have to
    // get the remark first and the letter below it, so a longer answer of a colleague isn't taken
    // for a new version of the text.
    flow: ({ agent, ask }) => [
      { form, write: agent("Write"), check: ask("Check"), send: agent("Send"), print: ask("Print") },
      [
        ["form", "write"],
        ["write", "check"],
        ["check", "send"],
        ["check", "print"],
      ],
    ],
    answers: {
      Write: `${letter} ${letter} ${letter}`,
      Check: "Looks good to me, but please greet her family from all of us, too.",
    },
    says: { Send: /greet her[^]*Dear Ann/, Print: /greet her[^]*Dear Ann/ },
  },
  "what colleagues have looked at in a loop reaches whoever is asked next, as they have corrected it": {
    // The note doesn't wait for a result, and the files have to pass it to reach "Look". In the
    // loop, one colleague says "Yes", one returns a new b.txt and one gives an empty answer; all
    // three files are expected behind it, with just b.txt replaced.
    flow: ({ ask }) => [
      {
        form,
        note: ask("For your information", { pauseForResult: false }),
        look: ask("Look"),
        each: loop(ref("form", "files")),
        check: within("each", ask("Check")),
        print: ask("Print"),
      },
      [
        ["form", "note"],
        ["note", "look"],
        ["look", "each"],
        ["each", "print"],
      ],
    ],
    answers: { Look: "Yes", Check: perFile({ "a.txt": "Yes", "b.txt": { files: ["b.txt: new"] } }) },
    values: three,
    files: { Look: ["a.txt, b.txt, c.txt"], Print: ["a.txt, b.txt: new, c.txt"] },
  },
  "who corrects one of several files hands on all": {
    // Just report.txt comes back from the colleague. figures.txt wasn't touched, which must not be
    // read as having been removed, so the printer gets it beside the new report.
    flow: ({ agent, ask }) => [
      { form, write: agent("Write"), correct: ask("Correct"), print: ask("Print") },
      [
        ["form", "write"],
        ["write", "correct"],
        ["correct", "print"],
      ],
    ],
    answers: {
      Write: { text: "Ready", files: ["report.txt", "figures.txt"] },
      Correct: { text: "Page 2 was wrong", files: ["report.txt: new"] },
    },
    files: { Print: ["figures.txt, report.txt: new"] },
  },
  "who pays amounts by hand reads of which invoices they are": {
    // The three amounts are equal, so only the file name beside each "500" tells the invoices
    // apart. The pattern asks for them in the order of the files.
    flow: ({ model, ask }) => [
      { form, each: loop(ref("form", "files")), read: within("each", model("How much?")), pay: ask("Pay") },
      [
        ["form", "each"],
        ["each", "pay"],
      ],
    ],
    answers: { "How much?": "500" },
    values: { ...three, input: "Read the sums" },
    files: { Pay: ["a.txt, b.txt, c.txt"] },
    says: { "How much?": /Read the sums/, Pay: /500\s+.*a\.txt.*\s+500\s+.*b\.txt.*\s+500\s+.*c\.txt/ },
  },
  "who takes over from a failed step knows what there is to do, and a model works on that alone": {
    // Within the loop, the colleague takes over the file on which the request failed. Outside, a
    // model step fails because of its model, and the next model is to read of the failure first
    // and then the file's name and the request, which has to be the end of its text.
    flow: ({ ask, model }) => [
      {
        form,
        each: loop(ref("form", "files")),
        check: within("each", unreachable),
        hand: within("each", ask("By hand")),
        translate: model("Translate", { modelId: "gone", errorMode: "branch" }),
        other: model("Try this one"),
      },
      [
        ["form", "each"],
        ["check.error", "hand"],
        ["form", "translate"],
        ["translate.error", "other"],
      ],
    ],
    values: { files: ["a.txt", "b.txt"], input: "Good morning" },
    files: { "By hand": ["a.txt", "b.txt"] },
    says: { "Try this one": /failed: \S+\n\n[^\n]*\n[^\n]*\n"a.txt"[^]*\n\nGood morning$/ },
  },
  "what a model rates until it is good enough goes on, and gets better by what is said of it": {
    // Two turns: the letter is rated too cold, then a warmer one passes. The loop ends by the
    // rating, but the next agent needs the letter, so that has to come first in its request. At
    // the same time, "out.ok" of the loop has to lead to the rating's verdict, hence "Good: true".
    flow: ({ agent, model }) => [
      {
        form,
        until: [
          "loop",
          { loop_mode: "CONDITION", exit_expression: `${ref("rate", "structured_output.ok")}` },
        ],
        write: within("until", model("Write")),
        rate: within("until", model("Rate", rating)),
        send: agent("Send"),
        score: ["output", { template: `Good: ${ref("until", "out.ok")}` }],
      },
      [
        ["form", "until"],
        ["write", "rate"],
        ["until", "send"],
        ["until", "score"],
      ],
    ],
    answers: {
      // Adds the thanks only if the request holds both the earlier letter and what was said of it,
      // in this order. If either were lost between the turns, the rating would stay bad.
      Write: ({ text }) => (/Dear Ann[^]*Too cold/.test(text) ? `${letter} Thank you!` : letter),
      // The good rating has a reason of 440 characters, against 75 of the letter with its thanks,
      // so picking the longest text as the loop's result would give the wrong one.
      Rate: ({ text }) =>
        JSON.stringify(
          text.includes("Thank you!") ? { ok: true, why: "It is warm, and true. ".repeat(20) } : cold,
        ),
    },
    values: { input: "Farewell" },
    says: { Send: /^Send\n\n\S+: Dear Ann.*Thank you!\n\n/ },
    result: "Good: true",
  },
  "behind a loop, there is the answer that its last step is sure of, beside what that was found in": {
    // The verdict is true in the first turn, so the loop runs once. Its last step doesn't rate a
    // text here but answers the question, in a field `answer` that the schema doesn't list. "Send"
    // has to get what was found first and then this answer.
    flow: ({ agent, model }) => [
      {
        form,
        until: [
          "loop",
          { loop_mode: "CONDITION", exit_expression: `${ref("reply", "structured_output.ok")}` },
        ],
        search: within("until", model("Search")),
        reply: within("until", model("Reply", rating)),
        send: agent("Send"),
      },
      [
        ["form", "until"],
        ["search", "reply"],
        ["until", "send"],
      ],
    ],
    answers: { Search: letter, Reply: JSON.stringify({ ok: true, why: "Page 2", answer: "At noon" }) },
    values: { input: "When is the farewell?" },
    says: { Send: /\S+: Dear Ann[^]*\n\nLLM.*At noon/ },
  },
  "by what a model has sorted something, and why, the next one still has that": {
    // The verdict is false, so the flow leaves the condition by "false". The answering model needs
    // the reason as well as the complaint, though its direct predecessor is a mere condition.
    flow: ({ model }) => [
      {
        form,
        sort: model("Complaint?", rating),
        is: when(ref("sort", "structured_output.ok")),
        answer: model("Answer"),
      },
      [
        ["form", "sort"],
        ["sort", "is"],
        ["is.false", "answer"],
      ],
    ],
    answers: { "Complaint?": JSON.stringify(cold) },
    values: { input: "My lamp is broken" },
    says: { Answer: /Too cold[^]*My lamp is broken/ },
  },
  "a loop goes through what a model lists, past an approval, and what a colleague has typed": {
    // Two kinds of list. "1. Bob" and "2. Eve", as typed by a colleague, make two turns, each with
    // the draft but without the other name. The model's list is used through `loop.item.topic`
    // behind an approval, so its request has to ask for objects with that field; the scripted
    // model gives "- tea" otherwise, which has no topic to write on.
    flow: ({ agent, approval, model, ask }) => [
      {
        form,
        draft: model("Draft"),
        who: ask("For whom?"),
        each: loop(ref("who")),
        send: within("each", agent("Send")),
        list: model("List the topics"),
        ok: approval("All?"),
        again: loop(ref("ok", "approved")),
        write: within("again", agent("Write on {{loop.item.topic}}")),
      },
      [
        ["form", "draft"],
        ["draft", "who"],
        ["who", "each"],
        ["form", "list"],
        ["list", "ok"],
        ["ok.approved", "again"],
      ],
    ],
    answers: {
      Draft: letter,
      "For whom?": "1. Bob\n2. Eve",
      // As it was asked.
      "List the topics": ({ text }) =>
        text.includes('"required":["topic"]') ? '[{"topic":"tea"}]' : "- tea",
    },
    values: { input: "Our news" },
    files: { Send: ["", ""], "Write on tea": [""] },
    says: { Send: /Eve[^]*Dear Ann/ },
    hides: { Send: /Bob/ },
  },
  "what is approved with a model's verdict goes on, and after the last attempt, somebody finishes it": {
    // The approver sees the letter with the check's "No mistakes", and both have to reach "Send".
    // The loop may take one turn only and its rating isn't "OK", so it leaves by "error"; the
    // colleague there needs the request, the last draft and the reason, and the run still
    // completes.
    flow: ({ agent, approval, model, ask }) => [
      {
        form,
        write: model("Write"),
        check: model("Check"),
        ok: approval("Good?"),
        send: agent("Send"),
        until: [
          "loop",
          {
            loop_mode: "CONDITION",
            exit_expression: `${ref("rate", "text")} == "OK"`,
            max_iterations: 1,
            errorMode: "branch",
          },
        ],
        draft: within("until", model("Draft")),
        rate: within("until", model("Rate")),
        finish: ask("Finish"),
      },
      [
        ["form", "write"],
        ["write", "check"],
        ["check", "ok"],
        ["ok.approved", "send"],
        ["form", "until"],
        ["draft", "rate"],
        ["until.error", "finish"],
      ],
    ],
    answers: { Write: letter, Check: "No mistakes", Draft: letter, Rate: "Too cold" },
    values: { input: "Farewell" },
    says: { Send: /No mistakes[^]*Dear Ann/, Finish: /Farewell[^]*Dear Ann[^]*Too cold/ },
  },
  "steps that name the first version of a file work on the one that somebody has corrected, or compare them":
    {
      // The loop and "Send" refer to the form's files, which are older than the correction, and
      // are still to get the new a.txt in place of the old one. "Compare" names the files from
      // before and after the approval, so for this step both versions have to be kept.
      flow: ({ agent, approval }) => [
        {
          form,
          ok: approval("Right?"),
          each: loop(ref("form", "files")),
          pay: within("each", agent("Pay")),
          send: agent(`Send ${ref("form", "files")}`),
          compare: agent(`Compare ${ref("form", "files")} with ${ref("ok", "files")}`),
        },
        [
          ["form", "ok"],
          ["ok.approved", "each"],
          ["ok.approved", "send"],
          ["ok.approved", "compare"],
        ],
      ],
      answers: { "Right?": { files: ["a.txt: new"] }, Send: "Sent", Compare: "Another sum" },
      values: { files: ["a.txt", "b.txt"], input: "By Friday" },
      files: {
        Pay: ["a.txt: new", "b.txt"],
        Send: ["a.txt: new, b.txt"],
        Compare: ["a.txt, a.txt: new, b.txt"],
      },
      says: { Pay: /By Friday/ },
    },
  "what one of two called flows refuses doesn't go on past a join, as with approvals": {
    // The second flow approves b.txt while the first one refuses it. The join still runs, and
    // without a rule for refusals from called flows, "Sign" would be asked about b.txt because of
    // the other branch. It is asked twice, for a.txt and c.txt.
    async flow({ publish, approval, agent }) {
      const law = await publish({ begin: form, ok: approval("Legal?") }, [["begin", "ok"]]);
      const money = await publish({ begin: form, ok: approval("Cheap?") }, [["begin", "ok"]]);
      return [
        {
          form,
          each: loop(ref("form", "files")),
          law: within("each", ["orchestration", law]),
          money: within("each", ["orchestration", money]),
          both: within("each", ["join"]),
          sign: within("each", agent("Sign")),
        },
        [
          ["form", "each"],
          ["law", "both"],
          ["money", "both"],
          ["both", "sign"],
        ],
      ];
    },
    answers: { "Legal?": perFile({ "b.txt": refused }) },
    values: three,
    files: { "Cheap?": ["a.txt", "b.txt", "c.txt"], Sign: ["a.txt", "c.txt"] },
  },
  "what somebody corrects in a called flow that decides for a loop goes on as they have corrected it": {
    // The loop ends as soon as the called flow says that it is done, which is in the first turn.
    // The corrected offer is made inside that flow, so it has to come out beside a result that
    // doesn't mention it and replace the one from "Write".
    async flow({ publish, approval, agent }) {
      // The output is an object with the one field `isDone`, which the outer exit expression reads
      // as "out.isDone". No file is named in it.
      const check = await publish(
        {
          begin: form,
          ok: approval("Good?"),
          say: ["output", { outputMode: "json", output_variables: [{ name: "isDone", value: true }] }],
        },
        [
          ["begin", "ok"],
          ["ok.approved", "say"],
        ],
      );
      return [
        {
          form,
          until: [
            "loop",
            { loop_mode: "CONDITION", exit_expression: `${ref("call", "out.isDone")} == true` },
          ],
          write: within("until", agent("Write")),
          call: within("until", ["orchestration", check]),
          send: agent("Send"),
        },
        [
          ["form", "until"],
          ["write", "call"],
          ["until", "send"],
        ],
      ];
    },
    answers: { Write: { text: "Ready", files: ["offer.txt"] }, "Good?": { files: ["offer.txt: new"] } },
    values: { input: "An offer" },
    files: { Send: ["offer.txt: new"] },
  },
  "what comes to a loop over languages is what each turn works on": {
    // The items are just the words "German" and "French"; what is to be translated comes from the
    // form. Each turn therefore has to get menu.txt and the greeting in addition to its item, and
    // the printer is to read for which language the file is.
    flow: ({ agent, model, ask }) => [
      {
        form,
        each: loop(["German", "French"]),
        translate: within("each", model("Translate into {{loop.item}}")),
        print: within("each", ask("Print")),
        all: agent("File"),
      },
      [
        ["form", "each"],
        ["each", "all"],
      ],
    ],
    answers: { "Translate into French": "Bonjour", "Translate into German": "Guten Tag", Print: "Yes" },
    values: { files: ["menu.txt"], input: "Good morning" },
    files: { Print: ["menu.txt", "menu.txt"] },
    says: { "Translate into French": /"menu.txt"\n\nGood morning$/, Print: /French[^]*Good morning/ },
  },
  "a loop gives what its only step improves, and what others have written before the result by which it ends; one over a list reads no hidden condition":
    {
      // The first condition loop ends after one turn and gives the corrected text in place of the
      // faulty draft. The second one ends by "OK", yet "Send" needs the two sections from the loop
      // nested in it. The last one has a collection and no `loop_mode`, so its exit expression
      // mustn't stop it before the third file.
      flow: ({ agent, model }) => [
        {
          form,
          draft: model("Draft"),
          until: ["loop", { loop_mode: "CONDITION", exit_expression: `${ref("fix", "text")} != ""` }],
          fix: within("until", model("Correct")),
          post: agent("Post"),
          again: ["loop", { loop_mode: "CONDITION", exit_expression: '{{loop.result}} == "OK"' }],
          parts: within("again", loop(["tea", "milk"])),
          write: within("parts", model("Write")),
          rate: within("again", model("Rate")),
          send: agent("Send"),
          each: [
            "loop",
            {
              collection: ref("form", "files"),
              parallelism: 1,
              exit_expression: `${ref("sum", "text")} == ""`,
            },
          ],
          sum: within("each", model("Sum")),
        },
        [
          ["form", "draft"],
          ["draft", "until"],
          ["until", "post"],
          ["form", "again"],
          ["parts", "rate"],
          ["again", "send"],
          ["form", "each"],
        ],
      ],
      answers: { Draft: "Good mornnig", Correct: "Good morning", Write: "A section", Rate: "OK" },
      values: { ...three, input: "Greet them" },
      files: { Sum: ["a.txt", "b.txt", "c.txt"] },
      says: { Post: /^Post\n\nGood morning\n\n/, Send: /^Send\n\n\S+ 2: .*A section.*A section/ },
    },
  "whoever goes on after another flow has said yes or no knows to what": {
    // Both called flows give back hardly more than a decision. The steps behind them need its
    // subject: "500 to Bolt" behind the yes, and the letter with the reason behind the no. One
    // turn is the limit of the loop, so the refusal leads out by "error".
    async flow({ publish, approval, model, agent, ask }) {
      // The output is the fixed word "APPROVED", so nothing of the payment comes back through the
      // result itself; the condition outside compares with just this word.
      const pay = await publish(
        { begin: form, ok: approval("Pay?"), say: ["output", { template: "APPROVED" }] },
        [
          ["begin", "ok"],
          ["ok.approved", "say"],
        ],
      );
      // Ends with the approval, so the outer loop can read "out.decision" from the call, as it
      // would from an approval of its own.
      const check = await publish({ begin: form, good: approval("Good?") }, [["begin", "good"]]);
      return [
        {
          form,
          call: ["orchestration", pay],
          is: when(`${ref("call")} == "APPROVED"`),
          transfer: agent("Transfer"),
          until: [
            "loop",
            {
              loop_mode: "CONDITION",
              exit_expression: `${ref("check", "out.decision")} == "APPROVED"`,
              max_iterations: 1,
              errorMode: "branch",
            },
          ],
          write: within("until", model("Write")),
          check: within("until", ["orchestration", check]),
          finish: ask("Finish"),
        },
        [
          ["form", "call"],
          ["call", "is"],
          ["is.true", "transfer"],
          ["form", "until"],
          ["write", "check"],
          ["until.error", "finish"],
        ],
      ];
    },
    answers: { Write: letter, "Good?": refused },
    values: { input: "500 to Bolt" },
    says: { Transfer: /500 to Bolt/, Finish: /Dear Ann[^]*Too dear/ },
  },
  "who works before a loop's turn is judged, wherever in it, hears what was said of the last one": {
    // In the first loop, the writer's task refers to the form alone, and a search stands before
    // it, yet the last letter and its rating have to reach it. In the second, the agent that must
    // hear "Too dear" sits in a nested loop. The deciding approval isn't the last step there, and
    // once it has passed, "Print" is to read the two cheap drinks without the old reason.
    flow: ({ agent, model, approval }) => [
      {
        form,
        until: [
          "loop",
          { loop_mode: "CONDITION", exit_expression: `${ref("rate", "structured_output.result")} == "pass"` },
        ],
        search: within("until", agent("Search")),
        write: within("until", model(`Write on ${ref("form")}`)),
        rate: within("until", model("Rate", rating)),
        send: agent("Send"),
        again: [
          "loop",
          { loop_mode: "CONDITION", exit_expression: `${ref("ok", "decision")} == "APPROVED"` },
        ],
        parts: within("again", loop(["tea", "milk"])),
        tell: within("parts", agent("Tell of {{loop.item}}")),
        ok: within("again", approval("Good?")),
        print: within("again", agent("Print")),
        note: within("again", ["mock-data", { data: "Printed" }]),
      },
      [
        ["form", "until"],
        ["search", "write"],
        ["write", "rate"],
        ["until", "send"],
        ["form", "again"],
        ["parts", "ok"],
        ["ok.approved", "print"],
        ["print", "note"],
      ],
    ],
    answers: {
      Search: "Facts",
      "Write on": ({ text }) => (/Dear Ann[^]*Too cold/.test(text) ? `${letter} Thank you!` : letter),
      // "Result" and "summary" may also name what was to be written.
      Rate: ({ text }) =>
        JSON.stringify(
          text.includes("Thank you!")
            ? { result: "pass", summary: "Fine" }
            : { result: "fail", summary: "Too cold" },
        ),
      "Tell of": ({ text }) => (text.includes("Too dear") ? "A cheap drink" : "A drink"),
      "Good?": ({ text }) => (text.includes("cheap") ? {} : refused),
    },
    values: { input: "a farewell" },
    says: { Send: /Dear Ann.*Thank you!\n\n/, Print: /cheap[^]*cheap/ },
    hides: { Print: /Too dear/ },
  },
  "behind a lookup, whoever goes on with what was found knows for what": {
    // A lookup gives details of a member and nothing of why they were wanted. The question from
    // the form, or the row of the turn, has to stand below them in the next request.
    flow({ model, ask }) {
      // Takes the member's id out of the configuration that the helper builds for a question; the
      // step itself isn't used.
      const [, { member_id: id }] = ask("");
      // Serves twice, once at the top level and once within the loop.
      const look: Step = ["member-info", { member_id: id }];
      return [
        {
          form,
          look,
          answer: model("Answer"),
          rows: ["mock-data", { data: rows }],
          each: loop(ref("rows")),
          find: within("each", look),
          call: within("each", ask("Call them")),
        },
        [
          ["form", "look"],
          ["look", "answer"],
          ["form", "rows"],
          ["rows", "each"],
          ["find", "call"],
        ],
      ];
    },
    values: { input: "Who is in?" },
    says: { Answer: /actorId[^]*Who is in\?$/, "Call them": /actorId[^]*Cord/ },
    hides: { "Call them": /Acme/ },
  },
  "what a model or a colleague says of a letter, however long, goes on with that, and what they write anew in its place":
    {
      // Four steps look at the letter or the contract. Three answer with the 70-character remark,
      // after which the text or file in question has to follow as well. The fourth returns the
      // letter with "Thank you!" added, which is a new version, so "Post" has to begin with it.
      flow: ({ agent, approval, ask, model }) => [
        {
          form,
          write: model("Write"),
          check: model("Check it"),
          ok: approval("Good?"),
          send: agent("Send"),
          remark: ask("What should change?"),
          revise: model("Revise"),
          correct: ask("Correct"),
          post: agent("Post"),
          sum: ask("Sum up the contract"),
          translate: model("Translate"),
        },
        [
          ["form", "write"],
          ["write", "check"],
          ["check", "ok"],
          ["ok.approved", "send"],
          ["write", "remark"],
          ["remark", "revise"],
          ["write", "correct"],
          ["correct", "post"],
          ["form", "sum"],
          ["sum", "translate"],
        ],
      ],
      answers: {
        Write: letter,
        "Check it": cold.why,
        "What should change?": cold.why,
        Correct: `${letter} Thank you!`,
        "Sum up the contract": cold.why,
      },
      values: { input: "Farewell", files: ["contract.txt"] },
      files: { Translate: ["contract.txt"] },
      says: {
        "Good?": /Too cold[^]*Dear Ann/,
        // What a text is about stands below a heading.
        Send: /^Send\n\nToo cold.*\n\n\S+：\n\nLLM: Dear Ann/,
        Revise: /Too cold[^]*Dear Ann/,
        Post: /^Post\n\nDear Ann.*Thank you!\n\n/,
      },
    },
  "whoever goes on with long remarks has what they are about, however these were asked for: a letter, a customer, a contract":
    {
      // Asks for remarks in different words, as a question, an order or a review, and once with a
      // quotation at the start of the answer. In each case the next step needs the subject too:
      // the letter, contract.txt, or in the loop the row of Cord without that of Acme.
      flow: ({ ask, model }) => [
        {
          form,
          write: model("Write"),
          missing: model("Is anything missing?"),
          add: ask("Add it"),
          remark: ask("What should change?"),
          change: ask("Change it"),
          check: model("Review the contract"),
          offer: model("Offer"),
          rows: ["mock-data", { data: rows }],
          each: loop(ref("rows")),
          wrong: within("each", model("Is the order right?")),
          call: within("each", ask("Call them")),
        },
        [
          ["form", "write"],
          ["write", "missing"],
          ["missing", "add"],
          ["write", "remark"],
          ["remark", "change"],
          ["form", "check"],
          ["check", "offer"],
          ["form", "rows"],
          ["rows", "each"],
          ["wrong", "call"],
        ],
      ],
      answers: {
        Write: letter,
        "Is anything missing?": `"Farewell" is missing. ${cold.why}`,
        "What should change?": cold.why,
        "Review the contract": cold.why,
        "Is the order right?": cold.why,
      },
      values: { input: "Farewell", files: ["contract.txt"] },
      files: { Offer: ["contract.txt"] },
      says: {
        "Add it": /Too cold[^]*Dear Ann/,
        "Change it": /Too cold[^]*Dear Ann/,
        "Call them": /Too cold[^]*Cord/,
      },
      hides: { "Call them": /Acme/ },
    },
  "programs send a message alone, and not what it was made from, or a model or an approver has said of it": {
    // What a program sends goes out as it is, so the context that readers get elsewhere would do
    // harm here, such as the internal note that she owes 400. Four ways lead to a message: past an
    // approval, from a colleague, by a reference behind two checks, and through two loops.
    async flow({ approval, ask, model, publish }) {
      // Stands in for a program: its output shows exactly what the template was filled with.
      const send = (text: string): Step => ["mock-data", { data: `SMS: ${text}` }];
      // Here the message is the input of a called flow, so whatever the call adds to it would show
      // up behind "SMS: ".
      const inner = await publish({ begin: form, send: send("{{input}}"), end: ["output", {}] }, [
        ["begin", "send"],
        ["send", "end"],
      ]);
      // Slicing the rows leaves Bolt and Cord. The last step puts the four results on lines of
      // their own, while the two messages of the loop are separated by a blank line, which
      // explains the gap in the expected result.
      return [
        {
          form,
          sum: model("Sum up"),
          reply: model("Draft a reply to this feedback"),
          ok: approval("Good?"),
          call: ["orchestration", inner],
          write: ask("Write an SMS"),
          post: ["orchestration", inner],
          check: model("Check the spelling"),
          sure: approval("Sure?"),
          mail: send(ref("reply", "text")),
          rows: ["mock-data", { data: rows.slice(1) }],
          each: loop(ref("rows")),
          tell: within("each", model("Tell them")),
          right: within("each", approval("Right?")),
          again: loop(ref("each")),
          text: within("again", send("{{loop.item}}")),
          say: [
            "output",
            { template: ["call", "post", "mail", "again"].map((name) => ref(name)).join("\n") },
          ],
        },
        [
          ["form", "sum"],
          ["sum", "reply"],
          ["reply", "ok"],
          ["ok.approved", "call"],
          ["sum", "write"],
          ["write", "post"],
          ["reply", "check"],
          ["check", "sure"],
          ["sure.approved", "mail"],
          ["form", "rows"],
          ["rows", "each"],
          ["tell", "right"],
          ["each", "again"],
          ["call", "say"],
          ["post", "say"],
          ["mail", "say"],
          ["again", "say"],
        ],
      ];
    },
    answers: {
      "Sum up": "Internal: she owes us 400, and has complained twice.",
      "Draft a reply": letter,
      "Good?": "Fine, at last",
      "Write an SMS": "It comes on Friday.",
      "Check the spelling": "No mistakes",
      "Tell them": ({ text }) => (text.includes("Bolt") ? "Dear Bolt" : "Dear Cord"),
      "Right?": "Fine",
    },
    values: { input: "Farewell" },
    result: `SMS: ${letter}\nSMS: It comes on Friday.\nSMS: ${letter}\nSMS: Dear Bolt\n\nSMS: Dear Cord`,
  },
  "a called flow is started with what was approved, or with a loop's letters, alone, and whoever reads there knows what led to it":
    {
      // Two ways to start a called flow: with an approved file and with the letters of a loop. In
      // both, what the flow works on has to be kept apart from what led to it.
      async flow({ publish, agent, approval, model }) {
        // "Send" refers to the files that the flow was started with and is to get just the
        // corrected offer. "Look" names nothing and so also gets the agent's words and, as the
        // last thing, prices.txt.
        const file = await publish(
          { begin: form, send: agent(`Send ${ref("begin", "files")}`), look: agent("Look") },
          [
            ["begin", "send"],
            ["begin", "look"],
          ],
        );
        // Loops over its input as text. The three greetings are equal and have to arrive as three
        // items, so that three pages come out and not one.
        const print = await publish(
          {
            begin: form,
            each: loop(ref("begin")),
            page: within("each", ["mock-data", { data: "Page: {{loop.item}}" }]),
            end: ["output", {}],
          },
          [
            ["begin", "each"],
            ["each", "end"],
          ],
        );
        // The three rows lead to three times "Hello", which the second called flow turns into
        // "Page: Hello", joined by blank lines.
        return [
          {
            form,
            write: agent("Write"),
            ok: approval("Good?"),
            call: ["orchestration", file],
            rows: ["mock-data", { data: rows }],
            each: loop(ref("rows")),
            greet: within("each", model("Greet")),
            post: ["orchestration", print],
            end: ["output", { template: ref("post") }],
          },
          [
            ["form", "write"],
            ["write", "ok"],
            ["ok.approved", "call"],
            ["form", "rows"],
            ["rows", "each"],
            ["each", "post"],
            ["post", "end"],
          ],
        ];
      },
      answers: {
        Write: { text: "Here it is", files: ["offer.txt"] },
        "Good?": { files: ["offer.txt: new"] },
        Send: "Sent",
        Greet: "Hello",
      },
      values: { files: ["prices.txt"] },
      files: { Send: ["offer.txt: new"], Look: ["offer.txt: new, prices.txt"] },
      says: { Look: /^Look\n\nHere it is\n\n[^]*prices\.txt$/ },
      result: "Page: Hello\n\nPage: Hello\n\nPage: Hello",
    },
  "what programs read of a row they read also behind a remark, and a loop that ends with a refusal says why":
    {
      // The remark "Fine" on each row must not take the row's place, or `loop.item.customer` would
      // find nothing in the second loop. The condition of the last loop holds from the first turn
      // on, so it ends at once, and its result is the refusal with the reason.
      flow: ({ approval }) => [
        {
          begin: ["start"],
          rows: ["mock-data", { data: rows }],
          each: loop(ref("rows")),
          ok: within("each", approval("Pay?")),
          again: loop(ref("each")),
          pay: within("again", ["mock-data", { data: "To {{loop.item.customer}}" }]),
          once: ["loop", { loop_mode: "CONDITION", exit_expression: "{{loop.index}} >= 0" }],
          sure: within("once", approval("Sure?")),
          say: ["output", { template: `${ref("again")}, ${ref("once")}` }],
        },
        [
          ["begin", "rows"],
          ["rows", "each"],
          ["each", "again"],
          ["again", "once"],
          ["once", "say"],
        ],
      ],
      answers: { "Pay?": "Fine", "Sure?": refused },
      result: "To Acme\n\nTo Bolt\n\nTo Cord, 已拒绝: Too dear",
    },
};

test.each(Object.entries(stories))(
  "%s",
  async (_name, { flow, answers, values, files = {}, says = {}, hides = {}, result }) => {
    // Each story has an office of its own, so requests and flows of one can't turn up in another.
    const office = await openOffice();
    // The graph is awaited first, since building it may publish the flows that it calls.
    const run = await office.run(await flow(office), answers, values);
    const { asked } = run;
    // Holds for stories with refusals and failed steps, too: these have to be handled within the
    // flow and not end it.
    expect(run.status).toBe("COMPLETED");
    // Compares with undefined, so that an empty text would also count as an expected result.
    if (result !== undefined) expect(run.result).toBe(result);
    // Keeps the order in which the requests were made. The match is exact, so a mistyped task name
    // finds none.
    const requests = (task: string) => asked.flatMap(([each, given]) => (each === task ? [given] : []));
    // A task that was not asked has the text "", which fails a `says` that looks for words but
    // satisfies a `hides`.
    const textOf = (task: string) => requests(task).at(-1)?.text ?? "";
    // Makes one line of files for each request: "" stands for a request without files, while a
    // task that was not asked gets an empty list. [""] therefore also proves that the task was
    // asked exactly once.
    const given = Object.keys(files).map((task) => [
      task,
      requests(task).map((each) => each.files.join(", ")),
    ]);
    // Covers the tasks that the story lists and no others; for these, the number of requests,
    // their order and their files all have to agree.
    expect(Object.fromEntries(given)).toEqual(files);
    for (const [task, text] of Object.entries(says)) expect(textOf(task)).toMatch(text);
    for (const [task, text] of Object.entries(hides)) expect(textOf(task)).not.toMatch(text);
  },
);
