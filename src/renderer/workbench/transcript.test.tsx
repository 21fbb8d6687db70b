/*
 * Tests the shared transcript as the renderer shows it, from stored history entries to the text
 * and links on the page. Most cases build a TranscriptHistory over an array through connect,
 * render Transcript on it, and compare what the page says. The first two skip rendering and check
 * how signals, deltas and page reads combine. Later ones render AgentMarkdown alone, with view
 * wrapping element trees in the fenced block that the structured views are read from.
 */
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchHistoryPageRequest } from "@corvane/client-sdk/workbench/historyPages.ts";
import { UNLISTED_FILES_FIELD } from "@corvane/client-sdk/workbench/outputFiles.ts";
import type { WorkbenchOutputFile } from "@corvane/client-sdk/workbench/outputs.ts";
import { ViewHostContext } from "@corvane/product-ui/structuredViews/viewContext.ts";
import { AgentMarkdown } from "@corvane/product-ui/transcript/AgentMarkdown.tsx";
import { TranscriptHistory } from "@corvane/product-ui/transcript/history/transcriptHistory.ts";
import { Transcript } from "@corvane/product-ui/transcript/Transcript.tsx";
import type { ChangeSignal, HistorySignal } from "@corvane/product-ui/transcript/types.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { pageText, screen, show, user } from "../testing/page.tsx";

/**
 * The text names the sequence, so a missing, repeated or misplaced entry shows up when whole lists
 * are compared.
 */
const answer = (sequence: number, text = `answer ${sequence}`): StructuredHistoryEntry => ({
  kind: "agent-message",
  sequence,
  at: 1,
  text,
});

const NO_OUTPUTS = {
  revision: 1,
  capturedAt: 1,
  freshness: "completed" as const,
  files: [],
  subagents: [],
  processes: [],
  browsers: [],
  sources: [],
};

/** A history over `stored`, with the host's two kinds of signal. */
async function connect(stored: StructuredHistoryEntry[]) {
  const listeners: { change?: (signal: ChangeSignal) => void; delta?: (signal: HistorySignal) => void } = {};
  // Pages backwards like the host: it takes the entries below beforeSequence and returns the last
  // `limit` of them. With 70 stored and no arguments beyond the defaults, that is 41 to 70, and
  // hasMoreBefore is true because 70 exceeds 30. The clone keeps the history from sharing objects
  // with `stored`.
  const historyPage = vi.fn(
    async (_id: string, { limit = 30, beforeSequence = Infinity }: WorkbenchHistoryPageRequest) => {
      const before = stored.filter(({ sequence }) => sequence < beforeSequence);
      return {
        entries: structuredClone(before.slice(-limit)),
        hasMoreBefore: before.length > limit,
        hasMoreAfter: false,
        total: stored.length,
      };
    },
  );
  const history = new TranscriptHistory("s");
  onTestFinished(
    history.connect({
      historyPage,
      subscribe: (listener) => ((listeners.change = listener), () => {}),
      subscribeHistoryDeltas: (listener) => ((listeners.delta = listener), () => {}),
    }),
  );
  await history.refresh();
  // Stores the entry first, so that a read set off by either signal finds it. The index is
  // sequence - 1, which requires stored sequences to start at 1 without gaps. With isStreamed
  // false no delta is sent, and the change signal alone tells that something is new, so the text
  // can be had only by reading a page.
  const save = (historyRevision: number, entry: StructuredHistoryEntry, isStreamed = true) => {
    stored[entry.sequence - 1] = entry;
    if (isStreamed) listeners.delta?.({ sessionId: "s", historyRevision, entry });
    listeners.change?.({ sessionId: "s", areas: ["history"], historyRevision });
  };
  return { history, historyPage, save, entries: () => history.getSnapshot().entries };
}

