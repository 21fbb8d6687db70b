/*
 * Puts together the page on which one orchestration is edited, run and published, and a page that
 * shows a template without changing it. The outer component opens the shared graph session and
 * mounts the builder once it is there. From then on the session's store supplies the live
 * definition, while `detail` supplies the summary as last loaded; comparing the two tells whether
 * there is something to publish. Commands on the orchestration are given the session's
 * `writeBeside`, and a single state value says which side panel is open.
 */
import type {
  OrchestrationDetailData,
  OrchestrationTemplate,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import ArrowLeft from "lucide-react/icons/arrow-left";
import Braces from "lucide-react/icons/braces";
import Check from "lucide-react/icons/check";
import CircleAlert from "lucide-react/icons/circle-alert";
import CloudOff from "lucide-react/icons/cloud-off";
import FlaskConical from "lucide-react/icons/flask-conical";
import History from "lucide-react/icons/history";
import LoaderCircle from "lucide-react/icons/loader-circle";
import Play from "lucide-react/icons/play";
import Zap from "lucide-react/icons/zap";
import { useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { Badge } from "../../components/feedback/Badge.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../components/overlays/DropdownMenu.tsx";
import { useInvalidate } from "../../data/invalidation.ts";
import { useStore } from "../../data/store.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { useTrackedShellElement } from "../../shell/floating/useTrackedShellElement.ts";
import { AssistedEditor } from "../assistant/AssistedEditor.tsx";
import { failureSentence } from "../commands/mutationError.ts";
import {
  CommandRefused,
  ORCHESTRATIONS,
  useOrchestrationCommand,
} from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { GraphPreview } from "../editor/GraphPreview.tsx";
import type { GraphSession } from "../editor/session/session.ts";
import { openGraphSession } from "../editor/session/sessions.ts";
import { useCalledInputs } from "../editor/validation/useCalledInputs.ts";
import { WaitingVersion } from "../governance/WaitingVersion.tsx";
import { useGraphFileImport } from "../import/useGraphFileImport.tsx";
import { useResources } from "../inspector/useResources.ts";
import { RunsContext } from "../runs/context.ts";
import { RunBar } from "../runs/RunBar.tsx";
import { RunButton } from "../runs/RunButton.tsx";
import { RunPanel } from "../runs/RunPanel.tsx";
import { useRuns } from "../runs/useRuns.ts";
import { TestsPanel } from "../tests/TestsPanel.tsx";
import { TriggersPanel } from "../triggers/TriggersView.tsx";
import { WebhookSecret, type IssuedWebhook } from "../triggers/WebhookSecret.tsx";
import { VariablesPanel } from "../variables/VariablesPanel.tsx";
import { NewOrchestrationDialog } from "./NewOrchestrationDialog.tsx";
import { StatusBadge } from "./StatusBadge.tsx";
import { StartTemplates } from "./StartTemplates.tsx";
import { useSummaryActions } from "./SummaryMenu.tsx";
import { VersionsPanel } from "./VersionsPanel.tsx";

/**
 * "partly" is no status of the session's own; `SaveState` derives it. "dirty" and "saving" look
 * the same, so the display doesn't flicker between an edit and its saving.
 */
const SAVE_STATES = {
  idle: { icon: Check, text: "orchestration.save.idle" },
  dirty: { icon: LoaderCircle, text: "orchestration.save.saving" },
  saving: { icon: LoaderCircle, text: "orchestration.save.saving" },
  waiting: { icon: CloudOff, text: "orchestration.save.waiting" },
  blocked: { icon: CircleAlert, text: "orchestration.save.blocked" },
  partly: { icon: CircleAlert, text: "orchestration.save.partly" },
} as const;

function SaveState({
  session,
  publication,
}: {
  readonly session: GraphSession;
  /** How the graph differs from what runs. */
  readonly publication: string | undefined;
}) {
  const t = useTranslate();
  // An idle queue isn't enough to call everything saved: one held node or one refusal makes it
  // "partly". The other statuses go first, so "saving" with two held nodes stays "saving".
  const status = useStore(session.store, ({ status: queued, heldNodeIds, refused }) =>
    queued === "idle" && heldNodeIds.length + refused.length > 0 ? "partly" : queued,
  );
  const { icon, text } = SAVE_STATES[status];
  // On narrow screens the texts of "idle" and "saving" are hidden from view but still there for
  // screen readers; those that tell of trouble stay visible. How the graph differs from what runs
  // is added only when idle, since it would be out of date during a save.
  return (
    <span role="status" className="flex min-w-0 items-center gap-1.5 text-sm text-muted">
      {decorativeIcon(icon, "size-3.5")}
      <span className={cn("truncate", (status === "idle" || status === "saving") && "max-[900px]:sr-only")}>
        {t(text)}
        {status === "idle" && publication}
      </span>
    </span>
  );
}

/** Shares one session among all pages that show the orchestration, and tells it of changes made elsewhere. */
function useSharedSession({ definition, summary }: OrchestrationDetailData): GraphSession | undefined {
  const { api, actorId, workspaceId, onChanges } = useOrchestrationsScreen();
  const locale = useLocale();
  const { id: orchestrationId } = definition;
  const [session, setSession] = useState<GraphSession>();
  // An effect event reads the newest detail, locale and api without making them reasons to run the
  // effect again. As dependencies, every reload of the detail would close the session and open it
  // anew.
  const open = useEffectEvent(() =>
    openGraphSession(
      { actorId, workspaceId, orchestrationId },
      { api, locale, latest: { definition, changedBy: summary.updatedBy } },
    ),
  );
  // Opening returns at once with a promise for the session and a way to close it. The cleanup
  // gives back what this run opened, also when the promise hasn't settled yet, so that each
  // opening has its closing.
  useEffect(() => {
    const opened = open();
    void opened.session.then(setSession);
    return opened.close;
  }, [actorId, workspaceId, orchestrationId]);
  // Outlives the effect's cleanup, and so tells a second run with the same session from the first
  // one. Only the second has a gap behind it in which changes may have been missed.
  const followed = useRef<GraphSession>(undefined);
  useEffect(() => {
    if (!session) return undefined;
    // While another tab was shown, nothing was announced.
    if (followed.current === session) void session.catchUp();
    followed.current = session;
    // The highest version announced since the last catching up. It is cleared once handed over, so
    // that an old number isn't passed again.
    let announced: number | undefined;
    const catchUp = () => {
      void session.catchUp(announced);
      announced = undefined;
    };
    // `onChanges` takes the test and returns the function that subscribes; what that returns is
    // the effect's cleanup. The test does more than choose: it also notes the version for
    // `catchUp`, because the callback itself gets no event.
    return onChanges(({ aggregateType, aggregateId, aggregateVersion }) => {
      // A version that the queue has already accepted is no news, which leaves out the echo of
      // this session's own saves. With 5 accepted, an event for 5 is passed over; if 6, 8 and 7
      // come before the callback runs, it asks for 8.
      const isNews =
        aggregateType === "orchestration_definition" &&
        aggregateId === orchestrationId &&
        aggregateVersion > session.queue.acceptedVersion;
      if (isNews) announced = Math.max(announced ?? 0, aggregateVersion);
      return isNews;
    })(catchUp);
  }, [onChanges, orchestrationId, session]);
  // Sends what is waiting as soon as the browser is online again. Before the session has opened
  // there is nothing to send, and the handler does nothing.
  useEffect(() => {
    const retry = () => void session?.queue.flush();
    addEventListener("online", retry);
    return () => removeEventListener("online", retry);
  }, [session]);
  return session;
}

interface BuilderProps {
  readonly detail: OrchestrationDetailData;
  /** Otherwise the latest run shows while it goes on. */
  readonly initialRunId?: string | undefined;
  /** Grows each time that the page is opened for that run again. */
  readonly visit: number;
}

/** Draws, configures, publishes and keeps one orchestration. */
export function ProductOrchestrationBuilderPage(props: BuilderProps) {
  const session = useSharedSession(props.detail);
  // The builder is a component of its own because its hooks need a session from their first call,
  // and hooks can't be skipped until there is one. Until then the page stays empty.
  return session && <Builder {...props} session={session} />;
}

function Builder({
  detail,
  initialRunId,
  visit,
  session,
}: BuilderProps & { readonly session: GraphSession }) {
  const t = useTranslate();
  const keepClearOfToasts = useTrackedShellElement();
  const { navigate, actorId, workspaceId } = useOrchestrationsScreen();
  const invalidate = useInvalidate();
  const { summary, canEdit } = detail;
  // The session's definition and not the one in `detail`, which stands still between loads while
  // this one follows the edits.
  const definition = useStore(session.store, (state) => state.definition);
  const resources = useResources(summary.id, workspaceId);
  const called = useCalledInputs(definition.nodes);
  const [webhook, setWebhook] = useState<IssuedWebhook>();
  // Undefined while the members are loading or when nobody has the id, so those who use it must
  // cope without a name. `self` is what to call the user: "you" in most places, another form in
  // the editor's notices.
  const memberName = (id: string, self = t("members.you")) =>
    id === actorId ? self : resources.data?.members?.find((member) => member.id === id)?.name;
  const orchestrationId = summary.id;
  const runs = useRuns({
    session,
    initialRunId,
    canRun: canEdit,
    // `setPanel` is declared further down. That works because this is called after the render has
    // got there; a call while `useRuns` itself runs would throw.
    onGraphInvalid: () => setPanel("problems"),
  });
  const { monitor } = runs.tools;
  // "problems" is missing here since the editor gets it by name and has its content itself. The
  // elements are made at each render, but only the opened one is handed on, so the others aren't
  // mounted and load nothing.
  const panels = {
    runs: {
      title: t("nav.runs"),
      content: <RunPanel {...{ orchestrationId, monitor, canEdit }} />,
    },
    versions: {
      title: t("orchestration.versions.title"),
      content: <VersionsPanel {...{ orchestrationId, canEdit, memberName }} />,
    },
    triggers: {
      title: t("orchestration.triggers.title"),
      content: (
        <TriggersPanel {...{ orchestrationId, canEdit }} isPublished={summary.activeVersion !== undefined} />
      ),
    },
    variables: {
      title: t("orchestration.variables.title"),
      content: <VariablesPanel orchestrationId={orchestrationId} />,
    },
    tests: {
      title: t("orchestration.suite.title"),
      content: <TestsPanel {...{ definition, canEdit }} onShowRun={(id) => monitor.follow(id)} />,
    },
  };
  // An object and not just the name: asking for a panel that is already open gives a new object,
  // which reaches the editor as a new request. The same string again would change nothing, and
  // React would skip the render.
  const [opened, setOpened] = useState<{ readonly name: "problems" | keyof typeof panels }>();
  const panel = opened?.name;
  const setPanel = (name: "problems" | keyof typeof panels) => setOpened({ name });
  const toList = () => navigate("/orchestrations");
  // Bound because it is passed on as a bare function and would otherwise lose its session.
  // Publishing, importing and the summary's actions all get this one.
  const beside = session.writeBeside.bind(session);
  // Saved edits leave the loaded summary's version behind, so the live one replaces it. It has to
  // come after the spread, or the old version would win.
  const actions = useSummaryActions({ ...summary, version: definition.version }, canEdit, {
    beside,
    onDeleted: toList,
  });
  const publication = useOrchestrationCommand({
    beside,
    onSuccess: ({ createdTriggerSecret: secret, webhookUrl }) => secret && setWebhook({ secret, webhookUrl }),
    // Only a refusal because of the graph opens the list of problems; after any other error the
    // open panel stays as it is.
    onError: (error) =>
      error instanceof CommandRefused && error.result.isGraphInvalid && setPanel("problems"),
  });
  const graphImport = useOrchestrationCommand({ beside });
  // The first function looks into the session when it is called, so it answers for the graph of
  // that moment and not for that of the last render.
  const fileImportItem = useGraphFileImport(
    () => session.definition.nodes.length === 0,
    (backup) => graphImport.mutate({ command: "import-graph", orchestrationId: summary.id, backup }),
  );
  const { activeVersion, latestVersionNumber = 0 } = summary;
  // An orchestration that was never published can be published without further changes; afterwards
  // the button needs something new.
  const isPublished = activeVersion !== undefined;
  // The summary's flag is as old as the last load. If that was at version 4 without changes and
  // the live definition is at 5, the comparison already tells of the change.
  const hasChanges = summary.hasUnpublishedChanges || definition.version > summary.version;
  // Unpublished changes go before a difference between versions. With version 3 active and 5 the
  // latest, both numbers are named; with 5 active there is nothing to tell. Before the first
  // publication it says nothing, as nothing runs that the graph could differ from.
  function describePublication(): string | undefined {
    if (!activeVersion) return undefined;
    if (hasChanges) return t("orchestration.save.unpublished");
    const { number: active } = activeVersion;
    return latestVersionNumber > active
      ? t("orchestration.save.otherVersion", { version: latestVersionNumber, active })
      : undefined;
  }
  // The editor's `validation` calls `useMemo` right here in the markup. So no earlier return may
  // be added above, and the editor mustn't be made conditional, or the order of the hooks would
  // change between renders.
  return (
    <div className="flex h-full min-h-0 flex-col">
      <header className="flex h-13 shrink-0 items-center gap-2.5 border-b border-line px-3">
        <IconButton icon={ArrowLeft} label={t("common.back")} onClick={toList} />
        <h1
          className="shrink-[50] truncate text-lg font-semibold"
          title={definition.description || definition.name}
        >
          {definition.name}
        </h1>
        <StatusBadge summary={summary} />
        <SaveState session={session} publication={describePublication()} />
        <span className="grow" />
        <div ref={keepClearOfToasts} className="flex shrink-0 items-center gap-2.5">
          <ActionMenu size="default" busy={actions.isBusy || graphImport.isPending}>
            <DropdownMenuItem icon={CircleAlert} onSelect={() => setPanel("problems")}>
              {t("orchestration.problems.title")}
            </DropdownMenuItem>
            <DropdownMenuItem icon={Play} onSelect={() => setPanel("runs")}>
              {t("nav.runs")}
            </DropdownMenuItem>
            <DropdownMenuItem icon={History} onSelect={() => setPanel("versions")}>
              {t("orchestration.versions.title")}
            </DropdownMenuItem>
            <DropdownMenuItem icon={Zap} onSelect={() => setPanel("triggers")}>
              {t("orchestration.triggers.title")}
            </DropdownMenuItem>
            <DropdownMenuItem icon={Braces} onSelect={() => setPanel("variables")}>
              {t("orchestration.variables.title")}
            </DropdownMenuItem>
            {canEdit && (
              <DropdownMenuItem icon={FlaskConical} onSelect={() => setPanel("tests")}>
                {t("orchestration.suite.title")}
              </DropdownMenuItem>
            )}
            <DropdownMenuSeparator />
            {canEdit && fileImportItem}
            {actions.items}
          </ActionMenu>
          {canEdit && (
            <Button
              busy={publication.isPending}
              disabled={isPublished && !hasChanges}
              onClick={() => publication.mutate({ command: "publish", orchestrationId: summary.id })}
            >
              {t("orchestration.publish")}
            </Button>
          )}
          {canEdit && <RunButton runs={runs} />}
        </div>
      </header>
      <WaitingVersion {...{ orchestrationId, memberName }} />
      <RunsContext value={runs.tools}>
        <AssistedEditor
          resources={resources.data}
          session={session}
          viewportKey={`${workspaceId}:${summary.id}`}
          isEditable={canEdit}
          catalog={resources.data?.componentCatalog}
          inspector={resources.inspector}
          validation={useMemo(() => ({ squads: resources.data?.squads, called }), [resources.data, called])}
          resourceNames={resources.names}
          memberName={(id) => memberName(id, t("orchestration.notice.yourself"))}
          problemText={(failure) => failureSentence(failure, t)}
          panel={panel === undefined || panel === "problems" ? panel : panels[panel]}
          panelRequest={opened}
          onPanelClose={() => setOpened(undefined)}
          onShowProblems={() => setPanel("problems")}
          templates={<StartTemplates session={session} />}
          footer={
            <RunBar
              tools={runs.tools}
              canSteer={canEdit}
              openedRunId={initialRunId}
              visit={visit}
              onShowSteps={() => setPanel("runs")}
            />
          }
        />
      </RunsContext>
      {actions.dialogs}
      {webhook && (
        <WebhookSecret
          webhook={webhook}
          onClose={() => {
            // Closing removes the issued secret from the page's state, and then has the
            // orchestration's detail loaded anew.
            setWebhook(undefined);
            void invalidate([ORCHESTRATIONS, "detail"]);
          }}
        />
      )}
    </div>
  );
}

/** A template to look into; nothing in it can be changed. */
export function TemplatePreviewPage({ template }: { readonly template: OrchestrationTemplate }) {
  const t = useTranslate();
  const { navigate } = useOrchestrationsScreen();
  // The dialog is mounted only while this is true, so each opening starts afresh with the
  // template's name. A created orchestration is opened at once in place of the preview.
  const [isCreating, setCreating] = useState(false);
  // The prefix in the viewport key keeps a template's view apart from the builder's, whose keys
  // begin with the workspace's id.
  const { id, name, description, graph, updatedAt } = template;
  return (
    <div className="flex h-full min-h-0 flex-col">
      <header className="flex h-13 shrink-0 items-center gap-2.5 border-b border-line px-3">
        <IconButton
          icon={ArrowLeft}
          label={t("common.back")}
          onClick={() => navigate("/orchestrations?view=templates")}
        />
        <h1 className="truncate text-lg font-semibold">{name}</h1>
        <Badge>{t("orchestration.templates.one")}</Badge>
        <span className="grow truncate text-sm text-muted">{description}</span>
        <Button tone="primary" onClick={() => setCreating(true)}>
          {t("orchestration.templates.use")}
        </Button>
      </header>
      <GraphPreview {...{ id, name, description, graph, updatedAt }} viewportKey={`template:${id}`} />
      {isCreating && (
        <NewOrchestrationDialog
          template={template}
          onCreated={(created) => navigate(`/orchestrations/${created}`)}
          onClose={() => setCreating(false)}
        />
      )}
    </div>
  );
}
