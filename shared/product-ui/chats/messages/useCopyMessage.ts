/*
 * Copies a chat message to the clipboard, first through the host and, if the host's clipboard
 * fails, from within the page. The returned function runs a mutation that builds the copied form
 * of the message, hands it to `api.copyMessage` and reports the outcome in a toast. Either route
 * yields a result, and anything but "complete" tells the user that files were left out.
 */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { copyFormattedText } from "../../components/text/copyText.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useRoomsScreen } from "../rooms/screen.ts";
import { useChatScope, type ChatMessage } from "../types.ts";
import { convertImageToPng, fetchClipboardAttachment, htmlToPlainText } from "./clipboard.ts";

/** The host's own clipboard can't be reached, as without its helper program. */
const HOST_FAILED = /^(?:IPC_CAPABILITY|WORK_MESSAGE_CLIPBOARD)_/;

/** Copies a message with its formatting and files; what can't be copied whole goes as text with one picture. */
export function useCopyMessage(): (message: ChatMessage) => void {
  const t = useTranslate();
  const { api, workspace } = useRoomsScreen();
  const scope = useChatScope();

  // The fallback takes the first attachment marked as a picture. If fetching or converting it
  // fails, `png` is undefined and the text is still copied.
  async function copyInPage(
    message: ChatMessage,
    { text, html }: { readonly text: string; readonly html: string },
  ) {
    const plain = text || htmlToPlainText(html);
    const picture = message.attachments.find((file) => file.picture);
    const png =
      picture &&
      (await fetchClipboardAttachment(scope, picture)
        .then(convertImageToPng)
        .catch(() => undefined));
    await copyFormattedText(plain, html, png);
    // One attachment is enough for the lesser result, even when it is the picture that was just
    // copied.
    return message.attachments.length === 0 ? ("complete" as const) : ("internal-attachments" as const);
  }

  const copy = useMutation(
    async (message: ChatMessage) => {
      // Loaded on the first copy, so the module costs nothing until then.
      const { copiedMessage } = await import("./copying.ts");
      const copied = copiedMessage(message, workspace.id, t);
      return api.copyMessage(copied).catch((failure: unknown) => {
        // A failure without a code becomes an empty string, which doesn't match, so it is thrown
        // on and ends in the mutation's error message.
        if (!HOST_FAILED.test(failureCode(failure) ?? "")) throw failure;
        return copyInPage(message, copied);
      });
    },
    {
      errors: { fallback: "common.copyFailed" },
      onSuccess: (result) =>
        productToast.success(t(result === "complete" ? "common.copied" : "groupChat.copy.withoutFiles")),
    },
  );
  return copy.mutate;
}