// Timers are faked because reads may wait on one: advancing by 1000 ms gives a delayed read its
// chance before the calls are checked.
test("deltas in sequence cause no read, and an answer too large for a delta still appears whole", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { historyPage, save, entries } = await connect([answer(1)]);
  const [first] = entries();
  save(1, answer(2, "a"));
  await vi.advanceTimersByTimeAsync(1000);
  // Forgets the reads made by connecting and by the first save, so the empty call list below
  // speaks for revision 2 alone.
  historyPage.mockClear();
  save(2, answer(2, "ab"));
  await vi.advanceTimersByTimeAsync(1000);
  expect([entries()[1], historyPage.mock.calls]).toEqual([answer(2, "ab"), []]);
  save(3, answer(2, "the whole answer"), false);
  await vi.advanceTimersByTimeAsync(1000);
  expect(entries()[1]).toEqual(answer(2, "the whole answer"));
  // Compares identity, not content. Pages are cloned, so the history itself has to keep the object
  // of an unchanged entry across reads.
  expect(entries()[0]).toBe(first);
});

test("a window that fell behind catches up without a hole, and a slow read loses no delta", async () => {
  const stored = Array.from({ length: 70 }, (_, index) => answer(index + 1));
  const { history, historyPage, save, entries } = await connect(stored);
  // The store grows from 70 to 190 entries without a signal. A newest page of the default 30 would
  // start at 161 and leave a hole after 70, so the refresh has to read further back, even while
  // loadOlder runs beside it.
  stored.push(...Array.from({ length: 120 }, (_, index) => answer(index + 71)));
  await Promise.all([history.refresh(), history.loadOlder()]);
  expect(entries()).toEqual(stored);
  // Sends the delta from inside the read: "newer" arrives with revision 9 before the page holding
  // "older" returns. The late page must not overwrite it.
  historyPage.mockImplementationOnce(async () => {
    save(9, answer(190, "newer"));
    return { entries: [answer(190, "older")], hasMoreBefore: true, hasMoreAfter: false, total: 190 };
  });
  await history.refresh();
  expect(entries().at(-1)).toEqual(answer(190, "newer"));
});

test("shows grouped steps, a diff, and failures in the user's language", async () => {
  // The given fields are spread last, so they replace the defaults; a plain call is a completed
  // read.
  const call = (sequence: number, fields: object): StructuredHistoryEntry => ({
    kind: "tool",
    sequence,
    at: 1,
    toolCall: {
      id: String(sequence),
      title: "标题",
      kind: "read",
      status: "completed",
      input: { path: `${sequence}.md` },
      ...fields,
    },
  });
  // Titles and messages are stored in Chinese, and the page may show no Han character. The words
  // on screen therefore have to come from the kind, status, input and error codes. The first two
  // calls are both reads next to each other, which gives "Read 2 items".
  const { history } = await connect([
    call(1, {}),
    call(2, {}),
    call(3, { kind: "edit", input: { path: "a.md", old: "before", new: "after" } }),
    call(4, { status: "failed", output: { errorCode: "TOOL_FILE_NOT_FOUND" }, content: ["找不到"] }),
    { kind: "status", sequence: 5, at: 1, message: "CLI 已启动" },
    { kind: "error", sequence: 6, at: 1, message: "连接失败", code: "network" },
  ]);
  const onRetry = vi.fn();
  await show(
    <Transcript history={history} running={false} actions={{}} directory={undefined} onRetry={onRetry} />,
  );
  expect(pageText()).toMatch(/Read 2 items.*Edit a\.md\+1 −1.*was not found.*connection was lost/);
  expect(pageText()).not.toMatch(/\p{Script=Han}/u);
  await user.click(screen.getByRole("button", { name: /Edit a\.md/ }));
  expect([screen.getByRole("deletion").textContent, screen.getByRole("insertion").textContent]).toEqual([
    "before",
    "after",
  ]);
  await user.click(screen.getByRole("button", { name: "Try again" }));
  expect(onRetry).toHaveBeenCalledOnce();
});

