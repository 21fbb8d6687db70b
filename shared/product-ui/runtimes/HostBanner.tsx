/*
 * Shows the state of the host on this computer, with buttons to start, restart or stop it and a
 * sheet with its logs. A press first looks up what the command would interrupt, asks for consent
 * if that is anything, and only then runs the mutation. While it is pending, its input picks the
 * busy button and the waiting text; afterwards a toast reports success. The host's state comes
 * from the props and is not changed here.
 */
import { wait } from "@corvane/client-sdk/async/retry.ts";
import Play from "lucide-react/icons/play";
import RefreshCw from "lucide-react/icons/refresh-cw";
import ScrollText from "lucide-react/icons/scroll-text";
import Square from "lucide-react/icons/square";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { CopyButton } from "../components/buttons/CopyButton.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { Sheet } from "../components/overlays/Sheet.tsx";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import { errorMessage, type ErrorTable } from "../data/errorMessage.ts";
import { useMutation } from "../data/useMutation.ts";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { useTrackedShellElement } from "../shell/floating/useTrackedShellElement.ts";
import { runtimeWrite, type HostCommand, type RuntimeActions } from "./actions.ts";
import { RuntimeUsesText } from "./dialogs.tsx";
import { HostStateBadge, type HostState } from "./status.tsx";

/** How long a command waits to hear whom it would interrupt: it must work offline too. */
const USES_WAIT_MS = 2000;

/**
 * The icon and the success text of each command. The keys double as the ends of the runtime.host
 * texts.
 */
const COMMANDS = {
  start: { icon: Play, done: "runtime.workspace.hostStarted" },
  restart: { icon: RefreshCw, done: "runtime.workspace.hostRestarted" },
  stop: { icon: Square, done: "runtime.workspace.hostStopped" },
} as const;

/** Those that a restart doesn't mend. */
const FAILURES: ErrorTable = {
  DESKTOP_AUTH_REQUIRED: "common.error.sessionExpired",
  DESKTOP_HOST_AUTH_REQUIRED: "common.error.sessionExpired",
  DESKTOP_HOST_CLI_MISSING: "desktop.workbench.error.cliMissing",
  DESKTOP_HOST_CLI_VERSION_MISMATCH: "desktop.workbench.error.cliVersion",
  DESKTOP_RUNTIME_PROTOCOL_INCOMPATIBLE: "desktop.workbench.error.cliVersion",
  DESKTOP_RUNTIME_REGISTRATION_AUTH_REQUIRED: "common.error.sessionExpired",
  RUNTIME_IDENTITY_NETWORK_FAILED: "common.error.networkConnection",
  RUNTIME_REGISTRATION_TAKEN_OVER: "work.execution.identity.copied",
  fallback: "runtime.host.failed",
};

/**
 * Mounted only while the sheet is open. The copy button gets \"\" until the text has loaded.
 */
function HostLogs({ load, onClose }: { readonly load: () => Promise<string>; readonly onClose: () => void }) {
  const t = useTranslate();
  const query = useQuery({ key: ["hostLogs"], load });
  // A log of blanks only counts as empty. The ref is called with null when the element goes away,
  // hence the optional call.
  return (
    <Sheet
      title={t("runtime.host.logs")}
      onClose={onClose}
      footer={
        <>
          <CopyButton text={query.data ?? ""} />
          <Button tone="secondary" icon={RefreshCw} busy={query.isFetching} onClick={query.refetch}>
            {t("common.refresh")}
          </Button>
        </>
      }
    >
      <AsyncView
        query={query}
        isEmpty={(text) => text.trim() === ""}
        empty={<EmptyState icon={ScrollText} title={t("runtime.host.noLogs")} />}
      >
        {(text) => (
          // The last lines are those that matter.
          <pre
            ref={(log) => log?.scrollIntoView?.({ block: "end" })}
            className="font-mono text-xs wrap-anywhere whitespace-pre-wrap"
          >
            {text}
          </pre>
        )}
      </AsyncView>
    </Sheet>
  );
}

/**
 * Shows one line below the title, chosen in this order: the failure, if the state is failed and no
 * command is pending; the waiting text of the pending command; else the general description. A new
 * try thus hides the old failure at once.
 */
