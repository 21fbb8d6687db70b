/*
 * Shows a connector's tools in a sheet and lets the user set for each whether it asks, runs
 * without asking or is off. The tools come from a stored snapshot or from a discovery, and a
 * refresh replaces them in the same query. The policies aren't held here: they are read from the
 * record, and a change goes to onSave as a complete connector input. The sheet's own state is just
 * the typed search and the number of tools shown.
 */
import { connectorName } from "@corvane/client-sdk/connectors/connectorName.ts";
import type {
  McpConnectorInput,
  McpConnectorRecord,
  McpTool,
} from "@corvane/client-sdk/connectors/records.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import RefreshCw from "lucide-react/icons/refresh-cw";
import Wrench from "lucide-react/icons/wrench";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { SearchField } from "../components/forms/SearchField.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { Sheet } from "../components/overlays/Sheet.tsx";
import { useMutation } from "../data/useMutation.ts";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { matchesSearch } from "./ConnectorCatalog.tsx";
import { connectorErrors } from "./errors.ts";
import {
  connectorSummary,
  inputOf,
  isLocalConnection,
  isManaged,
  isOfFormerMember,
  mayUpdate,
  mayUse,
} from "./records.ts";
import type { ConnectorActions } from "./types.ts";

const PAGE_SIZE = 100;

/**
 * The first part of the query key, and the record's id follows it, so each connector has its own
 * cached tools.
 */
export const CONNECTOR_TOOLS_KEY = ["connectorTools"] as const;

/**
 * Not stored as such: it is derived from the record's two lists, and "ask" means that the tool is
 * in neither.
 */
type Policy = "ask" | "allow" | "off";

/**
 * The disabled list is checked first, so a tool that stands in both lists is "off".
 */
const policyOf = ({ disabledTools, autoApprove }: McpConnectorRecord, name: string): Policy =>
  disabledTools?.includes(name) ? "off" : autoApprove?.includes(name) ? "allow" : "ask";

/**
 * Takes the name out of both lists and puts it into one at most. With disabledTools ["a", "b"],
 * setting "b" to "allow" leaves ["a"] there and adds "b" to autoApprove. The record itself isn't
 * changed.
 */
function withPolicy(record: McpConnectorRecord, name: string, policy: Policy): McpConnectorInput {
  // Filtering before adding keeps the name from being listed twice when the same policy is set
  // again.
  const listed = (names: readonly string[] | undefined, isListed: boolean) => [
    ...(names ?? []).filter((each) => each !== name),
    ...(isListed ? [name] : []),
  ];
  // The lists must come after the spread, or the old ones from inputOf would replace them.
  return {
    ...inputOf(record),
    disabledTools: listed(record.disabledTools, policy === "off"),
    autoApprove: listed(record.autoApprove, policy === "allow"),
  };
}

export function ToolText({ tool }: { readonly tool: McpTool }) {
  const t = useTranslate();
  const { properties } = tool.inputSchema;
  // The schema comes from the connector's server, so properties may be missing or not an object,
  // and the tool then shows no parameters. Just the top-level names are listed.
  const parameters = isRecord(properties) ? Object.keys(properties) : [];
  // Without a title of its own, a tool has its description's first line.
  const hasTitle = tool.title !== tool.name && !tool.description.includes(tool.title);
  return (
    <div className="min-w-0 grow">
      <p className="truncate">
        <code className="font-mono text-sm font-medium">{tool.name}</code>
        {hasTitle && <span className="ml-2 text-sm text-muted">{tool.title}</span>}
      </p>
      <p className="line-clamp-3 text-sm break-words text-muted">{tool.description}</p>
      {parameters.length > 0 && (
        <p className="truncate text-xs text-muted">
          {t("connectors.tools.parameters", { names: parameters.join(", ") })}
        </p>
      )}
    </div>
  );
}

interface ConnectorToolsSheetProps {
  readonly record: McpConnectorRecord;
  /** Shown alone at first, if there is such a tool. */
  readonly initialTool?: string | undefined;
  readonly actions: ConnectorActions;
  /**
   * Policy changes are ignored while this is true. Each change is built from the whole record, so
   * one made before the last save has come back would start from the old lists and undo it.
   */
  readonly isSaving: boolean;
  readonly onSave: (input: McpConnectorInput) => void;
  readonly onEdit: () => void;
  /**
   * Undefined leaves the button out. It is disabled, rather than left out, when the connector is
   * disabled or its tools failed to load.
   */
  readonly onTry: (() => void) | undefined;
  readonly onClose: () => void;
}

