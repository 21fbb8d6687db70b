import { isAgreed, type ConnectorUse } from "@corvane/client-sdk/connectors/agreedUse.ts";
import type { ActorOption } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import { useQuery } from "../data/useQuery.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { AUTOMATIONS, useAutomations } from "./context.ts";
import { executorKindOf } from "./draft.ts";

interface ConnectorUseFieldProps {
  readonly executor: ActorOption;
  readonly agreed: readonly ConnectorUse[];
  readonly onChange: (agreed: readonly ConnectorUse[]) => void;
}

/** Nobody is asked when it runs, and what a colleague allows, they allow only themselves. */
export function ConnectorUseField({ executor, agreed, onChange }: ConnectorUseFieldProps) {
  const t = useTranslate();
  const format = useFormat();
  const { api } = useAutomations();
  const kind = executorKindOf(executor);
  const { data: offered = [] } = useQuery({
    key: [AUTOMATIONS, "connectorUse", kind, executor.id],
    load: () => api.loadConnectorUse(kind, executor.id),
  });
  if (offered.length === 0) return null;
  return (
    <fieldset className="mb-5">
      <legend className="mb-1.5 font-medium">{t("automation.form.connectorUse")}</legend>
      {offered.map(({ name, ownerName, ...use }) => {
        const others = agreed.filter(({ serverId }) => serverId !== use.serverId);
        const isKnown = others.length < agreed.length;
        return (
          <Checkbox
            key={use.serverId}
            className="mb-2"
            checked={isAgreed(agreed, use) || (isKnown && "indeterminate")}
            onCheckedChange={(checked) => onChange(checked ? [...others, use] : others)}
            description={
              <>
                {use.tools.length > 0 && <span className="block">{format.list(use.tools)}</span>}
                <code className="block break-all">{use.target}</code>
              </>
            }
          >
            {t("automation.form.connectorOf", { name, owner: ownerName })}
          </Checkbox>
        );
      })}
    </fieldset>
  );
}
