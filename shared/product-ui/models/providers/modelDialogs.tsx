/*
 * Lets the user add a model to a provider, set a model's price, or set its runtime parameters,
 * each in a dialog of its own. The dialogs keep raw input in local state and derive `changes` from
 * it on each render, which is false while the input can't be saved. `SaveDialog` takes that value,
 * lays it over the provider's existing fields and closes after a successful save. Settings that
 * cover several models are parsed from the record and written back whole, so the entries of other
 * models have to be carried along.
 */
import {
  modelCapabilityProfile,
  modelRuntimeParameters,
  parseModelCapabilityMatrix,
  parseModelRuntimeSettings,
  serializeModelRuntimeSettings,
} from "@corvane/client-sdk/modelProviders/capabilities.ts";
import {
  MODEL_PRICE_FIELDS,
  MODEL_PRICING_MODES,
  parseModelPricingSettings,
  serializeModelPricingSettings,
} from "@corvane/client-sdk/modelProviders/pricing.ts";
import { isMessageKey } from "@corvane/localization";
import { useState, type ReactNode } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { RadioGroup } from "../../components/forms/RadioGroup.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { providerFields, toFormData, type FormFields, type ProviderTarget } from "../forms.ts";
import { listSetting, type ModelEntry } from "../records.ts";
import { useModelAction, useModelScreen, usePricing } from "../screenContext.ts";
import { SettingsSwitchRow } from "../status.tsx";

interface DialogProps {
  readonly target: ProviderTarget;
  readonly onClose: () => void;
}

/**
 * What a dialog hands to `SaveDialog`; its inputs come as children, and their state stays with the
 * dialog.
 */
interface SaveDialogProps extends DialogProps {
  readonly title: string;
  readonly description?: string;
  /** What differs from the saved configuration; false while the input is invalid. */
  readonly changes: FormFields | false;
  readonly children: ReactNode;
}

function SaveDialog({ target, changes, onClose, ...dialog }: SaveDialogProps) {
  const { actions } = useModelScreen();
  const { run, busy, error } = useModelAction("models.toast.saveUnavailable");
  // The provider's own fields go first so that `changes` wins where both have a field. The dialog
  // closes only on success; after a failure it stays open with the error and the input.
  const submit = () =>
    run(actions.action, toFormData({ ...providerFields(target), ...changes }), { onSuccess: onClose });
  return (
    <FormDialog
      {...dialog}
      busy={busy}
      error={error}
      submitDisabled={!changes}
      onSubmit={submit}
      onClose={onClose}
    />
  );
}

/**
 * The ID must have something other than spaces and no comma: "a" can be saved, "a,b" and " "
 * can't. The display name is optional, and its placeholder shows the ID meanwhile.
 */
export function AddModelDialog(props: DialogProps) {
  const t = useTranslate();
  const [customModelId, setId] = useState("");
  const [customModelDisplayName, setName] = useState("");
  return (
    <SaveDialog
      {...props}
      title={t("models.custom.addModel")}
      changes={/^[^,]+$/.test(customModelId.trim()) && { customModelId, customModelDisplayName }}
    >
      <Field label={t("models.custom.modelId")} description={t("models.form.modelHint")}>
        <Input spellCheck={false} maxLength={150} value={customModelId} onValueChange={setId} />
      </Field>
      <Field label={t("models.custom.displayName")}>
        <Input
          maxLength={80}
          placeholder={customModelId}
          value={customModelDisplayName}
          onValueChange={setName}
        />
      </Field>
    </SaveDialog>
  );
}

/**
 * Removes the name before adding it again, so it appears once at most and at the end: for a and b,
 * setting a gives b, a, and unsetting it gives b. The result is one name per line, as the form
 * field takes it.
 */
const withMember = (list: readonly string[], name: string, isMember: boolean) =>
  [...list.filter((each) => each !== name), ...(isMember ? [name] : [])].join("\n");

/** Nothing is stored then, so that the price follows the list. */
const LISTED = "LISTED";
/**
 * Maps each choice to the last part of its message key. A mode added to `MODEL_PRICING_MODES`
 * needs an entry here too, because the cast at the lookup keeps the compiler from noticing a gap.
 */
