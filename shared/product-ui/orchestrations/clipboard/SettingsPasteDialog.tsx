/*
 * Pastes the settings of a copied node onto a target node after a review of the changes. The
 * clipboard is read when the dialog mounts; if that is refused, the user pastes the text into a
 * field, and both ways lead to accept. A node that fits is kept, and its changes are worked out at
 * each render for the chosen mode. On confirmation they go out as one UPDATE_NODE, unless the
 * graph has changed since the dialog opened.
 */
import { settingLabel } from "@corvane/client-sdk/orchestrations/components/texts.ts";
import {
  configurationPasteVerdict,
  pasteConfiguration,
  type ConfigurationPasteMode,
} from "@corvane/client-sdk/orchestrations/clipboard/configurationPaste.ts";
import { clipboardRefusal, originalsOf } from "@corvane/client-sdk/orchestrations/clipboard/copies.ts";
import { readOrchestrationClipboardPayload } from "@corvane/client-sdk/orchestrations/clipboard/payload.ts";
import { withMaskedSecrets } from "@corvane/client-sdk/orchestrations/configurationSecrets.ts";
import type { OrchestrationDefinition, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import { useEffect, useEffectEvent, useState } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { ReferencedText } from "../inspector/text/ReferencedText.tsx";
import { useClipboardScope } from "./scope.ts";

type Graph = Pick<OrchestrationDefinition, "nodes" | "edges">;

interface SettingsPasteDialogProps {
  readonly targetId: string;
  /** As it is at the moment. */
  readonly readGraph: () => Graph;
  readonly isEditable: boolean;
  readonly onApply: (command: OrchestrationGraphCommand) => void;
  readonly onClose: () => void;
}

/**
 * Compared at opening and at confirmation to notice an edit made between the two.
 */
const digestOf = ({ nodes, edges }: Graph) => JSON.stringify([nodes, edges]);

/** A changed value as it may be shown. */
function valueText(target: OrchestrationNode, path: string, value: unknown): string {
  // Wrapped as a node of the target's kind with this one setting, so that a secret is masked
  // before it is shown.
  const shown = withMaskedSecrets({ ...target, config: { [path]: value } }).config[path];
  // A missing value and an empty text both show as a dash, while 0 and false show as themselves.
  return shown === undefined ? "–" : isString(shown) ? shown || "–" : JSON.stringify(shown);
}

/** Puts a copied node's settings on another of its kind, once the user has seen what changes. */
export function SettingsPasteDialog({
  targetId,
  readGraph,
  isEditable,
  onApply,
  onClose,
}: SettingsPasteDialogProps) {
  const t = useTranslate();
  const locale = useLocale();
  const scope = useClipboardScope();
  const [mode, setMode] = useState<ConfigurationPasteMode>("merge");
  const [copied, setCopied] = useState<OrchestrationNode>();
  /** The system gave no text: the user pastes it by hand. */
  const [isManual, setManual] = useState(false);
  // Taken once, when the dialog opens, and never renewed.
  const [baseline] = useState(() => digestOf(readGraph()));
  // Looked up at each render, so a target deleted meanwhile is noticed.
  const target = readGraph().nodes.find(({ id }) => id === targetId);

  // A node that fits is kept for the review and the dialog stays; each other outcome shows a
  // message and closes it.
  const accept = (text: string): void => {
    const payload = readOrchestrationClipboardPayload(text);
    // Only the first node counts when several were copied.
    const [node] = payload ? originalsOf(payload, text, scope).nodes : [];
    const refusal = payload && clipboardRefusal(payload, scope);
    if (refusal) productToast.error(t(`orchestration.clipboard.${refusal}`));
    else if (!node || !target) productToast.info(t("orchestration.clipboard.empty"));
    else {
      const verdict = configurationPasteVerdict(node, target);
      if (verdict !== "compatible") productToast.info(t(`orchestration.clipboard.${verdict}`));
      else if (pasteConfiguration(node, target, "replace").changes.length === 0)
        productToast.info(t("orchestration.clipboard.unchanged"));
      else return setCopied(node);
    }
    onClose();
  };

  // Lets the effect run once and still call the accept of the latest render.
  const read = useEffectEvent((isCurrent: () => boolean) =>
    navigator.clipboard.readText().then(
      (text) => isCurrent() && accept(text),
      () => isCurrent() && setManual(true),
    ),
  );
  useEffect(() => {
    // Belongs to one run of the effect: an answer that comes after the dialog has gone is ignored,
    // as is that of the first run when StrictMode runs the effect twice.
    let isCurrent = true;
    void read(() => isCurrent);
    return () => {
      isCurrent = false;
    };
  }, []);

  // Draws nothing until the clipboard has given a node that fits or has refused.
  if (!target || (!copied && !isManual)) return undefined;
  // Worked out again when the mode is switched, so the list shows what confirming would do.
  const pasted = copied && pasteConfiguration(copied, target, mode);

  const confirm = () => {
    if (!pasted) return;
    onClose();
    // The user agreed to changes seen against the graph at opening, so an edit since then, even to
    // another node, calls the paste off. The same goes for a target frozen meanwhile.
    if (!isEditable || target.frozen || digestOf(readGraph()) !== baseline)
      return void productToast.info(t("orchestration.clipboard.stale"));
    onApply({ type: "UPDATE_NODE", nodeId: targetId, config: pasted.config });
    productToast.success(t("orchestration.clipboard.configurationApplied"));
  };

  return (
    <FormDialog
      title={t("orchestration.clipboard.pasteSettings")}
      description={t(`orchestration.clipboard.${pasted ? "review" : "manual"}`)}
      submitLabel={t("orchestration.clipboard.apply")}
      submitDisabled={!pasted || pasted.changes.length === 0}
      onSubmit={confirm}
      onClose={onClose}
    >
      {!pasted && (
        <Field label={t("orchestration.clipboard.copiedText")}>
          <Textarea autoFocus value="" onValueChange={accept} />
        </Field>
      )}
      {pasted && (
        <>
          <SegmentedControl
            aria-label={t("orchestration.clipboard.mode")}
            value={mode}
            onValueChange={setMode}
            choices={(["merge", "replace"] as const).map((value) => ({
              value,
              label: t(`orchestration.clipboard.${value}`),
            }))}
          />
          {pasted.changes.length === 0 && (
            <p className="text-muted">{t("orchestration.clipboard.unchanged")}</p>
          )}
          <dl className="mt-4 flex flex-col gap-3">
            {pasted.changes.map(({ path, before, after }) => (
              <div key={path} className="min-w-0">
                <dt className="text-sm font-medium">{settingLabel(t, locale, target.componentKey, path)}</dt>
                {before !== undefined && (
                  <dd className="line-clamp-2 text-sm wrap-anywhere text-muted line-through">
                    {valueText(target, path, before)}
                  </dd>
                )}
                <dd className="text-sm wrap-anywhere">
                  <ReferencedText text={valueText(target, path, after)} nodes={readGraph().nodes} />
                </dd>
              </div>
            ))}
          </dl>
        </>
      )}
    </FormDialog>
  );
}