/** Shows the tools that were last found, and queries the server when there are none. */
export function ConnectorToolsSheet(props: ConnectorToolsSheetProps) {
  const { record, actions, isSaving, onSave, onEdit, onTry, onClose } = props;
  const t = useTranslate();
  // Undefined until the user types, which is different from a field that was cleared.
  const [typed, setSearch] = useState<string>();
  // Grows by a page with each press of the button: 250 matches show as 100, then 200, then all.
  const [shown, setShown] = useState(PAGE_SIZE);
  const isLocal = isLocalConnection(record);
  const tools = useQuery({
    key: [...CONNECTOR_TOOLS_KEY, record.id],
    async load() {
      // A local connection has no snapshot to ask for, so it goes on to discovery.
      const snapshot = isLocal ? undefined : await actions.loadToolSnapshot(record.id);
      // A ready snapshot is used even if its list is empty. Any other status leads on to
      // discovery.
      if (snapshot?.status === "ready") return snapshot.tools;
      // The connector of a former member is not queried, so without a ready snapshot the sheet
      // shows its empty state.
      return isOfFormerMember(record) ? [] : (await actions.discover(record.id)).tools;
    },
  });
  // Goes to discovery directly, past the snapshot. The list is replaced only on success, so after
  // a failure the earlier tools stay in view below the error.
  const refresh = useMutation(() => actions.discover(record.id), {
    errors: connectorErrors,
    inlineError: true,
    onSuccess: (discovery) => tools.setData(discovery.tools),
  });
  // A local connection isn't offered "allow".
  const policies: readonly Policy[] = isLocal ? ["ask", "off"] : ["ask", "allow", "off"];
  // Ignores case. Without an initialTool, or before the tools have loaded, nothing is found and
  // the search starts empty.
  const requested = tools.data?.find(({ name }) => name.toLowerCase() === props.initialTool?.toLowerCase());
  // Needs ?? rather than ||: clearing the field gives "", which has to show all tools and not
  // bring back the requested name.
  const search = typed ?? requested?.name ?? "";
  // The heading counts all tools, not these matches. The title isn't searched, just the name and
  // the description.
  const matches =
    tools.data?.filter(({ name, description }) => matchesSearch(search, name, description)) ?? [];

  return (
    <Sheet
      size="large"
      title={connectorName(record, t)}
      description={<span className="line-clamp-2 break-all">{connectorSummary(record, t)}</span>}
      onClose={onClose}
      footer={
        <>
          {mayUpdate(record) && !isManaged(record) && <Button onClick={onEdit}>{t("common.edit")}</Button>}
          {onTry && (
            <Button tone="primary" disabled={record.disabled || tools.error !== undefined} onClick={onTry}>
              {t("connectors.try")}
            </Button>
          )}
        </>
      }
    >
      {tools.data && (
        <div className="mb-2 flex items-center gap-2">
          <h3 className="grow font-semibold">{t("connectors.tools.count", { count: tools.data.length })}</h3>
          <SearchField what={t("agents.tab.mcp")} value={search} onValueChange={setSearch} className="w-48" />
          {mayUse(record) && (
            <Button icon={RefreshCw} busy={refresh.isPending} onClick={() => refresh.mutate()}>
              {t("common.refresh")}
            </Button>
          )}
        </div>
      )}
      {refresh.errorText && <Alert className="mb-2">{refresh.errorText}</Alert>}
      <AsyncView
        query={tools}
        errors={connectorErrors}
        empty={<EmptyState icon={Wrench} title={t("connectors.tools.empty")} />}
      >
        {() => (
          <>
            <p className="text-sm text-muted">{t("connectors.tools.hint")}</p>
            <ul className="divide-y divide-line">
              {matches.slice(0, shown).map((tool) => (
                <li key={tool.name} className="flex items-start gap-4 py-3">
                  <ToolText tool={tool} />
                  <SegmentedControl
                    aria-label={tool.name}
                    value={policyOf(record, tool.name)}
                    disabled={!mayUpdate(record)}
                    choices={policies.map((value) => ({ value, label: t(`connectors.tools.${value}`) }))}
                    onValueChange={(policy) => isSaving || onSave(withPolicy(record, tool.name, policy))}
                  />
                </li>
              ))}
            </ul>
            {matches.length === 0 && <EmptyState title={t("common.noResults")} />}
            {matches.length > shown && (
              <Button onClick={() => setShown(shown + PAGE_SIZE)}>{t("common.loadMore")}</Button>
            )}
          </>
        )}
      </AsyncView>
    </Sheet>
  );
}