const PRICING_LABELS = {
  LISTED: "listed",
  PRICED: "priced",
  FREE: "free",
  TOKENS_ONLY: "tokensOnly",
} as const;

/**
 * With `enable`, the same save that stores the price also takes the model off the disabled list,
 * so neither happens without the other.
 */
export function PricingDialog({
  model,
  enable,
  ...props
}: DialogProps & { readonly model: ModelEntry; readonly enable: boolean }) {
  const t = useTranslate();
  const format = useFormat();
  const { record } = props.target;
  // Splits the model's own entry from the rest, so that the rest can be written back unchanged,
  // with or without a new entry.
  const { [model.name]: own, ...others } = parseModelPricingSettings(record?.settings["modelPricing"] ?? "");
  const current = usePricing(record)(model.name);
  // An own entry decides first. Without one the dialog starts at the list price if a price is
  // known, and otherwise asks for prices.
  const [mode, setMode] = useState(own?.mode ?? (current ? LISTED : "PRICED"));
  // Kept as text so that a half-typed number survives. Without a known price the cache fields
  // start at 0 and the others empty, which blocks saving in PRICED mode until they are filled.
  const [prices, setPrices] = useState(() =>
    MODEL_PRICE_FIELDS.map((field) => String(current?.[field] ?? (field.startsWith("cache") ? 0 : ""))),
  );
  const price = (value: number) => format.currency(value, "USD");
  // Filled only when the model has no entry of its own, as the known price then isn't one that was
  // set here.
  const listed =
    own === undefined && current
      ? MODEL_PRICE_FIELDS.map((field) => `${t(`models.pricing.${field}`)} ${price(current[field] ?? 0)}`)
      : [];
  // The test for blank text is needed because `Number("")` is 0 and would pass as a free price. An
  // explicit 0 is allowed. The other modes don't look at the prices.
  const isValid =
    mode !== "PRICED" ||
    prices.every((price) => price.trim() !== "" && Number.isFinite(Number(price)) && Number(price) >= 0);
  const entry = {
    mode,
    ...Object.fromEntries(MODEL_PRICE_FIELDS.map((field, index) => [field, Number(prices[index])])),
  };
  // Choosing LISTED writes the other models' entries alone, which removes this model's entry
  // instead of storing the mode.
  const changes = isValid && {
    modelPricing: serializeModelPricingSettings(
      mode === LISTED ? others : { ...others, [model.name]: entry },
    ),
    ...(enable && { disabledModels: withMember(listSetting(record, "disabledModels"), model.name, false) }),
  };
  // The price inputs are shown for PRICED only, but their values stay in state, so switching the
  // mode and back doesn't lose them.
  return (
    <SaveDialog
      {...props}
      title={t("models.pricing.title")}
      description={enable ? t("models.pricing.beforeEnabling", { name: model.label }) : model.label}
      changes={changes}
    >
      <RadioGroup
        aria-label={t("models.pricing.title")}
        className="mb-4"
        value={mode}
        onValueChange={setMode}
        choices={[...(current ? [LISTED] : []), ...MODEL_PRICING_MODES].map((value) => ({
          value,
          label: t(`models.pricing.mode.${PRICING_LABELS[value as keyof typeof PRICING_LABELS]}`),
          ...(value === LISTED && listed.length > 0 && { description: listed.join(" · ") }),
        }))}
      />
      {mode === "PRICED" && (
        <div className="grid grid-cols-2 gap-x-4">
          {MODEL_PRICE_FIELDS.map((field, index) => (
            <Field key={field} label={t(`models.pricing.${field}`)}>
              <Input
                type="number"
                min={0}
                step="any"
                value={prices[index]}
                onValueChange={(price) => setPrices(prices.with(index, price))}
              />
            </Field>
          ))}
        </div>
      )}
    </SaveDialog>
  );
}

/**
 * Accepts digits only, so "", "-5", "50.5" and "1e5" all fail before the number is compared. Both
 * bounds are included.
 */
const isBetween = (text: string, min: number, max: number) =>
  /^\d+$/.test(text) && Number(text) >= min && Number(text) <= max;

/**
 * Edits how one model is run: vision, reasoning effort, context window and automatic compaction.
 * All four are saved together.
 */
