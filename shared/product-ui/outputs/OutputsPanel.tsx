/*
 * Shows what a conversation has produced and used: files, browser pages, subagents, commands and
 * sources, each group under its own heading. A single snapshot supplies the lists, and groups
 * without items disappear. Files that still exist go to `OutputFiles`, which has its own paging,
 * while the other groups share `Listing` with its fixed limit. Pages open through the `onPreview`
 * callback that comes in with the resource props, and running commands end through
 * `onStopCommand`.
 */
import { shellCommandDisplay } from "@corvane/client-sdk/toolCalls/shellCommands.ts";
import { outputFileForLocalUrl } from "@corvane/client-sdk/workbench/outputFiles.ts";
import type {
  WorkbenchOutputSnapshot,
  WorkbenchSourceResource,
} from "@corvane/client-sdk/workbench/outputs.ts";
import Globe from "lucide-react/icons/globe";
import PackageOpen from "lucide-react/icons/package-open";
import type { ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { useMutation } from "../data/useMutation.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { PaneHeader } from "../preview/PaneHeader.tsx";
import { ResourceScope } from "../preview/resourceScope.tsx";
import type { ResourceProps } from "../preview/types.ts";
import { ExecutionStatusIcon } from "../transcript/activity/ExecutionStatusIcon.tsx";
import { TranscriptResourceLink } from "../transcript/activity/TranscriptResourceLink.tsx";
import { OutputFiles } from "./OutputFiles.tsx";

/**
 * Serves both as the number of files shown at first and as the number added with each click on
 * "more".
 */
const FILES_PER_PAGE = 40;
/**
 * Unlike the files, these groups can't be unfolded further; what lies beyond the limit is just
 * counted.
 */
const MAX_LISTED = 100;

const Group = ({ title, children }: { readonly title: string; readonly children: ReactNode }) => (
  <section className="flex flex-col gap-1.5">
    <h3 className="text-xs font-medium text-muted">{title}</h3>
    {children}
  </section>
);

/** The newest items of a list; nothing when it is empty. */
function Listing<Item extends { readonly id: string }>(props: {
  readonly title: string;
  readonly items: readonly Item[];
  /**
   * A function instead of elements, so that the list builds content just for the items it shows
   * and owns the `li` and its key.
   */
  readonly children: (item: Item) => ReactNode;
}) {
  const t = useTranslate();
  if (props.items.length === 0) return null;
  // Items are taken from the end, where the newest are expected. With 130 items the last 100 are
  // shown and 30 are counted as hidden. With 60 the difference is -40, so no count appears, and
  // the slice returns the whole list.
  const hidden = props.items.length - MAX_LISTED;
  return (
    <Group title={props.title}>
      <ul className="text-sm">
        {props.items.slice(-MAX_LISTED).map((item) => (
          <li key={item.id} className="flex min-h-7 min-w-0 items-center gap-2">
            {props.children(item)}
          </li>
        ))}
        {hidden > 0 && <li className="text-muted">{t("common.moreItems", { count: hidden })}</li>}
      </ul>
    </Group>
  );
}

function Source({ sourceType, reference, label }: WorkbenchSourceResource) {
  // A local file is opened through the transcript's own link, with the reference as its path.
  if (sourceType === "local_file") return <TranscriptResourceLink path={reference} />;
  if (sourceType !== "url" || !/^https?:\/\//i.test(reference))
    return <span className="truncate">{label}</span>;
  return (
    <a
      href={reference}
      title={reference}
      target="_blank"
      rel="noreferrer"
      className="truncate text-accent-ink hover:underline"
    >
      {label}
    </a>
  );
}

interface OutputsPanelProps extends ResourceProps {
  readonly outputs: WorkbenchOutputSnapshot | undefined;
  readonly onClose?: (() => void) | undefined;
  /** Ends a command that goes on after its answer; absent while the agent is at work. */
  readonly onStopCommand?: ((commandId: string) => Promise<unknown>) | undefined;
}

/**
 * A component of its own because it uses a hook: the render function of `Listing` runs once for
 * each item, where hooks can't be called. It also gives each command its own busy state.
 */
function RunningCommand({ onStop }: { readonly onStop: () => Promise<unknown> }) {
  const t = useTranslate();
  const stop = useMutation(onStop);
  return (
    <Button size="compact" busy={stop.isPending} onClick={() => stop.mutate()}>
      {t("desktop.workbench.outputs.stopCommand")}
    </Button>
  );
}

/** What a conversation has produced and used. It fills its container. */
export function OutputsPanel({ outputs, onClose, onStopCommand, ...resources }: OutputsPanelProps) {
  const t = useTranslate();
  // A snapshot that hasn't arrived and lists that are absent from it both become empty arrays, so
  // the code below needs no further checks for them.
  const { files = [], browsers = [], subagents = [], processes = [], sources = [] } = outputs ?? {};
  // Splits the files in the order of the two flags: deleted ones first, everything else second.
  // Files that were only moved count as kept. The deleted ones get a struck-through list of their
  // own instead of chips.
  const [deleted, kept] = [true, false].map((isDeleted) =>
    files.filter(({ change }) => (change === "deleted") === isDeleted),
  );
  // Looks at the unsplit files, so a conversation that did nothing but delete still shows its list
  // instead of the empty state.
  const isEmpty = [files, browsers, subagents, processes, sources].every(({ length }) => length === 0);
  // A local address that belongs to one of the output files is previewed as that file; other
  // addresses are passed on as a URL. Without `onPreview` a click does nothing.
  const showPage = (url: string) => resources.onPreview?.(outputFileForLocalUrl(url, files) ?? { url });
  // A running command gets the active icon and a stop button only while `onStopCommand` is there;
  // otherwise the icon receives the plain status. An exit code of 0 is falsy and stays hidden,
  // like a missing one. A subagent without a summary shows the title of its latest activity. A
  // browser entry without an address is listed, but its button is disabled.
  return (
    <ResourceScope {...resources}>
      <section
        aria-label={t("desktop.workbench.outputs.title")}
        data-slot="outputs-panel"
        className="flex size-full min-h-0 min-w-0 flex-col bg-surface"
      >
        <PaneHeader onClose={onClose}>
          <h2 className="grow font-medium">{t("desktop.workbench.outputs.title")}</h2>
        </PaneHeader>
        {isEmpty ? (
          <EmptyState icon={PackageOpen} title={t("desktop.workbench.outputs.empty")} />
        ) : (
          <div className="flex min-h-0 grow flex-col gap-5 overflow-y-auto p-4">
            {kept?.length ? (
              <Group title={t("desktop.workbench.outputs.files")}>
                <OutputFiles
                  files={kept}
                  pageSize={FILES_PER_PAGE}
                  className="flex flex-col gap-1.5 *:max-w-none"
                />
              </Group>
            ) : null}
            <Listing title={t("desktop.workbench.outputs.change.deleted")} items={deleted ?? []}>
              {({ path }) => <del className="truncate text-muted">{path}</del>}
            </Listing>
            <Listing title={t("desktop.workbench.outputs.browsers")} items={browsers}>
              {({ title, url }) => (
                <Button
                  tone="ghost"
                  size="compact"
                  icon={Globe}
                  title={url}
                  disabled={!url}
                  className="-ml-2.5 min-w-0 shrink font-normal"
                  onClick={() => url && showPage(url)}
                >
                  <span className="truncate">{title}</span>
                </Button>
              )}
            </Listing>
            <Listing title={t("desktop.workbench.outputs.subagents")} items={subagents}>
              {({ name, status, summary, activities }) => (
                <>
                  <ExecutionStatusIcon status={status} />
                  <span className="shrink-0">{name}</span>
                  <span className="truncate text-muted">{summary ?? activities?.at(-1)?.title}</span>
                </>
              )}
            </Listing>
            <Listing title={t("desktop.workbench.outputs.processes")} items={processes}>
              {({ id, commandSummary, status, exitCode }) => (
                <>
                  <ExecutionStatusIcon status={status === "running" && onStopCommand ? "active" : status} />
                  <code className="grow truncate text-xs" title={commandSummary}>
                    {shellCommandDisplay(commandSummary)}
                  </code>
                  {status === "running" && onStopCommand && (
                    <RunningCommand onStop={() => onStopCommand(id)} />
                  )}
                  {exitCode ? (
                    <span className="shrink-0 text-xs text-danger-ink">
                      {t("desktop.workbench.outputs.exitCode", { code: String(exitCode) })}
                    </span>
                  ) : null}
                </>
              )}
            </Listing>
            <Listing title={t("desktop.workbench.outputs.sources")} items={sources}>
              {(source) => <Source {...source} />}
            </Listing>
          </div>
        )}
      </section>
    </ResourceScope>
  );
}
