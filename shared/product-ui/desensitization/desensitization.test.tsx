/*
 * Drives the redaction panel and its switch through a fake port, and checks the status and file
 * texts as plain functions. The panel tests keep their jobs in a local variable that the fake
 * `fileJobs` reads. They first alter that variable and then await `changed()`, because the panel
 * learns of new jobs from the signal. Expectations come after that, once React has taken in the
 * update.
 */
import type { DesensitizationFileJob } from "@corvane/client-sdk/desensitization/jobs.ts";
import type { ResultFileSummary } from "@corvane/client-sdk/desensitization/results.ts";
import { createTranslator } from "@corvane/localization";
import { act } from "react";
import { expect, test, vi } from "vitest";
import { screen, show, user, waitFor } from "../../../src/renderer/testing/page.tsx";
import { createSignal } from "../data/signal.ts";
import { desensitizationReadinessCode, type ShownStatus } from "./activation.ts";
import { DesensitizationToggle } from "./DesensitizationToggle.tsx";
import { isRedacted, redactionText } from "./fileState.ts";
import { ProductFileDesensitizationProgress } from "./panel/ProductFileDesensitizationProgress.tsx";
import { DesensitizationPortContext, type DesensitizationPort } from "./port.ts";

/**
 * A finished job with one file and with results. `fields` is spread last, so a test names just
 * what differs.
 */
const job = (id: string, fields: Partial<DesensitizationFileJob>): DesensitizationFileJob => ({
  id,
  purpose: "prepare",
  stage: "completed",
  startedAt: Date.now(),
  updatedAt: Date.now(),
  totalFiles: 1,
  completedFiles: 1,
  usesOcr: false,
  cancellable: false,
  resultsAvailable: true,
  ...fields,
});

/**
 * The id is "1" unless overridden, so files of different jobs can share an id here and are told
 * apart by job and name.
 */
const file = (fileName: string, fields: Partial<ResultFileSummary>): ResultFileSummary => ({
  id: "1",
  fileName,
  state: "pending",
  checkCount: 0,
  detailsComplete: true,
  convertedToPdf: false,
  ...fields,
});

/**
 * The cast lets a test pass only the methods its components call. One signal serves both
 * subscriptions, so `changed` announces jobs and status alike.
 */
function createPort(api: object) {
  const changes = createSignal();
  const port: DesensitizationPort = {
    api: api as DesensitizationPort["api"],
    onFileJobsChanged: changes.subscribe,
    onStatusChanged: changes.subscribe,
    openSettings: vi.fn(),
  };
  // The async `act` lets the reloads that the signal starts settle as far as they can before the
  // test goes on.
  return { port, changed: () => act(async () => changes.emit()) };
}

test("a file without findings is asked about while the user types; closing the panel answers nothing", async () => {
  let jobs: DesensitizationFileJob[] = [];
  const confirmOriginalFile = vi.fn();
  const { port, changed } = createPort({
    fileJobs: async () => jobs,
    fileResults: async () => ({ files: [file("roadmap.pptx", {})] }),
    confirmOriginalFile,
  });
  await show(
    <DesensitizationPortContext value={port}>
      <input aria-label="Message" />
      <ProductFileDesensitizationProgress port={port} resultScope="/work" />
    </DesensitizationPortContext>,
  );
  // A skipped job without results leaves nothing to report, so not even the panel's button may
  // appear.
  jobs = [job("off", { stage: "skipped", resultsAvailable: false })];
  await changed();
  expect(screen.queryByRole("button", { name: "File redaction" })).toBeNull();

  await user.click(screen.getByRole("textbox"));
  // One pending file and a count of 1 agree, so the question names the file instead of giving a
  // number.
  jobs = [job("asked", { stage: "verifying", originalConfirmation: { token: "once", count: 1 } })];
  await changed();
  await screen.findByText(/“roadmap.pptx”/);
  // The panel came up by itself, so it must not take the focus from someone who is typing.
  expect(document.activeElement).toBe(screen.getByRole("textbox"));

  // Closing only hides the question. It is still open when the panel is brought back, and the
  // first call recorded is the explicit refusal.
  await user.click(screen.getByRole("button", { name: "Close" }));
  expect(confirmOriginalFile).not.toHaveBeenCalled();
  await user.click(screen.getByRole("button", { name: /File redaction/ }));
  await user.click(await screen.findByRole("button", { name: "Don't send" }));
  // The arguments are the job, its token, whether the original may be sent, and whether that holds
  // for the other files too.
  expect(confirmOriginalFile.mock.calls).toEqual([["asked", "once", false, false]]);

  const originalConfirmation = { token: "next", count: 1 };
  // With 9 files, 1 completed and 1 asked about, 9 > 1 + 0 + 1 holds, so the checkbox for the
  // others is offered. The job before had a single file and no such checkbox.
  jobs = [job("many", { stage: "verifying", totalFiles: 9, originalConfirmation })];
  await changed();
  await user.click(await screen.findByRole("checkbox", { name: /others without findings/ }));
  await user.click(screen.getByRole("button", { name: "Send original" }));
  expect(confirmOriginalFile.mock.lastCall).toEqual(["many", "next", true, true]);
});

