/*
 * Starts, retries and steers runs of the open orchestration and keeps the monitor on the run that
 * results. A request to run either opens a question or starts at once; starting flushes the
 * editor's waiting edits, builds a form and sends it under a request id. The command's callbacks
 * then point the monitor at the new run, together with the nodes it was started with. Refs carry
 * what must outlive a render without causing one: the last input, the pending attempt and those
 * nodes. Flushing has to come before the accepted version is read.
 */
import {
  describeEntryInput,
  type EntryInputDescription,
} from "@corvane/client-sdk/orchestrations/entryInput.ts";
import { referencedVariables } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import { collectUpstreamReferences } from "@corvane/client-sdk/orchestrations/references.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import { useEffect, useMemo, useRef, useState } from "react";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { useLeaveGuard } from "../../shell/tabs/useLeaveGuard.ts";
import { failureSentence } from "../commands/mutationError.ts";
import {
  CommandRefused,
  useOrchestrationCommand,
  type OrchestrationForm,
} from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import type { GraphSession } from "../editor/session/session.ts";
import type { RunTools, SteeringCommand } from "./context.ts";
import { initialEntryInput, typedEntryText, type EntryInputValue } from "./entry/EntryInputFields.tsx";
import { debugStops, knownOutputs } from "./monitor.ts";
import { useRunMonitor } from "./useRunMonitor.ts";

/** What is being asked before a run starts. */
export interface RunQuestion {
  /**
   * Decides which command the answer sends: a debug run with stops, mocks and overrides, or a
   * plain manual run.
   */
  readonly isDebug: boolean;
  readonly entry: EntryInputDescription;
  /** Those that the flow refers to, by name. A debug run may take other values for them. */
  readonly variables: readonly string[];
  /** With what was given last, or typed since. */
  readonly value: EntryInputValue;
  readonly debug: DebugChoices;
}

/**
 * Sent with debug runs only; a manual run's form has neither field.
 */
export interface DebugChoices {
  readonly allowSideEffects: boolean;
  readonly variableOverrides: Readonly<Record<string, string>>;
}

const DEBUG_CHOICES: DebugChoices = { allowSideEffects: true, variableOverrides: {} };

interface RunsOptions {
  readonly session: GraphSession;
  /** The route's. Otherwise the latest run is shown if it is still going on. */
  readonly initialRunId: string | undefined;
  /**
   * Gates new runs and single nodes. Steering a run that exists doesn't look at it.
   */
  readonly canRun: boolean;
  readonly onGraphInvalid: () => void;
}

