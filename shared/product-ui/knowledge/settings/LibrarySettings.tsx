/*
 * Loads one library and lets an administrator edit it, manage its folders or delete it. The record
 * is turned into form values by formOf, edited through useVersionedForm, and turned back into
 * request fields on saving. Reviewers are validated just before the request, and a problem found
 * there stops the save and is shown beside the reviewers. Saving stays on the page, while a
 * successful delete returns to the overview.
 */
import { validateLibraryReviewers } from "@corvane/client-sdk/knowledge/documentState.ts";
import { LIBRARY_VISIBILITIES, type KnowledgeLibrary } from "@corvane/client-sdk/knowledge/records.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { useState } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { useMemberChoices } from "../../components/identity/useMemberChoices.tsx";
import { Page, PageBody, PageHeader } from "../../components/layout/Page.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ProductSettingsDangerRow } from "../../productSettings/ProductSettingsDangerRow.tsx";
import { SaveBar } from "../../productSettings/SaveBar.tsx";
import { useKnowledgeLibrary } from "../adding/TargetFields.tsx";
import { KNOWLEDGE, useKnowledge } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";
import { FolderAdministration } from "../folders/FolderAdministration.tsx";
import { parseSize, SizeField } from "./SizeField.tsx";
import { useVersionedForm } from "./useVersionedForm.ts";

/**
 * Used both as the limit for parsing and in the error text, so the two can't disagree.
 */
const MAX_FILE_MB = 5120;
/**
 * Shared by the versioned form and the save mutation, so both refer to the same cached data.
 */
const LIBRARIES = [[KNOWLEDGE, "libraries"]] as const;

/**
 * Picks the editable fields and leaves out the rest, such as the version. Two of them are derived:
 * isReviewed is true when there is at least one reviewer, and size is text, so a limit of 50
 * becomes "50" and no limit becomes an empty string.
 */
const formOf = ({ maximumFileMb, ...library }: KnowledgeLibrary) => ({
  name: library.name,
  description: library.description,
  visibility: library.visibility,
  readerIds: library.readerIds,
  editorIds: library.editorIds,
  reviewerIds: library.reviewerIds,
  isReviewed: library.reviewerIds.length > 0,
  size: maximumFileMb === undefined ? "" : String(maximumFileMb),
});

