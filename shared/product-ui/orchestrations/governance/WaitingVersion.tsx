/*
 * Shows a notice when the active version's record names a version that is being kept to, and lets
 * the reader open the published graph and confirm it. `WaitingVersion` loads that record and
 * decides whether there is anything to say; `VersionSheet` loads the call contract, previews its
 * graph and sends the confirmation. A successful confirmation invalidates the active version query
 * and closes the sheet.
 */
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { failureSentence } from "../commands/mutationError.ts";
import { ORCHESTRATIONS } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { GraphPreview } from "../editor/GraphPreview.tsx";
import { useResources } from "../inspector/useResources.ts";

/** What the active version does, to be taken over by whoever has read it. */
function VersionSheet({
  orchestrationId,
  onClose,
}: {
  readonly orchestrationId: string;
  readonly onClose: () => void;
}) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { api, workspaceId } = useOrchestrationsScreen();
  const resources = useResources(orchestrationId, workspaceId);
  const contract = useQuery({
    key: [ORCHESTRATIONS, "contract", orchestrationId],
    load: () => api.loadCallContract(orchestrationId, locale),
  });
  // Undefined until the contract has loaded. Until then the title is blank and the button
  // disabled, so nobody confirms a version that is not yet on screen.
  const shown = contract.data;
  // Takes the snapshot id from the contract on display, so the confirmation names exactly the
  // graph that was shown. The invalidated key is the beginning of the one `WaitingVersion` loads
  // its record under.
  const confirmation = useMutation((snapshotId: string) => api.confirmVersion(orchestrationId, snapshotId), {
    invalidates: [[ORCHESTRATIONS, "activeVersion"]],
    successMessage: t("orchestration.operationCompleted"),
    errors: failureSentence,
    onSuccess: onClose,
  });
  // The preview is keyed by snapshot id: if the contract changes to another snapshot, React mounts
  // a new preview instead of carrying over the state of the old one.
  return (
    <Sheet
      title={shown?.name ?? ""}
      size="wide"
      bodyClassName="flex min-h-0 p-0"
      footer={
        <Button
          tone="primary"
          disabled={!shown}
          busy={confirmation.isPending}
          onClick={() => shown && confirmation.mutate(shown.snapshotId)}
        >
          {t("orchestration.triggers.runAsMe")}
        </Button>
      }
      onClose={onClose}
    >
      <AsyncView query={contract}>
        {({ snapshotId: id, name, graph }) => (
          <GraphPreview
            key={id}
            {...{ id, name, graph, resources }}
            updatedAt=""
            viewportKey={`version:${id}`}
          />
        )}
      </AsyncView>
    </Sheet>
  );
}

/** Tells whoever the orchestration runs for by itself that a colleague's version waits for them. */
export function WaitingVersion({
  orchestrationId,
  memberName,
}: {
  readonly orchestrationId: string;
  readonly memberName: (actorId: string) => string | undefined;
}) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { api } = useOrchestrationsScreen();
  // The sheet is mounted only while this is true, so its contract and resources are not requested
  // for a notice that nobody opens.
  const [isOpen, setOpen] = useState(false);
  const { data } = useQuery({
    key: [ORCHESTRATIONS, "activeVersion", orchestrationId],
    load: () => api.loadActivePublishedVersion(orchestrationId, locale),
  });
  // Covers two cases at once: the record has not arrived, or it has no `keepsTo`. In both nothing
  // is rendered.
  if (data?.keepsTo === undefined) return undefined;
  const { number: version, publishedBy, keepsTo } = data;
  // Falls back to the general word for a member when the publisher's id yields no name.
  const member = memberName(publishedBy) ?? t("actorPicker.type.MEMBER");
  return (
    <>
      <Alert
        tone="info"
        className="m-2"
        action={
          <Button size="compact" onClick={() => setOpen(true)}>
            {t("orchestration.confirmation.look")}
          </Button>
        }
      >
        {t("orchestration.confirmation.published", { version, member })}{" "}
        {t("orchestration.confirmation.hint")} {t("orchestration.confirmation.keeps", { version: keepsTo })}
      </Alert>
      {isOpen && <VersionSheet orchestrationId={orchestrationId} onClose={() => setOpen(false)} />}
    </>
  );
}
