/** From enqueue to the worker's start of the execution, in the real application, against one write request. */
import { mkdtempDisposableSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { subscribeToEvents } from "../platform/control-plane/events/eventLog.ts";
import { openExecutions } from "../tests/support/executions.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { median, report } from "./report.ts";

const ROUNDS = 30;
const MAX_RATIO = 10;

// Disposal runs in reverse order of declaration: the application ends before the folder with its
// data is removed.
using data = mkdtempDisposableSync(path.join(tmpdir(), "corvane-bench-"));
await using app = await startSignedInApplication({ dataRoot: data.path });
const { enqueue, untilState } = await openExecutions(app);
const { id: workspaceId, tenantId } = app.workspace;
const token = app.accessToken();
const upload = { fileName: "note.txt", mediaType: "text/plain", length: 1, sha256: "0".repeat(64) };

const writes: number[] = [];
const starts: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  const beforeWrite = performance.now();
  await app.client.authorizeChatFileUploadV1(tenantId, workspaceId, upload, token);
  writes.push(performance.now() - beforeWrite);

  // The listener is in place before the execution is enqueued, so the event can't be missed. It
  // takes the time itself, which leaves out the wait until this loop resumes.
  const started = Promise.withResolvers<number>();
  const unsubscribe = subscribeToEvents(app.plane, ({ envelope }) => {
    if (envelope.eventType === "EXECUTION_RUNNING") started.resolve(performance.now());
  });
  // The listener looks at the event's type but not at whose execution it is, so rounds must not
  // overlap.
  const beforeEnqueue = performance.now();
  const id = enqueue("Hello");
  starts.push((await started.promise) - beforeEnqueue);
  unsubscribe();
  // Lets the execution finish before the next round, so that no start is measured while an earlier
  // one still runs.
  await untilState(id, "SUCCEEDED");
}
report("from enqueue to the start of the execution", median(starts), "ms", median(writes) * MAX_RATIO);
await app.quit();
