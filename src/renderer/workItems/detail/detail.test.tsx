/*
 * Drives the work item page, its drawer and two execution components as a user would, and compares
 * what is on screen with what a fake server has received. Many tests go through `open`, which
 * builds an in-memory server, hands its methods to a fake bridge and renders the page. The
 * returned server object stays live, so a test can change the item, hold back an answer or lose a
 * response while the page is open. The approval card and the reply form are rendered directly with
 * callbacks of their own. Tests about drafts also read or fill localStorage, under item or request
 * ids of their own.
 */
import type { PendingStart } from "@corvane/client-sdk/quickCreate/records.ts";
import type { WorkCollaborationInput } from "@corvane/client-sdk/workItems/collaboration.ts";
import type { WorkItemHumanRequest } from "@corvane/client-sdk/workItems/executions.ts";
import type { WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import { keepFiles } from "@corvane/product-ui/attachments/keptFiles.ts";
import { ExecutionApprovalCard } from "@corvane/product-ui/executions/ExecutionApprovalCard.tsx";
import { HumanRequestReplyForm } from "@corvane/product-ui/executions/HumanRequestReplyForm.tsx";
import { act } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import { createTestHost } from "../../testing/host.ts";
import { fakeBridge } from "../../testing/fakeBridge.ts";
import { button, screen, show, user, waitFor, within } from "../../testing/page.tsx";
import { fakeShell } from "../../testing/route.tsx";
import { WorkItemPage } from "./DesktopWorkItemDetailPage.tsx";
import { EMPTY_RESOURCES } from "./useDetailData.ts";
import { WorkItemDrawer } from "./WorkItemDrawer.tsx";

/**
 * The base that tests spread and override. Its version of 1 matters: the fake `update` accepts a
 * save only if it names the version that the server holds, and then raises it by one.
 */
const ITEM = {
  id: "item",
  identifier: "T-1",
  title: "Budget",
  description: "First",
  status: "TODO",
  priority: "LOW",
  executionLocationPreference: "LOCAL_RUNTIME",
  version: 1,
  updatedAt: "2027-01-01T00:00:00Z",
  acceptanceCriteria: [],
  allowedActions: ["UPDATE", "MOVE", "COMMENT"],
} as unknown as WorkItemDetail;
/**
 * The names run from "Plan 0" to "Plan 100". A first page of up to 100 leaves out the last one,
 * and "Plan 100" is contained in no other name, so a search for it gives exactly one project.
 */
const PROJECTS = Array.from({ length: 101 }, (_, index) => ({ id: `p${index}`, name: `Plan ${index}` }));
const STORED_FILE_ID = "0195a000-0000-7000-8000-000000000001";
const NO_PAGE = { items: [], hasMore: false };

beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));

/**
 * Waits for the button to appear, so a click may directly follow a step that is still rendering.
 * More than one match is an error, which is why tests with equally named buttons look them up
 * themselves.
 */
const click = async (name: string | RegExp) => user.click(await screen.findByRole("button", { name }));

/**
 * Renders `page` at `route` against a new fake server and returns that server. `failures` are used
 * up by reads of the item, `executions` also decide how `collaborate` answers, and `addressed` are
 * the agents that a preview names.
 */