function LibraryForm({ library }: { readonly library: KnowledgeLibrary }) {
  const t = useTranslate();
  const { client } = useKnowledge();
  const members = useMemberChoices();
  // Turns ids into readable names. They come in the order of the member list, not of the ids, and
  // an id without a matching member is left out.
  const names = (ids: readonly string[]) =>
    members
      .filter(({ value }) => ids.includes(value))
      .map(({ label }) => label)
      .join(t("common.listSeparator"));
  // Fields that hold codes or ids come with a function that puts their value into words; for the
  // others the label is enough. The form's own change function stays inside versioned, because the
  // wrapper below has to be used instead.
  const { form, isDirty, ...versioned } = useVersionedForm(
    library,
    formOf,
    {
      name: t("common.name"),
      description: t("common.description"),
      visibility: [t("knowledgeCenter.visibility"), (value) => t(`knowledgeCenter.visibility.${value}`)],
      readerIds: [t("knowledgeCenter.readers"), names],
      editorIds: [t("knowledgeCenter.editors"), names],
      reviewerIds: [t("knowledgeCenter.reviewers"), names],
      isReviewed: t("knowledgeCenter.reviewed"),
      size: t("knowledgeCenter.fileSize"),
    },
    LIBRARIES,
  );
  // Holds the validator's last complaint, which doubles as the end of a translation key.
  const [reviewerError, setReviewerError] = useState<Awaited<ReturnType<typeof validateLibraryReviewers>>>();
  // All edits go through here. The validator looks at the other fields as well as the reviewers,
  // so a change to any of them makes the last complaint out of date.
  const change = (changes: Partial<typeof form>) => {
    versioned.change(changes);
    setReviewerError(undefined);
  };
  // An empty size is allowed and means that the library has no limit of its own, matching how
  // formOf writes a missing one.
  const isSizeInvalid = form.size !== "" && parseSize(form.size, MAX_FILE_MB) === undefined;

  // Validation and request both work on merged, the values that versioned.save passes in, and not
  // on form. What was checked is therefore what gets sent.
  const save = useMutation(
    () =>
      versioned.save(async (merged, { version }) => {
        // isReviewed and size exist only in the form, so they are taken out before the remaining
        // fields are spread into the request.
        const { isReviewed, size, name, description, ...fields } = merged;
        // Switching the review off saves an empty list. The form itself keeps the chosen people,
        // so switching it on again before saving brings them back.
        const reviewerIds = isReviewed ? fields.reviewerIds : [];
        // Gives false without calling the validator when the review is off. With it on, an empty
        // list of reviewers is passed along too, and the validator decides about it.
        const problem = isReviewed && (await validateLibraryReviewers(client, reviewerIds, fields, true));
        if (problem) {
          // Both steps are needed: the state puts the message on the reviewers' row, and the throw
          // keeps the update from being sent. FormError stays silent meanwhile, so the problem
          // isn't reported twice.
          setReviewerError(problem);
          throw new Error(problem);
        }
        // The order matters, because readerIds has to come after the spread to replace the value
        // in fields. Readers chosen under "members" are sent as an empty list once the visibility
        // is something else.
        return client.api.updateKnowledgeLibrary(library.id, {
          version,
          ...fields,
          name: name.trim(),
          description: trimText(description),
          readerIds: fields.visibility === "members" ? fields.readerIds : [],
          reviewerIds,
          maximumFileMb: parseSize(size, MAX_FILE_MB),
        });
      }),
    {
      invalidates: LIBRARIES,
      errors: knowledgeErrors,
      inlineError: true,
      successMessage: t("common.saved"),
      onSuccess: versioned.onSaved,
    },
  );

  // One picker for the three lists of people. The name selects the field to read and is also the
  // computed key of the change.
  const people = (name: "readerIds" | "editorIds" | "reviewerIds", placeholder: string) => (
    <Combobox
      multiple
      className="w-72"
      placeholder={placeholder}
      choices={members}
      value={form[name]}
      onValueChange={(ids) => change({ [name]: ids })}
    />
  );
  // An empty list of editors has a meaning that depends on the visibility, and the placeholder
  // spells it out: all members for a workspace library, only administrators otherwise.
  return (
    <form
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself and loading a new page. Name and size
        // are checked again because a submit can arrive by other ways than the save bar.
        event.preventDefault();
        if (!isSizeInvalid && form.name.trim() !== "") save.mutate();
      }}
    >
      <SettingsSection title={t("knowledgeCenter.librarySettings")}>
        <SettingsRow label={t("common.name")}>
          <Input
            readOnly={save.isPending}
            required
            maxLength={100}
            className="w-72"
            value={form.name}
            onValueChange={(name) => change({ name })}
          />
        </SettingsRow>
        <SettingsRow stacked label={t("common.description")}>
          <Textarea
            readOnly={save.isPending}
            autoGrow
            rows={2}
            maxLength={1000}
            value={form.description}
            onValueChange={(description) => change({ description })}
          />
        </SettingsRow>
        <SettingsRow
          label={t("knowledgeCenter.visibility")}
          description={t("knowledgeCenter.visibilityHint")}
        >
          <Select
            className="w-72"
            value={form.visibility}
            onValueChange={(visibility) => change({ visibility })}
            choices={LIBRARY_VISIBILITIES.map((value) => ({
              value,
              label: t(`knowledgeCenter.visibility.${value}`),
            }))}
          />
        </SettingsRow>
        {form.visibility === "members" && (
          <SettingsRow label={t("knowledgeCenter.readers")} description={t("knowledgeCenter.readersHint")}>
            {people("readerIds", t("knowledgeCenter.nobody"))}
          </SettingsRow>
        )}
        <SettingsRow
          label={t("knowledgeCenter.editors")}
          description={t(`knowledgeCenter.editorsHint.${form.visibility}`)}
        >
          {people(
            "editorIds",
            t(
              form.visibility === "workspace"
                ? "knowledgeCenter.allMembers"
                : "knowledgeCenter.onlyAdministrators",
            ),
          )}
        </SettingsRow>
        <SettingsRow label={t("knowledgeCenter.reviewed")} description={t("knowledgeCenter.reviewedHint")}>
          <Switch checked={form.isReviewed} onCheckedChange={(isReviewed) => change({ isReviewed })} />
        </SettingsRow>
        {form.isReviewed && (
          <SettingsRow
            label={t("knowledgeCenter.reviewers")}
            description={t("knowledgeCenter.reviewersHint")}
            error={reviewerError && t(`knowledgeCenter.${reviewerError}`)}
          >
            {people("reviewerIds", t("common.select"))}
          </SettingsRow>
        )}
        <SettingsRow
          label={t("knowledgeCenter.fileSize")}
          description={t("knowledgeCenter.fileSizeHint")}
          error={isSizeInvalid ? t("knowledgeCenter.sizeInvalid", { maximum: MAX_FILE_MB }) : undefined}
        >
          <SizeField
            aria-label={t("knowledgeCenter.fileSizeLabel")}
            placeholder="—"
            value={form.size}
            onValueChange={(size) => change({ size })}
          />
        </SettingsRow>
      </SettingsSection>
      <FormError text={reviewerError ? undefined : save.errorText} className="pt-3" />
      <SaveBar
        label={t("common.save")}
        dirty={isDirty}
        busy={save.isPending}
        invalid={!isDirty || isSizeInvalid || form.name.trim() === ""}
        onDiscard={() => {
          // Three things have to go back together: the values, the reviewers' complaint and the
          // error of the last save. Any one left behind would describe input that is no longer
          // there.
          versioned.discard();
          setReviewerError(undefined);
          save.reset();
        }}
      />
    </form>
  );
}

