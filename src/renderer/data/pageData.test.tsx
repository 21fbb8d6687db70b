/*
 * Exercises the query and mutation hooks through small components, checking what the reader sees
 * when loads, writes and pushes overlap. Requests made by `manual` stay pending until a test
 * settles them by index, which lets responses arrive out of order. Expected texts such as
 * `SaveSetsecond` begin with the labels of the two buttons, followed by the content.
 */
import { AsyncView } from "@corvane/product-ui/components/feedback/AsyncView.tsx";
import { useMutation, type Mutation } from "@corvane/product-ui/data/useMutation.ts";
import { useCursorQuery, useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { act } from "react";
import { expect, test, vi } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { pageText, press, screen, show } from "../testing/page.tsx";
import { useBridge } from "./pageContext.ts";

/** A request whose calls the test settles by hand. */
function manual<Value>() {
  const calls: PromiseWithResolvers<Value>[] = [];
  return {
    calls,
    request() {
      calls.push(Promise.withResolvers());
      return calls.at(-1)!.promise;
    },
    // Settles inside `act`, so the resulting render is done before the next assertion. The index
    // follows the order of requests.
    resolve: (index: number, value: Value) => act(async () => calls[index]!.resolve(value)),
    reject: (index: number, code: string) => act(async () => calls[index]!.reject(new Error(code))),
  };
}

interface NotesProps {
  readonly notes: { request(): Promise<string[]> };
  readonly filter?: string;
  readonly write?: () => Promise<unknown>;
}

function Notes({ notes, filter = "", write = async () => undefined }: NotesProps) {
  const { deepLinks } = useBridge();
  const query = useQuery({
    key: ["notes", filter],
    load: () => notes.request(),
    invalidateOn: [(invalidate) => deepLinks.onAvailable(invalidate)],
  });
  // The key is a prefix: it matches `["notes", filter]` whatever the filter is, so a successful
  // write reloads the list.
  const save: Mutation = useMutation(write, { invalidates: [["notes"]] });
  return (
    <>
      <button onClick={() => save.mutate()}>Save</button>
      <button onClick={() => query.setData(["written"])}>Set</button>
      <AsyncView query={query} empty="Nothing yet">
        {(items) => items.join()}
      </AsyncView>
    </>
  );
}

test("loads once for each key, and a late response for the previous key is not shown", async () => {
  const notes = manual<string[]>();
  await show(<Notes notes={notes} filter="a" />);
  await show(<Notes notes={notes} filter="a" />);
  await show(<Notes notes={notes} filter="b" />);
  // Answers the request for `b` first and the one for `a` last. The second render with `a` made no
  // request, hence two calls.
  await notes.resolve(1, ["second"]);
  await notes.resolve(0, ["first"]);
  expect([notes.calls.length, pageText()]).toEqual([2, "SaveSetsecond"]);
});

test("without a connection, a list keeps what was read before the next page or search", async () => {
  const notes = manual<string[]>();
  const List = ({ filter }: { readonly filter: string }) => (
    <AsyncView
      query={useQuery({ key: ["list", filter], load: () => notes.request(), keepPrevious: "offline" })}
    >
      {(items) => items.join()}
    </AsyncView>
  );
  await show(<List filter="a" />);
  await notes.resolve(0, ["first"]);
  await show(<List filter="b" />);
  // Being unreachable keeps the other key's content: `first` remains below the message, whereas
  // the failure with `NOTES_INVALID` further down removes `second`.
  await notes.reject(1, "CONTROL_PLANE_UNREACHABLE");
  expect(pageText()).toMatch(/There is no connection.*first$/);
  await press("Try again");
  await notes.resolve(2, ["second"]);
  expect(pageText()).toBe("second");
  await show(<List filter="c" />);
  await notes.reject(3, "NOTES_INVALID");
  expect(pageText()).not.toContain("second");
});

test("a burst of pushes lets the running load finish, and causes one more", async () => {
  const notes = manual<string[]>();
  const { bridge, emit } = fakeBridge();
  await show(<Notes notes={notes} />, { bridge });
  // All three pushes arrive while call 0 is pending. They neither cancel it nor queue three
  // reloads, but merge into call 1; a push after that has settled starts call 2.
  for (let push = 0; push < 3; push += 1) await emit(bridge.deepLinks.onAvailable);
  await notes.resolve(0, ["old"]);
  expect(pageText()).toContain("old");
  await notes.resolve(1, ["new"]);
  expect([notes.calls.length, pageText()]).toEqual([2, "SaveSetnew"]);
  await emit(bridge.deepLinks.onAvailable);
  expect(notes.calls).toHaveLength(3);
});

test.each(["Save", "Set"])("%s wins over a load that started before it", async (action) => {
  const notes = manual<string[]>();
  await show(<Notes notes={notes} />);
  await press(action);
  // Save invalidates the list and so starts call 1, which brings the written value. Set puts the
  // value in place without a request, so only call 0 is left to settle.
  if (action === "Save") await notes.resolve(1, ["written"]);
  await notes.resolve(0, ["stale"]);
  expect(pageText()).toBe("SaveSetwritten");
});

test("another workspace sees nothing of the previous one's data", async () => {
  const notes = manual<string[]>();
  await show(<Notes notes={notes} />);
  await notes.resolve(0, ["secret"]);
  // The key stays the same and only the account changes, so the empty content shows that cached
  // data is separated by more than the key.
  await show(<Notes notes={notes} />, { account: testSignedInState(["sales"]) });
  expect([notes.calls.length, pageText()]).toEqual([2, "SaveSet"]);
});

test("a failed load offers a retry, and a failed reload keeps the content", async () => {
  const notes = manual<string[]>();
  await show(<Notes notes={notes} />);
  // Whatever follows the colon must not reach the reader: the alert has the sentence for the
  // refusal and the retry button's label.
  await notes.reject(0, "NOTES_ACCESS_DENIED:/home/ann");
  expect(screen.getByRole("alert").textContent).toBe("You don't have permission to do this.Try again");
  await press("Try again");
  // An empty list is a loaded result too, so its `Nothing yet` must survive the failed reload that
  // Save causes.
  await notes.resolve(1, []);
  await press("Save");
  await notes.reject(2, "CONTROL_PLANE_UNREACHABLE");
  expect(pageText()).toMatch(/no connection.*Nothing yet/);
});

test("a double click writes once, and a failure is never silent", async () => {
  const writes = manual<void>();
  await show(<Notes notes={{ request: async () => [] }} write={() => writes.request()} />, { toasts: true });
  await press("Save");
  await press("Save");
  await writes.reject(0, "NOTE_VERSION_CONFLICT");
  await screen.findByText(/This has just changed/);
  expect(writes.calls).toHaveLength(1);
});

test("a cursor query appends pages until there is no next cursor", async () => {
  const load = vi.fn(async (cursor?: string) =>
    cursor ? { items: [3] } : { items: [1, 2], nextCursor: "c" },
  );
  function Feed() {
    const { data, hasMore, loadMore } = useCursorQuery({ key: ["feed"], load });
    return (
      <>
        {data?.join()}
        {hasMore && <button onClick={loadMore}>More</button>}
      </>
    );
  }
  await show(<Feed />);
  await press("More");
  // The first load gets no cursor and the second gets `c`. `More` is absent from the text because
  // the last page has no `nextCursor`.
  expect([pageText(), load.mock.calls]).toEqual(["1,2,3", [[undefined], ["c"]]]);
});
