/*
 * Exercises the shared components through a rendered page, with the keys, clicks and timings that
 * tend to break them: input methods, double clicks, unsaved text, late search results and elements
 * off screen. Most tests hand mocks in as callbacks and compare the calls at the end, so an extra
 * call fails them as much as a missing one. Where a mock doesn't change the props, the component
 * stays as it was and the next step starts from the same state.
 */
import { fireEvent } from "@testing-library/react";
import { act, useRef, useState } from "react";
import { expect, test, vi } from "vitest";
import { button, press, screen, show, user, waitFor } from "../../../src/renderer/testing/page.tsx";
import { KeyedStoreContext, useVisibleStoreValue } from "../data/useVisibleStoreValue.ts";
import { ProductSearchRouteBridge } from "../quickActions/RouteBridge.tsx";
import { subscribeProductSearch } from "../quickActions/searchRequests.ts";
import { useMutation } from "../data/useMutation.ts";
import { Button } from "./buttons/Button.tsx";
import { Combobox } from "./forms/Combobox.tsx";
import { Input, Textarea } from "./forms/Input.tsx";
import { SearchField } from "./forms/SearchField.tsx";
import { Select } from "./forms/Select.tsx";
import { Switch } from "./forms/Switch.tsx";
import { DataTable } from "./lists/DataTable.tsx";
import { ActionMenu } from "./overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "./overlays/DropdownMenu.tsx";
import { FormDialog } from "./overlays/FormDialog.tsx";
import { useConfirm } from "./overlays/useConfirm.tsx";
import { confirmWindowLeave } from "../shell/tabs/documentTab.ts";

// The dialog is mounted only while `open` is true, so closing it removes the focused field, and
// the focus has to go back to the button that opened it.
test("an input method's Enter and Escape neither submit nor close; a real Escape returns the focus", async () => {
  const onEnter = vi.fn();
  function Editor() {
    const [open, setOpen] = useState(false);
    return (
      <>
        <button onClick={() => setOpen(true)}>Edit</button>
        {open && (
          <FormDialog title="Rename" onSubmit={() => undefined} onClose={() => setOpen(false)}>
            <Input autoFocus aria-label="Name" onEnter={onEnter} />
          </FormDialog>
        )}
      </>
    );
  }
  await show(<Editor />);
  await user.click(screen.getByText("Edit"));
  // `isComposing` marks keys that belong to the input method. Had its Escape closed the dialog,
  // the real Enter below would find no field; had its Enter counted, `onEnter` would have two
  // calls instead of one.
  for (const key of ["Enter", "Escape"])
    fireEvent.keyDown(screen.getByLabelText("Name"), { key, isComposing: true });
  await user.keyboard("{Enter}");
  expect(onEnter).toHaveBeenCalledOnce();
  await user.keyboard("{Escape}");
  await waitFor(() => expect(document.activeElement).toBe(button("Edit")));
});

// Being busy can't stop a second click when the first run is already over, so the button has to
// tell a double click by the event itself.
test("whoever clicks twice or holds a key starts something once, also when the first time is over by then", async () => {
  const start = vi.fn(() => Promise.resolve());
  function Page() {
    const { isPending, mutate } = useMutation(start);
    return (
      <Button busy={isPending} onClick={() => mutate()}>
        Run
      </Button>
    );
  }
  await show(<Page />);
  const run = screen.getByRole("button");
  // `detail` is the browser's click count: 1 starts, 2 is the second half of a double click and is
  // ignored, the next 1 starts again. Waiting for `aria-busy` to go each time rules out that the
  // busy state did the blocking, so three clicks give two starts.
  for (const detail of [1, 2, 1]) {
    fireEvent.click(run, { detail });
    await waitFor(() => expect(run.hasAttribute("aria-busy")).toBe(false));
  }
  expect(start).toHaveBeenCalledTimes(2);
  // `fireEvent` returns false when the event's default was prevented. A held Enter repeats its
  // keydown, and without the prevention each repeat would click the button.
  expect(fireEvent.keyDown(run, { key: "Enter", repeat: true })).toBe(false);
});

