/*
 * Lets an administrator manage the connected to-do systems and the settings of the to-do centre.
 * State starts from the overview passed in and is then kept up to date from what each API call
 * returns, so a change needs no refetch of the whole page. The settings form is saved as one edit
 * through useSharedEdit, while toggling, rotating, deleting and editing a system act on a single
 * row at once. Settings updates, system updates and deletions carry the version last seen, and a
 * stale one leads back to the stored state. A new credential lives only in local state until its
 * dialog closes.
 */
import type { AutoApprovalAdminSettings } from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import { chooseModelSelection } from "@corvane/client-sdk/externalTodos/autoApprovalRules.ts";
import type {
  UnifiedTodoApplication,
  UnifiedTodoOverview,
  UnifiedTodoSettings,
} from "@corvane/client-sdk/externalTodos/centre.ts";
import { isVersionConflict } from "@corvane/client-sdk/validation/mergeEdit.ts";
import type { WorkbenchModelOption } from "@corvane/client-sdk/modelProviders/options.ts";
import type { ActorPage, ActorPageRequest } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import Bot from "lucide-react/icons/bot";
import KeyRound from "lucide-react/icons/key-round";
import Pencil from "lucide-react/icons/pencil";
import Plus from "lucide-react/icons/plus";
import Trash2 from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { useCopyText } from "../../components/text/copyText.ts";
import { FormError } from "../../components/forms/FormError.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { numberError } from "../../components/forms/limits.ts";
import { Select } from "../../components/forms/Select.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../components/overlays/Dialog.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirm, useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { SharedEdit, useSharedEdit } from "../../data/useSharedEdit.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ProductSettingsPanel } from "../../productSettings/ProductSettingsPanel.tsx";
import { SaveBar } from "../../productSettings/SaveBar.tsx";
import type { UnifiedTodoApi } from "./api.ts";
import { ApplicationDialog } from "./ApplicationDialog.tsx";
import {
  applicationFields,
  applicationInput,
  applicationLabels,
  type ApplicationFields,
} from "./applicationEdit.ts";
import { unifiedTodoErrors as errors } from "./errors.ts";
import { JudgingAgentDialog } from "./JudgingAgentDialog.tsx";
import { TodoLogs } from "./TodoLogs.tsx";
import { UnifiedTodoCopyField } from "./UnifiedTodoCopyField.tsx";

/**
 * Packs provider and model into one string for the select, since a model name alone may not tell
 * two providers apart. JSON keeps the pair separable whatever characters the names contain: ("a",
 * "b") becomes ["a","b"], which the save step parses again. An empty model gives "", the value of
 * the default choice, whatever the provider is.
 */
const keyOf = (provider: string, model: string) => (model === "" ? "" : JSON.stringify([provider, model]));

/** A stored model may be gone, and another one answers by then. */
function modelKeyOf(
  { suggestionModelProvider: provider = "", suggestionModel: model = "" }: Partial<UnifiedTodoSettings>,
  options: readonly WorkbenchModelOption[],
): string {
  // The key comes from the option that was chosen, not from the stored names, so the select shows
  // the model that really answers. With no stored model, or when nothing is chosen, the result is
  // "" and the default entry is selected.
  const chosen = model === "" ? undefined : chooseModelSelection(options, { provider, model });
  return chosen ? keyOf(chosen.provider, chosen.model) : "";
}

/**
 * Held from the moment a credential is created or rotated until its dialog closes. The system name
 * is copied along with it, so the title doesn't depend on the list of systems.
 */
interface Shown {
  readonly credential: string;
  readonly systemName: string;
}