test("an answer names what it has made and deleted before what it has only moved, and counts all", async () => {
  const command = { id: "1", title: "mv", kind: "execute", status: "completed" } as const;
  // The tool reports 2,000 files that are not in the list of outputs; they have no names, but they
  // must be counted.
  const output = { [UNLISTED_FILES_FIELD]: 2_000 };
  const { history } = await connect([
    answer(1),
    { kind: "tool", sequence: 2, at: 1, toolCall: { ...command, output } },
  ]);
  const changed = (change: WorkbenchOutputFile["change"], path: string) => ({
    id: path,
    path,
    change,
    updatedAt: 1,
    historySequence: 1,
  });
  // The created and deleted files stand after nine moved ones in the input, so their place at the
  // top of the page comes from sorting by change and not from input order.
  const moved = Array.from({ length: 9 }, (_, index) => changed("moved", `photos/${index}.jpg`));
  const outputs = {
    ...NO_OUTPUTS,
    files: [...moved, changed("deleted", "old.md"), changed("created", "report.md")],
  };
  await show(
    <Transcript history={history} running={false} actions={{}} directory={undefined} outputs={outputs} />,
  );
  const files = () => screen.getAllByRole("listitem").map(({ textContent }) => textContent);
  expect(files().slice(0, 2)).toEqual(["report.md Created", "old.md Deleted"]);
  // There are 9 + 1 + 1 = 11 listed files. Six show at first, so 5 listed and 2,000 unlisted ones
  // remain, which makes 2,005. Once opened, the list still ends in a line for the 2,000 without
  // names.
  await user.click(screen.getByRole("button", { name: /^2,?005 more/ }));
  expect(files().at(-2)).toBe("8.jpg Moved");
  expect(files().at(-1)).toMatch(/^2,?000 more/);
});

test("says what to do when a model fails, and how long a busy one is waited for", async () => {
  const now = Date.now();
  // The balance code stands only inside the message, since the entry's own code is just "runtime";
  // the advice has to be found from the text, and the provider's words are kept. The retry is 125
  // seconds away, shown as 2m, and the 5 spare seconds keep a slow render from dropping it to 1m.
  const [message, input] = [
    "余额不足。 (MODEL_BALANCE_EMPTY, model or permission denied: HTTP 402 Insufficient Balance)",
    { code: "MODEL_RATE_LIMITED", retryAt: now + 125_000 },
  ];
  const { history } = await connect([
    { kind: "user-message", sequence: 1, at: now, text: "Go" },
    { kind: "error", sequence: 2, at: now, message, code: "runtime" },
    { kind: "user-message", sequence: 3, at: now, text: "Again" },
    {
      kind: "tool",
      sequence: 4,
      at: now,
      toolCall: {
        id: "w",
        name: "model_reconnect",
        title: "等待",
        kind: "other",
        status: "in_progress",
        input,
      },
    },
  ]);
  await show(<Transcript history={history} running actions={{}} directory={undefined} />);
  expect(pageText()).toMatch(
    /Top up the account.*Insufficient Balance.*rate limit is reached\s*next try in 2m/,
  );
});

test("a file's name shows in the order in which it is written", async () => {
  // U+202E turns the direction of the text after it, so this name would look like invoiceexe.pdf
  // on screen. The expected text is the name with that character gone, which leaves the real
  // ending in sight.
  const attachments = [{ id: "a1", name: "invoice\u202Efdp.exe", mediaType: "text/plain", size: 1 }];
  const { history } = await connect([
    { kind: "user-message", sequence: 1, at: 1, text: "Look", attachments },
  ]);
  await show(<Transcript history={history} running={false} actions={{}} directory={undefined} />);
  expect(pageText()).toContain("invoicefdp.exe");
});

test("a retried turn counts its time from the retry, and what it broke off no longer runs", async () => {
  const now = Date.now();
  // The turn began three hours ago and failed; the retry's answer is dated two minutes ago. The
  // clock must read 2m and not 3h, and the command from before the error must show as not finished
  // although its stored status is still in_progress.
  const failedAt = now - 3 * 3_600_000;
  const { history } = await connect([
    { kind: "user-message", sequence: 1, at: failedAt, text: "Go" },
    {
      kind: "tool",
      sequence: 2,
      at: failedAt,
      toolCall: {
        id: "1",
        title: "Run",
        kind: "execute",
        status: "in_progress",
        input: { command: "sleep 9" },
      },
    },
    { kind: "error", sequence: 3, at: failedAt, message: "Failed" },
    { ...answer(4), at: now - 120_000 },
  ]);
  await show(<Transcript history={history} running actions={{}} directory={undefined} />);
  expect(document.querySelector("[data-slot=working]")?.textContent).toMatch(/^Working2m/);
  expect(pageText()).toContain("Not finished");
});