// `onClose` is a mock, so the dialog stays mounted after each close and the same fields serve all
// three attempts.
test("Escape asks before a text that was written is gone, and only then", async () => {
  const onClose = vi.fn();
  await show(
    <FormDialog title="New" onSubmit={() => undefined} onClose={onClose}>
      <Textarea aria-label="Instructions" />
      <Textarea aria-label="Notes" defaultValue="Known" />
    </FormDialog>,
  );
  // Typing "s" and deleting it leaves Notes at its default "Known". What counts is the difference
  // from the start, not that keys were pressed, so this Escape closes without asking.
  await user.type(screen.getByLabelText("Notes"), "s{Backspace}{Escape}");
  expect(onClose).toHaveBeenCalledOnce();
  await user.type(screen.getByLabelText("Instructions"), "Read each contract.");
  // Escape is pressed in Notes, which is unchanged again, but the text in Instructions makes the
  // form ask. After Cancel the count of closes is still one.
  await user.type(screen.getByLabelText("Notes"), "s{Backspace}{Escape}");
  await user.click(await screen.findByRole("button", { name: "Cancel" }));
  expect(onClose).toHaveBeenCalledOnce();
  await user.type(screen.getByLabelText("Instructions"), "{Escape}");
  await user.click(await screen.findByRole("button", { name: "Discard" }));
  await waitFor(() => expect(onClose).toHaveBeenCalledTimes(2));
});

// The form is rendered twice with another `busy`, and keeps its typed text in between, so the
// second half checks the same unsaved words while they are being sent.
test("what is typed into a form is asked about once before the window goes, unless it is being sent", async () => {
  const onSwitch = vi.fn();
  const form = (busy: boolean) => (
    <FormDialog title="New" busy={busy} onSubmit={() => undefined} onClose={() => undefined}>
      <Input aria-label="Name" />
      <Textarea aria-label="Notes" />
      <Switch aria-label="Active" checked={false} onCheckedChange={onSwitch} />
      <Select aria-label="Team" value="a" onValueChange={onSwitch} choices={[{ value: "a", label: "A" }]} />
    </FormDialog>
  );
  await show(form(false));
  await user.click(screen.getByRole("switch"));
  expect(onSwitch).toHaveBeenCalledOnce();
  // A switch reports its change at once through its callback and holds no typed text, so there is
  // nothing to ask and the result is undefined instead of a promise.
  expect(confirmWindowLeave()).toBeUndefined();
  await user.type(screen.getByLabelText("Name"), "Ann");
  await user.type(screen.getByLabelText("Notes"), "Likes tea");
  // Not awaited yet, as the promise settles only after the answer. Two fields hold text, but a
  // single Discard must settle it.
  const mayLeave = confirmWindowLeave();
  await user.click(await screen.findByRole("button", { name: "Discard" }));
  expect(await mayLeave).toBe(true);
  await show(form(true));
  // No dialog is answered here: while busy, leaving is allowed without a question.
  expect(await confirmWindowLeave()).toBe(true);
  // The form closes after its save, and would take these words along.
  await user.type(screen.getByLabelText("Notes"), " and cake");
  expect(screen.getByLabelText("Notes")).toHaveProperty("value", "Likes tea");
  // The count stays at the one click from before the form was busy, and the select below doesn't
  // open its list either.
  await user.click(screen.getByRole("switch"));
  expect(onSwitch).toHaveBeenCalledOnce();
  await user.click(screen.getByRole("combobox"));
  await user.keyboard("{Enter}");
  expect(screen.queryByRole("listbox")).toBeNull();
});

test("a search waits for the input method to finish", async ({ onTestFinished }) => {
  vi.useFakeTimers();
  // Runs also when an expectation fails, so that fake timers don't leak into later tests.
  onTestFinished(() => void vi.useRealTimers());
  const search = vi.fn();
  await show(<SearchField value="" onValueChange={search} />);
  const input = screen.getByRole("searchbox");
  fireEvent.compositionStart(input);
  // "wang" is the half-finished spelling. A full second passes on the fake clock without a search,
  // and only the character that stands when the composition ends is sent, once.
  fireEvent.input(input, { target: { value: "wang" } });
  await act(() => vi.advanceTimersByTimeAsync(1000));
  fireEvent.input(input, { target: { value: "王" } });
  fireEvent.compositionEnd(input);
  await act(() => vi.advanceTimersByTimeAsync(1000));
  expect(search.mock.calls).toEqual([["王"]]);
});

// An empty string is a real value here, not a missing choice.
test("a select can choose the empty value, and a combobox finds names by pinyin initials", async () => {
  const choices = [
    { value: "", label: "All" },
    { value: "w", label: "王小明" },
  ];
  const onValueChange = vi.fn();
  await show(
    <>
      <Select aria-label="Owner" value="w" {...{ choices, onValueChange }} />
      <Combobox multiple aria-label="Members" value={["x"]} {...{ choices, onValueChange }} />
    </>,
  );
  await user.click(screen.getByLabelText("Owner"));
  await user.click(screen.getByRole("option", { name: "All" }));
  await user.click(screen.getByLabelText("Members"));
  // "xm" are the initials of 小明 within 王小明. The `value` prop stays `["x"]`, so each choice is
  // added to that alone: first "w", then the empty value. "x" is kept although no choice has it.
  await user.keyboard("xm{Enter}all{Enter}");
  expect(onValueChange.mock.calls).toEqual([[""], [["x", "w"]], [["x", ""]]]);
});

