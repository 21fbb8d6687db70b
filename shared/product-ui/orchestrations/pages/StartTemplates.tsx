/*
 * Offers a few system templates as buttons and applies the chosen one to the orchestration open in
 * the session. The click sends the template's graph as JSON, and the write is handed to
 * `session.writeBeside`, so the session decides how it runs next to its own saves.
 */
import { Button } from "../../components/buttons/Button.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { ORCHESTRATIONS, useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import type { GraphSession } from "../editor/session/session.ts";

const MAX_SHOWN = 4;

/**
 * Fills an empty graph from an example. Templates of the workspace aren't among them: what pages know of these has
 * masks in place of secrets, so a new orchestration is made from them instead.
 */
export function StartTemplates({ session }: { readonly session: GraphSession }) {
  const t = useTranslate();
  const locale = useLocale();
  const { api } = useOrchestrationsScreen();
  const templates = useQuery({
    key: [ORCHESTRATIONS, "templates", "start", locale],
    // One page is all that is ever asked for, so the page size is also the limit on the buttons:
    // with 4, a fifth template isn't shown.
    load: () => api.loadTemplatePage({ page: 1, pageSize: MAX_SHOWN, scope: "SYSTEM" }, locale),
  });
  // The command reads `session.queue.version` on click, not on render, so it carries the version
  // the queue has at that moment. While one command is pending all the buttons are disabled.
  const command = useOrchestrationCommand({ beside: (write) => session.writeBeside(write) });
  const items = templates.data?.items ?? [];
  // Covers loading, a failed load and an empty page alike: the heading never stands without
  // buttons. Hooks have to stay above this return, or their order would change between renders.
  if (items.length === 0) return undefined;
  return (
    <div className="mt-6">
      <p className="mb-2 text-sm text-muted">{t("orchestration.empty.templates")}</p>
      <div className="flex flex-wrap justify-center gap-2">
        {items.map(({ id, name, description, graph }) => (
          <Button
            key={id}
            size="compact"
            title={description}
            disabled={command.isPending}
            onClick={() =>
              command.mutate({
                command: "apply-template",
                orchestrationId: session.definition.id,
                version: session.queue.version,
                templateGraph: JSON.stringify(graph),
              })
            }
          >
            {name}
          </Button>
        ))}
      </div>
    </div>
  );
}
