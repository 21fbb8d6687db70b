/*
 * Mounts the runs page in a fake shell over a fake bridge and drives it as a user would, by role,
 * label and visible text. The bridge functions answer from local variables or fixed pages, so each
 * test decides what the page can load at which moment. The return link is tested as a plain
 * function, without a page.
 */
import { NO_USAGE } from "@corvane/client-sdk/executions/usage.ts";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, type, user, waitFor, within } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopRunsPage } from "./DesktopRunsPage.tsx";
import { optionalReturnHref } from "./routes.ts";

// Query and hash survive; another origin, another workspace, the bare workspace path and a blank
// link are dropped.
test.each([
  ["/acme/issues/1?tab=log#end", "/acme/issues/1?tab=log#end"],
  ["https://elsewhere.example/acme/issues", undefined],
  ["/other/issues", undefined],
  ["/acme", undefined],
  [" ", undefined],
])("the return link %j leads to %s", (href, kept) => {
  expect(optionalReturnHref(`/runs/1?returnHref=${encodeURIComponent(href)}`, "acme")).toBe(kept);
});

const run = {
  id: "r1",
  workerId: "w",
  workerName: "Analyst",
  taskBrief: "Count the stock",
  state: "RUNNING",
  usage: NO_USAGE,
  createdAt: "2026-01-05T08:00:00Z",
} as const;

test("a run is paused from the list, and only its requester may resume it", async () => {
  let state: "RUNNING" | "PAUSED" = "RUNNING";
  // Pausing changes what load answers from then on; the mock itself returns undefined.
  const changeRunState = vi.fn<() => void>(() => void (state = "PAUSED"));
  // The requester is given as somebody else, so Resume is expected to be missing although the run
  // is paused.
  const load = () => ({ runs: [{ ...run, state, requesterId: "somebody" }], executions: [] });
  const { bridge } = fakeBridge({ runs: { load, changeRunState } });
  await show(fakeShell().at("/runs/", <DesktopRunsPage />), { bridge });
  await user.click(await screen.findByRole("button", { name: "Pause" }));
  await screen.findByText("Paused");
  expect(changeRunState).toHaveBeenCalledWith(expect.any(String), "pause", "r1");
  // The wait for "Paused" above makes sure that the absence is judged after the change, not before
  // it.
  expect(screen.queryByRole("button", { name: "Resume" })).toBeNull();
});

test("runs that finished long ago can be reached and searched", async () => {
  const finished = { ...run, state: "SUCCEEDED" } as const;
  const load = () => ({ runs: [run], executions: [{ ...finished, id: "r2" }], nextCursor: "next" });
  // The cursor "next" gives r3 and a further cursor; any other gives r4 without one, which ends
  // the list.
  const loadEarlier = (_workspaceId: string, cursor: string) =>
    cursor === "next"
      ? { items: [{ ...finished, id: "r3" }], nextCursor: "last" }
      : { items: [{ ...finished, id: "r4", taskBrief: "Move the archive" }] };
  const { bridge } = fakeBridge({ runs: { load, loadEarlier } });
  await show(fakeShell().at("/runs/", <DesktopRunsPage />), { bridge });
  await user.type(await screen.findByRole("searchbox"), "archive");
  // The two are r1 from runs and r2 from executions; neither brief contains "archive".
  await screen.findByText("None of the latest 2 runs match");
  await user.click(await screen.findByRole("button", { name: "Search earlier runs" }));
  // A single click has to get past r3, whose brief doesn't match either, and on to r4.
  await screen.findByText("Move the archive");
  expect(screen.queryByRole("button", { name: "Search earlier runs" })).toBeNull();
});

test("a cancellation that fails keeps its reason", async () => {
  // Only the first call rejects; the second returns undefined and counts as a success.
  const cancelExecution = vi.fn<() => Promise<void>>().mockRejectedValueOnce(new Error("BROKEN"));
  const detail = () => ({ execution: run, messages: [], files: [] });
  const { bridge } = fakeBridge({ runs: { detail, cancelExecution } });
  await show(fakeShell().at("/runs/r1", <DesktopRunsPage />), { bridge });
  await user.click(await screen.findByRole("button", { name: "Stop run" }));
  await type("Reason", "Wrong folder");
  // The button that opened the dialog has the same name, so this one is looked up within the
  // dialog.
  const submit = within(screen.getByRole("dialog")).getByRole("button", { name: "Stop run" });
  await user.click(submit);
  await screen.findByText(/didn't work/);
  // The reason isn't typed again: the last call must still carry "Wrong folder".
  await user.click(submit);
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  expect(cancelExecution).toHaveBeenLastCalledWith(expect.any(String), "r1", "Wrong folder");
});

test("nothing is left on screen of a run that was deleted with its conversation", async () => {
  let isDeleted = false;
  // Once the cancellation has gone through, every further load of the detail fails.
  const detail = () => {
    if (isDeleted) throw new Error("EXECUTION_NOT_FOUND");
    return { execution: run, messages: [], files: [] };
  };
  const { bridge } = fakeBridge({ runs: { detail, cancelExecution: () => void (isDeleted = true) } });
  await show(fakeShell().at("/runs/r1", <DesktopRunsPage />), { bridge });
  await user.click(await screen.findByRole("button", { name: "Stop run" }));
  await type("Reason", "Not needed");
  await user.click(within(screen.getByRole("dialog")).getByRole("button", { name: "Stop run" }));
  // The brief came from a load before the deletion and must not outlast the failing one.
  await waitFor(() => expect(screen.queryByText("Count the stock")).toBeNull());
});
