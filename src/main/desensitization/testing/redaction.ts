import { hash } from "node:crypto";
import { readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import {
  askGovernance,
  type GovernanceCall,
  type GovernanceFields,
} from "@corvane/client-sdk/desensitization/governanceCalls.ts";
import {
  desensitizationArtifactMediaTypes,
  desensitizationOutputFormat,
  fileSuffix,
} from "@corvane/client-sdk/desensitization/formats.ts";
import type { InstallerState } from "@corvane/client-sdk/desensitization/installation.ts";
import type { engineFileRequest } from "@corvane/client-sdk/desensitization/engineRequest.ts";
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import { onTestFinished, vi } from "vitest";
import { createRedactionFiles } from "../../../host/desensitization/files.ts";
import { ApplicationDesensitizationSecureStorage } from "../../../host/files/sealedStorage.ts";
import { temporaryFolder } from "../../../host/testing/temporaryFolder.ts";
import { testDesktops } from "../../identity/auth/testing/desktops.ts";
import type { DesensitizationEngine, EngineFileRun, EngineResult } from "../engine.ts";
import { configureDesensitizationPreparation, invokeDesensitizationOperation } from "../gateway.ts";
import type { ComponentInstallation, DesensitizationInstallerPort } from "../installer.ts";
import { DesktopDesensitizationService } from "../service.ts";

/**
 * Derived from the function that builds the requests, so a change of their shape shows up here
 * when types are checked.
 */
type EngineRequest = ReturnType<typeof engineFileRequest>;
type Receipt = Readonly<Record<string, unknown>>;

const sha256 = (bytes: Uint8Array) => hash("sha256", bytes);

/** Replaces phone numbers in texts, as the installed engine would, and follows its protocol. */
export function testEngine() {
  const version = "1.2.3";
  // The port looks up `onRun` and `change` on this object at each run, so a test may replace them
  // at any time and the next run uses the new ones.
  const engine = {
    version,
    requests: [] as EngineRequest[],
    /** Called when a request's turn has come, and may fail it. */
    onRun: async (_request: EngineRequest, _options: EngineFileRun): Promise<void> => undefined,
    /** Lets a test tamper with what the engine says. */
    change: (receipt: Receipt): Receipt => receipt,
  };

  async function redact({ input, output, fileName }: EngineRequest["files"][number]): Promise<Receipt> {
    const source = await readFile(input);
    const text = source.toString("utf8");
    // The pattern has no word boundaries, so a longer run of digits counts as well:
    // "1380013800099" gives one match and becomes "***99". Without a match `match` returns null,
    // hence the fallback to 0.
    const matchedCount = text.match(/1\d{10}/g)?.length ?? 0;
    const sourceFormat = fileSuffix(fileName);
    const common = { ok: true, version, protocolVersion: 2, artifactProtocolVersion: 1, sourceFormat };
    // Decided before the count is looked at, so a text with this word fails even if it also holds
    // a phone number.
    if (text.includes("unreadable")) return { ok: false, code: "TEXT_ENCODING_UNSUPPORTED" };
    // Nothing is written in this case: there is no copy and no details file, and the receipt
    // carries the digest of the source instead.
    if (matchedCount === 0) {
      const sourceSha256 = sha256(source);
      return { ...common, outcome: "no-match", matchedCount, skippedCount: 0, sourceSha256, warnings: [] };
    }
    // Must be the same pattern as in the count, or the number of entries would no longer fit the
    // copy. "call 13800138000" becomes "call ***", one match and a size of 8 bytes.
    const copy = Buffer.from(text.replaceAll(/1\d{10}/g, "***"));
    await writeFile(output, copy);
    const outputFormat = desensitizationOutputFormat(sourceFormat);
    const location = { part: "document", index: 1 };
    const entries = Array.from({ length: matchedCount }, () => ({
      original: "phone",
      replacement: "***",
      review: false,
      location,
    }));
    // The digest is that of the copy, not of the source, and equals the one in the receipt, which
    // ties the details to exactly these bytes.
    const details = { version: 1, sha256: sha256(copy), complete: true, entries };
    await writeFile(`${output}.details.json`, JSON.stringify(details));
    return {
      ...common,
      outputFormat,
      mediaType: desensitizationArtifactMediaTypes.get(outputFormat),
      mode: "preserved",
      verified: true,
      size: copy.length,
      sha256: sha256(copy),
      fileName: path.basename(fileName),
      warnings: [],
      issues: [],
      matchedCount,
      skippedCount: 0,
    };
  }

  const port: DesensitizationEngine = {
    idle: true,
    close: async () => undefined,
    run: async () => ({}),
    async runWarm(_installation, request, options): Promise<EngineResult> {
      // A warm-up request passes this cast too, but the run returns before `files.files` is read.
      const files = request as EngineRequest;
      // Awaited before the request is recorded, so a run that fails here leaves no trace in
      // `engine.requests`.
      await options.beforeStart?.();
      // Comes by itself, some time after redaction was switched on.
      if ("warmup" in request) return {};
      // Recorded before `onRun`, so a request that a test makes fail is still counted.
      engine.requests.push(files);
      await engine.onRun(files, options);
      // Comes after `onRun`, so a test can abort from there and the run ends before a file is read
      // or written.
      options.signal?.throwIfAborted();
      // The files are redacted at the same time, yet the receipts keep the order of the request.
      // `change` is applied before the failures are counted, so a receipt altered to `ok: false`
      // raises `failedCount`.
      const receipts = (await Promise.all(files.files.map(redact))).map((receipt) => engine.change(receipt));
      const failedCount = receipts.filter(({ ok }) => ok === false).length;
      return { artifactProtocolVersion: 1, files: receipts, failedCount, consistencyState: [] };
    },
  };
  return { engine, port };
}

function testInstaller(home: string, version: string) {
  const installation: ComponentInstallation = {
    directory: home,
    python: "python",
    resources: "resources.json",
    version,
    identity: "test",
    temporary: path.join(home, "t"),
    diagnostic: path.join(home, "engine.error.log"),
  };
  const state: InstallerState = { stage: "ready", percent: 100 };
  const done = { outcome: "updated" } as const;
  return {
    home,
    stateHome: home,
    state,
    lastDiagnostic: undefined,
    isInstalling: false,
    permitsExistingBatch: false,
    componentCheckRetryDue: false,
    current: async () => installation,
    checkComponents: async () => undefined,
    findDamage: async (): Promise<boolean> => false,
    componentStatus: async () => ({ dependencies: { state: "current" }, engine: { state: "current" } }),
    install: async () => done,
    updateComponent: async () => done,
    activateBundled: async () => undefined,
    cancel: async () => undefined,
    waitForTasks: async () => undefined,
    clearDownloads: async () => ({ outcome: "empty" }),
    uninstall: async () => undefined,
  } satisfies DesensitizationInstallerPort;
}

export const textFile = (text: string, fileName = "notes.txt"): DesensitizationFile => ({
  fileName,
  mediaType: "text/plain",
  bytes: new TextEncoder().encode(text),
});

export const textOf = ({ bytes }: Pick<DesensitizationFile, "bytes">): string =>
  new TextDecoder().decode(bytes);

/** The service with a control plane, in a workspace that redacts; only the engine is a stand-in. */
export async function testRedaction() {
  const desktops = await testDesktops();
  const { plane, wait } = desktops;
  // Only `Date` is faked. Timers stay real, so file access and waiting go on as usual, while the
  // time starts out equal to the control plane's.
  vi.useFakeTimers({ toFake: ["Date"], now: plane.now() });
  onTestFinished(() => void vi.useRealTimers());
  const identity = await desktops.signedIn("ann@example.com");
  const enter = async (slug: string) => {
    const state = await identity.createWorkspace({ name: slug, slug, workItemPrefix: "AB" });
    return state.authenticated ? state.currentWorkspaceId! : "";
  };
  const workspaceId = await enter("first");
  const home = await temporaryFolder();
  const { engine, port } = testEngine();
  const installer = testInstaller(home, engine.version);
  // Each call opens the storage again and builds a new service over the same folder, installer and
  // engine, so a test can see what outlasts a restart.
  const start = async () =>
    new DesktopDesensitizationService({
      apiUrl: desktops.plane.baseUrl(),
      client: desktops.client,
      identity,
      installer,
      engine: port,
      storage: await ApplicationDesensitizationSecureStorage.open(home),
      files: createRedactionFiles(installer),
    });
  const service = await start();
  // Only this first service is registered with the gateway; one that a test gets from `start`
  // later is not.
  configureDesensitizationPreparation(service);
  const govern = <Call extends GovernanceCall>(operation: Call, fields: GovernanceFields<Call>) =>
    askGovernance((request) => service.governance(workspaceId, request), operation, fields);
  const switchContext = (contextId: string, enabled = true) =>
    govern("saveContext", { context: { contextId, enabled } });
  await govern("tenant", { expectedVersion: 0, enabled: true });
  // The same context that `inRequest` uses unless told otherwise, so its requests are redacted by
  // default.
  await switchContext("session:a");

  return {
    ...desktops,
    /** On this computer and at the control plane. */
    wait: (milliseconds: number) => {
      // The control plane moves first, because the local time is then copied from it. The other
      // way round, `Date` would lag by the time just waited.
      wait(milliseconds);
      vi.setSystemTime(plane.now());
    },
    identity,
    enter,
    workspaceId,
    home,
    engine,
    installer,
    start,
    service,
    govern,
    switchContext,
    /** As a page's request that carries files. */
    inRequest: <Result>(
      operation: () => Promise<Result>,
      desensitizationContextId = "session:a",
      channel = "workbench:run",
    ) => invokeDesensitizationOperation(channel, operation, { desensitizationContextId }),
    workingCopies: () => readdir(path.join(home, "jobs")).catch(() => []),
    /** Answers the question about files without findings, once it is asked. */
    answer: async (
      confirmed: boolean,
      before: () => void = () => undefined,
      forAll?: boolean,
    ): Promise<number> => {
      // Settled from inside `look`, which may find the question only on a later change of the
      // jobs.
      const { promise, resolve } = Promise.withResolvers<number>();
      const look = async () => {
        const [job] = (await service.fileJobs(workspaceId)).filter((each) => each.originalConfirmation);
        if (!job?.originalConfirmation) return;
        // Unsubscribes before answering, since the answer may change the jobs again and would
        // bring `look` back. `stop` is declared further down, but `look` has awaited the jobs by
        // then, so it is set.
        stop();
        const { token, count } = job.originalConfirmation;
        // Runs between question and answer, so a test can change something while the question is
        // open.
        before();
        await service.confirmOriginalFile(workspaceId, job.id, token, confirmed, forAll);
        resolve(count);
      };
      const stop = service.onFileJobsChanged(() => void look());
      // The question may have been asked before the subscription, in which case no change would
      // announce it. Subscribing first and looking once afterwards covers both orders.
      await look();
      return promise;
    },
  };
}
