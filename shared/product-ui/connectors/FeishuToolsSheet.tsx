/*
 * Shows the tools of one Feishu connection in a read-only sheet. Opening it runs discovery for the
 * connection, and AsyncView takes care of the loading, error and empty cases before the list is
 * drawn. Closing is left to the parent, which decides whether the sheet is mounted.
 */
import Wrench from "lucide-react/icons/wrench";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { Sheet } from "../components/overlays/Sheet.tsx";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { CONNECTOR_TOOLS_KEY, ToolText } from "./ConnectorToolsSheet.tsx";
import { connectorErrors } from "./errors.ts";
import type { ConnectorActions } from "./types.ts";

interface FeishuToolsSheetProps {
  readonly connectionId: string;
  readonly actions: ConnectorActions;
  readonly onClose: () => void;
}

/** Feishu is a skill and has no connector record, so its tools have no settings. */
export function FeishuToolsSheet({ connectionId, actions, onClose }: FeishuToolsSheetProps) {
  const t = useTranslate();
  // The connection id is part of the key, so a new connection does not show the tools cached for
  // an earlier one.
  const query = useQuery({
    key: [...CONNECTOR_TOOLS_KEY, connectionId],
    // Discovery returns an object; only its tools are kept, so that the query data is the plain
    // list that is mapped below.
    load: async () => (await actions.discover(connectionId)).tools,
  });
  return (
    <Sheet
      title={t("connectors.managed.feishu-cli.name")}
      description={t("connectors.managed.skillToolsHint")}
      onClose={onClose}
    >
      <AsyncView
        query={query}
        errors={connectorErrors}
        empty={<EmptyState icon={Wrench} title={t("connectors.tools.empty")} />}
      >
        {(tools) => (
          <ul className="divide-y divide-line">
            {tools.map((tool) => (
              <li key={tool.name} className="py-3">
                <ToolText tool={tool} />
              </li>
            ))}
          </ul>
        )}
      </AsyncView>
    </Sheet>
  );
}