test("a file that was redacted when added and again when sent is one row, which stays open meanwhile", async () => {
  const redacted = file("contract.docx", { state: "ready", outputName: "copy.docx", matchedCount: 3 });
  const refused = file("scan.heic", { state: "failed", errorCode: "DESENSITIZATION_FORMAT_UNSUPPORTED" });
  const entry = { id: "r", original: "王海燕", replacement: "王**", count: 2 };
  // One fake answers for each section. The job id picks the file, and places are filled in only
  // when the "locations" section is asked for.
  const fileResults = vi.fn(async (id: string, { section }: { section: string }) => ({
    total: 1,
    files: [id === "bad" ? refused : redacted],
    replacements: [entry],
    locations: section === "locations" ? [{ part: "page", index: 4 }] : [],
  }));
  const jobs = [job("added", {}), job("bad", { stage: "failed" })];
  const { port, changed } = createPort({
    // A copy, since `jobs` is pushed to later and a list that was already handed out must not
    // change with it.
    fileJobs: async () => [...jobs],
    fileResults,
  });
  await show(
    <DesensitizationPortContext value={port}>
      <ProductFileDesensitizationProgress port={port} resultScope="/work" />
    </DesensitizationPortContext>,
  );
  await user.click(await screen.findByRole("button", { name: "File redaction" }));
  // The reason for a failure is readable without unfolding the row.
  await screen.findByText(/^Files of this format can't be redacted./);
  await user.click(screen.getByRole("button", { name: /contract.docx/ }));
  await screen.findByRole("button", { name: /王海燕/ });
  // The same file name in a later job with a newer time, as when an added file is redacted again
  // on sending.
  jobs.push(job("sent", { purpose: "submit", updatedAt: Date.now() + 1000 }));
  await changed();
  // Waits until the newer job's results are asked for. The next click then works only if the row
  // has stayed unfolded across the switch.
  await waitFor(() => expect(fileResults).toHaveBeenCalledWith("sent", expect.anything()));
  await user.click(screen.getByRole("button", { name: /王海燕/ }));
  await screen.findByText("Page 4");
  expect(screen.getAllByText("contract.docx")).toHaveLength(1);
});

test("without an engine the switch stays off and a warning leads to the settings", async () => {
  // `onChange` rejects, the switch then asks for the status, and "missing" yields a readiness
  // code. That leads to the warning with the settings button and not to a plain error toast.
  const { port } = createPort({
    governance: async () => ({ tenant: { enabled: true } }),
    status: async () => ({ stage: "missing" }),
  });
  await show(
    <DesensitizationPortContext value={port}>
      <DesensitizationToggle
        enabled={false}
        onChange={() => Promise.reject(new Error("DESENSITIZATION_NOT_READY"))}
      />
    </DesensitizationPortContext>,
    { toasts: true },
  );
  await user.click(await screen.findByRole("switch"));
  await user.click(await screen.findByRole("button", { name: "Redaction settings" }));
  expect(port.openSettings).toHaveBeenCalled();
});

// The first two rows carry two reasons at once and so pin down which one wins.
test.for<[Partial<ShownStatus>, string | undefined]>([
  [{ stage: "unavailable", errorCode: "DESENSITIZATION_BUSY" }, "DESENSITIZATION_NATIVE_REQUIRED"],
  [{ errorCode: "DESENSITIZATION_BUSY", rulesErrorCode: "OTHER" }, "DESENSITIZATION_BUSY"],
  [{ stage: "verifying" }, "DESENSITIZATION_NOT_READY"],
  [{ tenantVersion: 0 }, undefined],
  [{}, "DESENSITIZATION_SYNC_INVALID"],
])("the first reason why %o can't redact", ([status, code]) => {
  // There is no `tenantVersion` here, so an empty override gives the sync error. Version 0 counts
  // as present, because the check compares with undefined.
  const ready: ShownStatus = { stage: "ready", engineVersion: "0.6.0", platformVersion: 0 };
  expect(desensitizationReadinessCode({ ...ready, ...status })).toBe(code);
});

test("a file that can't be read whole says so where it waits to be sent", () => {
  const text = (fields: object) =>
    redactionText({ state: "ready", matchedCount: 0, ...fields }, createTranslator("en-US"));
  // The third case has something to check as well, but the partly unread notice goes first and
  // takes the place of that hint.
  expect([
    text({}),
    text({ checkCount: 1 }),
    text({ checkCount: 1, notices: ["image", "coverage"] }),
  ]).toEqual(["0 replaced", "0 replaced · Please check", "Partly unread · 0 replaced"]);
  expect([isRedacted({ state: "ready" }), isRedacted({ state: "ready", notices: ["coverage"] })]).toEqual([
    true,
    false,
  ]);
});