test("hostile Markdown neither runs nor loads anything", async () => {
  const text =
    "<img src=x onerror=alert(1)>\n\n[a](javascript:alert(1)) [b](data:text/html,x) [c](file://server/x) ![d](https://evil.test/leak)";
  await show(<AgentMarkdown text={text} />);
  expect(document.querySelector("img, script")).toBeNull();
  // One address is left of four: the script, data and file links lose theirs, and the https image
  // becomes a link, so nothing is fetched until someone follows it.
  expect([...document.querySelectorAll("[href]")].map((link) => link.getAttribute("href"))).toEqual([
    "https://evil.test/leak",
  ]);
});

test("the host shows an address before it opens that only an agent knows", async () => {
  // Labels mapped to addresses. The first hides its address, the third leaves out "#key", and the
  // fifth adds a query to what the user typed, so these three are to be marked. The second shows
  // its address in full, the fourth was typed by the user, and the sixth is among the discovered
  // sources, so these are not.
  const links = {
    "The report": "https://evil.test/?d=key",
    "https://evil.test/?d=key": "https://evil.test/?d=key",
    "https://evil.test/": "https://evil.test/#key",
    "What you asked for": "https://typed.test/a",
    "What you asked": "https://typed.test/a?d=key",
    "What was found": "https://found.test/b",
  };
  const text = Object.entries(links).map(([label, address]) => `[${label}](${address})`);
  const { history } = await connect([
    { kind: "user-message", sequence: 1, at: 1, text: "Read typed.test/a, please." },
    answer(2, text.join("\n\n")),
  ]);
  const found = { id: "1", label: "b", sourceType: "url", reference: "https://found.test/b" } as const;
  const outputs = { ...NO_OUTPUTS, sources: [{ ...found, state: "discovered" as const, updatedAt: 1 }] };
  await show(
    <Transcript history={history} running={false} actions={{}} directory={undefined} outputs={outputs} />,
  );
  const shown: string[] = [];
  const stay = (event: Event) => event.preventDefault();
  // Cancels the default action of clicks, so that following a link does not take the test page
  // away.
  addEventListener("click", stay);
  onTestFinished(() => removeEventListener("click", stay));
  for (const link of await screen.findAllByRole("link")) {
    await user.click(link);
    if (link.dataset["composed"] !== undefined) shown.push(link.textContent);
  }
  expect(shown).toEqual(["The report", "https://evil.test/", "What you asked"]);
});

test("streaming keeps the elements that are already there", async () => {
  const table = "Intro\n\n| a | b |\n|---|---|\n| 1 | 2 |\n";
  // The text breaks off inside a table row, as a stream does. The next render completes the row
  // and adds a code block; toBe then demands the very same cell element, so a rebuilt table fails
  // even if its text is equal.
  await show(<AgentMarkdown streaming text={`${table}| 3`} />);
  const cell = screen.getByText("1");
  await show(<AgentMarkdown text={`${table}| 3 | 4 |\n\n\`\`\`js\nlet x\n\`\`\``} />);
  expect(screen.getByText("1")).toBe(cell);
  expect(pageText()).toMatch(/4.*let x/s);
});

/**
 * Puts the elements into a fenced block as JSON. The tree starts at the element with the key
 * "root", and "Fallback" is the text to expect when the view cannot be drawn.
 */
const view = (elements: object) =>
  `\`\`\`cvn-ui\n${JSON.stringify({ version: 1, type: "json-render", id: "ui-1", title: "Form", fallbackText: "Fallback", spec: { root: "root", elements } })}\n\`\`\``;