export function ModelRuntimeDialog({
  model: { name, label },
  ...props
}: DialogProps & { readonly model: ModelEntry }) {
  const t = useTranslate();
  const locale = useLocale();
  const {
    definition: { slug },
    record,
  } = props.target;
  const settings = parseModelRuntimeSettings(record?.settings["modelRuntimeSettings"] ?? "");
  const matrix = parseModelCapabilityMatrix(record?.settings["modelCapabilityMatrix"] ?? "");
  // Without efforts in the model's profile the effort select isn't shown, and the value read from
  // the settings is saved as it was.
  const { reasoningEfforts } = modelCapabilityProfile(matrix, slug, name);
  const current = modelRuntimeParameters(settings, name, slug, matrix);
  // Two lists store three states: a model in neither is automatic. If it is in both, the enabled
  // list wins.
  const [enabled, disabled] = [
    listSetting(record, "visionEnabledModels"),
    listSetting(record, "visionDisabledModels"),
  ];
  const [vision, setVision] = useState<"automatic" | "on" | "off">(
    enabled.includes(name) ? "on" : disabled.includes(name) ? "off" : "automatic",
  );
  const [tokens, setTokens] = useState(String(current.contextWindowTokens));
  const [autoCompact, setAutoCompact] = useState(current.autoCompact);
  const [threshold, setThreshold] = useState(String(current.autoCompactThresholdPercent));
  const [reasoningEffort, setEffort] = useState(current.reasoningEffort ?? "");
  const parameters = {
    contextWindowTokens: Number(tokens),
    autoCompact,
    autoCompactThresholdPercent: Number(threshold),
    reasoningEffort,
  };
  // The window must be 1,000 to 100,000,000 tokens and the threshold 50 to 95, so "95" passes and
  // "96" doesn't. With compaction off, the threshold is hidden and not checked.
  const [hasTokens, hasThreshold] = [
    isBetween(tokens, 1000, 100_000_000),
    !autoCompact || isBetween(threshold, 50, 95),
  ];
  // Both vision lists are written on each save, so changing from on to off moves the name from one
  // to the other, and automatic takes it out of both. Spreading `settings` first keeps the other
  // models' parameters.
  const changes = hasTokens &&
    hasThreshold && {
      modelRuntimeSettings: serializeModelRuntimeSettings({ ...settings, [name]: parameters }),
      visionEnabledModels: withMember(enabled, name, vision === "on"),
      visionDisabledModels: withMember(disabled, name, vision === "off"),
    };
  // The empty effort is labelled as the default. An effort without a translation shows its own
  // name, since `t` is called only for keys that exist.
  const effortLabel = (effort: string) => {
    const key = `models.effort.${effort || "default"}`;
    return isMessageKey(key, locale) ? t(key) : effort;
  };
  return (
    <SaveDialog {...props} title={t("models.runtime.title")} description={label} changes={changes}>
      <Field label={t("models.runtime.vision")}>
        <Select
          value={vision}
          onValueChange={setVision}
          choices={(["automatic", "on", "off"] as const).map((value) => ({
            value,
            label: t(`models.vision.${value}`),
          }))}
        />
      </Field>
      {reasoningEfforts.length > 0 && (
        <Field label={t("models.runtime.effort")}>
          <Select
            value={reasoningEffort}
            onValueChange={setEffort}
            choices={["", ...reasoningEfforts].map((value) => ({ value, label: effortLabel(value) }))}
          />
        </Field>
      )}
      <Field
        label={t("models.runtime.contextWindow")}
        error={hasTokens ? undefined : t("models.runtime.contextWindowInvalid")}
      >
        <Input inputMode="numeric" value={tokens} onValueChange={setTokens} />
      </Field>
      <SettingsSwitchRow
        label={t("models.runtime.autoCompact")}
        description={t("models.runtime.autoCompactHint")}
        checked={autoCompact}
        onCheckedChange={setAutoCompact}
      />
      {autoCompact && (
        <Field
          label={t("models.runtime.threshold")}
          error={hasThreshold ? undefined : t("models.runtime.thresholdInvalid")}
        >
          <Input inputMode="numeric" value={threshold} onValueChange={setThreshold} />
        </Field>
      )}
    </SaveDialog>
  );
}
