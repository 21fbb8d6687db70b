/** The host's part of `redactedSends.ts`: the redaction service as start-up builds it, in a process to be killed. */
import path from "node:path";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { createDesensitizationEngine } from "../../src/host/desensitization/engineRunner.ts";
import { createRedactionFiles } from "../../src/host/desensitization/files.ts";
import { ApplicationDesensitizationSecureStorage } from "../../src/host/files/sealedStorage.ts";
import { createDesktopAuthSessionStore } from "../../src/host/identity/sessionStore.ts";
import {
  configureDesensitizationPreparation,
  invokeDesensitizationOperation,
  prepareDesensitizationFile,
  runDesensitizationFileTransfer,
} from "../../src/main/desensitization/gateway.ts";
import type {
  ComponentInstallation,
  DesensitizationInstallerPort,
} from "../../src/main/desensitization/installer.ts";
import { DesktopDesensitizationService } from "../../src/main/desensitization/service.ts";
import { createDesktopAuthService } from "../../src/main/identity/auth/authService.ts";

/**
 * The parent sends these as the first IPC message, so they hold plain data. Whatever needs
 * functions, such as the installer's `current`, is built in `start`.
 */
export interface SenderSettings {
  readonly userData: string;
  readonly apiUrl: string;
  readonly session: LoginSession;
  readonly workspaceId: string;
  readonly installation: ComponentInstallation;
}

export type SenderCommand =
  | { readonly send: number; readonly text: string }
  | { readonly switchTo: string }
  /** Answered once everything before it has ended. */
  | { readonly settle: true };

export interface SenderReport {
  readonly outcome: string;
}

const report = (outcome: string) => void process.send?.({ outcome } satisfies SenderReport);

/**
 * Signs in and selects the workspace before the service is built, then adds the listener for
 * commands. `ready` is reported last, so a parent that waits for it finds everything configured. A
 * failure on the way is an unhandled rejection, which by Node's default ends the process.
 */
async function start({ userData, apiUrl, session, workspaceId, installation }: SenderSettings) {
  const client = createControlPlaneClient({ baseUrl: apiUrl, surface: "desktop" });
  const identity = createDesktopAuthService({
    client,
    sessions: createDesktopAuthSessionStore(userData),
    fingerprint: async () => "torture",
    now: Date.now,
    baseUrl: apiUrl,
    fetchImpl: fetch,
  });
  await identity.saveSession(session);
  await identity.selectWorkspace(workspaceId);
  const home = path.join(userData, "desensitization");
  // Just the members listed here exist at run time. The cast hides that from the compiler, so code
  // that reads another one gets undefined.
  const installer = {
    home,
    stateHome: home,
    state: { stage: "ready", percent: 100 },
    isInstalling: false,
    current: async () => installation,
  } as Partial<DesensitizationInstallerPort> as DesensitizationInstallerPort;
  const files = createRedactionFiles(installer);
  // The copies of a killed run are gone before the next one is asked for anything.
  await (await files.createFolder("job-")).remove();
  configureDesensitizationPreparation(
    new DesktopDesensitizationService({
      apiUrl,
      client,
      identity,
      installer,
      engine: createDesensitizationEngine(),
      storage: await ApplicationDesensitizationSecureStorage.open(home),
      files,
    }),
  );

  // Redacts one text and uploads the result within a single operation. The number goes into both
  // names, so command 3 becomes `order-3.txt` and `/upload/3`. Every call uses the same context.
  const send = (number: number, text: string) =>
    invokeDesensitizationOperation(
      "workbench:run",
      async () => {
        const bytes = new TextEncoder().encode(text);
        const source = { fileName: `order-${number}.txt`, mediaType: "text/plain", bytes };
        const file = await prepareDesensitizationFile(undefined, source);
        // The request takes the transfer's signal, so aborting the transfer also aborts the
        // upload.
        await runDesensitizationFileTransfer(({ signal }) =>
          fetch(`${apiUrl}/upload/${number}`, { method: "PUT", body: new Uint8Array(file.bytes), signal }),
        );
      },
      { desensitizationContextId: "session:a" },
    );

  let last: Promise<unknown> = Promise.resolve();
  process.on("message", (command: SenderCommand) => {
    if ("send" in command) {
      // Both handlers turn the end of a send into a report, so a failed send leaves `last`
      // resolved and a later `settle` still gets its answer.
      last = send(command.send, command.text).then(
        () => report("sent"),
        (failure: Error) => report(failure.message.replace(/ \[.*/, "")),
      );
    } else if ("switchTo" in command) {
      const change = () => identity.selectWorkspace(command.switchTo).catch(() => undefined);
      // The switch starts at once, even while a send is under way; `last` then waits for both. A
      // refused switch is swallowed and reports nothing.
      last = Promise.all([last, change()]);
    } else void last.then(() => report("settled"));
  });
  report("ready");
}

process.once("message", (settings: SenderSettings) => void start(settings));
// Ends the child when the channel to its parent closes, so that it doesn't outlive the parent.
process.on("disconnect", () => process.exit());
