/*
 * Shows the settings and diagnostics of the managed host program. One query loads the host's
 * snapshot together with its preferences, and the panel is drawn from that pair; a push from the
 * shell makes it load again. The switch saves through a mutation that writes its answer back into
 * the query, while the two diagnostic buttons run mutations of their own that tell how they ended.
 * A host that is managed from outside locks the switch and the log button but leaves the report
 * available.
 */
import { Button } from "@corvane/product-ui/components/buttons/Button.tsx";
import { Alert } from "@corvane/product-ui/components/feedback/Alert.tsx";
import { AsyncView } from "@corvane/product-ui/components/feedback/AsyncView.tsx";
import { Switch } from "@corvane/product-ui/components/forms/Switch.tsx";
import { DescriptionItem, DescriptionList } from "@corvane/product-ui/components/layout/DescriptionList.tsx";
import { Section } from "@corvane/product-ui/components/layout/Section.tsx";
import { SettingsRow, SettingsSection } from "@corvane/product-ui/components/layout/Settings.tsx";
import { copyTextToClipboard } from "@corvane/product-ui/components/text/copyText.ts";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductSettingsPanel } from "@corvane/product-ui/productSettings/ProductSettingsPanel.tsx";
import { loadErrors } from "@corvane/product-ui/runtimes/actions.ts";
import { HostStateBadge } from "@corvane/product-ui/runtimes/status.tsx";
import type { DesktopHostPreferences } from "../../shared/hostProgram/preferences.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { useShell } from "../shell/context.ts";

/**
 * Only null and undefined become a dash; a zero would be shown as it is.
 */
const identifier = (value: string | number | undefined) => (
  <span className="font-mono text-sm">{value ?? "—"}</span>
);

export function DaemonSettingsSection() {
  const t = useTranslate();
  const { runtimes, shell } = useBridge();
  const { id } = useWorkspace();
  const { applicationInfo } = useShell();
  // The key starts with "runtimes", the entry that a save names among what it invalidates.
  const query = useQuery({
    key: ["runtimes", "host"],
    async load() {
      // Both requests start at once and either failure fails the load, so a host is never shown
      // without its preferences.
      const [{ managedHost }, preferences] = await Promise.all([
        runtimes.load(id),
        runtimes.loadManagedHostPreferences(id),
      ]);
      return { host: managedHost, preferences };
    },
    invalidateOn: [shell.onManagedHostChanged],
  });
  // Takes the complete preferences, not a patch. The switch spreads the loaded ones and replaces
  // autoStart alone, so a setting without a control here, such as autoStop, goes back as it was
  // loaded.
  const save = useMutation(
    (next: DesktopHostPreferences) => runtimes.updateManagedHostPreferences(id, next),
    {
      invalidates: [["runtimes"]],
      errors: { fallback: "settings.status.saveFailed" },
      // The answer is put into the loaded pair right away, so the switch takes its saved position
      // without waiting for another load. The host stays the one last loaded, and without a loaded
      // pair there is nothing to update.
      onSuccess: (preferences) => query.data && query.setData({ ...query.data, preferences }),
    },
  );
  const openLog = useMutation(() => runtimes.openManagedHostLogFile(id), {
    successMessage: t("desktop.settings.daemonLogFileOpened"),
    errors: { fallback: "desktop.settings.daemonLogFileOpenFailed" },
  });
  // Report and log are fetched at the click rather than taken from the query, so they tell how
  // things stand then. If either fetch fails, the function ends before the clipboard is touched,
  // and what was copied earlier stays there.
  const copyReport = useMutation(
    async () => {
      const [report, log] = await Promise.all([
        runtimes.loadManagedHostDoctor(id),
        runtimes.loadManagedHostStructuredLogs(id),
      ]);
      // The report comes as indented JSON, then an empty line, then the log just as it was
      // received.
      await copyTextToClipboard(`${JSON.stringify(report, null, 2)}\n\n${log}`);
    },
    { successMessage: t("common.copied"), errors: { fallback: "common.copyFailed" } },
  );
  // Undefined before the first load, which counts as not managed from outside.
  const external = query.data?.host.state === "externally-managed";
  // A pending save locks the switch as well: a second change would spread preferences that lack
  // the first one and could undo it. The button for the log file takes this lock too and also
  // needs the CLI to be ready. Copying the report depends on neither, so a host that has failed
  // can still be reported on.
  const locked = save.isPending || external;
  // The visually hidden output stays mounted beside the settings and merely changes its text while
  // a save runs, as screen readers announce a change within a live region more dependably than a
  // region that appears with its text. In the diagnostics, a snapshot that names no workspace is
  // shown with the open one's id.
  return (
    <ProductSettingsPanel
      title={t("desktop.settings.daemon")}
      description={t("desktop.settings.daemonDescription")}
    >
      <AsyncView query={query} errors={loadErrors}>
        {({ host, preferences }) => (
          <>
            {external && (
              <Alert tone="warning" className="mb-4">
                {t("desktop.settings.daemonExternalDescription")}
              </Alert>
            )}
            <SettingsSection title={t("runtime.settings")}>
              <SettingsRow
                label={t("desktop.settings.daemonAutoStart")}
                description={t("desktop.settings.daemonAutoStartDescription")}
              >
                <Switch
                  checked={preferences.autoStart}
                  disabled={locked}
                  onCheckedChange={(autoStart) => save.mutate({ ...preferences, autoStart })}
                />
              </SettingsRow>
              <SettingsRow label={t("desktop.settings.daemonCliStatus")}>
                {t(
                  host.cliState === "ready"
                    ? "desktop.settings.daemonCliAvailable"
                    : "desktop.settings.daemonCliUnavailable",
                )}
              </SettingsRow>
            </SettingsSection>
            <Section
              title={t("desktop.settings.daemonDiagnostics")}
              description={t("desktop.settings.daemonDiagnosticsDescription")}
              actions={
                <>
                  <Button tone="secondary" busy={copyReport.isPending} onClick={() => copyReport.mutate()}>
                    {t("desktop.settings.daemonCopyReport")}
                  </Button>
                  <Button
                    tone="secondary"
                    disabled={locked || host.cliState !== "ready"}
                    onClick={() => openLog.mutate()}
                  >
                    {t("desktop.settings.daemonOpenLogFile")}
                  </Button>
                </>
              }
            >
              <DescriptionList>
                <DescriptionItem label={t("desktop.settings.daemonDiagnosticState")}>
                  <HostStateBadge state={host.state} />
                </DescriptionItem>
                <DescriptionItem label={t("desktop.settings.daemonDiagnosticPid")}>
                  {identifier(host.pid)}
                </DescriptionItem>
                <DescriptionItem label={t("desktop.settings.daemonDiagnosticRuntime")}>
                  {identifier(host.runtimeId)}
                </DescriptionItem>
                <DescriptionItem label={t("desktop.settings.daemonDiagnosticDevice")}>
                  {host.deviceName ?? "—"}
                </DescriptionItem>
                <DescriptionItem label={t("desktop.settings.daemonDiagnosticWorkspace")}>
                  {identifier(host.workspaceId ?? id)}
                </DescriptionItem>
                <DescriptionItem label={t("desktop.settings.daemonDiagnosticServer")}>
                  {identifier(applicationInfo?.apiUrl)}
                </DescriptionItem>
              </DescriptionList>
            </Section>
            <output className="sr-only">{save.isPending && t("settings.status.saving")}</output>
          </>
        )}
      </AsyncView>
    </ProductSettingsPanel>
  );
}