test("a picker names its choice also while the server finds others", async () => {
  function Picker() {
    const [query, setQuery] = useState("");
    // Once a query is typed, the choice "a" is no longer in the list, so the field has to remember
    // its label to go on showing "Alpha".
    const choices = [query ? { value: "b", label: "Beta" } : { value: "a", label: "Alpha" }];
    return (
      <Combobox aria-label="Flow" value="a" choices={choices} onSearch={setQuery} onValueChange={vi.fn()} />
    );
  }
  await show(<Picker />);
  const field = screen.getByRole("combobox", { name: "Flow" });
  await user.click(field);
  await user.keyboard("b");
  await screen.findByRole("option", { name: "Beta" });
  expect(field.textContent).toBe("Alpha");
});

test("a table sorts naturally, and a row's menu has its name and doesn't open the row", async () => {
  // `remove` is called with the answer of the confirmation, so Cancel must show up as false and
  // Confirm as true.
  const [onOpen, remove] = [vi.fn(), vi.fn()];
  function Actions() {
    const confirm = useConfirm();
    return (
      <ActionMenu>
        <DropdownMenuItem onSelect={() => void confirm({ title: "Delete?" }).then(remove)}>
          Delete
        </DropdownMenuItem>
      </ActionMenu>
    );
  }
  await show(
    <DataTable
      aria-label="Files"
      rows={["v10", "v9"]}
      rowKey={String}
      onOpen={onOpen}
      columns={[
        { id: "name", header: "Name", cell: String, sortBy: String },
        { id: "actions", header: "Actions", cell: () => <Actions /> },
      ]}
    />,
  );
  await press("Name");
  // Compared as plain strings, "v10" would come before "v9"; natural order compares the numbers, 9
  // before 10.
  expect(document.querySelector("tbody")?.textContent).toBe("v9v10");
  for (const answer of ["Cancel", "Confirm"]) {
    // Opened by a key, the menu has its first item chosen, also the first time.
    act(() => screen.getByRole("button", { name: "More actions v9" }).focus());
    await user.keyboard("{Enter}");
    await waitFor(() => expect(document.activeElement).toBe(screen.getByRole("menuitem")));
    await user.keyboard("{Enter}");
    await press(answer);
  }
  await user.click(screen.getByText("v10"));
  // The one opening comes from the click on the text of "v10". Neither the menu, its item nor the
  // dialog's buttons, used twice in the row of "v9", opened that row.
  expect([remove.mock.calls, onOpen.mock.calls]).toEqual([[[false], [true]], [["v10"]]]);
});

test("a store value is followed only while its element is on screen", async () => {
  let report: (entries: { isIntersecting: boolean }[]) => void = () => undefined;
  // A regular function, as an arrow function can't be called with `new`. It keeps the callback, so
  // that the test itself can say when the element comes into view.
  vi.stubGlobal("IntersectionObserver", function (callback: typeof report) {
    report = callback;
    return { observe: vi.fn(), disconnect: vi.fn() };
  });
  const unsubscribe = vi.fn();
  const store = { get: (key: string) => `${key}!`, subscribe: vi.fn(() => unsubscribe) };
  function Value() {
    const element = useRef(null);
    return <p ref={element}>{useVisibleStoreValue<string>("a", element)}</p>;
  }
  await show(
    <KeyedStoreContext value={store}>
      <Value />
    </KeyedStoreContext>,
  );
  // The value is read and shown before any report of visibility, but nothing is subscribed yet.
  // Coming into view then subscribes once, and leaving it unsubscribes once.
  expect([document.body.textContent, store.subscribe.mock.calls.length]).toEqual(["a!", 0]);
  for (const isIntersecting of [true, false]) act(() => report([{ isIntersecting }]));
  expect([store.subscribe.mock.calls.length, unsubscribe.mock.calls.length]).toEqual([1, 1]);
});

test("the search route opens the palette and navigates once, however often it renders", async ({
  onTestFinished,
}) => {
  const events: string[] = [];
  // `subscribeProductSearch` returns its unsubscribe function, which is handed over to run after
  // the test.
  onTestFinished(subscribeProductSearch(() => events.push("search")));
  // Each call makes a new `onNavigate`, as a parent that renders again would. The changed prop
  // must not repeat the search request or the navigation.
  const route = () => (
    <ProductSearchRouteBridge workspaceSlug="design" onNavigate={(href) => events.push(href)} />
  );
  await show(route());
  await show(route());
  expect(events).toEqual(["search", "/design/inbox"]);
});
