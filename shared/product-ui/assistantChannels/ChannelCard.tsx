/*
 * Shows one assistant channel and runs its actions: connect, verify, disconnect and move to
 * another host. A polled snapshot drives everything on the card, and the writes put the snapshot
 * they return into the same query, so the card changes without waiting for the next poll.
 * Connecting opens the dialog and asks for an authorization; while a scan is awaited off the
 * cloud, an effect also keeps a refresh call running. When no snapshot can be had, an error state
 * is shown with a retry button.
 */
import type {
  AssistantChannelProvider,
  AssistantChannelSnapshot,
  AssistantExecutionHost,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import Monitor from "lucide-react/icons/monitor";
import Unplug from "lucide-react/icons/unplug";
import { useEffect, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { Skeleton } from "../components/feedback/Skeleton.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import type { InvalidationSource } from "../data/invalidation.ts";
import { useMutation } from "../data/useMutation.ts";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import type { AssistantChannelsApi } from "./api.ts";
import { AssistantChannelLogo } from "./AssistantChannelLogo.tsx";
import { ConnectDialog } from "./ConnectDialog.tsx";
import { HostControl } from "./HostControl.tsx";
import { describeChannel, isAssistantChannelInProgress } from "./status.ts";

/**
 * The shorter interval applies while the channel is in progress, the longer one when it is at
 * rest.
 */
const PROGRESS_POLL_MS = 2000;
const POLL_MS = 15_000;

interface ChannelCardProps {
  readonly provider: AssistantChannelProvider;
  readonly api: AssistantChannelsApi;
  readonly onChanged: InvalidationSource;
}

/** A scan on this desktop goes on only while somebody waits for it. */
function useScan(
  { api, provider }: ChannelCardProps,
  snapshot: AssistantChannelSnapshot | undefined,
  refetch: () => void,
): void {
  // A missing executionHost counts as this desktop, in line with the LOCAL default further down.
  const isScanning = snapshot?.state === "AWAITING_SCAN" && snapshot.executionHost !== "CLOUD";
  // Not used inside the effect, but listed in its dependencies: a new authorization address ends
  // the old wait and starts another.
  const code = snapshot?.authorization?.url;
  useEffect(() => {
    if (!isScanning) return;
    // Belongs to one run of the effect. The cleanup clears it, so a call that settles after the
    // code has changed or the card has gone triggers no refetch.
    let isActive = true;
    const settled = () => {
      if (isActive) refetch();
    };
    // Success and failure are handled alike: the result is ignored and the snapshot is read again,
    // which also keeps a rejection from going unhandled.
    api.refreshAuthorization(provider).then(settled, settled);
    return () => void (isActive = false);
  }, [api, provider, isScanning, code, refetch]);
}

export function ChannelCard(props: ChannelCardProps) {
  const { provider, api, onChanged } = props;
  const t = useTranslate();
  const confirm = useConfirm();
  const [connecting, setConnecting] = useState(false);
  // Held in state because the polling interval has to be given to useQuery before that same call
  // returns the snapshot it depends on.
  const [wasInProgress, setWasInProgress] = useState(true);
  const query = useQuery({
    key: ["assistantChannels", provider],
    load: () => api.snapshot(provider),
    invalidateOn: [onChanged],
    pollMs: wasInProgress ? PROGRESS_POLL_MS : POLL_MS,
  });
  const { data: snapshot, setData, refetch } = query;
  const isInProgress = isAssistantChannelInProgress(snapshot);
  // Setting state during render makes React render again at once with the right interval. The
  // comparison is needed, as an unconditional call would loop.
  if (isInProgress !== wasInProgress) setWasInProgress(isInProgress);
  useScan(props, snapshot, refetch);

  const options = { onSuccess: setData };
  // Its error text is handed to the dialog, which shows it in place of the code.
  const begin = useMutation(() => api.beginAuthorization(provider), { ...options, inlineError: true });
  const verify = useMutation((code: string) => api.refreshAuthorization(provider, code), options);
  const disconnect = useMutation(() => api.disconnect(provider), options);
  // Has its own onSuccess, so it must call setData itself to do what the shared options do for the
  // other writes.
  const move = useMutation((host: AssistantExecutionHost) => api.setExecutionHost(provider, host), {
    inlineError: true,
    onSuccess(next, host) {
      setData(next);
      // It may also have gone back to another computer.
      if (host === "CLOUD" && !next.hostedElsewhere)
        productToast.success(t("assistantChannels.toast.hostChanged"));
    },
    onError: () => productToast.error(t("assistantChannels.toast.hostChangeFailed")),
  });

  const name = t(`assistantChannels.provider.${provider}`);
  if (!snapshot && query.isPending) return <Skeleton className="h-32 rounded-lg" />;
  // Reached without a snapshot only once the query is no longer pending. The made-up error lets
  // the code below treat a failed load like a snapshot that reports the same error code.
  const shown: AssistantChannelSnapshot = snapshot ?? {
    provider,
    state: "ERROR",
    errorCode: "ASSISTANT_STATUS_UNAVAILABLE",
  };
  const { state, executionHost = "LOCAL", hostedElsewhere = false, cloudAvailable = false } = shown;
  const { tone, label, hint } = describeChannel(shown);
  const isUnreachable = shown.errorCode === "ASSISTANT_STATUS_UNAVAILABLE";
  // A channel in ERROR can be connected anew, except when its status is unavailable; then only
  // retry is offered, since its real state is not known.
  const canConnect = !hostedElsewhere && !isUnreachable && (state === "DISCONNECTED" || state === "ERROR");
  // Covers AWAITING_SCAN, AWAITING_VERIFICATION and AWAITING_BINDING. The button shown for it
  // reopens the dialog without asking for a new authorization.
  const isWaiting = state.startsWith("AWAITING_");
  async function askToDisconnect(): Promise<void> {
    const confirmed = await confirm({
      title: t("assistantChannels.disconnect.title", { name }),
      description: t("assistantChannels.disconnect.description", { name }),
      confirmLabel: t("assistantChannels.disconnect"),
      dangerous: true,
    });
    if (confirmed) disconnect.mutate();
  }
  // The dialog opens before the call has answered, so it can show the wait and, if the call fails,
  // the error.
  const beginConnecting = () => {
    setConnecting(true);
    begin.mutate();
  };

  // While an authorization is being requested the dialog gets no snapshot, so the state or code of
  // an earlier attempt does not appear in it. Choosing the host that is already set sends nothing.
  return (
    <section aria-label={name} className="grid gap-3 rounded-lg border border-line bg-surface p-3">
      <div className="flex items-center gap-3">
        <AssistantChannelLogo provider={provider} />
        <div className="min-w-0 grow">
          <h3 className="truncate font-medium">{name}</h3>
          <Badge dot tone={tone}>
            {t(label)}
          </Badge>
        </div>
        {!hostedElsewhere && (state !== "DISCONNECTED" || isWaiting) && !isUnreachable && (
          <ActionMenu name={name} busy={disconnect.isPending}>
            <DropdownMenuItem icon={Unplug} dangerous onSelect={() => void askToDisconnect()}>
              {t("assistantChannels.disconnect")}
            </DropdownMenuItem>
          </ActionMenu>
        )}
      </div>
      <p className="text-sm text-muted">{t(hint, { name })}</p>
      {canConnect && (
        <Button tone="primary" busy={begin.isPending} onClick={beginConnecting}>
          {t("assistantChannels.connect")}
        </Button>
      )}
      {isWaiting && (
        <Button onClick={() => setConnecting(true)}>{t("assistantChannels.connect.continue")}</Button>
      )}
      {isUnreachable && (
        <Button busy={query.isFetching} onClick={refetch}>
          {t("common.retry")}
        </Button>
      )}
      {hostedElsewhere && (
        <Button icon={Monitor} busy={move.isPending} onClick={() => move.mutate("LOCAL")}>
          {t("assistantChannels.host.takeOver")}
        </Button>
      )}
      {!hostedElsewhere && !isUnreachable && (cloudAvailable || executionHost === "CLOUD") && (
        <div className="grid gap-1.5 border-t border-line pt-2.5">
          <span className="text-sm text-muted">{t("assistantChannels.host")}</span>
          <HostControl
            aria-label={t("assistantChannels.host.of", { name })}
            value={executionHost}
            disabled={move.isPending}
            onValueChange={(host) => host !== executionHost && move.mutate(host)}
          />
        </div>
      )}
      {connecting && (
        <ConnectDialog
          name={name}
          snapshot={begin.isPending ? undefined : snapshot}
          busy={begin.isPending || verify.isPending}
          failure={begin.errorText}
          onBegin={() => begin.mutate()}
          onVerify={verify.mutate}
          onClose={() => setConnecting(false)}
        />
      )}
    </section>
  );
}
