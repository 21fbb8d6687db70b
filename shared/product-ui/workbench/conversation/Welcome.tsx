import { DesktopBrandMark } from "../../brand/DesktopBrandMark.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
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

/** Leads to the model settings while the workspace offers no choice of models. */
export function ModelHint() {
  const t = useTranslate();
  const { modelOptions, onConfigureModels } = useScreen().props;
  return (
    <p className="grow basis-0 px-4 pb-12 text-center text-sm text-muted">
      {onConfigureModels && modelOptions.length <= 1 && (
        <>
          {t("desktop.workbench.model.hint")}{" "}
          <TextButton onClick={onConfigureModels}>{t("desktop.workbench.model.configure")}</TextButton>
        </>
      )}
    </p>
  );
}