async function open({
  route = "/issues/item",
  failures = [] as string[],
  item = ITEM,
  page = <WorkItemPage />,
  comments = [] as object[],
  executions = [] as object[],
  unstarted = [] as PendingStart[],
  addressed = [] as string[],
} = {}) {
  // The bridge's methods read these properties when they are called, so an assignment made by a
  // test after rendering takes effect with the next call.
  const server = {
    item,
    reads: 0,
    uploads: 0,
    isResponseLost: false,
    inputs: [] as WorkCollaborationInput[],
    children: [] as string[],
    answering: Promise.resolve(),
    started: [] as string[],
  };
  const { bridge } = fakeBridge({
    quickCreate: {
      // Agents that were started meanwhile are left out, so a page that loads this again after
      // starting one no longer lists it.
      loadExecutionPreparation: async () => ({
        unstarted: unstarted.filter(({ assignee }) => !server.started.includes(assignee.id)),
      }),
      finalizeAssignment: async (_workspaceId, _id, _version, { id }) => void server.started.push(id),
    },
    projects: {
      async listPage(_workspaceId, { q = "", pageSize } = {}) {
        const items = PROJECTS.filter(({ name }) => name.includes(q));
        // `total` counts the matches before the page is cut off: without a search it is 101,
        // however few items are returned.
        return { items: items.slice(0, pageSize), total: items.length } as never;
      },
    },
    workItems: {
      async get() {
        // Each read takes the next entry, and a read past the end succeeds. With ["NETWORK"] the
        // first read throws, the second returns the item, and `reads` is 2.
        const failure = failures[server.reads++];
        if (failure) throw new Error(failure);
        return server.item;
      },
      async update(_workspaceId, _id, version, patch) {
        // A save that was based on an older version is refused without touching the item. That is
        // how a test plays a colleague who was faster: it puts an item with version 2 on the
        // server while the page still holds 1.
        if (version !== server.item.version) throw new Error("WORK_VERSION_CONFLICT");
        server.item = { ...server.item, ...(patch as Partial<WorkItemDetail>), version: version + 1 };
        // Thrown only after the item has been replaced, so the caller sees a failure although the
        // change has been stored.
        if (server.isResponseLost) throw new Error("CONTROL_PLANE_UNREACHABLE");
        return server.item;
      },
      delete: async () => undefined as never,
      async createChild(_workspaceId, _id, title) {
        // Holds back each answer until the promise that was set at the time of the call resolves.
        // It is resolved from the start, so only a test that replaces it notices a delay.
        await server.answering;
        // A refused title is not recorded, so `children` holds just the subtasks that were
        // created.
        if (title === "Refused") throw new Error("DOWN");
        server.children.push(title);
        return { ...ITEM, id: title, title };
      },
      loadResources: async () => ({ ...EMPTY_RESOURCES, executions: executions as never }),
      loadCollaboration: async () => ({
        comments: { ...NO_PAGE, items: comments as never },
        timeline: NO_PAGE,
        subscribers: [],
        orchestrationRuns: [],
        currentActorId: "ann",
      }),
      async uploadAttachment(_workspaceId, _id, { fileName, mediaType }) {
        server.uploads += 1;
        // The first upload on each server fails and the later ones succeed, which makes a second
        // attempt observable.
        if (server.uploads === 1) throw new Error("CONTROL_PLANE_UNREACHABLE");
        return { id: STORED_FILE_ID, fileName, mediaType } as never;
      },
      async collaborate(_workspaceId, _id, input) {
        // This answer comes before the input is recorded, so with `addressed` set no preview ends
        // up in `inputs`. Without it, previews are recorded and answered like other commands.
        if (input.command === "preview" && addressed.length > 0)
          return { kind: "success", preview: { authorizedAgentTriggers: addressed } };
        // Recorded before the outcome is decided, so tests can check what was sent even where the
        // call then throws.
        server.inputs.push(input);
        if (executions.length > 0)
          return { kind: "success", agentTriggers: [{ agentId: "analyst", outcome: "ALREADY_RUNNING" }] };
        throw new Error("DOWN");
      },
    },
  });
  const { at, navigation } = fakeShell();
  await show(at(route, page), { bridge, toasts: true });
  // Adds `navigation` to the same object instead of copying it. A copy would cut the test off from
  // the state that the bridge reads and changes.
  return Object.assign(server, { navigation });
}