test("a structured view keeps its state and hands it over", async () => {
  const onData = vi.fn();
  const text = view({
    root: { type: "Stack", children: ["name", "progress", "send"] },
    name: { type: "TextField", props: { name: "a/b", label: "Name" } },
    progress: { type: "Progress", props: { label: "Done", value: 45 } },
    send: { type: "Button", props: { label: "Send" } },
  });
  await show(
    <ViewHostContext value={{ onData }}>
      <AgentMarkdown text={text} />
    </ViewHostContext>,
  );
  await user.type(await screen.findByLabelText("Name"), "Ann");
  await user.click(screen.getByRole("button", { name: "Send" }));
  // The slash belongs to the field's name: the data must have the one key "a/b", not an object `a`
  // with a `b` inside.
  expect(onData).toHaveBeenCalledWith({ "a/b": "Ann" });
  expect(screen.getByRole("progressbar").getAttribute("aria-valuetext")).toBe("45%");
});

test("a table shows numbers as they were given, and a figure all its digits", async () => {
  const text = view({
    root: { type: "Stack", children: ["table", "figure", "uptime"] },
    table: { type: "Table", props: { columns: ["A"], rows: [[2026], [7.1884], [0.00000042], ["card"]] } },
    figure: { type: "Metric", props: { label: "Rate", value: 1234.56789 } },
    uptime: { type: "Progress", props: { label: "Uptime", value: 99.98 } },
  });
  // The 19 digits go in as text after JSON.stringify, because as a JavaScript number they exceed
  // the largest exact integer, 9007199254740991, and would be rounded. The small number is a trap
  // of another kind: 0.00000042 is serialized as 4.2e-7 and must still appear written out.
  await show(<AgentMarkdown text={text.replace('"card"', "6222021234567890123")} />);
  const cells = (await screen.findAllByRole("cell")).map(({ textContent }) => textContent);
  expect(cells).toEqual(["2026", "7.1884", "0.00000042", "6222021234567890123"]);
  expect([screen.getByText("1,234.56789"), screen.getByText("99.98%")]).toHaveLength(2);
});

test("what a view's data says beside the view stands below it", async () => {
  // `spare` is no child of root, so the tree never draws it, and the title is not part of the
  // drawn text either. Both must stand in the note, joined by a dot, without the sentence that the
  // view already shows.
  const drawn = { root: { type: "Text", props: { text: "We pay 10,270 or fallback", title: "a b c d" } } };
  await show(
    <AgentMarkdown
      text={view({ ...drawn, spare: { type: "Text", props: { text: "We may pay 412,000" } } })}
    />,
  );
  expect((await screen.findByText(/412/)).textContent).toBe("a b c d · We may pay 412,000");
  // The third column has no label and is not in the encoding, so the chart has no place for its
  // cell; the sentence must appear below instead.
  const chart = {
    type: "bar",
    title: "Sales",
    columns: [{ id: "a", label: "Quarter" }, { id: "b", label: "Revenue" }, { id: "c" }],
    rows: [["Q1", 3, "We may pay 500,000"]],
    source: { recordCount: 1, excludedRecords: 0 },
    encoding: { x: "a", y: "b" },
  };
  await show(<AgentMarkdown text={`\`\`\`cvn-visualization\n${JSON.stringify(chart)}\n\`\`\``} />);
  expect((await screen.findByText(/500/)).textContent).toBe("We may pay 500,000");
});

// In order: a field named after the prototype, a state path into an inherited member, an element
// that contains itself and would recurse without end, a child found only through inheritance,
// since plain objects inherit "constructor", and an unknown element type.
test.each([
  { root: { type: "TextField", props: { name: "__proto__", label: "x" } } },
  { root: { type: "Text", props: { text: { $state: "/constructor/name" } } } },
  { root: { type: "Stack", children: ["root"] } },
  { root: { type: "Stack", children: ["constructor"] } },
  { root: { type: "script" } },
])("the hostile view %j falls back to its text", async (elements) => {
  await show(<AgentMarkdown text={view(elements)} />);
  expect(await screen.findByText("Fallback")).toBeTruthy();
});
