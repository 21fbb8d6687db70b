/*
 * Shows the state of the redaction engine and its rules on this computer, and starts the work that
 * changes it. EngineSection derives the text, the buttons and the menu from the status it is
 * given; each action is a mutation that invalidates the status query. The main button runs
 * bringUpToDate, which picks a repair, a whole install or updates of single components and then
 * updates the rules. RulesRow can update the rules alone.
 */
import {
  componentKinds as kinds,
  type ComponentStatusEntry,
  type InstallerState,
} from "@corvane/client-sdk/desensitization/installation.ts";
import {
  hasDamagedEngine,
  runningInstallation,
  type DesensitizationStatus,
} from "@corvane/client-sdk/desensitization/status.ts";
import type { Formatter, MessageKey, Translate } from "@corvane/localization";
import { Button } from "../../components/buttons/Button.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { ProgressBar } from "../../components/feedback/ProgressBar.tsx";
import { ProgressLine } from "../../components/feedback/ProgressLine.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import type { DesensitizationApi } from "./api.ts";
import { redactionErrors } from "./errors.ts";

/**
 * Stages left out here are shown as checking.
 */
const stageTexts: { readonly [Stage in InstallerState["stage"]]?: MessageKey } = {
  downloading: "desensitization.components.stage.downloading",
  extracting: "desensitization.components.stage.installing",
  assembling: "desensitization.components.stage.installing",
  verifying: "desensitization.components.stage.verifying",
  cancelling: "desensitization.components.stage.cancelling",
};

/** Also after an update that failed, which can be tried again; a check that failed names no version. */
const isBehind = ({ state, latestVersion, currentVersion }: Partial<ComponentStatusEntry> = {}) =>
  state === "missing" ||
  state === "update" ||
  state === "downloaded" ||
  (state === "failed" && latestVersion !== undefined && latestVersion !== currentVersion);

/**
 * Takes one of three ways for the engine, then updates the rules. An error on the way rejects the
 * mutation and leaves the rules as they are, since their update comes last.
 */
async function bringUpToDate(api: DesensitizationApi, status: DesensitizationStatus): Promise<void> {
  const { components } = status;
  // One unconfigured kind, or a status without components, is enough to take the way of a whole
  // install.
  const isOneRelease = kinds.some((kind) => (components?.[kind].state ?? "unconfigured") === "unconfigured");
  if (hasDamagedEngine(status)) {
    // Single components can't be updated then.
    const { outcome } = await api.install("repair");
    // A repair that was cancelled must not go on to the rules.
    if (outcome === "cancelled") return;
  } else if (isOneRelease) await api.install();
  else {
    // Wider than isBehind: a kind that failed without naming a version is tried again too. With
    // none behind, the list is empty and only the rules are updated.
    const behind = kinds.filter((kind) => components?.[kind].state !== "current");
    // Both are needed before either works. The first failure is shown once the other has ended.
    const outcomes = await Promise.allSettled(behind.map((kind) => api.updateComponent(kind)));
    // This status belongs to the settled promise; it is not the parameter of the function.
    const failed = outcomes.find(({ status }) => status === "rejected");
    // find does not narrow the type, hence the cast. The reason is thrown as the call raised it,
    // so redactionErrors gets the same error as from a single call.
    if (failed) throw (failed as PromiseRejectedResult).reason;
    // One cancelled update is enough to stop before the rules, even if the other went through.
    if (outcomes.some((each) => each.status === "fulfilled" && each.value.outcome === "cancelled")) return;
  }
  await api.updateComponent("rules");
}

/**
 * Describes the engine while nothing runs. A known version wins over everything else, so an error
 * code is shown only where there is none; then come a failed stage, damage, and last a missing
 * engine.
 */
function stateText(status: DesensitizationStatus, t: Translate, format: Formatter): string {
  const { components, engineVersion: version } = status;
  if (version !== undefined) {
    const isUpdatable = kinds.some((kind) => isBehind(components?.[kind]));
    return t(`desensitization.components.${isUpdatable ? "updatable" : "ready"}`, { version });
  }
  // The code of the whole status goes first, then that of the dependencies, then that of the
  // engine. redactionErrors takes an error, so the bare code is wrapped in one.
  const code = status.errorCode ?? components?.dependencies.errorCode ?? components?.engine.errorCode;
  if (code !== undefined) return redactionErrors(new Error(code), t);
  if (status.stage === "failed") return t("desensitization.components.failed");
  if (hasDamagedEngine(status)) return t("desensitization.components.damaged");
  // A kind without a size counts as 0: sizes of 300 and none give 300, and no size at all gives
  // the text without one.
  const bytes = kinds.reduce((sum, kind) => sum + (components?.[kind].downloadBytes ?? 0), 0);
  return bytes > 0
    ? t("desensitization.components.missingSize", { size: format.bytes(bytes) })
    : t("desensitization.components.missing");
}

function RulesRow({
  api,
  status,
}: {
  readonly api: DesensitizationApi;
  readonly status: DesensitizationStatus;
}) {
  const t = useTranslate();
  const rules = status.components?.rules;
  const update = useMutation(() => api.updateComponent("rules"), {
    errors: redactionErrors,
    invalidates: [["desensitization", "status"]],
  });
  if (!rules) return undefined;
  const { state, currentVersion = "—", latestVersion = "—" } = rules;
  // With 1.2 installed and 1.3 on offer, the state update names 1.3 and the state expired names
  // 1.2. The dash stands in where that version is undefined.
  const version = state === "update" ? latestVersion : currentVersion;
  return (
    <SettingsRow
      label={t("desensitization.components.rules")}
      description={t(`desensitization.components.rulesState.${state}`, { version })}
    >
      {status.engineVersion !== undefined && ["missing", "update", "expired", "failed"].includes(state) && (
        <Button
          busy={update.isPending || rules.activity?.stage === "downloading"}
          onClick={() => update.mutate()}
        >
          {t("desensitization.components.update")}
        </Button>
      )}
    </SettingsRow>
  );
}

