/*
 * Shows a workspace's texts in a form and saves them. On each render `values` lays the user's
 * edits over the saved texts, and the inputs, the validity check and the save all use that result.
 * Submitting gives `onSave` a function that runs `write` from `useWorkspaceEdit`, whose callback
 * passes the texts on to `onUpdate`. The edits are dropped only once `onSave` resolves to true.
 */
import { toWorkspaceSlug } from "@corvane/client-sdk/identity/workspaceRules.ts";
import type { Translate } from "@corvane/localization";
import { useState, type ChangeEvent, type CompositionEvent } from "react";
import { Actions } from "../components/buttons/Actions.tsx";
import { Button } from "../components/buttons/Button.tsx";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import {
  useWorkspaceEdit,
  workspaceTexts,
  type WorkspaceSource,
  type WorkspaceTexts,
} from "./useWorkspaceEdit.ts";

interface WorkspaceSettingsProps {
  /** As they are saved. */
  readonly workspace: WorkspaceTexts;
  /**
   * When false, the inputs are read-only, submitting does nothing and the submit button carries
   * the owner-only label.
   */
  readonly editable: boolean;
  readonly busy: boolean;
  /** Resolves to whether the write succeeded. */
  readonly onSave: (write: () => Promise<unknown>) => Promise<boolean>;
  readonly onUpdate: WorkspaceSource["update"];
  readonly onLoad: WorkspaceSource["load"];
  readonly onBack: () => void;
  readonly translate: Translate;
}

type TextChange = ChangeEvent<HTMLInputElement | HTMLTextAreaElement>;

/**
 * Cut after the conversion, so that the limit of 63 characters holds for the finished slug and not
 * for what was typed.
 */
const toSlugInput = (text: string) => toWorkspaceSlug(text).slice(0, 63);
/**
 * Capitals come first, or the filter would drop small letters: `ab-12 x` becomes `AB12X`. At most
 * ten characters remain.
 */
const toPrefixInput = (text: string) =>
  text
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, "")
    .slice(0, 10);

/** What a workspace is called and what it is for. Only its owners change it; all others read it here. */
export function WorkspaceSettings({
  workspace,
  editable,
  busy,
  onSave,
  onUpdate,
  onLoad,
  onBack,
  translate: t,
}: WorkspaceSettingsProps) {
  // Only what was typed, so that the other fields follow changes made elsewhere.
  const [edits, setEdits] = useState<Partial<WorkspaceTexts>>({});
  // With a saved name `A` and slug `a`, an edit of the name to `B` gives `B` and `a`; a slug
  // changed elsewhere still shows up.
  const values = { ...workspaceTexts(workspace), ...edits };
  const write = useWorkspaceEdit(workspace, values, onLoad);
  const [prefixConfirmed, setPrefixConfirmed] = useState(false);
  // Typing the saved prefix back makes this false, which removes the checkbox and the need to tick
  // it.
  const prefixChanged = values.workItemPrefix !== workspace.workItemPrefix;
  // A name of blanks alone does not count. A new prefix `A` is too short, while `AB` passes once
  // its change is confirmed.
  const valid =
    values.name.trim() !== "" &&
    values.slug !== "" &&
    values.workItemPrefix.length >= 2 &&
    (!prefixChanged || prefixConfirmed);

  const set = (field: keyof WorkspaceTexts, text: string) => {
    setEdits({ ...edits, [field]: text });
    // The consent was given for the earlier prefix, so each further edit of it asks again.
    if (field === "workItemPrefix") setPrefixConfirmed(false);
  };
  // Makes an input controlled by `values`; it turns read-only, not disabled, so the text can still
  // be selected and copied.
  const control = (field: keyof WorkspaceTexts, maxLength: number) => ({
    value: values[field],
    maxLength,
    readOnly: !editable || busy,
    onChange: (event: TextChange) => set(field, event.target.value),
  });
  /** What an input method is still composing is left alone. */
  const cleaned = (field: keyof WorkspaceTexts, maxLength: number, clean: (text: string) => string) => ({
    ...control(field, maxLength),
    required: true,
    spellCheck: false,
    // Replaces the handler that `control` supplies, and so must come after the spread. Changing
    // the text in the middle of a composition would disturb the input method, so it is stored raw
    // until then.
    onChange: ({ target, nativeEvent }: TextChange) =>
      set(field, (nativeEvent as InputEvent).isComposing ? target.value : clean(target.value)),
    // Cleans what was stored raw during the composition; without this it could stay in `edits` as
    // it was typed.
    onCompositionEnd: ({ currentTarget }: CompositionEvent<HTMLInputElement>) =>
      set(field, clean(currentTarget.value)),
  });

  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        // Holds the submit to the same conditions as the button, plus `busy`, so that no second
        // save starts during the first.
        if (!editable || !valid || busy) return;
        // `newest` is reduced to its text fields before `onUpdate` gets it as the state the user
        // has seen. After a failed save the edits stay for another try; after a successful one the
        // fields follow `workspace` again.
        void onSave(() => write((texts, newest) => onUpdate(texts, workspaceTexts(newest)))).then(
          (isSaved) => isSaved && setEdits({}),
        );
      }}
    >
      <Field label={t("workspaceSetup.name")}>
        <Input required {...control("name", 100)} />
      </Field>
      <Field label={t("desktop.workspace.description")}>
        <Textarea
          placeholder={t("desktop.workspace.descriptionPlaceholder")}
          {...control("description", 2000)}
        />
      </Field>
      <Field label={t("desktop.workspace.agentContext")}>
        <Textarea
          rows={5}
          placeholder={t("desktop.workspace.agentContextPlaceholder")}
          {...control("agentContext", 8000)}
        />
      </Field>
      <div className="grid gap-x-5 sm:grid-cols-2">
        <Field label={t("desktop.workspace.slug")}>
          <Input {...cleaned("slug", 63, toSlugInput)} />
        </Field>
        <Field label={t("desktop.workspace.prefix")}>
          <Input {...cleaned("workItemPrefix", 10, toPrefixInput)} />
        </Field>
      </div>
      {prefixChanged && (
        <Checkbox checked={prefixConfirmed} onCheckedChange={setPrefixConfirmed} disabled={!editable || busy}>
          {t("desktop.workspace.prefixWarning")}
        </Checkbox>
      )}
      <Actions className="mt-5">
        <Button disabled={busy} onClick={onBack}>
          {t("desktop.workspace.backList")}
        </Button>
        <Button type="submit" tone="primary" busy={busy} disabled={!editable || !valid}>
          {t(editable ? "desktop.workspace.saveSettings" : "desktop.workspace.ownerOnly")}
        </Button>
      </Actions>
    </form>
  );
}