/** Runs the orchestration that is open, and follows the run. */
export function useRuns({ session, initialRunId, canRun, onGraphInvalid }: RunsOptions) {
  const [t, format, locale] = [useTranslate(), useFormat(), useLocale()];
  const confirm = useConfirm();
  const { api } = useOrchestrationsScreen();
  const orchestrationId = session.definition.id;
  const monitor = useRunMonitor((runId, policy) =>
    api.updateDebugPolicy(orchestrationId, runId, { ...policy }, locale),
  );
  /** What the page began with. Another run may have been chosen since, or none. */
  const opened = useRef<string>(undefined);
  // The effect also runs again when the api, the locale or the monitor changes. The key limits its
  // work to a change of orchestration or route, so a run chosen in the meantime isn't dropped.
  useEffect(() => {
    const key = JSON.stringify([orchestrationId, initialRunId]);
    if (opened.current === key) return;
    opened.current = key;
    monitor.leave();
    if (initialRunId) monitor.follow(initialRunId);
    else
      void api.loadProductRunPage(orchestrationId, 1, 10, undefined, undefined, locale).then(
        ({ items: [latest] }) => {
          // The answer may come late. It is used only if the page still shows the same
          // orchestration and route, and no run has been followed since.
          const isFree = opened.current === key && monitor.store.get().runId === undefined;
          if (latest && isFree && !isFinishedRunStatus(latest.status)) monitor.follow(latest.id);
        },
        () => undefined,
      );
  }, [monitor, initialRunId, api, orchestrationId, locale]);

  const [question, setQuestion] = useState<RunQuestion>();
  // Fills the question the next time it is asked, whether the form was sent or just closed.
  const lastInput = useRef<readonly [value: EntryInputValue, debug: DebugChoices]>(undefined);
  // True from closing a form with input in it until the next start, and guards against leaving the
  // page for that time.
  const [isTyped, setTyped] = useState(false);
  useLeaveGuard(isTyped);
  /** A start whose response was lost is repeated under the same id. */
  const attempt = useRef<{ readonly content: string; readonly requestId: string }>(undefined);
  /** The graph as the run on its way takes it. */
  const startedWith = useRef<Parameters<typeof monitor.follow>[1]>(undefined);
  const command = useOrchestrationCommand({
    isQuiet: true,
    // Forgetting the attempt gives the next start a new id even if its content is the same;
    // otherwise running twice with equal input would look like one request repeated.
    onSuccess({ runId }) {
      attempt.current = undefined;
      if (runId) monitor.follow(runId, startedWith.current);
      startedWith.current = undefined;
    },
    // Other errors, such as a lost connection, leave the attempt in place for a repeat. A refusal
    // may name a run to show, and may say that the graph is invalid.
    onError(error) {
      if (!(error instanceof CommandRefused)) return;
      const { runId, isGraphInvalid } = error.result;
      if (runId) monitor.follow(runId);
      if (isGraphInvalid) onGraphInvalid();
    },
  });

  const send = (form: OrchestrationForm) => {
    // A File turns into {} in JSON, so two different attachments would look the same. Name, size
    // and modification time stand in for its content.
    const content = JSON.stringify(form, (_key, value: unknown) =>
      value instanceof File ? [value.name, value.size, value.lastModified] : value,
    );
    // The id is kept only while the form is identical. Any changed field, the version included,
    // makes it a new request.
    const requestId = attempt.current?.content === content ? attempt.current.requestId : crypto.randomUUID();
    attempt.current = { content, requestId };
    return command.run({ ...form, requestId });
  };

  /** The graph runs as the user sees it. */
  const acceptedVersion = async () => {
    // Sends the waiting edits first, so that the version read below includes them. Read earlier,
    // it could belong to a graph older than the one on the screen.
    await session.queue.flush();
    startedWith.current = session.definition.nodes;
    return session.queue.acceptedVersion;
  };

  const start = async (isDebug: boolean, value: EntryInputValue, debug: DebugChoices = DEBUG_CHOICES) => {
    lastInput.current = [value, DEBUG_CHOICES];
    setTyped(false);
    const { nodes } = session.definition;
    const webhook = nodes.find(({ componentKey }) => componentKey === "native.webhook");
    const { collectInput } = describeEntryInput(nodes);
    // An entry that asks for input takes precedence over a webhook, whose configured payload is
    // used as the sample. With neither, the inputs are an empty object.
    const values: ValueRecord = collectInput
      ? { input: value.input, fields: value.fields }
      : webhook
        ? { payload: webhook.config["payload"] ?? {} }
        : {};
    const version = await acceptedVersion();
    const given = {
      orchestrationId,
      inputs: JSON.stringify(values),
      userText: typedEntryText(value),
      attachmentKeys: JSON.stringify(value.files.map(({ key }) => key)),
      attachments: value.files.map(({ file }) => file),
    };
    // The two commands name the version differently. Stops, mock outputs and overrides are left
    // out of a manual run.
    if (!isDebug) return send({ ...given, command: "manual-run", expectedDefinitionVersion: version });
    const state = monitor.store.get();
    const { breakBeforeNodeIds, conditionalBreakpoints } = debugStops(state);
    return send({
      ...given,
      command: "run",
      version,
      breakBeforeNodeIds: JSON.stringify(breakBeforeNodeIds),
      conditionalBreakpoints: JSON.stringify(conditionalBreakpoints),
      mockOutputs: JSON.stringify(state.mockOutputs),
      variableOverrides: JSON.stringify(debug.variableOverrides),
      allowSideEffects: debug.allowSideEffects,
    });
  };

  // Does nothing while a command is pending. A debug run always asks, even if the flow needs no
  // input; a normal one asks only if it does.
  const ask = (isDebug: boolean) => {
    if (!canRun || command.isPending) return;
    const { nodes } = session.definition;
    const entry = describeEntryInput(nodes);
    const initial = initialEntryInput(entry);
    // Earlier answers are laid over the present defaults: a field added since gets its default,
    // while one already filled keeps its text.
    const [given, debug] = lastInput.current ?? [initial, DEBUG_CHOICES];
    // The flow may ask for other things by now.
    const value = { ...given, fields: { ...initial.fields, ...given.fields } };
    // The set leaves one entry for a variable to which several nodes refer.
    const variables = [...new Set(nodes.flatMap(({ config }) => referencedVariables(config)))];
    if (isDebug || entry.collectInput) setQuestion({ isDebug, entry, value, debug, variables });
    else void start(false, value);
  };

  const run = useStableCallback(() => ask(false));
  const runNode = useStableCallback((nodeId: string) => {
    const node = session.definition.nodes.find(({ id }) => id === nodeId);
    if (!canRun || !node || command.isPending) return;
    // A single node runs without those before it, so the outputs it refers to are taken from what
    // the monitor knows of them.
    const sources = collectUpstreamReferences(node.config).map(({ sourceNodeId }) => sourceNodeId);
    const inputs = JSON.stringify(knownOutputs(monitor.store.get(), sources));
    // Waits only to have the edits saved and the nodes noted; the version itself isn't sent.
    void acceptedVersion().then(() => send({ command: "run-node", orchestrationId, nodeId, inputs }));
  });
  /** What changes something outside and had begun is done again only if the user wants that. */
  const retry = useMutation(
    async (form: OrchestrationForm & { readonly runId: string; readonly nodeId: string }) => {
      const acting = await api.loadActingAgain(form.runId, form.nodeId);
      // Names come from the graph as the run took it, since a node may have been renamed or
      // deleted in the editor by now.
      const nodes = monitor.store.get().view?.definitionSnapshot.nodes ?? [];
      const names = format.list(
        nodes.filter(({ id }) => acting.includes(id)).map((node) => nodeName(node, nodes, t)),
      );
      const question = {
        title: t("orchestration.run.repeatTitle", { names }),
        description: t("orchestration.run.repeatHint"),
        confirmLabel: t("orchestration.run.repeat"),
      };
      // With nothing to repeat, the retry goes out without a question. If the user declines,
      // nothing is sent. The agreed ids go along, so the consent covers just the nodes that were
      // named.
      if (acting.length === 0 || (await confirm(question)))
        await send({ ...form, agreedNodeIds: JSON.stringify(acting) });
    },
    { errors: failureSentence },
  );
  const steerNow = async ({ command: name, nodeId = "" }: SteeringCommand) => {
    const { runId, view } = monitor.store.get();
    if (!runId) return;
    const form = { command: name, orchestrationId, runId, nodeId };
    const isRetry = name === "retry-node";
    // A retry always takes over the edited graph; resume and step do so only in a run with a debug
    // policy. Other commands leave the edits unsent.
    const takesCorrections = isRetry || (view?.debugPolicy && (name === "resume" || name === "step"));
    if (takesCorrections) await acceptedVersion();
    const goesOnWith = takesCorrections ? monitor.goingOnWith(session.definition.nodes) : undefined;
    // Replaces what the flush has just noted, and clears a leftover when no corrections are taken,
    // so the success callback can't follow a run with the wrong nodes.
    startedWith.current = goesOnWith;
    await (isRetry ? retry.run(form) : command.run(form));
    // Another try of a finished run is another run.
    if (monitor.store.get().runId === runId) monitor.follow(runId, goesOnWith);
  };
  const steer = useStableCallback((command: SteeringCommand) => void steerNow(command));
  const tools = useMemo((): RunTools => ({ monitor, run, runNode, steer }), [monitor, run, runNode, steer]);
  return {
    tools,
    question,
    isPending: command.isPending,
    askForDebug: () => ask(true),
    dismiss: () => setQuestion(undefined),
    /** A click beside the form closes it, and loses nothing. */
    keep: (value: EntryInputValue, debug: DebugChoices) => {
      lastInput.current = [value, debug];
      setTyped(true);
    },
    answer: (value: EntryInputValue, debug: DebugChoices) => {
      setQuestion(undefined);
      // Still reads the question of this render, as the state set above changes only with the next
      // one.
      void start(question?.isDebug ?? false, value, debug);
    },
  };
}

export type Runs = ReturnType<typeof useRuns>;