export function EngineSection({
  api,
  status,
}: {
  readonly api: DesensitizationApi;
  readonly status: DesensitizationStatus;
}) {
  const t = useTranslate();
  const format = useFormat();
  const confirm = useConfirm();
  // Shared by the mutations below; clearDownloads replaces the errors and adds its own notices.
  const options = { errors: redactionErrors, invalidates: [["desensitization", "status"]] as const };
  const install = useMutation(() => bringUpToDate(api, status), options);
  const repair = useMutation(() => api.install("repair"), options);
  const check = useMutation(() => api.checkComponents(), options);
  const remove = useMutation(() => api.uninstall(), options);
  const cancel = useMutation(() => api.cancel(), options);
  const clearDownloads = useMutation(() => api.clearDownloads(), {
    ...options,
    // The busy code may stand anywhere in the error's text and keeps its own message; other
    // failures get the one about the cache.
    errors: (error, translate) =>
      /DESENSITIZATION_BUSY/.test(String(error))
        ? redactionErrors(error, translate)
        : translate("desensitization.components.cacheClearFailed"),
    // An empty cache is no failure, but nothing was cleared either, so it gets a neutral notice.
    onSuccess: ({ outcome }) =>
      outcome === "empty"
        ? productToast.info(t("desensitization.components.cacheEmpty"))
        : productToast.success(t("desensitization.components.cacheCleared")),
  });

  async function askToRemove() {
    const isSure = await confirm({
      title: t("desensitization.components.removeTitle"),
      description: t("desensitization.components.removeHint"),
      confirmLabel: t("desensitization.components.remove"),
      dangerous: true,
    });
    if (isSure) remove.mutate();
  }

  // Read from the status and not from the mutations, so an installation that this section did not
  // start shows its progress here too.
  const running = runningInstallation(status);
  const isInstalled = status.engineVersion !== undefined;
  const isBroken = hasDamagedEngine(status);
  // cancel is left out: its button has its own busy state and must stay usable while install is
  // still pending.
  const isBusy = [install, repair, check, remove, clearDownloads].some(({ isPending }) => isPending);
  // Where the workspace has switched redaction off, what is installed can still be removed.
  const isOffered = status.configuration.tenant.enabled;
  // An installed engine whose components are not in the status needs no action, because isBehind
  // is false for undefined. While this is false, the menu shows isBusy in place of the main
  // button.
  const needsAction =
    isOffered && (!isInstalled || kinds.some((kind) => isBehind(status.components?.[kind])));
  // Waiting for tasks goes before the stage. Without a running installation this is undefined, and
  // the row falls back to stateText.
  const progressText =
    running &&
    t(
      running.waitingForTasks
        ? "desensitization.components.stage.waiting"
        : (stageTexts[running.stage] ?? "desensitization.components.stage.checking"),
    );
  return (
    <SettingsSection
      title={t("desensitization.components.computer")}
      description={t("desensitization.components.hint")}
    >
      <SettingsRow
        label={t("desensitization.components.title")}
        description={progressText ?? stateText(status, t, format)}
      >
        {running ? (
          <>
            {running.percent > 0 ? (
              <>
                <ProgressBar
                  aria-label={t("desensitization.components.title")}
                  value={running.percent / 100}
                  className="w-40"
                />
                <span className="w-10 text-right text-sm text-muted tabular-nums">
                  {format.number(running.percent / 100, { style: "percent" })}
                </span>
              </>
            ) : (
              // Also between the download and the last steps, where the percentage would fall back.
              <ProgressLine className="mr-13 w-40" />
            )}
            <Button busy={cancel.isPending || running.stage === "cancelling"} onClick={() => cancel.mutate()}>
              {t("common.cancel")}
            </Button>
          </>
        ) : (
          needsAction && (
            <Button
              tone={isInstalled ? "secondary" : "primary"}
              busy={isBusy}
              onClick={() => install.mutate()}
            >
              {t(`desensitization.components.${isInstalled ? "update" : isBroken ? "repair" : "install"}`)}
            </Button>
          )
        )}
        <ActionMenu size="default" disabled={running !== undefined} busy={isBusy && !needsAction}>
          <DropdownMenuItem disabled={!isOffered} onSelect={() => check.mutate()}>
            {t("desensitization.components.check")}
          </DropdownMenuItem>
          <DropdownMenuItem
            disabled={!isOffered || !(isInstalled || isBroken || status.stage === "failed")}
            onSelect={() => repair.mutate()}
          >
            {t("desensitization.components.repair")}
          </DropdownMenuItem>
          <DropdownMenuItem onSelect={() => clearDownloads.mutate()}>
            {t("desensitization.components.clearCache")}
          </DropdownMenuItem>
          {(isInstalled || isBroken) && (
            <DropdownMenuItem dangerous onSelect={() => void askToRemove()}>
              {t("desensitization.components.remove")}
            </DropdownMenuItem>
          )}
        </ActionMenu>
      </SettingsRow>
      {isOffered && <RulesRow {...{ api, status }} />}
    </SettingsSection>
  );
}
