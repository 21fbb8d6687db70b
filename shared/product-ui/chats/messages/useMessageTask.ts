/*
 * Gathers a message's attachments and then asks for the quick-create dialog with them filled in.
 * The request goes out only once every download has settled, so large files delay the dialog.
 */
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { requestProductQuickCreate, type QuickCreatePreset } from "../../quickActions/quickCreateRequests.ts";
import { useChatScope, type ChatMessage } from "../types.ts";
import { fetchClipboardAttachment } from "./clipboard.ts";

/** Opens the dialog for a task that a message asks for, with the message's files: the task is mostly about them. */
export function useMessageTask() {
  const t = useTranslate();
  const scope = useChatScope();
  return useStableCallback(
    async ({ id, attachments }: Pick<ChatMessage, "id" | "attachments">, preset: QuickCreatePreset) => {
      // Each failure becomes undefined, since one rejection would otherwise make `Promise.all`
      // reject and lose the other files.
      const loaded = attachments.map((file) => fetchClipboardAttachment(scope, file).catch(() => undefined));
      const files = (await Promise.all(loaded)).filter((file) => file !== undefined);
      // A partial failure is reported, but the dialog still opens with what did load.
      if (files.length < attachments.length) productToast.error(t("attachment.downloadFailed"));
      // An empty preset title gives way to the name of the first loaded file. The message's id
      // goes along only together with files.
      requestProductQuickCreate({
        ...preset,
        title: preset.title || files[0]?.name,
        ...(files.length > 0 && { files, messageId: id }),
      });
    },
  );
}
