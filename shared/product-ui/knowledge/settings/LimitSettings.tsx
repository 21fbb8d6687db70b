/*
 * Edits the upload limits and the processing options that hold for all libraries. Numbers and
 * extensions are edited as text and parsed on each render, which yields the error messages and
 * decides whether saving is possible. Saving parses the merged values once more, then refreshes
 * the settings and the bootstrap data and announces the change with a window event.
 */
import { KNOWLEDGE_AUDIO_MAX_MB, KNOWLEDGE_VIDEO_MAX_MB } from "@corvane/client-sdk/files/uploadLimits.ts";
import type { KnowledgeSettings } from "@corvane/client-sdk/knowledge/records.ts";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { SaveBar } from "../../productSettings/SaveBar.tsx";
import { KNOWLEDGE, useKnowledge, useKnowledgeBootstrap, useKnowledgeQuery } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";
import { SearchAlgorithm } from "./SearchAlgorithm.tsx";
import { parseSize, SizeField } from "./SizeField.tsx";
import { KNOWLEDGE_SETTINGS_CHANGED_EVENT } from "./useKnowledgeManagementAccess.ts";
import { useVersionedForm } from "./useVersionedForm.ts";

/**
 * The highest value accepted for each size. The keys serve at once as names of settings, of form
 * fields and of translations, so renaming one affects all three.
 */
const SIZES = {
  maximumDocumentMb: 200,
  maximumAudioMb: KNOWLEDGE_AUDIO_MAX_MB,
  maximumVideoMb: KNOWLEDGE_VIDEO_MAX_MB,
} as const;
type SizeName = keyof typeof SIZES;
/**
 * Object.keys is typed as plain strings, hence the cast. The order of SIZES also sets the order of
 * the rows.
 */
const sizeNames = Object.keys(SIZES) as SizeName[];

/**
 * Produces text that the parsers below can read back: the extensions pdf and docx become "pdf,
 * docx", and 200 becomes "200".
 */
const formOf = ({ aiTags, transcription, allowedExtensions, ...sizes }: KnowledgeSettings) => ({
  aiTags,
  transcription,
  extensions: allowedExtensions.join(", "),
  maximumDocumentMb: String(sizes.maximumDocumentMb),
  maximumAudioMb: String(sizes.maximumAudioMb),
  maximumVideoMb: String(sizes.maximumVideoMb),
});

/** Nothing if one of them is no extension. */
function parseExtensions(text: string): string[] | undefined {
  // Splits at spaces, commas and semicolons, including the Chinese forms, then removes one leading
  // dot and lowers the case. ".PDF, docx;pdf" gives pdf, docx, pdf. An empty piece, as after a
  // trailing comma, turns into an empty array, which flatMap drops.
  const found = text.split(/[\s,，、;；]+/).flatMap((each) => each.replace(/^\./, "").toLowerCase() || []);
  const isValid =
    found.length > 0 && found.length <= 100 && found.every((each) => /^[a-z0-9]{1,10}$/.test(each));
  // Duplicates go last, so the example above ends as pdf, docx, while the limit of 100 counts
  // them. One bad entry rejects the whole text: "tar.gz" fails because of the dot inside.
  return isValid ? [...new Set(found)] : undefined;
}

