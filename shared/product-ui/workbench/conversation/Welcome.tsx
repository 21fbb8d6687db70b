import { OFFLINE_ASSISTANT_MODEL } from "@corvane/client-sdk/modelProviders/options.ts";
import { ownText } from "@corvane/client-sdk/text/ownText.ts";
import { createClientUuid } from "@corvane/client-sdk/validation/identifiers.ts";
import { DesktopBrandMark } from "../../brand/DesktopBrandMark.tsx";
import { Button } from "../../components/buttons/Button.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { NEW_TASK_DRAFT } from "../state/drafts.ts";
import { useScreen } from "../state/screen.ts";

export function Welcome() {
  const t = useTranslate();
  const { newTaskBrandMark } = useScreen().props;
  return (
    <section
      aria-labelledby="local-workbench-new-task-title"
      className="local-workbench-new-task-welcome flex grow basis-0 flex-col items-center justify-end px-4 pb-7 text-center"
    >
      <div
        data-complete-mark={newTaskBrandMark ? true : undefined}
        className="local-workbench-new-task-brand mb-4"
      >
        {newTaskBrandMark ?? <DesktopBrandMark className="block size-7" />}
      </div>
      <h1
        id="local-workbench-new-task-title"
        className="cvn-type-page-title text-2xl font-semibold tracking-tight"
      >
        {t("desktop.workbench.newTaskWelcome.title")}
      </h1>
      <p className="mt-1 text-muted">{t("desktop.workbench.newTaskWelcome.subtitle")}</p>
    </section>
  );
}

const EXAMPLES = ["file", "overview"] as const;

/** Puts a task into the composer, with the focus behind it. */
function ExampleTask({ text }: { readonly text: string }) {
  const { screen } = useScreen();
  return (
    <Button
      size="compact"
      onClick={() => screen.changeDraft(NEW_TASK_DRAFT, { ...ownText(text), editorId: createClientUuid() })}
    >
      {text}
    </Button>
  );
}

/** While no model is connected, leads to the model settings and says what works without one. */
export function ModelHint() {
  const t = useTranslate();
  const { modelOptions, knowsModels, onConfigureModels } = useScreen().props;
  const isOffline = modelOptions.some(({ model }) => model === OFFLINE_ASSISTANT_MODEL);
  if (modelOptions.length > (isOffline ? 1 : 0) || knowsModels === false)
    return <div className="grow basis-0" />;
  return (
    <div className="grow basis-0 px-4 pb-12 text-center text-sm text-muted">
      {isOffline && (
        <div className="mb-4">
          <p>{t("desktop.workbench.offline.hint")}</p>
          <div className="mt-2 flex flex-wrap justify-center gap-2">
            {EXAMPLES.map((name) => (
              <ExampleTask key={name} text={t(`desktop.workbench.offline.${name}`)} />
            ))}
          </div>
        </div>
      )}
      {onConfigureModels && (
        <p data-guide="model-hint">
          {t("desktop.workbench.model.hint")}{" "}
          <TextButton onClick={onConfigureModels}>{t("desktop.workbench.model.configure")}</TextButton>
        </p>
      )}
    </div>
  );
}
