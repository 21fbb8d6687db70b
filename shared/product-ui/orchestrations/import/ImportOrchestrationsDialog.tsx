/*
 * Walks through an import in two steps: a picked file is read and sent off for a preview, then the
 * previewed bundle is imported with the targets chosen for its open dependencies. `preview` and
 * `targets` are the shared state: the first decides what the dialog shows and whether it can be
 * submitted, the second collects the answers of the `TargetField` entries. All requests go through
 * the `transfer` function passed in. Dependencies may stay unanswered.
 */
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import type {
  BundleDependency,
  TransferAnswer,
  TransferPreview,
  TransferRequest,
  TransferResult,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { readOrchestrationTransferFile } from "@corvane/client-sdk/orchestrations/transferFile.ts";
import { isMessageKey, type Locale, type Translate } from "@corvane/localization";
import FileUp from "lucide-react/icons/file-up";
import { useState } from "react";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import {
  chooseTarget,
  dependencyKey,
  importOrchestrationBundle,
  initialTargets,
  openDependencies,
  type ImportTargets,
} from "./importBundle.ts";

/**
 * The answer type follows from the request type, so a PREVIEW and an OPTIONS request through the
 * same function each give their own result.
 */
export type Transfer = <Request extends TransferRequest>(
  request: Request,
) => Promise<TransferAnswer<Request>>;

interface TargetFieldProps {
  readonly transfer: Transfer;
  readonly label: string;
  readonly description: string;
  readonly dependency: BundleDependency;
  readonly value: string | undefined;
  readonly onChange: (targetId: string) => void;
}

/**
 * Asks for one dependency's target. What is typed goes into the query instead of filtering a fixed
 * list, so the choices are whatever `transfer` answers for that type and text.
 */
function TargetField({ transfer, label, description, dependency, value, onChange }: TargetFieldProps) {
  const t = useTranslate();
  const [query, setQuery] = useState("");
  const { type } = dependency;
  // The key holds type and search text, so fields of the same type share their results. Earlier
  // choices stay visible while the next search is loading.
  const options = useQuery({
    key: ["orchestrations", "transferOptions", type, query],
    // With nothing typed, `query` is left out of the request altogether.
    load: () => transfer({ operation: "OPTIONS", options: { type, ...(query && { query }) } }),
    keepPrevious: true,
  });
  return (
    <Field label={label} description={description}>
      <Combobox
        value={value}
        placeholder={t("orchestration.transfer.later")}
        loading={options.isFetching}
        choices={options.data?.map(({ id, name }) => ({ value: id, label: name })) ?? []}
        onSearch={setQuery}
        onValueChange={onChange}
      />
    </Field>
  );
}

/**
 * Names a dependency by the node that needs it, and by its kind if the item or node is not in the
 * bundle. The second line gives the item's name and the kind, which tells equal node names in
 * different orchestrations apart.
 */
function describe(
  { bundle }: TransferPreview,
  { sourceId, nodeId, type }: BundleDependency,
  t: Translate,
  locale: Locale,
) {
  const item = bundle.items.find((each) => each.sourceId === sourceId);
  const node = item?.nodes.find(({ id }) => id === nodeId);
  const key = `orchestration.transfer.type.${type}`;
  // A type without a translation is shown by its raw name instead of being looked up as a message
  // that does not exist.
  const kind = isMessageKey(key, locale) ? t(key) : type;
  return {
    label: item && node ? nodeName(node, item.nodes, t) : kind,
    description: `${item?.name ?? ""} · ${kind}`,
  };
}

interface ImportOrchestrationsDialogProps {
  readonly transfer: Transfer;
  readonly onImported: (created: TransferResult["created"]) => void;
  readonly onClose: () => void;
}

/** Brings exported orchestrations into this workspace, and asks what stands here for what they refer to. */
export function ImportOrchestrationsDialog({
  transfer,
  onImported,
  onClose,
}: ImportOrchestrationsDialogProps) {
  const t = useTranslate();
  const locale = useLocale();
  const [preview, setPreview] = useState<TransferPreview>();
  const [targets, setTargets] = useState<ImportTargets>(new Map());
  // Reading the text, parsing it and asking for the preview form one mutation, so a failure in any
  // of them ends up as the same "fileInvalid" message.
  const reading = useMutation(
    async (file: File) => {
      const content = readOrchestrationTransferFile(await file.text());
      return transfer({ operation: "PREVIEW", ...content });
    },
    {
      inlineError: true,
      // Both are replaced together. Targets left over from an earlier file would otherwise be
      // carried into the import of this one.
      onSuccess(next) {
        setPreview(next);
        setTargets(initialTargets(next));
      },
    },
  );
  const importing = useMutation(
    (file: TransferPreview) => importOrchestrationBundle((request) => transfer(request), file, targets),
    {
      inlineError: true,
      invalidates: [["orchestrations"]],
      // The caller learns of the created orchestrations before the dialog is closed.
      onSuccess(created) {
        onImported(created);
        onClose();
      },
    },
  );
  async function choose() {
    // Falls back to an empty list when no files come back, which leaves `file` undefined and the
    // current preview untouched.
    const [file] = (await pickFiles({ multiple: false, accept: ".json,application/json" })) ?? [];
    if (file) reading.mutate(file);
  }
  // A failed reading takes precedence over a failed import. Without either the value is falsy and
  // no error is passed on.
  const failure = reading.failure ? "fileInvalid" : importing.failure && "importFailed";
  const dependencies = preview ? openDependencies(preview) : [];
  // Submitting requires a preview and no reading in progress. Issues, missing variables and
  // unanswered dependencies are shown but do not block it. `dependencyKey` serves as React key and
  // as key in `targets`, so a field and its answer stay together.
  return (
    <FormDialog
      title={t("orchestration.transfer.title")}
      description={t("orchestration.transfer.description")}
      submitLabel={t("orchestration.transfer.import")}
      submitDisabled={!preview || reading.isPending}
      busy={importing.isPending}
      error={failure && t(`orchestration.transfer.${failure}`)}
      onSubmit={() => preview && importing.mutate(preview)}
      onClose={onClose}
    >
      <div className="flex flex-col gap-4 p-1">
        <div className="flex items-center gap-3">
          <Button icon={FileUp} busy={reading.isPending} onClick={() => void choose()}>
            {t("orchestration.transfer.choose")}
          </Button>
          {preview && (
            <span className="min-w-0 truncate text-muted">
              {preview.bundle.items.map(({ name }) => name).join(t("common.listSeparator"))}
            </span>
          )}
        </div>
        {preview && preview.issues.length > 0 && (
          <Alert tone="warning">{t("orchestration.transfer.issues", { count: preview.issues.length })}</Alert>
        )}
        {preview && preview.missingVariables.length > 0 && (
          <Alert tone="warning">
            {t("orchestration.transfer.missingVariables", {
              names: preview.missingVariables.join(t("common.listSeparator")),
            })}
          </Alert>
        )}
        {preview &&
          dependencies.map((dependency) => (
            <TargetField
              key={dependencyKey(dependency)}
              transfer={transfer}
              dependency={dependency}
              {...describe(preview, dependency, t, locale)}
              value={targets.get(dependencyKey(dependency))}
              onChange={(targetId) => setTargets(chooseTarget(preview, targets, dependency, targetId))}
            />
          ))}
      </div>
    </FormDialog>
  );
}