function LimitForm({ settings }: { readonly settings: KnowledgeSettings }) {
  const t = useTranslate();
  const { client } = useKnowledge();
  const services = useKnowledgeBootstrap().data?.services;
  const { form, isDirty, change, ...versioned } = useVersionedForm(
    settings,
    formOf,
    {
      aiTags: t("knowledgeCenter.aiTags"),
      transcription: t("knowledgeCenter.transcription"),
      extensions: t("knowledgeCenter.extensions"),
      maximumDocumentMb: t("knowledgeCenter.limits.maximumDocumentMb"),
      maximumAudioMb: t("knowledgeCenter.limits.maximumAudioMb"),
      maximumVideoMb: t("knowledgeCenter.limits.maximumVideoMb"),
    },
    [[KNOWLEDGE, "settings"]],
  );
  // Takes the values as an argument because it is needed twice, for the form on screen and for the
  // merged values when saving.
  const sizesOf = (shown: typeof form) =>
    sizeNames.map((name) => [name, parseSize(shown[name], SIZES[name])] as const);
  const sizes = sizesOf(form);
  const extensions = parseExtensions(form.extensions);
  // Parsed extensions are never an empty array, so a missing result is the only failure to look
  // for. Sizes are compared with undefined, not tested for being falsy.
  const isInvalid = !extensions || sizes.some(([, size]) => size === undefined);

  // The pairs from sizesOf become fields again through Object.fromEntries, so a document size of
  // "50" is sent as maximumDocumentMb: 50. The cast is there because parseSize may also give
  // undefined, which the check before submitting rules out for the form on screen.
  const save = useMutation(
    () =>
      versioned.save((merged, { version }) =>
        client.api.updateKnowledgeSettings({
          version,
          ...(Object.fromEntries(sizesOf(merged)) as Record<SizeName, number>),
          allowedExtensions: parseExtensions(merged.extensions) ?? [],
          aiTags: merged.aiTags,
          transcription: merged.transcription,
        }),
      ),
    {
      invalidates: [
        [KNOWLEDGE, "settings"],
        [KNOWLEDGE, "bootstrap"],
      ],
      errors: knowledgeErrors,
      inlineError: true,
      successMessage: t("common.saved"),
      // The form takes over the saved record first, so it is up to date by the time listeners to
      // the event run. The event reaches code in this window that doesn't share these queries.
      onSuccess(saved) {
        versioned.onSaved(saved);
        dispatchEvent(new Event(KNOWLEDGE_SETTINGS_CHANGED_EVENT));
      },
    },
  );
  // The hints about a missing model go by the saved settings and not by the switches, so they
  // don't change while editing. They also need a service reported as false; while the bootstrap is
  // loading, the ordinary hint is shown.
  return (
    <form
      onSubmit={(event) => {
        // Stops the browser's own submit, and ignores the attempt while a size or the extensions
        // can't be parsed.
        event.preventDefault();
        if (!isInvalid) save.mutate();
      }}
    >
      <SettingsSection title={t("knowledgeCenter.limits")}>
        {sizes.map(([name, size]) => (
          <SettingsRow
            key={name}
            label={t(`knowledgeCenter.limits.${name}`)}
            description={t("knowledgeCenter.sizeHint", { maximum: SIZES[name] })}
            error={
              size === undefined ? t("knowledgeCenter.sizeInvalid", { maximum: SIZES[name] }) : undefined
            }
          >
            <SizeField
              aria-label={t("knowledgeCenter.sizeLabel", { kind: t(`knowledgeCenter.limits.${name}`) })}
              value={form[name]}
              onValueChange={(text) => change({ [name]: text })}
            />
          </SettingsRow>
        ))}
        <SettingsRow
          stacked
          label={t("knowledgeCenter.extensions")}
          description={t("knowledgeCenter.extensionsHint")}
          error={extensions ? undefined : t("knowledgeCenter.extensionsInvalid")}
        >
          <Textarea
            readOnly={save.isPending}
            autoGrow
            rows={2}
            maxLength={1200}
            value={form.extensions}
            onValueChange={(text) => change({ extensions: text })}
          />
        </SettingsRow>
      </SettingsSection>
      <SettingsSection title={t("knowledgeCenter.processing")} className="mt-7">
        <SettingsRow
          label={t("knowledgeCenter.aiTags")}
          description={t(
            settings.aiTags && services?.aiTags === false
              ? "knowledgeCenter.aiTagsNoModel"
              : "knowledgeCenter.aiTagsHint",
          )}
        >
          <Switch checked={form.aiTags} onCheckedChange={(aiTags) => change({ aiTags })} />
        </SettingsRow>
        <SettingsRow
          label={t("knowledgeCenter.transcription")}
          description={t(
            settings.transcription && services?.speech === false
              ? "knowledgeCenter.transcriptionNoModel"
              : "knowledgeCenter.transcriptionHint",
          )}
        >
          <Switch
            checked={form.transcription}
            onCheckedChange={(transcription) => change({ transcription })}
          />
        </SettingsRow>
      </SettingsSection>
      <SearchAlgorithm className="mt-7" />
      <FormError text={save.errorText} className="pt-3" />
      <SaveBar
        label={t("common.save")}
        dirty={isDirty}
        busy={save.isPending}
        invalid={!isDirty || isInvalid}
        onDiscard={() => {
          // Resetting the mutation as well clears its error text, which would otherwise stay above
          // the restored values.
          versioned.discard();
          save.reset();
        }}
      />
    </form>
  );
}

/** What may be uploaded to any library, and what is done with it. */
export function LimitSettings() {
  // Saving invalidates this key, so the form receives the new settings as a prop. It has no key of
  // its own and stays mounted through such a reload.
  const settings = useKnowledgeQuery({ key: ["settings"], load: ({ api }) => api.getKnowledgeSettings() });
  return (
    <AsyncView query={settings} errors={knowledgeErrors}>
      {(loaded) => <LimitForm settings={loaded} />}
    </AsyncView>
  );
}