/** A credential can be read only now. */
function CredentialDialog({
  shown: { credential, systemName },
  ingressUrl,
  onClose,
}: {
  readonly shown: Shown;
  /**
   * One address serves all systems here: the panel passes the ingress URL of the overview, not one
   * of the application.
   */
  readonly ingressUrl: string;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const copy = useCopyText();
  // The dialog is mounted only while there is something to show, so it is permanently open and any
  // request to change that closes it. Interaction outside is cancelled, because a stray click
  // would otherwise discard a credential that can't be shown again.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent onInteractOutside={(event) => event.preventDefault()}>
        <DialogHeader>
          <DialogTitle>{t("settings.unifiedTodos.credential", { system: systemName })}</DialogTitle>
          <DialogDescription>{t("settings.unifiedTodos.credentialDescription")}</DialogDescription>
        </DialogHeader>
        <DialogBody className="grid gap-4">
          <UnifiedTodoCopyField
            label={t("settings.unifiedTodos.credentialField")}
            value={credential}
            onCopy={() => copy(credential)}
          />
          <UnifiedTodoCopyField
            label={t("settings.unifiedTodos.pushAddress")}
            value={ingressUrl}
            onCopy={() => copy(ingressUrl)}
          />
        </DialogBody>
        <DialogFooter>
          <Button tone="primary" onClick={onClose}>
            {t("common.close")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/**
 * Bounds in days, handed to numberError. The input accepts at most three characters, so a maximum
 * above 999 would need a longer field too.
 */
const LOG_RETENTION_DAYS = { min: 1, max: 365 };

interface UnifiedTodoSettingsPanelProps {
  readonly api: UnifiedTodoApi;
  /**
   * Its settings and applications only seed the state on the first render; a later overview
   * doesn't replace them. The ingress URL is still read from the prop.
   */
  readonly overview: UnifiedTodoOverview;
  readonly modelOptions: readonly WorkbenchModelOption[];
  readonly loadAgents: (request: ActorPageRequest) => Promise<ActorPage>;
}

/** The systems whose to-dos a workspace gathers. The panel keeps its own copy of the overview. */
export function UnifiedTodoSettingsPanel({
  api,
  overview,
  modelOptions,
  loadAgents,
}: UnifiedTodoSettingsPanelProps) {
  const [t, confirm, confirmDeletion] = [useTranslate(), useConfirm(), useConfirmDeletion()];
  // The settings as last stored. The form fields below are drafts measured against them, so this
  // must change only when the server has answered.
  const [settings, setSettings] = useState(overview.settings);
  const [applications, setApplications] = useState(overview.applications);
  const [enabled, setEnabled] = useState(settings.enabled);
  // Kept as text so that an empty or half-typed number can stand in the field. It becomes a number
  // only when it is sent.
  const [retention, setRetention] = useState(String(settings.logRetentionDays));
  // Undefined means untouched, and the select then follows the stored model. Choosing the default
  // sets "", which the ?? below keeps as a real choice; with || it would fall back to the stored
  // model.
  const [chosenModel, setModel] = useState<string>();
  const storedModel = modelKeyOf(settings, modelOptions);
  const model = chosenModel ?? storedModel;
  // Drives the application dialog: undefined keeps it closed, "new" opens it empty, and an
  // application opens it for editing.
  const [edited, setEdited] = useState<UnifiedTodoApplication | "new">();
  const [credential, setCredential] = useState<Shown>();
  // Filled only after the approval settings have been loaded, which is what opens the judging
  // dialog.
  const [judging, setJudging] = useState<AutoApprovalAdminSettings>();

  // Swaps in the stored version of one system and keeps its place in the list. The functional
  // update matters because several toggles can finish close together, and each must build on the
  // latest list.
  const put = (application: UnifiedTodoApplication) =>
    setApplications((list) => list.map((each) => (each.id === application.id ? application : each)));
  // Refreshes the entire list and returns the one system asked for. The list is set before the
  // check, so a system that somebody else deleted disappears from the screen even though the call
  // then throws.
  async function reload(id: string): Promise<UnifiedTodoApplication> {
    const stored = await api.getUnifiedTodoOverview();
    setApplications(stored.applications);
    const application = stored.applications.find((each) => each.id === id);
    if (!application) throw new Error("UNIFIED_TODO_APPLICATION_NOT_FOUND");
    return application;
  }

  const retentionError = numberError(retention, LOG_RETENTION_DAYS, t);
  // The fields are compared in the form they are edited in. With 30 days stored, typing "45" makes
  // the form dirty and typing "30" again makes it clean. The model is compared with the resolved
  // key, so a stored model that has been replaced by another doesn't make an untouched form dirty.
  const isDirty =
    enabled !== settings.enabled || retention !== String(settings.logRetentionDays) || model !== storedModel;
  // Puts stored settings back into the fields, both after saving and on discard. The model is
  // cleared rather than set, so that it follows the stored one again.
  function show(stored: UnifiedTodoSettings): void {
    setEnabled(stored.enabled);
    setRetention(String(stored.logRetentionDays));
    setModel(undefined);
  }
  // The stored settings, the edited fields and the way to reload and name them. They are needed
  // when somebody else has saved in the meantime.
  const write = useSharedEdit(
    settings,
    { enabled, retention, model },
    {
      // Must yield the same keys and the same text forms as the fields passed above. A number for
      // retention, say, would look like a change when compared with its string.
      fieldsOf: (shown) => ({
        enabled: shown.enabled,
        retention: String(shown.logRetentionDays),
        model: modelKeyOf(shown, modelOptions),
      }),
      // Takes only the settings from the fresh overview; the list of systems on screen stays as it
      // is.
      load: async () => (await api.getUnifiedTodoOverview()).settings,
      labels: {
        enabled: t("settings.unifiedTodos.enabled"),
        retention: t("settings.unifiedTodos.retention"),
        model: [
          t("settings.unifiedTodos.model"),
          (key) =>
            modelOptions.find((option) => keyOf(option.provider, option.model) === key)?.displayName ??
            t("settings.unifiedTodos.defaultModel"),
        ],
      },
    },
  );
  // Sends the fields and the version that the shared edit hands over, not the component state,
  // because these may differ from what was on screen when the edit began.
  const save = useMutation(
    () =>
      write((fields, { version }) => {
        // Undoes keyOf: ["a","b"] gives provider "a" and model "b". For the default choice the key
        // is "", which isn't valid JSON, so it skips the parse and both names are sent as empty
        // strings.
        const [suggestionModelProvider = "", suggestionModel = ""] =
          fields.model === "" ? [] : (JSON.parse(fields.model) as string[]);
        return api.updateUnifiedTodoSettings(version, {
          enabled: fields.enabled,
          logRetentionDays: Number(fields.retention),
          suggestionModelProvider,
          suggestionModel,
        });
      }),
    {
      errors,
      inlineError: true,
      successMessage: t("settings.unifiedTodos.noticeSaved"),
      // The saved settings become the new baseline, which makes the form clean. They are passed to
      // show directly, since the settings variable of this render still holds the old ones.
      onSuccess(saved) {
        setSettings(saved);
        show(saved);
      },
    },
  );
  // Saves a single changed field against the row as it was shown, without opening the dialog. On
  // the way it goes through the same field conversion as the dialog, so the client secret is sent
  // empty and the stored one is kept. The switch itself moves only when the answer is put into the
  // list.
  const toggle = useMutation(
    (application: UnifiedTodoApplication) =>
      new SharedEdit(application, applicationFields(application)).save(
        { enabled: !application.enabled },
        { fieldsOf: applicationFields, load: () => reload(application.id), labels: applicationLabels(t) },
        (fields, { id, version }) => api.updateUnifiedTodoApplication(id, version, applicationInput(fields)),
      ),
    { errors, concurrent: true, successMessage: t("settings.unifiedTodos.noticeSaved"), onSuccess: put },
  );
  // The answer brings the new credential but the title needs a name, so that is taken from the row
  // the mutation was called with.
  const rotate = useMutation(({ id }: UnifiedTodoApplication) => api.rotateUnifiedTodoCredential(id), {
    errors,
    onSuccess: (result, { systemName }) => setCredential({ credential: result.credential, systemName }),
  });
  // The version ties the deletion to the state the administrator saw. On a conflict nothing is
  // removed here; the list is reloaded, so a second attempt carries the new version. A failure of
  // that reload is swallowed, because the deletion error has already been raised.
  const remove = useMutation(
    ({ id, version }: UnifiedTodoApplication) => api.deleteUnifiedTodoApplication(id, version),
    {
      errors,
      onSuccess: (_result, { id }) => setApplications((list) => list.filter((each) => each.id !== id)),
      // Whoever deletes it again has seen what it has become.
      onError: (error, { id }) => void (isVersionConflict(error) && reload(id).catch(() => undefined)),
    },
  );
  const judge = useMutation(({ id }: UnifiedTodoApplication) => api.getAutoApprovalAdmin(id), {
    errors,
    onSuccess: setJudging,
  });

  // The save handler of the application dialog, for both of its uses. An existing system with a
  // known version is updated; otherwise one is created. A failed call rejects before the list is
  // touched, leaving the dialog to deal with the error.
  async function saveApplication(fields: ApplicationFields, version: number | undefined): Promise<void> {
    const input = applicationInput(fields);
    if (edited !== "new" && edited && version !== undefined)
      return put(await api.updateUnifiedTodoApplication(edited.id, version, input));
    // The creation answer is an application with two extra fields. Both are split off so that the
    // credential doesn't stay behind in the list state.
    const {
      credential: created,
      applicationId: _id,
      ...application
    } = await api.createUnifiedTodoApplication(input);
    setApplications((list) => [...list, application]);
    // Creation doesn't have to return a credential. Without one, no credential dialog opens.
    if (created !== undefined) setCredential({ credential: created, systemName: application.systemName });
  }
  // Rotation starts only after an explicit yes; declining sends nothing.
  async function askAndRotate(application: UnifiedTodoApplication): Promise<void> {
    const isConfirmed = await confirm({
      title: t("settings.unifiedTodos.rotateTitle", { system: application.systemName }),
      description: t("settings.unifiedTodos.rotateDescription"),
      confirmLabel: t("settings.unifiedTodos.rotate"),
      dangerous: true,
    });
    if (isConfirmed) rotate.mutate(application);
  }
  // The row is passed on as it was when the menu was opened, including its version. If the system
  // changes while the question is open, the deletion runs into the version conflict handled above.
  async function askAndRemove(application: UnifiedTodoApplication): Promise<void> {
    const title = t("settings.unifiedTodos.deleteTitle", { system: application.systemName });
    if (await confirmDeletion(title)) remove.mutate(application);
  }

  // Looks the system up in the current list instead of remembering it. If it has been removed
  // there, this is undefined and the judging dialog isn't rendered, even though its settings are
  // still held.
  const judged = applications.find(({ id }) => id === judging?.applicationId);
  return (
    <ProductSettingsPanel
      title={t("settings.unifiedTodos.title")}
      description={t("settings.unifiedTodos.description")}
    >
      <SettingsSection
        title={t("settings.unifiedTodos.systems")}
        actions={
          <Button icon={Plus} onClick={() => setEdited("new")}>
            {t("settings.unifiedTodos.add")}
          </Button>
        }
      >
        {applications.length === 0 && (
          <p className="px-4 py-4 text-muted">{t("settings.unifiedTodos.noSystems")}</p>
        )}
        {applications.map((application) => {
          // Decides which menu entry a row gets: these systems offer the judging agent, and the
          // others offer a new credential.
          const isKelt = application.providerType === "OSTREL_KELT";
          // The description joins the provider with the address or, without one, the credential
          // hint: a hint "9f2c" reads "…9f2c". Missing parts are filtered out so that no separator
          // is left dangling.
          return (
            <SettingsRow
              key={application.id}
              label={application.systemName}
              description={[
                t(`settings.unifiedTodos.provider.${application.providerType}`),
                application.pcBaseUrl ?? (application.credentialHint && `…${application.credentialHint}`),
              ]
                .filter(Boolean)
                .join(" · ")}
            >
              <Switch checked={application.enabled} onCheckedChange={() => toggle.mutate(application)} />
              <ActionMenu>
                <DropdownMenuItem icon={Pencil} onSelect={() => setEdited(application)}>
                  {t("settings.unifiedTodos.edit")}
                </DropdownMenuItem>
                {isKelt ? (
                  <DropdownMenuItem icon={Bot} onSelect={() => judge.mutate(application)}>
                    {t("settings.unifiedTodos.judgeMenu")}
                  </DropdownMenuItem>
                ) : (
                  <DropdownMenuItem icon={KeyRound} onSelect={() => void askAndRotate(application)}>
                    {t("settings.unifiedTodos.rotate")}
                  </DropdownMenuItem>
                )}
                <DropdownMenuItem dangerous icon={Trash2} onSelect={() => void askAndRemove(application)}>
                  {t("common.delete")}
                </DropdownMenuItem>
              </ActionMenu>
            </SettingsRow>
          );
        })}
      </SettingsSection>
      <form
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          // A form can also be submitted with the Enter key, so the check can't be left to the
          // state of the save bar.
          if (!retentionError) save.mutate();
        }}
      >
        <SettingsSection title={t("settings.unifiedTodos.centre")}>
          <SettingsRow
            label={t("settings.unifiedTodos.enabled")}
            description={t("settings.unifiedTodos.enabledDescription")}
          >
            <Switch checked={enabled} onCheckedChange={setEnabled} />
          </SettingsRow>
          <SettingsRow label={t("settings.unifiedTodos.retention")} error={retentionError}>
            <Input inputMode="numeric" maxLength={3} value={retention} onValueChange={setRetention} />
          </SettingsRow>
          <SettingsRow
            label={t("settings.unifiedTodos.model")}
            description={t("settings.unifiedTodos.modelDescription")}
          >
            <Select
              value={model}
              onValueChange={setModel}
              choices={[
                { value: "", label: t("settings.unifiedTodos.defaultModel") },
                ...modelOptions.map((option) => ({
                  value: keyOf(option.provider, option.model),
                  label: option.displayName,
                })),
              ]}
            />
          </SettingsRow>
        </SettingsSection>
        <FormError text={save.errorText} className="pt-3" />
        <SaveBar
          label={t("common.save")}
          dirty={isDirty}
          busy={save.isPending}
          invalid={!isDirty || retentionError !== undefined}
          onDiscard={() => {
            // Restores the fields first, then clears the result of the last save, so its error
            // doesn't remain below values that are no longer being edited.
            show(settings);
            save.reset();
          }}
        />
      </form>
      <TodoLogs api={api} />
      {edited && (
        <ApplicationDialog
          application={edited === "new" ? undefined : edited}
          onSave={saveApplication}
          load={reload}
          onClose={() => setEdited(undefined)}
        />
      )}
      {credential && (
        <CredentialDialog
          shown={credential}
          ingressUrl={overview.ingressUrl}
          onClose={() => setCredential(undefined)}
        />
      )}
      {judging && judged && (
        <JudgingAgentDialog
          systemName={judged.systemName}
          settings={judging}
          source={api}
          loadAgents={loadAgents}
          load={() => api.getAutoApprovalAdmin(judged.id)}
          onSave={({ applicationId, version, ...mutation }) =>
            api.updateAutoApprovalAdmin(applicationId, version, mutation)
          }
          onClose={() => setJudging(undefined)}
        />
      )}
    </ProductSettingsPanel>
  );
}