export function HostBanner({
  state,
  failure,
  runtimeId,
  actions,
}: {
  readonly state: HostState;
  /** The code of what has failed last, unless something beside the banner explains it. */
  readonly failure: string | undefined;
  /** Of this computer, once it is registered. */
  readonly runtimeId: string | undefined;
  readonly actions: RuntimeActions;
}) {
  const t = useTranslate();
  const [showsLogs, setShowsLogs] = useState(false);
  const confirm = useConfirm();
  // The own onSuccess stands after the spread, so it holds whatever runtimeWrite contains. It gets
  // the command as its second argument, and with it the right text.
  const { mutate, isPending, pendingInputs } = useMutation(actions.commandHost, {
    ...runtimeWrite,
    onSuccess: (_, command) => productToast.success(t(COMMANDS[command].done)),
  });
  // The command under way, or undefined when none is.
  const [current] = pendingInputs;
  /** Asks only when somebody would notice. Without an answer, the command must still work. */
  async function press(command: HostCommand): Promise<void> {
    // Turns both a failed lookup and a late one into undefined, so that neither can block the
    // command.
    const noAnswer = () => undefined;
    // A start interrupts nothing, and without a runtime id there is nothing to look up, so both go
    // on at once. Otherwise the first to settle wins: an answer after 300 ms is used, while one
    // that takes 3000 ms loses to the wait of 2000 and the command runs without a question. The
    // catch sits on the lookup itself, so a failure after the race is handled too.
    const uses =
      command !== "start" && runtimeId
        ? await Promise.race([
            actions.loadUses(runtimeId).catch(noAnswer),
            wait(USES_WAIT_MS, undefined).then(noAnswer),
          ])
        : undefined;
    // With executions missing or 0, it agrees without a dialog. With 2, it waits for the answer.
    // The workers are emptied for the text, so it is given only the remaining uses, and workers
    // alone do not raise the question.
    const isAgreed =
      !uses?.executions ||
      (await confirm({
        title: t(`runtime.host.${command === "stop" ? "stopTitle" : "restartTitle"}`),
        description: (
          <>
            <RuntimeUsesText uses={{ ...uses, workers: [] }} />
            <p>{t("runtime.host.pauses")}</p>
          </>
        ),
        confirmLabel: t(`runtime.host.${command}`),
      }));
    // A refusal ends here, with nothing sent and nothing to undo.
    if (isAgreed) mutate(command);
  }
  const keepClearOfToasts = useTrackedShellElement();
  // A host managed elsewhere gets no buttons, a stopped one only start. Each other state, failed
  // included, gets restart and stop.
  const offered: HostCommand[] =
    state === "externally-managed" ? [] : state === "stopped" ? ["start"] : ["restart", "stop"];
  const title = t("runtime.workspace.desktopHost.title");
  // The badge sits in an output element, which is a live region, so screen readers can announce a
  // change of state. During a command all the buttons for commands are disabled but only the
  // pressed one is busy; the logs stay reachable.
  return (
    <section
      aria-label={title}
      className="mx-6 mb-4 flex flex-wrap items-center gap-2 rounded-lg border border-line px-4 py-3"
    >
      <div className="min-w-0 grow">
        <div className="flex items-center gap-2">
          <h2 className="font-medium">{title}</h2>
          <output>
            <HostStateBadge state={state} />
          </output>
        </div>
        <p className="text-sm text-muted">
          {state === "failed" && !current && failure !== undefined
            ? errorMessage(failure, FAILURES, t)
            : t(current ? `runtime.host.waiting.${current}` : "runtime.workspace.desktopHost.description")}
        </p>
      </div>
      <div ref={keepClearOfToasts} className="flex flex-wrap items-center gap-2">
        <Button tone="ghost" icon={ScrollText} onClick={() => setShowsLogs(true)}>
          {t("runtime.host.logs")}
        </Button>
        {offered.map((command) => (
          <Button
            key={command}
            tone={command === "start" ? "primary" : "secondary"}
            icon={COMMANDS[command].icon}
            busy={pendingInputs.includes(command)}
            disabled={isPending}
            onClick={() => void press(command)}
          >
            {t(`runtime.host.${command}`)}
          </Button>
        ))}
      </div>
      {showsLogs && <HostLogs load={actions.loadLogs} onClose={() => setShowsLogs(false)} />}
    </section>
  );
}
