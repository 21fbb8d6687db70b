/*
 * Form cells for where a worker runs and which model it uses. With options that allow a choice,
 * RuntimePicker is shown; otherwise a fixed card takes its place, and ModelFields follows in both
 * cases. The picker finds the current choice from the draft, asks an online device for its models
 * and offers them to ModelFields. A new choice goes up through onChange and comes back in the
 * draft, so no choice is stored here.
 */
import type { FormChoices } from "@corvane/client-sdk/agents/pageData.ts";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { ModelDiscoveryApi } from "../api.ts";
import { ProtocolLogo } from "../../runtimes/ProtocolLogo.tsx";
import { ModelFields, type FieldsProps } from "../form/fields.tsx";
import {
  mayChooseRuntime,
  ownDevice,
  runtimeChoices,
  selectRuntimeChoice,
  type RuntimeOptions,
} from "./choices.ts";
import { discoverModels } from "./discovery.ts";

type Options = RuntimeOptions & Pick<FormChoices, "modelProviders">;

interface RuntimeFieldsProps extends FieldsProps {
  readonly api: ModelDiscoveryApi;
  /**
   * While undefined, the fixed card is shown and ModelFields gets no providers.
   */
  readonly options: Options | undefined;
}

function RequesterRuntimeCard() {
  const t = useTranslate();
  return (
    <div role="group" aria-label={t("agents.runtime")} className="col-span-full mb-6">
      <p className="mb-1.5 font-medium">{t("agents.runtime")}</p>
      <p
        title={t("executionLocation.requesterRuntimeOnlyDescription")}
        className="flex h-8 items-center gap-2 rounded-md bg-fill px-2.5"
      >
        <ProtocolLogo protocol="CV_AGENT" />
        {t("executionLocation.cvAgentRuntime")}
      </p>
    </div>
  );
}

function RuntimePicker({ api, options, ...fields }: RuntimeFieldsProps & { readonly options: Options }) {
  const t = useTranslate();
  const choices = runtimeChoices(options);
  const chosen = selectRuntimeChoice(choices, fields.draft);
  // False also when nothing is chosen or ownDevice finds no device, which turns discovery off and
  // shows the offline hint.
  const isOnline = ownDevice(options, chosen?.runtimeId)?.status === "ONLINE";
  // The key holds the models of all providers, so a change to them leads to a new discovery, as
  // does another choice. The hook runs even with nothing chosen, because React needs the same
  // hooks on each render and the early return must come after it.
  const discovery = useQuery({
    key: ["runtime-models", chosen?.value, options.modelProviders.flatMap(({ models }) => models)],
    load: async () => (chosen ? discoverModels(api, chosen) : []),
    enabled: isOnline,
  });
  // Data from an earlier discovery may still be held after a failure or once the device is
  // offline, so it is dropped here instead of being offered.
  const models = isOnline && discovery.error === undefined ? discovery.data : undefined;
  if (!chosen) return <p className="col-span-full mb-6 text-muted">{t("agents.create.runtimeEmpty")}</p>;

  // The select returns only a value, so the choice is looked up again. Runtime and provider go up
  // in one change, so the draft does not pair the new runtime with the old provider. An unknown
  // value changes nothing.
  function choose(value: string) {
    const choice = choices.find((each) => each.value === value);
    if (choice) fields.onChange({ runtimeId: choice.runtimeId, provider: choice.provider });
  }
  // Fetching comes first, so a refresh hides the earlier count. An empty list is truthy and reads
  // as 0 models; only undefined reads as a failure.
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
        description={t(isOnline ? "agents.runtime.boundHint" : "agents.runtime.offlineHint")}
      >
        <Select
          value={chosen.value}
          choices={choices.map(({ value, provider, label, detail }) => ({
            value,
            label: `${label} · ${detail}`,
            icon: <ProtocolLogo protocol={provider} />,
          }))}
          onValueChange={choose}
        />
      </Field>
      <ModelFields {...fields} providers={options.modelProviders} offered={models} />
    </>
  );
}

/** Where a worker runs, and on which model. The cells of a grid; the first takes a whole row. */
export function RuntimeFields({ api, options, ...fields }: RuntimeFieldsProps) {
  // Checking options here lets RuntimePicker rely on them being defined.
  if (options && mayChooseRuntime(options)) return <RuntimePicker {...fields} api={api} options={options} />;
  // No discovery runs on this path, so no models are offered beyond what the providers bring.
  return (
    <>
      <RequesterRuntimeCard />
      <ModelFields {...fields} providers={options?.modelProviders} offered={undefined} />
    </>
  );
}
