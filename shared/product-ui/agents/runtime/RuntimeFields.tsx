import type { FormChoices } from "@corvane/client-sdk/agents/pageData.ts";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { agentCliKindLabel } from "../../skills/list/agentCliKinds.ts";
import { ModelFields, type FieldsProps } from "../form/fields.tsx";
import { AGENT_PROTOCOL, agentToolOf, deviceLabel, ownDevice, type RuntimeOptions } from "./choices.ts";
import { discoverModels, type ModelDiscoveryApi } from "./discovery.ts";

interface RuntimeFieldsProps extends FieldsProps {
  readonly api: ModelDiscoveryApi;
  readonly options: (RuntimeOptions & Pick<FormChoices, "modelProviders">) | undefined;
}

/** The computer, and the models that it can use. The cells of a grid; the first takes a whole row. */
export function RuntimeFields({ api, options, ...fields }: RuntimeFieldsProps) {
  const t = useTranslate();
  const { runtimeId } = fields.draft;
  const device = ownDevice(options, runtimeId);
  const isOnline = device?.status === "ONLINE";
  const discovery = useQuery({
    key: ["runtime-models", runtimeId, options?.modelProviders.flatMap(({ models }) => models)],
    load: () => discoverModels(api, runtimeId ?? ""),
    enabled: isOnline,
  });
  const models = isOnline && discovery.error === undefined ? discovery.data : undefined;
  const isForeign = runtimeId !== undefined && options !== undefined && !device;

  const own = (options?.runtimeDevices ?? []).flatMap((each) => {
    const tool = agentToolOf(each);
    if (each.ownerActorId !== options?.actorId || (!tool && each !== device)) return [];
    const status = t(each.status === "ONLINE" ? "runtime.status.online" : "runtime.status.offline");
    const agent = [agentCliKindLabel(AGENT_PROTOCOL), tool?.version].filter(Boolean).join(" ");
    return { value: each.id, label: deviceLabel(each), description: `${agent} · ${status}`, disabled: !tool };
  });
  const choices = [
    { value: "", label: t("executionLocation.cvAgentRuntime") },
    ...own,
    ...(isForeign ? [{ value: runtimeId, label: t("agents.runtime.foreign"), disabled: true }] : []),
  ];

  function describe(): string {
    if (isForeign) return t("agents.runtime.foreignHint");
    if (device) return t(isOnline ? "agents.runtime.boundHint" : "agents.runtime.offlineHint");
    const isEmpty = options !== undefined && own.length === 0;
    return t(isEmpty ? "agents.create.runtimeEmpty" : "executionLocation.requesterRuntimeOnlyDescription");
  }

  const discoveryStatus = isOnline && (
    <span role="status" className="flex items-center gap-2 text-sm text-muted">
      {discovery.isFetching
        ? t("agents.runtime.discovering")
        : models
          ? t("agents.runtime.models", { count: models.length })
          : t("agents.runtime.discoveryFailed")}
      <TextButton disabled={discovery.isFetching} onClick={discovery.refetch}>
        {t("common.refresh")}
      </TextButton>
    </span>
  );
  return (
    <>
      <Field
        className="col-span-full"
        label={t("agents.runtime")}
        aside={discoveryStatus}
        description={describe()}
      >
        <Select
          value={runtimeId ?? ""}
          choices={choices}
          onValueChange={(id) => fields.onChange({ runtimeId: id || undefined })}
        />
      </Field>
      <ModelFields {...fields} providers={options?.modelProviders} offered={models} />
    </>
  );
}