/** A library's name, members, reviewers, limits and folders. */
export function LibrarySettings({ id }: { readonly id: string }) {
  const t = useTranslate();
  const { client, navigate } = useKnowledge();
  const library = useKnowledgeLibrary(id);
  // Names only the list, which is narrower than LIBRARIES, as this page still shows the deleted
  // library until the navigation takes place.
  const remove = useMutation(
    ({ version }: KnowledgeLibrary) => client.api.deleteKnowledgeLibrary(id, { version }),
    { invalidates: [[KNOWLEDGE, "libraries", "list"]], errors: knowledgeErrors },
  );
  // Until the library has loaded, a general title stands in for its name. The form is keyed by the
  // library's id, so a reload of the same library keeps the form mounted, along with edits in
  // progress.
  return (
    <Page>
      <PageHeader
        title={library.data?.name ?? t("knowledgeCenter.librarySettings")}
        className="max-w-212"
        onBack={() => navigate("/settings/knowledge")}
      />
      <PageBody narrow>
        <AsyncView query={library} errors={knowledgeErrors}>
          {(loaded) => (
            <>
              <LibraryForm key={loaded.id} library={loaded} />
              <FolderAdministration libraryId={id} />
              <SettingsSection title={t("knowledgeCenter.dangerZone")}>
                <ProductSettingsDangerRow
                  title={t("knowledgeCenter.deleteLibrary")}
                  description={t("knowledgeCenter.deleteLibraryHint")}
                  warning={t("knowledgeCenter.deleteLibraryTitle", { name: loaded.name })}
                  disabled={remove.isPending}
                  onConfirm={async () => {
                    // Leaves the page only when the deletion succeeded. The loaded record is
                    // passed along because the request needs its version.
                    if (await remove.run(loaded)) navigate("/settings/knowledge");
                  }}
                />
              </SettingsSection>
            </>
          )}
        </AsyncView>
      </PageBody>
    </Page>
  );
}