// The last column is the number of reads. A network failure is followed by a second read that
// succeeds, a missing item is not asked for again, and "%E0" is no valid percent-encoding, so the
// page reports the failure without reading at all.
test.each([
  ["/issues/item", ["NETWORK"], "Budget", 2],
  ["/issues/item", ["WORK_ITEM_NOT_FOUND"], /doesn't exist/, 1],
  ["/issues/%E0", [], "The task couldn't be loaded.", 0],
])("%s after %j", async (route, failures, text, reads) => {
  const server = await open({ route, failures });
  await screen.findByText(text);
  expect(server.reads).toBe(reads);
});

test("a stale save keeps the text, and overwrites the colleague's only on request", async () => {
  const server = await open();
  await click("Edit: Description");
  // The keys go to whatever has the focus, so this also requires that the edit button puts the
  // caret at the end of the text: "First" becomes "First and mine".
  await user.keyboard(" and mine");
  // The page is not told of this change. It learns of it only when its save, still based on
  // version 1, is refused.
  server.item = { ...ITEM, description: "Theirs", version: 2 };
  await click("Save");
  await screen.findByText("Theirs");
  // The colleague's text is on screen by now, but saving again must still not count as consent to
  // overwrite it.
  await click("Save");
  expect(screen.getByRole("textbox", { name: "Description" })).toHaveProperty("value", "First and mine");
  expect(server.item.description).toBe("Theirs");
  await click("Replace it with mine");
  // Version 3 shows that a single save was accepted on top of the colleague's version 2.
  await waitFor(() => expect(server.item).toMatchObject({ description: "First and mine", version: 3 }));
});

test("an edit whose response gets lost is over once the task shows it", async () => {
  const server = await open();
  await click("Edit: Description");
  await user.keyboard(" and second");
  // From here on `update` stores the change and then throws. The page can find out that the save
  // worked only from the item itself.
  server.isResponseLost = true;
  await click("Save");
  await waitFor(() => expect(screen.queryByRole("textbox", { name: "Description" })).toBeNull());
  await screen.findByText("First and second");
  // The field's stored draft has to go as well, or the edit would be offered again although it is
  // done.
  expect(Object.keys(localStorage).filter((key) => key.includes("field:"))).toEqual([]);
});

test("what changed while the page opened is shown once it follows the task", async () => {
  const ids: string[] = [];
  // Created before the page is opened, so that its subscriptions are noted from the first one on.
  const host = createTestHost({
    "realtime:subscribe": ({ subscriptionId }: { subscriptionId: string }) => void ids.push(subscriptionId),
  });
  const server = await open();
  await screen.findByText("Budget");
  server.item = { ...ITEM, title: "Budget 2027", version: 2 };
  // The page subscribes more than once, and the ids don't tell which subscription is which, so
  // every one noted gets the barrier. The execution port answers it by reloading the item if it
  // has changed, which brings in the new title.
  await waitFor(() => expect(ids.length).toBeGreaterThan(1));
  for (const subscriptionId of ids)
    host.push("realtime:message", { workspaceId: "w", subscriptionId, kind: "snapshot_barrier" });
  await screen.findByText("Budget 2027");
});

test("a project beyond the first page is found by its name", async () => {
  const server = await open({ item: { ...ITEM, projectId: "p0", projectName: "Plan 0" } });
  await click(/^Project:/);
  await user.paste("Plan 100");
  await user.click(await screen.findByRole("option", { name: "Plan 100" }));
  await waitFor(() => expect(server.item.projectId).toBe("p100"));
});

test("subtasks are written one after the other, without waiting, and one that is refused comes back", async () => {
  const server = await open();
  await click("Add subtask");
  // Keeps the answers back until all three titles are typed, which proves that the field accepts
  // the next one while earlier ones are under way.
  const answer = Promise.withResolvers<void>();
  server.answering = answer.promise;
  await user.keyboard("Boxes{Enter}Refused{Enter}Van{Enter}");
  answer.resolve();
  // "Van" comes after the refused title and must still be created, so one refusal may not stop
  // those waiting behind it.
  await waitFor(() => expect(server.children).toEqual(["Boxes", "Van"]));
  const field = screen.getByRole<HTMLInputElement>("textbox", { name: "Add subtask" });
  await waitFor(() => expect(field.value).toBe("Refused"));
});

test("a comment that failed stays, and goes again as the same submission", async () => {
  const server = await open();
  await user.click(await screen.findByRole("textbox", { name: "Comment" }));
  await user.paste("Hello");
  await click("Send");
  // With no executions given, `collaborate` records the comment and throws, so the text remains
  // and can be sent once more.
  await click("Send");
  // Previews are recorded here too, because this test names no addressed agents.
  const sent = server.inputs.filter(({ command }) => command === "create");
  // The second entry is compared with the first, so both must carry the same submission id. The
  // array's length is compared too: exactly two attempts.
  expect(sent).toMatchObject([{ blocks: [{ text: "Hello" }], submissionId: expect.any(String) }, sent[0]]);
});

// The page's user is "ann", the `currentActorId` of the fake collaboration. If the agent asked
// her, her reply can be the answer and a ticked box says so. If it asked "bob", there is no box,
// and a message after sending names the wait.
test.each([
  ["ann", "Answer Analyst with it", undefined],
  ["bob", undefined, /^Analyst waits for an answer from .*, and takes this up after/],
])(
  "below the comment whose agent has asked %s, a reply is the answer, or says whose is missing",
  async (requesterId, box, told) => {
    const times = { createdAt: ITEM.updatedAt, updatedAt: ITEM.updatedAt, lastActivityAt: ITEM.updatedAt };
    const comment = {
      ...times,
      id: "c",
      authorId: "ann",
      authorName: "Ann",
      version: 0,
      blocks: [{ kind: "PARAGRAPH", text: "Sum it" }],
      mentions: [],
      attachments: [],
    };
    // Its source points to the comment "c", which ties the waiting run to that thread. The worker
    // id is the same one that `collaborate` reports as already running.
    const run = {
      ...times,
      id: "r",
      workerId: "analyst",
      workerName: "Analyst",
      requesterId,
      version: 1,
      source: { type: "WORK_ITEM_COMMENT", id: "c" },
      state: "AWAITING_INPUT",
      logs: [],
      usage: {},
    };
    await open({ comments: [{ comment, reactions: [] }], executions: [run] });
    await user.click(await screen.findByText("Sum it"));
    await click("Reply");
    await user.click(await screen.findByRole("textbox", { name: "Reply to Ann" }));
    await user.paste("North");
    if (box) await screen.findByRole("checkbox", { name: box, checked: true });
    else expect(screen.queryByRole("checkbox", { name: /Analyst/ })).toBeNull();
    // The comment box of the page can have a "Send" button too, so the first one in document order
    // is taken. `unreachable` fails the test if there is none and removes undefined from the type.
    const send = screen.getAllByRole("button", { name: "Send" })[0] ?? expect.unreachable();
    await user.click(send);
    if (told) await screen.findByText(told);
  },
);

test("an agent that has not begun is started beside its name", async () => {
  const taskCollaboration = { workerIds: ["analyst", "writer"], immediateExecution: false };
  const unstarted = ["analyst", "writer"].map((id) => ({
    creationKey: id,
    assignee: { type: "AGENT" as const, id },
    assigneeName: id,
    conversationExecution: false,
    canFinalize: true,
  }));
  const server = await open({ item: { ...ITEM, taskCollaboration }, unstarted });
  await screen.findByText("analyst hasn't started yet");
  // Both agents have a button named "Start", so only the description tells them apart.
  await user.click(screen.getByRole("button", { name: "Start", description: "writer hasn't started yet" }));
  await waitFor(() => expect(screen.queryByText("writer hasn't started yet")).toBeNull());
  // Starting one agent must not start the other, whose entry is still in the list.
  expect(server.started).toEqual(["writer"]);
});

test("a result that is to be reviewed is accepted at the top of its task", async () => {
  const answer = {
    id: "answer",
    authorId: "analyst",
    authorName: "Analyst",
    authorType: "AGENT",
    answerSource: { attemptId: "run" },
    createdAt: "2027-01-01T00:00:00Z",
    blocks: [{ type: "paragraph", text: "Twelve offers" }],
    attachments: [],
  };
  // The region to be reviewed needs both parts: the item's status and an agent's comment that
  // names the run it came from.
  const server = await open({
    item: { ...ITEM, status: "IN_REVIEW" },
    comments: [{ comment: answer, reactions: [] }],
  });
  const result = within(await screen.findByRole("region", { name: "To review" }));
  result.getByText("Twelve offers");
  await user.click(result.getByRole("button", { name: "Done" }));
  // "Done" saves the new status through `update`, and with the status the region disappears.
  // Waiting for that ensures that the save is through before the server's item is checked.
  await waitFor(() => expect(screen.queryByRole("region", { name: "To review" })).toBeNull());
  expect(server.item.status).toBe("DONE");
});

test("a comment on a finished task starts its agents only if that is ticked", async () => {
  // `addressed` makes the preview name an agent, without which there would be nothing to offer. It
  // also keeps the preview out of `inputs`, so the last check sees the comment alone.
  const server = await open({ item: { ...ITEM, status: "DONE" }, addressed: ["analyst"] });
  await user.click(await screen.findByRole("textbox", { name: "Comment" }));
  await user.paste("And a chart");
  await user.click(await screen.findByRole("checkbox", { name: /work on it/, checked: false }));
  await click("Send");
  await waitFor(() => expect(server.inputs).toMatchObject([{ executionIntent: { mode: "AUTO" } }]));
});

test("an approval is locked until it is authorized again, and sending it back needs a reason", async () => {
  vi.stubGlobal("IntersectionObserver", undefined);
  // Fails on each call, as a host does that wants the authorization renewed first.
  const approve = vi.fn(() => Promise.reject(new Error("LOCAL_CAPABILITY_AUTHORIZATION_REQUIRED")));
  const [deny, reauthorizeApproval] = [vi.fn(async () => {}), vi.fn(async () => {})];
  await show(
    <ExecutionApprovalCard
      loadFiles={vi.fn()}
      draftKey="refusal:a"
      readers="task"
      request={{ approvalId: "a", action: "run_command", target: "ls" }}
      {...{ approve, deny, reauthorizeApproval }}
    />,
  );
  await click("Allow all commands of this run");
  // The card ignores a click that comes right after it has appeared. It marks this with
  // `aria-disabled`, and the same click counts once that attribute is gone.
  expect(approve).not.toHaveBeenCalled();
  const isRested = () => expect(button("Run")?.getAttribute("aria-disabled")).toBeNull();
  await waitFor(isRested);
  await click("Allow all commands of this run");
  expect(approve).toHaveBeenCalledWith("a", "TASK");
  await screen.findByRole("button", { name: "Authorize again" });
  // While the authorization is missing, "Authorize again" takes the place of "Run", and "Run"
  // returns after it has succeeded.
  expect(screen.queryByRole("button", { name: "Run" })).toBeNull();
  await click("Authorize again");
  await screen.findByRole("button", { name: "Run" });
  await click("Ask for changes");
  await user.keyboard(" n{Enter}o {Enter}");
  // One call with "no" is expected from " n", Enter, "o ", Enter. So the first Enter neither sends
  // nor leaves a line break, and the blanks around the reason are cut off.
  expect(deny.mock.calls).toEqual([["a", "no", "REVISION"]]);
  await screen.findByText("Sent back for changes");
});

test("a reply resumes its draft, returns to an unanswered question and survives a failure", async () => {
  const questions = ["Year?", "Region?"].map((question) => ({
    id: question,
    question,
    options: [],
    allowCustom: true,
    multiple: false,
  }));
  const request = {
    requestId: "r",
    status: "PENDING",
    viewerCanRespond: true,
    prompt: "",
    questions,
    attachments: [],
  } as unknown as WorkItemHumanRequest;
  // Holds an answer to the second question only and opens the form there, so the first question is
  // unanswered and out of sight.
  const draft = async () => ({
    answers: { "Region?": { custom: "South" } },
    activeQuestionId: "Region?",
    version: 1,
  });
  // Rejects the first call and resolves the following ones, so the same answer has to be sent
  // twice.
  const resolve = vi.fn(async () => {}).mockRejectedValueOnce(new Error("DOWN"));
  await show(
    <HumanRequestReplyForm
      request={request}
      loadDraft={draft}
      saveDraft={draft}
      resolveHumanRequest={resolve}
    />,
  );
  await click("Send answer");
  await screen.findByText("Year?");
  // Sending with a question still open leads back to that question instead.
  expect(resolve).not.toHaveBeenCalled();
  await user.type(screen.getByRole("textbox"), "2026{Enter}");
  // The first click fails and the second succeeds. As just two calls are expected below, the Enter
  // after "2026" must not have sent anything.
  await click("Send answer");
  await click("Send answer");
  // Nobody knows any more who wrote the older answer.
  expect(resolve.mock.calls).toEqual(Array(2).fill(["r", "Year?\n2026\n\nRegion?\nSouth", "2026"]));
  await waitFor(() => expect(screen.queryByRole("textbox")).toBeNull());
});

test("a reply that is left at once is still there, also where the platform never got it", async () => {
  const request = {
    requestId: "left",
    status: "PENDING",
    viewerCanRespond: true,
    prompt: "Which?",
    questions: [],
    attachments: [],
  } as unknown as WorkItemHumanRequest;
  // Serves for loading and saving, so the text can come back only from what the form itself has
  // kept on this device.
  const never = () => Promise.reject(new Error("DOWN"));
  const form = (
    <HumanRequestReplyForm
      request={request}
      filesKey="ann:acme"
      loadDraft={never}
      saveDraft={never}
      resolveHumanRequest={async () => {}}
    />
  );
  await show(form);
  await user.click(screen.getByRole("textbox"));
  await user.paste("The blue one");
  // Takes the form off the page right after the paste, without waiting for any save.
  await show(null);
  await show(form);
  expect(screen.getByRole<HTMLTextAreaElement>("textbox").value).toBe("The blue one");
  await click("Send answer");
  await waitFor(() => expect(screen.queryByRole("textbox")).toBeNull());
  // Once the answer is sent, the local copy has to go too, or it would reappear in a form for the
  // same request.
  expect(Object.keys(localStorage).filter((key) => key.includes("answers:left"))).toEqual([]);
});

test("a reply shows the files of the reloaded request, but not one that was removed meanwhile", async () => {
  const draft = async () => ({ answers: {}, version: 0 });
  const showWith = (...names: string[]) =>
    show(
      <HumanRequestReplyForm
        request={
          {
            requestId: "r",
            status: "PENDING",
            viewerCanRespond: true,
            prompt: "Which?",
            questions: [],
            attachments: names.map((fileName) => ({ id: fileName, fileName })),
          } as unknown as WorkItemHumanRequest
        }
        attachments={{ upload: vi.fn<() => never>(), remove: async () => {} }}
        loadDraft={draft}
        saveDraft={draft}
        resolveHumanRequest={draft}
      />,
    );
  await showWith("cached.txt", "removed.txt");
  await click(/removed\.txt/);
  // The reloaded request still lists the removed file, lacks "cached.txt" and brings "new.txt".
  // The form has to take over the new list and yet remember the removal, which leaves "new.txt"
  // alone.
  await showWith("removed.txt", "new.txt");
  expect(screen.getAllByRole("listitem").map(({ textContent }) => textContent)).toEqual(["new.txt"]);
});

test("deleting an item in its drawer closes the drawer and leaves the tab below alone", async () => {
  const onClose = vi.fn<() => void>();
  // The route is that of the tab below the drawer, so any call of `navigate` would move a page
  // that has nothing to do with the deleted item.
  const { navigation } = await open({
    route: "/projects",
    item: { ...ITEM, allowedActions: ["DELETE"] },
    page: <WorkItemDrawer workItemId="item" onClose={onClose} />,
  });
  await click("More actions");
  await user.click(await screen.findByRole("menuitem", { name: "Delete" }));
  // The menu entry only asks for confirmation; this button gives it.
  await click("Delete");
  await waitFor(() => expect(onClose).toHaveBeenCalled());
  expect(navigation.navigate).not.toHaveBeenCalled();
});

test("what was typed outlives its page, until it is given up", async () => {
  const other = { route: "/issues/other", item: { ...ITEM, id: "other" } };
  await open(other);
  await user.click(await screen.findByRole("textbox", { name: "Comment" }));
  await user.paste("Half a thought");
  await click("Edit: Description");
  // Escape leaves the field without discarding the text, unlike "Cancel" further down.
  await user.keyboard(" and more{Escape}");
  await show(null);

  // This server is new and has the old description, so what is shown now must come from the stored
  // drafts.
  await open(other);
  await screen.findByText("Half a thought");
  const description = screen.getByRole<HTMLTextAreaElement>("textbox", { name: "Description" });
  // The description is open for editing again but has not taken the focus, which the user has not
  // asked for this time.
  expect([description.value, document.activeElement === description]).toEqual(["First and more", false]);
  await click("Cancel");
  // The comment's text and the id under which it will be sent. The workspace's deletion finds them by its id.
  expect(Object.keys(localStorage).filter((key) => key.includes(":design:other:"))).toHaveLength(2);
});

test("a comment's file that a quit has kept from being uploaded goes up once there is a connection", async () => {
  // Set before the page is rendered, so that the callbacks of its timers are noted. The timers
  // themselves still run.
  const every = vi.spyOn(globalThis, "setInterval");
  // Puts the file where the page looks for files kept by an earlier session. The key names the
  // user, the workspace, the item and the field.
  await keepFiles("work-item:ann:design:quit:comment", [new File(["x"], "plan.txt")]);
  const server = await open({ route: "/issues/quit", item: { ...ITEM, id: "quit" } });
  const send = await screen.findByRole("button", { name: "Send" });
  await waitFor(() => expect(server.uploads).toBe(1));
  expect(send).toHaveProperty("disabled", true);
  // Calls the page's 15-second callbacks by hand instead of waiting for them. `act` lets the
  // resulting state changes finish before the test goes on.
  await act(async () => every.mock.calls.forEach(([again, delay]) => delay === 15_000 && again()));
  await waitFor(() => expect(send).toHaveProperty("disabled", false));
  await user.click(send);
  // The comment refers to the file by the id that the second upload returned. The last input is
  // taken because previews may have been recorded before it.
  await waitFor(() => expect(server.inputs.at(-1)).toMatchObject({ attachmentIds: [STORED_FILE_ID] }));
});

// Nine failures are enough for the deleted item to stay missing if it is read repeatedly. The
// closed one loads, but allows no actions. The names serve as item ids, so each case has a draft
// of its own.
test.each([
  ["deleted", Array.from({ length: 9 }, () => "WORK_ITEM_NOT_FOUND")],
  ["closed", []],
])("what was typed about a task that is %s by now can still be taken along", async (id, failures) => {
  localStorage.setItem(
    `cvn.draft.v1:work-item:ann:design:${id}:comment`,
    JSON.stringify({ text: "Half a thought", files: [] }),
  );
  await open({ route: `/issues/${id}`, failures, item: { ...ITEM, id, allowedActions: [] } });
  await screen.findByText("Half a thought");
  await click("Delete");
  // The button in the dialog has the same name as the one that opened it, so the search is limited
  // to the dialog.
  await user.click(within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Delete" }));
  await waitFor(() => expect(screen.queryByText("Half a thought")).toBeNull());
});

test("a draft from before they named their workspace is still there", async () => {
  // The key goes from the user straight to the item, while newer ones have the workspace "design"
  // in between. The page has to look under both.
  localStorage.setItem(
    "cvn.draft.v1:work-item:ann:older:comment",
    JSON.stringify({ text: "An old thought", files: [] }),
  );
  await open({ route: "/issues/older", item: { ...ITEM, id: "older" } });
  await screen.findByText("An old thought");
});
